#pragma once

#include <QPoint>
#include <cstdint>
#include <deque>
#include <map>
#include <optional>
#include <ostream>
#include <string>
#include <string_view>
#include <vector>

#include "endurance/careless_hand/dice.h"
#include "support/test_program.h"

/// An operator without service rights at a sound machine: main page, cleaning, media, test prints with their
/// pauses, the machine's keys and a browser. Most touches are short, and many go to the same control again.
///
/// It fails the test at the first box that is neither a question nor a refusal that names what has to be done
/// first, at an arrow that moves nothing though it is held long enough or touched often enough, and at heads
/// that the house does not cap. The failure tells the touches that led there.
class OrdinaryHand {
 public:
  OrdinaryHand(TestProgram& program, std::uint32_t seed, std::ostream& diary);

  /// Stops at the first fault.
  void Work(int touches);
  /// Closes all windows over the panel.
  void Leave();

  [[nodiscard]] int Touches() const { return touches_; }

 private:
  struct Target {
    int id = 0;
    std::uint32_t style = 0;
    std::string name, page;
  };
  /// What a finger is on.
  struct Finger {
    QPoint place;
    bool isRemote = false;  ///< in a browser
  };

  // What to touch.
  [[nodiscard]] std::vector<Target> TakenTargets();
  [[nodiscard]] std::optional<Target> Choose();
  [[nodiscard]] int HoldingMs(const Target& target);

  // One touch.
  void Touch(const Target& target);
  void HoldArrow(const Target& target, const char* axis, int ms);
  void TouchKey();
  void Tighten(const std::string& roll, std::uint32_t warning);
  void AskInBrowser();
  [[nodiscard]] std::optional<Finger> Press(const Target& target);
  void Release(const Finger& finger);
  void CheckHeads(const Target& target);

  // Windows over the panel.
  void Answer();

  // Time.
  void Wait(std::int64_t ms);
  /// Until the panel takes touches, or has opened a window.
  void AwaitPanel();
  void Look();

  [[nodiscard]] bool GoesOn() const;
  void Tell(const std::string& what);
  void Fail(const std::string& what);
  [[nodiscard]] std::string State() const;

  TestProgram& program_;
  Dice dice_;
  std::ostream& diary_;
  std::deque<std::string> lastLines_;
  const std::int64_t start_;
  int touches_ = 0;

  std::optional<Target> last_;
  int again_ = 0;  ///< further touches that go to the last one

  /// Touches of an arrow in a row that have moved nothing, each begun on a machine that stood.
  int vainTouches_ = 0;

  // What the plant does.
  std::vector<std::string> parts_;
  std::vector<double> places_;
  std::int64_t movedAt_ = 0, lookedAt_ = 0, boxLookedAt_ = 0;  ///< ms
};
