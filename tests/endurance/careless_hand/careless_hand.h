#pragma once

#include <QEvent>
#include <cstdint>
#include <functional>
#include <future>
#include <map>
#include <ostream>
#include <string>

#include "aim.h"
#include "dice.h"
#include "support/test_program.h"

/// Touches, holds and releases at random, on every page and as a developer. It fails the test when the panel
/// is locked for good, or an axis moves on after the release of its button.
///
/// The seed decides what the hand tries, but the program's threads decide what it finds there: two runs of
/// one seed part sooner or later. So each touch is told to `diary` before it is made.
class CarelessHand {
 public:
  CarelessHand(TestProgram& program, std::uint32_t seed, std::ostream& diary);

  /// Stops early at a failure, and when a touch has ended the program. A touch is a press with its release;
  /// those on a panel that is busy do not count.
  void Work(int touches);
  /// Closes all windows over the panel.
  void Leave();

  /// "touches", the same by page ("page Cleaning"), "holds that moved an axis" ...
  [[nodiscard]] const std::map<std::string, std::int64_t>& Counts() const { return counts_; }

 private:
  [[nodiscard]] bool GoesOn() const;

  // From page to page.
  void StayDeveloper();
  void GoToNeglectedPage();

  // One touch.
  [[nodiscard]] Aim Touch();
  [[nodiscard]] bool MayHit(const Aim& aim);
  [[nodiscard]] int HoldingMs(const Aim& aim);
  void Point(QEvent::Type type, const Aim& aim);
  void Slide(Aim& aim);
  void StrikeKey(int key);

  // Waiting.
  /// Has the GUI thread begin `work` when it would take a real touch: not while it waits for the machine.
  /// Returns without waiting for its end, as it may open a window.
  void Post(std::function<void()> work);
  /// The same for work that opens none, to its end.
  void Call(const std::function<void()>& work);
  void AwaitPanel(const std::future<void>& served);
  void Stride();
  void StrideFor(std::int64_t ms, const std::function<bool()>& isOver = {});
  void AwaitInput();

  TestProgram& program_;
  Dice dice_;
  std::ostream& diary_;
  std::map<std::string, std::int64_t> counts_;
  /// How long each control has kept the hand waiting at the most, by its page and id, in ms.
  std::map<std::pair<std::string, int>, std::int64_t> waits_;
};
