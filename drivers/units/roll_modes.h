#pragma once

#include <memory>

#include "drivers/held_key.h"
#include "drivers/timed_state.h"
#include "drivers/units/roll_edge_unit.h"
#include "drivers/units/roll_frame.h"
#include "drivers/units/roll_return_speed.h"

/// Moves the roll along the belt. While no mode is active, the keypad's buttons jog the roll. In the mode
/// "pendulum" it swings between the ends of its range. In the mode "follow" it goes forward with each advance
/// of the belt, and back while the belt stands. After a stop it rests until the belt pulls it anew.
///
/// To follow the belt, the roll's motor is kept jogging. Two function blocks on the gateway give it its speed
/// in every bus cycle. This speed is either the belt's less the return speed, or a fixed one. Only the cycle
/// uses this class.
class RollModes {
 public:
  /// Binds `power_` to the roll's motor, so that this class can keep the motor powered at rest.
  RollModes(RollFrame& frame, RollEdgeUnit& edgeUnit);

  /// Puts the two function blocks on the gateway, and connects them with the drives.
  void Attach();
  /// Does one cycle's work. To be called only on a machine with a belt.
  void Step();

  // Words of the function block that selects the motor's speed. Any thread may read them.
  [[nodiscard]] const IOB_FB::Word& SelectorIndex() const { return source_; }
  [[nodiscard]] const IOB_FB::Word& SelectorResult() const { return *select_->Find("result"); }

 private:
  /// What the roll does. The names follow those that the monitors show.
  enum class State {
    stopped,
    enterPendulum,
    pendulum,
    exitPendulum,
    enterFollow,
    moveToStart,
    waitMoveToStart,
    begin,
    follow,
    limitReachedMin,
    limitReachedMax,
    exitingLimits,
    softStop,
  };
  /// Where the motor's speed comes from: a fixed speed, or the belt's less the return speed.
  enum Source { fixed, belt };
  /// Below this position the roll is at the minimum even if its home switch does not show that.
  static constexpr std::int32_t lowestPosition = -100;

  /// Takes back a request to go to the start when a stop has come.
  void EndStartRequestWithStop();
  /// Does one cycle's work without a mode: jogs the roll by buttons, and enters the active mode.
  void Rest();
  /// Begins, changes or ends the jog by the keypad's buttons. `jogs` tells whether the motor jogs now.
  void JogByButtons(bool jogs);
  /// Turns the pendulum round near each end of the range.
  void Swing();
  /// Sends the roll to the maximum or the minimum of its range.
  void SwingTo(bool maximum);

  // One cycle's work in the states of the mode "follow".
  /// Begins the jog that lasts for the whole mode, once roll and belt stand.
  void EnterFollowMode();
  /// Moves the roll back to the place where following begins.
  void MoveToStart();
  /// Waits until the roll stands, also when it had no way to go.
  void WaitAtStart();
  /// Has the roll go with the belt, but not back until the belt has pulled it forward. If `mayFollow` is
  /// true, following begins.
  void SetOff(bool mayFollow);
  /// Follows the belt until the roll has passed its maximum or the mode ends.
  void Follow();
  /// Gives the gateway the return speed, and chooses where the motor's speed comes from.
  void Regulate();
  /// Returns the source of the speed for a roll at its minimum, where it may not go back any further.
  [[nodiscard]] Source KeepFromMinimum(Source source, bool isAdvancing);
  /// Waits until a roll that has passed its maximum is back at the minimum.
  void ReturnFromMaximum();
  /// Waits until a roll that has come back to its minimum stands.
  void WaitAtMinimum();
  /// Ends the mode with an error when the way back has taken too long.
  void LimitReturn();
  /// Stops the roll, and then ends the mode.
  void StopSoftly();

  /// Jogs the roll at a fixed speed. `ramp` is its acceleration and deceleration.
  void Jog(bool on, int direction, std::int32_t speed, std::int32_t ramp);
  /// Chooses where the motor's speed comes from. With `fixed` the motor gets the compensation speed.
  void Select(Source source);
  /// Has the motor stand, while its jog goes on.
  void Hold();
  /// Sets the limits of the roll's position. The drive gets them with its next request.
  void SetLimits(std::int32_t lowest, std::int32_t highest);
  /// Sets the acceleration and the deceleration of the motor's jog, in rpm per second.
  void SetRamps(std::int32_t ramp);
  /// Sets the deceleration with which the roll stops when it goes back at the return speed.
  void SetStoppingRamp();
  /// Allows the roll to go back while it follows the belt, or has it stand instead.
  void AllowReturn(bool allowed);
  [[nodiscard]] bool IsAtMinimum() const;
  /// Returns true when the belt's speed is above the return speed, so that the roll has to go forward.
  [[nodiscard]] bool IsPulledForward() const { return compensation_ > 10; }
  /// Returns true in the states in which a stop has to end the following.
  [[nodiscard]] bool IsFollowing() const {
    return state_.Get() >= State::moveToStart && state_.Get() <= State::exitingLimits;
  }

  RollFrame& frame_;
  RollEdgeUnit& edgeUnit_;
  TWFaxis& axis_;                     ///< the motor's
  RollReadings::Word& compensation_;  ///< the compensation speed; see RollReadings
  /// The function blocks: `delta_` computes the belt's speed less the return speed, and `select_` passes this
  /// speed or a fixed one on to the motor.
  const std::shared_ptr<IOB_FB> delta_, select_;
  // Inputs of the blocks. `lowestSpeed_` limits the result of `delta_`.
  IOB_FB::Word &returnSpeed_, &lowestSpeed_, &source_, &fixedSpeed_;
  TimedState<State> state_{
      "M.Roll Mode",
      "STOPPED, ENTER_PENDULUM_MODE, PENDULUM_MODE, EXIT_PENDULUM_MODE, ENTER_FOLLOW_MODE, "
      "FM_MOVE_TO_START, FM_WAIT_MOVE_TO_START, FM_BEGIN, FOLLOW_MODE, FM_LIMIT_REACHED_MIN, "
      "FM_LIMIT_REACHED_MAX, FM_EXITING_LIMITS, FM_SOFT_STOP"};
  RollReturnSpeed tuner_{frame_};
  /// How much faster the roll's motor turns than that of the belt, times RollFrame::fine.
  std::int32_t speedRatio_ = 0;
  TWFflag power_ = 0;  ///< keeps the motor powered at rest
  HeldKey button_;
  TWFmandate followingMandate_;   ///< was taken when the roll began to follow the belt
  TWFmandate startMandate_;       ///< was taken when the request to go to the start was made
  bool jogsByButton_ = false;     ///< one of the roll's buttons is held and may move the roll
  bool swingsToMaximum_ = false;  ///< the direction of the pendulum
};
