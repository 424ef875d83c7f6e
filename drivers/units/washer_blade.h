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

  /// It has no request of its own.
  [[nodiscard]] bool IsAtRest() const;
  /// `move`: what is asked of it while it is at rest. That waits while the drawer is out, and ends with an
  /// emergency. `isStopped`: what moves has no mandate any more. `mayHaveFallen`: by an emergency that may be
  /// over again.
  void Step(const std::optional<TWFrequest>& move, bool isStopped, bool mayHaveFallen);
  /// The belt begins to move, which is washed. After a stop the machine may still be ready.
  void RiseAgain() { wasHalted_ = false; }

 private:
  enum class State { init, idle, down, turnDown, waitDown, clean, turnUp, up, done, debounce, error };

  void Rest(const std::optional<TWFrequest>& move, bool mayHaveFallen);
  [[nodiscard]] bool IsUnderWay() const { return state_.Get() >= State::down && state_.Get() <= State::up; }
  void StayDown();
  void Halt();
  void TurnUp();
  void Rise();
  /// Goes on to `next` once that is so, or fails.
  void Await(bool isSo, State next, int longestMs, Error error);
  void Fail(Error error);

  TWFdrv& driver_;
  const int axis_;
  TimedState<State> state_{
      "Washer wiper", "INIT, IDLE, DOWN, TURN_DOWN, WAIT_DOWN, CLEAN, TURN_UP, UP, DONE, DEBOUNCE, ERROR"};
  TWFticket ticket_ = 0;
  bool wasHalted_ = false;  ///< and since then the machine has been ready, and nothing was begun anew
  IntervalTimer staysUp_;
};
