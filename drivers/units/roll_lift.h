#pragma once

#include "drivers/timed_state.h"
#include "drivers/units/roll_frame.h"
#include "frameworklib/automation/control/timers.h"
#include "frameworklib/core/mandate.h"

/// Lowers the moving roll onto the media when the operator selects the roll (`pressureRoll` in
/// `Plotter.introduction` is set), and lifts the roll when he deselects it. A selected roll is also lifted
/// when the belt has stood for too long, and when the machine is halted. The roll then stays up until the
/// operator selects it anew, or until a feed, a job or the roll's key asks for it (`lowerRequest`). But if
/// "Settings.Belt.PressureRollTimeout" is 0, neither a belt that stands nor a halt lifts a roll that has
/// settled on the media. In an emergency nothing lowers the roll.
///
/// The operator selects a mode for the roll (MovingRollMode), which becomes active only while the roll is
/// down. A stop ends the mode "pendulum", in which the roll swings to and fro, until a mode is selected or
/// the roll is asked for anew. Only the cycle uses this class.
class RollLift {
 public:
  explicit RollLift(RollFrame& frame);

  /// Does one cycle's work: lowers the moving roll onto the media when the operator has selected the roll,
  /// and lifts a roll that is not selected any more or not needed. A roll that is not down yet when a stop
  /// comes is sent back up.
  void Step();
  /// Raises an error when the roll is to be up, and has not shown for 4 s that it is. This also finds a
  /// resting roll that is no longer up. WaitUntilUp also raises this error, for a roll on its way up. Ends
  /// the error of a late roll as soon as the roll is where it was sent. To be called in each cycle.
  void WatchPosition();

 private:
  // The number of a state is the place of its name in the list of `state_`. Two names in this list belong to
  // no state.
  enum class State { idle, moveDown, waitDown, downDelay, down, moveUp = 6, waitUp };

  // One cycle's work.
  /// Called in each cycle while the roll is up, until it is to go down.
  void Rest();
  /// Called in each cycle until the roll's sensor shows that the roll is down. Sends the roll back up if the
  /// operator switches it off meanwhile.
  void WaitUntilDown();
  /// Makes the selected mode active when the roll has settled on the media. The mode says what the roll does
  /// while it is down: rest, swing to and fro, or follow the belt.
  void Settle();
  /// Does one cycle's work while the roll is down: follows the operator, who selects a mode or switches the
  /// roll off, and lifts the roll if it has to go up.
  void StayDown();
  /// Makes the mode active that the operator selects while the roll is down: to rest, to swing to and fro, or
  /// to follow the belt. During a job only some changes are allowed.
  void FollowSelection();
  void EndPendulumWithStop();
  /// Keeps a roll up that has risen in an emergency.
  void LiftWhatHasRisen();
  /// Lifts the roll when the belt has stood for too long, or after a halt. Called in each cycle while the
  /// roll is down.
  void LiftWhenUnused();
  /// Called in each cycle until the roll's sensor shows that the roll is up. Raises an error when that takes
  /// too long.
  void WaitUntilUp();

  /// Makes the mode active, and takes a new mandate for it. The next stop ends this mandate, and with it the
  /// pendulum.
  void Activate(std::uint8_t mode);
  /// Sends the roll up, where it stays until somebody asks for it anew.
  void TurnBack();

  RollFrame& frame_;
  TimedState<State> state_{"M.Roll UpDown",
                           "IDLE, MOVE_DOWN, WAIT_DOWN, DOWN_DELAY, DOWN, DOWN_TIMEOUT, MOVE_UP, WAIT_UP, "
                           "MOVE_TO_START"};
  bool isHalted_ = false;               ///< the machine was halted in the last cycle
  std::uint8_t appliedMode_ = rollOff;  ///< the last selected mode that was made active
  TWFmandate modeMandate_;              ///< was taken when the roll was sent down or got its mode
  IntervalTimer beltIdle_;              ///< the time since the belt was last busy
  IntervalTimer stillRunning_;  ///< paces the log line about a roll that still runs when it is to be lifted
  IntervalTimer notUp_;         ///< the time for which a lifted roll has not shown that it is up
  /// Is on during an emergency and for 4 s after it. An emergency may let the roll rise, and after a short
  /// one the roll's sensor may show that only when the emergency is over.
  DelayTimer emergency_;
};
