#include "drivers/units/roll_modes.h"

#include <cstdlib>
#include <limits>

#include "model/parameters.h"
#include "model/words/job_state.h"
#include "model/words/machine_state.h"
#include "model/words/plotter_words.h"
#include "model/words/shared_variables.h"

namespace {

auto& words = Plotter.introduction;

// In rpm per second. The last is steep enough for the roll to keep up with the belt.
constexpr std::int32_t gentleRamp = 3000, pendulumRamp = 6000, limitRamp = 16'000, followRamp = 48'000;

constexpr int longestReturnMs = 30'000;
/// The denominator of "Motion.PressureRoll.AccDecReduction" in the delta block.
constexpr int hundredths = 100;

std::int32_t MinRange() {
  return Parm("Motion.PressureRoll.MinRange").GetInt();
}
std::int32_t MaxRange() {
  return Parm("Motion.PressureRoll.MaxRange").GetInt();
}
double SpeedRatio() {
  return Parm("Motion.PressureRoll.Kspeed").GetDouble();
}
double Reduction() {
  return Parm("Motion.PressureRoll.AccDecReduction").GetDouble();
}

bool IsModeLeft(MovingRollMode mode) {
  return words.activeMode != mode || words.mode != mode;
}

}  // namespace

RollModes::RollModes(RollFrame& frame, RollEdgeUnit& edgeUnit)
    : frame_(frame),
      edgeUnit_(edgeUnit),
      axis_(frame.Axis()),
      compensation_(frame.readings.compensationSpeed),
      delta_(std::make_shared<IOB_FB_DELTA>()),
      select_(std::make_shared<IOB_FB_SELECTOR>()),
      returnSpeed_(*delta_->Find("value2")),
      lowestSpeed_(*delta_->Find("min_clamp")),
      source_(*select_->Find("index")),
      fixedSpeed_(*select_->Find("value[0]")) {
  frame_.motor->BindAxisOutput("Power", power_);
}

void RollModes::Attach() {
  delta_->Attach(RollFrame::gateway, "MovingRoll::delta");
  select_->Attach(RollFrame::gateway, "MovingRoll::select");
  if (frame_.belt == nullptr) return;
  delta_->BindInput("value1", frame_.belt->GetIoAddress("Actual speed"));
  speedRatio_ = WholePart(SpeedRatio() * RollFrame::fine);
  SetWords(*delta_, {{"value1_mul", speedRatio_},
                     {"value1_div", RollFrame::fine},
                     {"result_mul", Reduction() * hundredths},
                     {"result_div", hundredths}});
  AllowReturn(false);
  select_->BindInput("value[1]", delta_->GetIoAddress("result"));
  select_->BindOutput(frame_.motor->GetIoAddress("Jog speed"), "result");
}

void RollModes::Step() {
  const auto& buttons = Plotter.buttons;
  jogsByButton_ = button_.Moves(buttons.rollForward != 0 || buttons.rollReverse != 0, RollFrame::IsHalted());
  frame_.readings.modeState = static_cast<int>(state_.Get());
  compensation_ = WholePart(frame_.BeltSpeed() * SpeedRatio() * Reduction() - frame_.returnSpeed);
  // A belt that a cover does not stop finishes its advance, and takes the roll along.
  const bool isTakenAlong = state_.Is(State::follow) && IsPulledForward();
  if (IsFollowing() && !followingMandate_.Holds() && !isTakenAlong) state_.Go(State::softStop);
  EndStartRequestWithStop();
  switch (state_.Get()) {
    case State::stopped:
      return Rest();
    case State::enterPendulum:
      if (IsModeLeft(rollPendulum)) return state_.Go(State::exitPendulum);
      SetRamps(pendulumRamp);
      SwingTo(true);
      return state_.Go(State::pendulum);
    case State::pendulum:
      return Swing();
    case State::exitPendulum:
      frame_.motor->RequestAxisReset(0);
      return state_.Go(State::stopped);
    case State::enterFollow:
      return EnterFollowMode();
    case State::moveToStart:
      return MoveToStart();
    case State::waitMoveToStart:
      return WaitAtStart();
    case State::begin:
      returnSpeed_ = WholePart(frame_.returnSpeed);
      SetOff(IsPulledForward());
      if (IsModeLeft(rollFollows)) state_.Go(State::stopped);
      return;
    case State::follow:
      return Follow();
    case State::limitReachedMin:
      return WaitAtMinimum();
    case State::limitReachedMax:
      return ReturnFromMaximum();
    case State::exitingLimits:
      SetOff(axis_.homeInput == 0 && axis_.position > lowestPosition);
      if (IsModeLeft(rollFollows)) state_.Go(State::softStop);
      return;
    case State::softStop:
      return StopSoftly();
  }
}

/// A stop ends the request to go to the start, which would wait for the belt to stand and then move the roll
/// by itself.
void RollModes::EndStartRequestWithStop() {
  if (words.followStartRequest == 0) startMandate_ = {};
  if (!startMandate_.Holds() || RollFrame::IsHalted()) words.followStartRequest = 0;
}

// Without a mode

void RollModes::Rest() {
  constexpr int delayMs = 300;
  edgeUnit_.EnableController();
  edgeUnit_.ClearIntegral();
  edgeUnit_.FollowMedia();
  const bool jogs = frame_.motor->IsJogging(0);
  if (!jogs && !frame_.motor->IsMoving(0) && !CurrentJob.isAtWork) edgeUnit_.FollowButtons();
  power_ = MediaIsFed() || CurrentJob.isAtWork;

  const std::uint8_t mode = words.activeMode;
  const bool isActive = mode == rollPendulum || mode == rollFollows;
  // A halted motor would not keep the jog to which the gateway gives its speeds.
  const bool isHalted = Plotter.media.halt != 0 || Plotter.emergencyHalt != 0 || axis_.fault != 0;
  if (isActive && !isHalted && state_.HasLasted(delayMs)) {
    state_.Go(mode == rollPendulum ? State::enterPendulum : State::enterFollow);
  }
  SetLimits(MinRange(), MaxRange());
  JogByButtons(jogs);
}

void RollModes::JogByButtons(bool jogs) {
  constexpr std::int32_t speed = 500;
  if (jogsByButton_ && Plotter.buttons.rollForward != 0 && axis_.position < MaxRange()) {
    Jog(true, directionForward, speed, gentleRamp);
  } else if (jogsByButton_ && Plotter.buttons.rollReverse != 0) {
    Jog(true, directionReverse, speed, gentleRamp);
  } else if (jogs) {
    SetStoppingRamp();
    Jog(false, keepValue, keepValue, keepValue);
  }
}

// The pendulum

void RollModes::Swing() {
  if (IsModeLeft(rollPendulum)) return state_.Go(State::exitPendulum);
  const std::int32_t position = axis_.position;
  if (swingsToMaximum_ ? position > MaxRange() - Parm("Motion.PressureRoll.StopMargin").GetInt()
                       : position < MinRange() + Parm("Motion.PressureRoll.StartMargin").GetInt()) {
    SwingTo(!swingsToMaximum_);
  } else if (!frame_.motor->IsMoving(0)) {
    state_.Go(State::enterPendulum);
  }
}

void RollModes::SwingTo(bool maximum) {
  constexpr std::int32_t clearance = 50, fullSpeed = 2000;
  swingsToMaximum_ = maximum;
  frame_.driver.Move(moveAbsolute, maximum ? MaxRange() - clearance : MinRange() + clearance,
                     Parm("Motion.PressureRoll.PendulumSpeed").GetInt() * fullSpeed / 100, pendulumRamp,
                     pendulumRamp, keepValue);
}

// Following the belt

void RollModes::EnterFollowMode() {
  constexpr int standstill = 20, resultMul = 4;
  source_ = fixed;
  fixedSpeed_ = 0;
  followingMandate_ = {};
  edgeUnit_.EnableController();
  if (std::abs(std::int64_t{axis_.speed}) < standstill && frame_.BeltSpeed() < standstill) {
    // Within limits the drive would make a move of the jog, whose speed the gateway cannot set.
    SetLimits(0, 0);
    Jog(true, directionReverse, 0, followRamp);
    SetWords(*delta_, {{"result_mul", Reduction() * hundredths}});
    delta_->WriteParameter(resultMul);
    edgeUnit_.FollowMedia();
    tuner_.BeginHere();
    state_.Go(words.followStartRequest != 0 ? State::moveToStart : State::waitMoveToStart);
  }
  if (IsModeLeft(rollFollows)) state_.Go(State::stopped);
}

void RollModes::MoveToStart() {
  constexpr double startMm = 122;
  if (axis_.position <= startMm * RollFrame::unitsPerMm) {
    Hold();
    return state_.Go(State::waitMoveToStart);
  }
  if (RollFrame::IsHalted()) {
    words.followStartRequest = 0;
    return state_.Go(State::stopped);
  }
  SetRamps(gentleRamp);
  compensation_ = -axis_.moveSpeed;
  Select(fixed);
  LimitReturn();
  if (state_.Is(State::softStop)) words.followStartRequest = 0;
}

void RollModes::WaitAtStart() {
  constexpr int standstill = -5;
  if (axis_.speed > standstill) {
    SetRamps(followRamp);
    words.followStartRequest = 0;
    tuner_.BeginHere();
    state_.Go(State::begin);
  }
  if (IsModeLeft(rollFollows)) state_.Go(State::stopped);
}

void RollModes::SetOff(bool mayFollow) {
  AllowReturn(IsPulledForward());
  Select(belt);
  if (!mayFollow) return;
  edgeUnit_.FollowMedia();
  state_.Go(State::follow);
}

void RollModes::Follow() {
  if (MachineState == MachineStateCode::ready && axis_.refDone != 0) Regulate();
  if (IsAtMinimum()) edgeUnit_.FollowMedia();
  if (axis_.position > MaxRange()) {
    edgeUnit_.FollowMedia();
    state_.Go(State::limitReachedMax);
    frame_.driver.Log(logAlways, "Moving Roll pos over Introduction.Range.Max ");
  }
  if (IsModeLeft(rollFollows)) state_.Go(State::softStop);
}

void RollModes::Regulate() {
  constexpr std::int32_t backFromLimit = -600, aboveBeltJog = 10;
  Source source = belt;
  if (axis_.position > MaxRange()) {
    compensation_ = backFromLimit;
    SetRamps(limitRamp);
    frame_.driver.Log(logAlways, "MovingRoll Max limit reached: return speed=%d", backFromLimit);
    source = fixed;
  }

  const bool isAdvancing = frame_.belt->IsMoving(0) && !CurrentJob.slowFeed;
  tuner_.Tune(isAdvancing);

  // The roll stands while the belt jogs: the return speed lies above the belt's, so that the difference is
  // below 0, where AllowReturn cuts it off.
  const bool beltJogs = frame_.belt->IsJogging(0);
  const std::int64_t beltJogSpeed =
      std::int64_t{frame_.belt->axes[0].jogSpeed} * speedRatio_ / RollFrame::fine;
  returnSpeed_ =
      WholePart(beltJogs ? static_cast<double>(beltJogSpeed + aboveBeltJog) : frame_.returnSpeed.load());
  AllowReturn(!beltJogs);
  if (beltJogs) SetStoppingRamp();

  Select(IsAtMinimum() ? KeepFromMinimum(source, isAdvancing) : source);
}

RollModes::Source RollModes::KeepFromMinimum(Source source, bool isAdvancing) {
  if (compensation_ < 0) {
    SetStoppingRamp();
  } else if (isAdvancing) {
    SetRamps(followRamp);
    edgeUnit_.FollowMedia();
    return source;
  } else {
    AllowReturn(false);
  }
  compensation_ = 0;
  return fixed;
}

void RollModes::ReturnFromMaximum() {
  if (!IsAtMinimum()) return LimitReturn();
  SetStoppingRamp();
  Hold();
  state_.Select(State::limitReachedMin);
}

void RollModes::WaitAtMinimum() {
  constexpr int standstill = -15;
  if (axis_.speed <= standstill) return LimitReturn();
  SetRamps(followRamp);
  AllowReturn(false);
  state_.Go(State::exitingLimits);
}

void RollModes::LimitReturn() {
  if (!state_.HasLasted(longestReturnMs)) return;
  state_.Go(State::softStop);
  frame_.Raise(RollFrame::toMinimumTimeout);
}

void RollModes::StopSoftly() {
  constexpr int standstill = 3, longestMs = 5000;
  axis_.jogAcc = gentleRamp;
  SetStoppingRamp();
  // After a stop the belt stands at once, and the roll would go on over it.
  if (!followingMandate_.Holds()) axis_.jogDec = followRamp;
  Hold();
  if (axis_.haltInput != 0 || std::abs(std::int64_t{axis_.speed}) < standstill) {
    state_.Go(State::stopped);
    words.followStartRequest = 0;
  } else if (state_.HasLasted(longestMs)) {
    state_.Go(State::stopped);
    frame_.driver.Log(logAlways, "TimeOutSpeedZero mot_speed=%d comp_speed=%d mr_select=%d",
                      axis_.speed.load(), compensation_.load(), source_.load());
    frame_.Raise(RollFrame::softStopTimeout);
  }
}

// The motor and its blocks

void RollModes::Jog(bool on, int direction, std::int32_t speed, std::int32_t ramp) {
  fixedSpeed_ = on ? speed : 0;
  source_ = fixed;
  frame_.driver.Jog(on, direction, speed, ramp, ramp);
}

void RollModes::Select(Source source) {
  frame_.readings.rollSpeed = WholePart(axis_.speed * RollFrame::mmPerRevolution / 1000);
  frame_.readings.selectorMode = source;
  if (source == fixed) fixedSpeed_ = compensation_.load();
  source_ = source;
  edgeUnit_.TakeReturnSpeed();
}

void RollModes::Hold() {
  compensation_ = 0;
  Select(fixed);
}

void RollModes::SetLimits(std::int32_t lowest, std::int32_t highest) {
  frame_.driver.axes[0].minPosition = lowest;
  frame_.driver.axes[0].maxPosition = highest;
}

void RollModes::SetRamps(std::int32_t ramp) {
  axis_.jogAcc = axis_.jogDec = ramp;
}

void RollModes::SetStoppingRamp() {
  axis_.jogDec = WholePart(9000 * frame_.returnSpeed / 1200);  // from the return speed it stands in 0.13 s
}

void RollModes::AllowReturn(bool allowed) {
  lowestSpeed_ = allowed ? std::numeric_limits<std::int32_t>::min() : 0;
}

bool RollModes::IsAtMinimum() const {
  return axis_.homeInput != 0 || axis_.position < lowestPosition;
}
