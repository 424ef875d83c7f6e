#pragma once

#include <memory>

#include "drivers/held_key.h"
#include "drivers/timed_state.h"
#include "drivers/units/roll_edge_unit.h"
#include "drivers/units/roll_frame.h"
#include "drivers/units/roll_return_speed.h"

/// Moves the roll along the belt, in the active mode: by the keypad's buttons, as a pendulum between the ends
/// of its range, or with the belt and back. To follow the belt its motor is kept jogging, and two function
/// blocks on the gateway give it its speed in every bus cycle: the belt's less the return speed, or a fixed
/// one. After a stop it stands until the belt pulls it anew. Cycle thread.
class RollModes {
 public:
  /// Binds the motor's command Power.
  RollModes(RollFrame& frame, RollEdgeUnit& edgeUnit);

  /// Puts its function blocks on the gateway.
  void Attach();
  /// Only with a belt.
  void Step();

  // Words of the selector block. Any thread.
  [[nodiscard]] const IOB_FB::Word& SelectorIndex() const { return source_; }
  [[nodiscard]] const IOB_FB::Word& SelectorResult() const { return *select_->Find("result"); }

 private:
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
  enum Source { fixed, belt };
  static constexpr std::int32_t lowestPosition = -100;

  void EndStartRequestWithStop();
  void Rest();
  void JogByButtons(bool jogs);
  void Swing();
  void SwingTo(bool maximum);

  void EnterFollowMode();
  void MoveToStart();
  void WaitAtStart();
  /// Has the roll move with the belt, and only forwards until the belt has pulled it. `mayFollow`: goes on to
  /// the state `follow`.
  void SetOff(bool mayFollow);
  void Follow();
  void Regulate();
  [[nodiscard]] Source KeepFromMinimum(Source source, bool isAdvancing);
  void ReturnFromMaximum();
  void WaitAtMinimum();
  void LimitReturn();
  void StopSoftly();

  void Jog(bool on, int direction, std::int32_t speed, std::int32_t ramp);
  /// Chooses the motor's speed: the belt's less the return speed, or for `fixed` the compensation speed.
  void Select(Source source);
  void Hold();
  /// The limits hold from the next request on.
  void SetLimits(std::int32_t lowest, std::int32_t highest);
  void SetRamps(std::int32_t ramp);
  void SetStoppingRamp();
  void AllowReturn(bool allowed);
  [[nodiscard]] bool IsAtMinimum() const;
  [[nodiscard]] bool IsPulledForward() const { return compensation_ > 10; }
  [[nodiscard]] bool IsFollowing() const {
    return state_.Get() >= State::moveToStart && state_.Get() <= State::exitingLimits;
  }

  RollFrame& frame_;
  RollEdgeUnit& edgeUnit_;
  TWFaxis& axis_;  ///< the motor's
  RollReadings::Word& compensation_;
  const std::shared_ptr<IOB_FB> delta_, select_;
  IOB_FB::Word &returnSpeed_, &lowestSpeed_, &source_, &fixedSpeed_;
  TimedState<State> state_{
      "M.Roll Mode",
      "STOPPED, ENTER_PENDULUM_MODE, PENDULUM_MODE, EXIT_PENDULUM_MODE, ENTER_FOLLOW_MODE, "
      "FM_MOVE_TO_START, FM_WAIT_MOVE_TO_START, FM_BEGIN, FOLLOW_MODE, FM_LIMIT_REACHED_MIN, "
      "FM_LIMIT_REACHED_MAX, FM_EXITING_LIMITS, FM_SOFT_STOP"};
  RollReturnSpeed tuner_{frame_};
  std::int32_t speedRatio_ = 0;  ///< of roll and belt, as the delta block has it
  TWFflag power_ = 0;
  HeldKey button_;
  TWFmandate followingMandate_;  ///< from when the roll began to follow the belt
  TWFmandate startMandate_;      ///< of whoever has asked for the start
  bool jogsByButton_ = false;
  bool swingsToMaximum_ = false;
};
