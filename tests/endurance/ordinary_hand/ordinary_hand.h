#pragma once

#include <QPoint>
#include <cstdint>
#include <deque>
#include <functional>
#include <optional>
#include <ostream>
#include <string>
#include <vector>

#include "endurance/careless_hand/dice.h"
#include "endurance/ordinary_hand/plant_watch.h"
#include "support/test_program.h"

/// An operator without service rights at a sound machine: main page, cleaning, media, test prints with their
/// pauses, the machine's keys and covers, and a browser. Most touches are short, many go to the same control
/// again, and all are made while the panel takes them.
///
/// It fails the test at the first box that is neither a question nor a refusal that names what has to be done
/// first; at an arrow or a feed button that moves nothing, though it is held long enough or touched often
/// enough; and at heads that the house does not cap. The failure tells the touches that led there.
class OrdinaryHand {
 public:
  /// Each touch is told to `diary` before it is made, with what the plant does.
  OrdinaryHand(TestProgram& program, const sim::Build& build, std::uint32_t seed, std::ostream& diary);

  /// Stops at the first fault.
  void Work(int touches);
  /// Closes all windows over the panel.
  void Leave();

  [[nodiscard]] int Touches() const { return touches_; }

 private:
  struct Control {
    int id = 0;
    std::uint32_t style = 0;
    std::string name, page;
  };
  /// One that lies on the panel.
  struct Finger {
    QPoint place;
    bool isRemote = false;    ///< in a browser
    bool startsFeed = false;  ///< if it is on a feed button: the belt neither feeds nor measures the rolls
  };
  enum class Window { none, list, keyboard, page, question, box };

  // What to do next.
  void DoSomething();
  [[nodiscard]] std::vector<Control> TakenControls();
  [[nodiscard]] std::optional<Control> Choose();
  [[nodiscard]] int HoldingMs(const Control& control);
  [[nodiscard]] int PauseMs();

  // The panel.
  void Touch(const Control& control);
  [[nodiscard]] std::optional<Finger> Press(const Control& control);
  void Release(const Finger& finger);
  void HoldArrow(const Control& control, int ms);
  void LoseBrowser(const Control& control, const std::string& axis);
  /// False when the plant's value has not changed though nothing stands in its way any more.
  [[nodiscard]] bool SetsOut(PlantWatch::Side side, const std::function<bool()>& hasMoved);
  void CheckFeed(const Control& control);
  void AwaitHeads(const Control& control);

  // Beside it.
  void TouchKey();
  void OpenCover(const std::string& cover);
  /// From a cover that was opened while the machine worked behind it.
  void ComeBack();
  void AskInBrowser();

  // Windows over the panel.
  [[nodiscard]] Window TopKind();
  void AnswerWindow();
  void AnswerBox(const std::string& text);

  // Time.
  void Wait(std::int64_t ms);
  /// Until the panel takes touches. Answers its windows.
  void AwaitPanel();
  [[nodiscard]] bool GoesOn() const;

  // The diary.
  void Tell(const std::string& what);
  void Fail(const std::string& what);
  [[nodiscard]] std::string State();

  TestProgram& program_;
  const sim::Family family_;
  Dice dice_;
  std::ostream& diary_;
  const std::int64_t start_ = plat::ticks_ms();
  std::deque<std::string> lastLines_;
  PlantWatch plant_{program_};
  int touches_ = 0;

  std::optional<Control> last_;
  int again_ = 0;             ///< how many more touches go to that one
  bool isImpatient_ = false;  ///< these are short, and each lets come to its end what it has begun
  int vainTouches_ =
      0;  ///< of an arrow, in a row: full ones that found the machine at rest, and moved nothing
  bool wasWorkStopped_ = false;  ///< by a cover
  bool isBrowserThere_ = true;
};
