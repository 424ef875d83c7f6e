#pragma once

#include "drivers/timed_state.h"
#include "drivers/units/roll_frame.h"
#include "frameworklib/automation/control/timers.h"
#include "frameworklib/core/mandate.h"

/// Lowers the moving roll onto the media while `Plotter.introduction.pressureRoll` is set, and lifts the roll
/// when this word is cleared. The roll is also lifted when the belt has stood for too long, and when the
/// machine is halted. A roll that was lifted for one of these reasons stays up until somebody asks for it
/// anew. But if "Settings.Belt.PressureRollTimeout" is 0, a roll that is down stays there in both cases. In
/// an emergency nothing lowers the roll.
///
/// The mode that the operator selects becomes active only while the roll is down. A stop ends the pendulum,
/// until a mode is selected or the roll is asked for anew. Only the cycle uses this class.
class RollLift {
 public:
  explicit RollLift(RollFrame& frame);

  /// Does one cycle's work.
  void Step();
  /// Raises an error when the roll is to be up, and has not shown for 4 s that it is. Ends the error of a
  /// late roll as soon as the roll is where it was sent. To be called in each cycle.
  void WatchPosition();

 private:
  // The numbers are the places in the list of names below. Two of those names belong to no state.
  enum class State { idle, moveDown, waitDown, downDelay, down, moveUp = 6, waitUp };

  // One cycle's work.
  /// Waits until the roll is to go down.
  void Rest();
  void WaitUntilDown();
  /// Makes the selected mode active when the roll has settled on the media.
  void Settle();
  /// Follows the operator's orders while the roll is down, and lifts the roll if it has to go up.
  void StayDown();
  /// Makes a mode active that was selected while the roll is down. During a job only some changes are
  /// allowed.
  void FollowSelection();
  void EndPendulumWithStop();
  /// Keeps a roll up that has risen in an emergency.
  void LiftWhatHasRisen();
  /// Lifts the roll when the belt has stood for too long, or after a halt.
  void LiftWhenUnused();
  void WaitUntilUp();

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
  IntervalTimer stillRunning_;          ///< paces a line in the log
  IntervalTimer notUp_;                 ///< the time for which a lifted roll has not shown that it is up
  /// Shows an emergency, and also the time after it in which a roll that has risen may still show that.
  DelayTimer emergency_;
};
