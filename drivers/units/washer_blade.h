#pragma once

#include <optional>

#include "drivers/timed_state.h"
#include "frameworklib/automation/control/timers.h"
#include "frameworklib/automation/driver/driver.h"

/// Moves the blade of the belt washer. The blade folds down and turns to scrape itself clean. It is an axis
/// of the WasherUnit, and is brought up once when the machine becomes ready. This is repeated after a stop
/// that has come while the blade moved, and after an emergency that has let the blade fall. When a movement
/// has taken too long, the blade does nothing until the machine is started anew. Only the cycle uses this
/// class.
class WasherBlade {
 public:
  /// The errors of the blade, as sub-codes of errorDriver. WasherUnit also has texts for the blade's
  /// sub-codes 0 to 2, but nothing raises these.
  enum Error { fallTimeout = 3, raiseTimeout = 4, turnDownTimeout = 5, turnUpTimeout = 6 };

  /// The blade serves the requests to the axis `axis` of `driver`.
  WasherBlade(TWFdrv& driver, int axis) : driver_(driver), axis_(axis) {}

  /// Returns true while the blade carries out no request, so that it can take one.
  [[nodiscard]] bool IsAtRest() const;
  /// Does one cycle's work of the washer's blade. In a cleaning the blade folds down, turns to scrape itself
  /// clean, and comes up again. `move` is the next request for a cleaning, if the blade is at rest and there
  /// is one. The request waits while the washer's drawer is out, and fails in an emergency. `isStopped` tells
  /// that a move under way has to end, because of a stop. `mayHaveFallen` tells of an emergency that may have
  /// let the blade fall, even if it is over by now.
  void Step(const std::optional<TWFrequest>& move, bool isStopped, bool mayHaveFallen);
  /// Called when the belt begins to move. A blade that a stop has left where it was is then brought up again,
  /// even if the machine was ready all the time.
  void RiseAgain() { wasHalted_ = false; }

 private:
  /// What the blade does. In `init` the blade waits to be brought up, and in `idle` for the next cleaning.
  /// `down` to `up` are the steps of a cleaning.
  enum class State { init, idle, down, turnDown, waitDown, clean, turnUp, up, done, debounce, error };

  /// Does one cycle's work at rest: begins the next cleaning, or brings the blade up after a start or a stop.
  void Rest(const std::optional<TWFrequest>& move, bool mayHaveFallen);
  /// Returns true while the blade moves.
  [[nodiscard]] bool IsUnderWay() const { return state_.Get() >= State::down && state_.Get() <= State::up; }
  /// Keeps a blade down that has fallen, until it may be brought up again.
  void StayDown();
  /// Ends the movement because of a stop.
  void Halt();
  // One cycle's work in the last two steps of a cleaning. The same steps bring the blade up after a start or
  // a stop.
  /// Turns the blade back up. Called in each cycle until the blade is turned up.
  void TurnUp();
  /// Raises the blade of the washer. Called in each cycle until the blade is up.
  void Rise();
  /// Enters the state `next` as soon as `isSo` is true. Ends the movement with `error` when the present state
  /// has lasted for `longestMs`.
  void Await(bool isSo, State next, int longestMs, Error error);
  /// Ends the movement with this error. No request is carried out any more after that.
  void Fail(Error error);

  TWFdrv& driver_;
  const int axis_;
  TimedState<State> state_{
      "Washer wiper", "INIT, IDLE, DOWN, TURN_DOWN, WAIT_DOWN, CLEAN, TURN_UP, UP, DONE, DEBOUNCE, ERROR"};
  TWFticket ticket_ = 0;  ///< the request under way
  /// True after a stop, until the belt begins to move or the machine is not ready any more. Meanwhile the
  /// blade is not brought up.
  bool wasHalted_ = false;
  IntervalTimer staysUp_;  ///< how long the blade has shown that it is up
};
