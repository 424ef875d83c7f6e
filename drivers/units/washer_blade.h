#pragma once

#include <optional>

#include "drivers/timed_state.h"
#include "frameworklib/automation/control/timers.h"
#include "frameworklib/automation/driver/driver.h"

/// The washer's blade, which folds down and turns to scrape itself clean: an axis of the WasherUnit. It is
/// brought up once when the machine becomes ready, and again after a stop that came while it moved, or an
/// emergency that has let it fall. After a time-out it does nothing until the next machine start. Cycle
/// thread.
class WasherBlade {
 public:
  /// Sub-codes of errorDriver.
  enum Error { fallTimeout = 3, raiseTimeout = 4, turnDownTimeout = 5, turnUpTimeout = 6 };

  WasherBlade(TWFdrv& driver, int axis) : driver_(driver), axis_(axis) {}

  /// Whether the blade carries out no request, and can take one.
  [[nodiscard]] bool IsAtRest() const;
  /// `move`: the next request, while the blade is at rest. It waits while the drawer is out, and fails in an
  /// emergency. `isStopped`: a move that is under way has no mandate any more. `mayHaveFallen`: by an
  /// emergency that may be over again.
  void Step(const std::optional<TWFrequest>& move, bool isStopped, bool mayHaveFallen);
  /// Called when the belt begins to move: a blade that a stop has left where it was is brought up again, even
  /// if the machine has stayed ready.
  void RiseAgain() { wasHalted_ = false; }

 private:
  enum class State { init, idle, down, turnDown, waitDown, clean, turnUp, up, done, debounce, error };

  void Rest(const std::optional<TWFrequest>& move, bool mayHaveFallen);
  [[nodiscard]] bool IsUnderWay() const { return state_.Get() >= State::down && state_.Get() <= State::up; }
  void StayDown();
  void Halt();
  void TurnUp();
  void Rise();
  /// Goes on to `next` once `isSo` is true, or fails when the time is over.
  void Await(bool isSo, State next, int longestMs, Error error);
  void Fail(Error error);

  TWFdrv& driver_;
  const int axis_;
  TimedState<State> state_{
      "Washer wiper", "INIT, IDLE, DOWN, TURN_DOWN, WAIT_DOWN, CLEAN, TURN_UP, UP, DONE, DEBOUNCE, ERROR"};
  TWFticket ticket_ = 0;
  /// A stop has come, and since then the machine has stayed ready and the belt has not begun to move.
  bool wasHalted_ = false;
  IntervalTimer staysUp_;
};
