#pragma once

#include "drivers/timed_state.h"
#include "drivers/units/roll_frame.h"
#include "frameworklib/automation/control/timers.h"
#include "frameworklib/core/mandate.h"

/// Lowers the moving roll onto the media while `Plotter.introduction.pressureRoll` is set, and lifts it when
/// the belt has stood for too long or the machine is halted, also on its way down. In an emergency nothing
/// lowers it. The selected mode becomes the active one only while the roll is down. A stop ends the pendulum
/// until a mode is selected or the roll is asked for anew. Cycle thread.
class RollLift {
 public:
  explicit RollLift(RollFrame& frame);

  void Step();
  /// Raises an error when a roll that is not sent down is not up, whatever the state.
  void WatchPosition();

 private:
  enum class State { idle, moveDown, waitDown, downDelay, down, moveUp = 6, waitUp };

  void Rest();
  void WaitUntilDown();
  void Settle();
  void StayDown();
  void FollowSelection();
  void Activate(std::uint8_t mode);
  void EndPendulumWithStop();
  void TurnBack();
  void LiftWhatHasRisen();
  void LiftWhenUnused();
  void WaitUntilUp();

  RollFrame& frame_;
  TimedState<State> state_{"M.Roll UpDown",
                           "IDLE, MOVE_DOWN, WAIT_DOWN, DOWN_DELAY, DOWN, DOWN_TIMEOUT, MOVE_UP, WAIT_UP, "
                           "MOVE_TO_START"};
  bool isHalted_ = false;
  std::uint8_t appliedMode_ = rollOff;
  TWFmandate modeMandate_;  ///< from when the active mode was activated
  IntervalTimer beltIdle_, stillRunning_, notUp_;
  DelayTimer emergency_;  ///< outlasts the emergency: a roll that rises in a short one may show it afterwards
};
