#pragma once

#include <memory>

#include "drivers/held_key.h"
#include "drivers/timed_state.h"
#include "drivers/units/roll_edge_unit.h"
#include "drivers/units/roll_frame.h"
#include "drivers/units/roll_return_speed.h"

/// Moves the roll along the belt. While no mode is active, the keypad's buttons jog the roll. In the mode
/// "pendulum" it swings between the ends of its range. In the mode "follow" it goes forward with each advance
/// of the belt, and back while the belt stands. After a stop, such as an emergency, a roll in this mode rests
/// until the belt pulls it anew. A roll that is not homed does not follow the belt.
///
/// Buttons and modes never share a motion of the roll's motor: each begins only when the motor has nothing to
/// do. The drive decides at the beginning of a jog whether the jog has limits, so whoever took over the jog
/// of another would get the wrong kind.
///
/// To follow the belt, the roll's motor is kept jogging. Two function blocks on the gateway give it its speed
/// in every bus cycle. This speed is either the belt's less the return speed, or a fixed one. Only the cycle
/// uses this class.
class RollModes {
 public:
  /// Makes the two function blocks that are to compute the speed of the roll's motor. Also binds `power_` to
  /// this motor, so that this class can keep the motor powered at rest.
  RollModes(RollFrame& frame, RollEdgeUnit& edgeUnit);

  /// Puts the two function blocks on the gateway, and connects them with the drives of belt and roll. From
  /// then on the gateway can make the roll follow the belt: it computes the speed of the roll's motor.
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
    begin,  ///< the roll stands until the belt pulls it
    follow,
    limitReachedMin,  ///< the roll is back at its minimum, and comes to a stand
    limitReachedMax,  ///< the roll has passed its maximum, and goes back to its minimum
    exitingLimits,    ///< the roll leaves its minimum when the belt pulls it
    softStop,         ///< the roll stops, because it is not to follow the belt any more
  };
  /// Where the motor's speed comes from: a fixed speed, or the belt's less the return speed.
  enum Source { fixed, belt };
  /// Below this position, in the units of the roll's motor, the roll counts as being at its minimum, even if
  /// its home switch does not show that.
  static constexpr std::int32_t lowestPosition = -100;

  /// Takes back a request to go to the start when a stop has come. The start is the place where the roll
  /// begins to follow the belt. Nothing in the program makes such a request (`followStartRequest`), only its
  /// test suite does.
  void EndStartRequestWithStop();
  /// Does one cycle's work while the roll is in no mode: jogs the roll by the keypad's buttons, and otherwise
  /// ends a jog that a mode has left behind. Also enters the mode that has become active.
  void Rest();
  /// Begins, changes or ends the jog by the keypad's buttons. Also ends a jog that a mode has left behind.
  void JogByButtons();
  /// Returns true when the mode "pendulum" has to end, for good or for a homing of the roll.
  [[nodiscard]] bool IsPendulumOver() const;
  /// Does one cycle's work in the mode "pendulum", in which the roll swings to and fro: turns the roll round
  /// near each end of its range.
  void Swing();
  /// Sends the roll to the maximum or the minimum of its range.
  void SwingTo(bool maximum);

  // One cycle's work in the states of the mode "follow".
  /// Begins the mode "follow" once roll and belt stand. In this mode the roll's motor jogs all the time, and
  /// the gateway gives this jog its speed in every bus cycle.
  void EnterFollowMode();
  /// Moves the roll back to its start, the place where it begins to follow the belt. Called in each cycle
  /// until the roll is there, and only after a request for that (`followStartRequest`).
  void MoveToStart();
  /// Called in each cycle until the roll stands, and then makes it ready to follow the belt. The roll begins
  /// at its start if it was sent there, and otherwise where it is.
  void WaitAtStart();
  /// Does one cycle's work in the states `begin` and `exitingLimits`: lets the belt pull the roll forward.
  /// While the belt does not pull, the roll stands and does not go back. If `mayFollow` is true, this call
  /// also enters the state `follow`, in which the roll may go back as well.
  void SetOff(bool mayFollow);
  /// Does one cycle's work while the roll follows the belt. Changes the state when the roll has passed its
  /// maximum or the mode ends.
  void Follow();
  /// Called by Follow in each cycle. While the roll follows the belt, the gateway computes the roll's speed,
  /// which is the belt's speed less the return speed. This function gives the gateway the return speed. At an
  /// end of its range the roll may get a fixed speed instead.
  void Regulate();
  /// Called while the roll is at its minimum, where it may not go back any further. Returns where its speed
  /// comes from: `source` while an advance pulls the roll forward, otherwise `fixed` with the speed 0.
  [[nodiscard]] Source KeepFromMinimum(Source source, bool isAdvancing);
  /// Called in each cycle while a roll that has passed its maximum goes back, until it is at the minimum.
  void ReturnFromMaximum();
  /// Called in each cycle until a roll that has come back to its minimum stands.
  void WaitAtMinimum();
  /// Ends the mode with an error when the way back has taken too long.
  void LimitReturn();
  /// Does one cycle's work at the end of the mode in which the roll follows the belt: stops the roll, and
  /// enters the state `stopped` when the roll stands or has taken too long.
  void StopSoftly();

  /// Returns true when the roll's motor has ended all motions, and no motion is requested. Buttons and modes
  /// begin only then, so they never share a motion.
  [[nodiscard]] bool IsMotorIdle() const;
  /// Chooses where the motor's speed comes from. With `fixed` the motor gets the speed that `compensation_`
  /// has now. Also brings the readings for the graph and the block of the E+L unit up to date.
  void Select(Source source);
  /// Makes the motor stand still, while its jog goes on with speed 0.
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
  /// Returns true when the belt is more than 10 rpm faster than the return speed, so that the roll has to go
  /// forward.
  [[nodiscard]] bool IsPulledForward() const { return compensation_ > 10; }
  /// Returns true in the states in which a stop has to end the following.
  [[nodiscard]] bool IsFollowing() const {
    return state_.Get() >= State::moveToStart && state_.Get() <= State::exitingLimits;
  }

  RollFrame& frame_;
  RollEdgeUnit& edgeUnit_;
  TWFaxis& axis_;  ///< the words of the roll's motor
  /// The speed with which the roll has to follow the belt, in rpm of the roll's motor. This is the belt's
  /// speed less the return speed, so it is below 0 when the roll has to go back. In some states it is a fixed
  /// speed instead (see RollReadings::compensationSpeed).
  RollReadings::Word& compensation_;
  /// The function blocks: `delta_` computes the belt's speed less the return speed, and `select_` passes this
  /// speed or a fixed one on to the motor.
  const std::shared_ptr<IOB_FB> delta_, select_;
  // Inputs of the blocks. The result of `delta_` never falls below `lowestSpeed_`.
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
  bool isJogOfButton_ = false;    ///< the motor's present jog was begun by a button, and not by a mode
  bool swingsToMaximum_ = false;  ///< the direction of the pendulum
};
