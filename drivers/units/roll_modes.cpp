#include "drivers/units/roll_modes.h"

#include <algorithm>
#include <cstdlib>
#include <limits>

#include "model/parameters.h"
#include "model/words/job_state.h"
#include "model/words/plotter_words.h"
#include "model/words/shared_variables.h"

namespace {

auto& words = Plotter.introduction;

// In rpm per second. `followRamp` is steep enough for the roll to keep up with the belt. With `limitRamp` the
// roll turns back when it has passed the maximum of its range.
constexpr std::int32_t gentleRamp = 3000, pendulumRamp = 6000, limitRamp = 16'000, followRamp = 48'000;

/// The longest time for which the roll may go back to its start or its minimum.
constexpr int longestReturnMs = 30'000;
/// The targets of the pendulum lie this far before the ends of the roll's range, in units of the motor's
/// position.
constexpr std::int32_t clearance = 50;
/// The block `delta_` takes the factor of Reduction() as a fraction with this denominator.
constexpr int hundredths = 100;

// The settings of the roll. The range is in units of the motor's position.

std::int32_t MinRange() {
  return Parm("Motion.PressureRoll.MinRange").GetInt();
}
std::int32_t MaxRange() {
  return Parm("Motion.PressureRoll.MaxRange").GetInt();
}
/// Returns the factor that turns the speed of the belt's motor into that of the roll's motor.
double SpeedRatio() {
  return Parm("Motion.PressureRoll.Kspeed").GetDouble();
}
/// Returns a factor that corrects the speed with which the roll follows the belt.
double Reduction() {
  return Parm("Motion.PressureRoll.AccDecReduction").GetDouble();
}

/// Returns true unless this mode is both selected and active.
bool IsModeOver(MovingRollMode mode) {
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
  // The block's other value, "value2", is not bound: it is the return speed, with which the roll goes back
  // while the belt stands. This class writes it.
  delta_->BindInput("value1", frame_.belt->GetIoAddress("Actual speed"));
  // The block computes (speed of the belt's motor * SpeedRatio - return speed) * Reduction. It takes each
  // factor as a fraction of two whole numbers.
  speedRatio_ = WholePart(SpeedRatio() * RollFrame::fine);
  SetWords(*delta_, {{"value1_mul", speedRatio_},
                     {"value1_div", RollFrame::fine},
                     {"result_mul", Reduction() * hundredths},
                     {"result_div", hundredths}});
  // At a speed below 0 the roll goes back. It may do so only once it follows the belt, so until then the
  // block's result does not fall below 0.
  AllowReturn(false);
  // The block `select_` passes one of two speeds on to the roll's motor: "value[0]" is a fixed speed, which
  // this class writes, and "value[1]" the one that follows the belt.
  select_->BindInput("value[1]", delta_->GetIoAddress("result"));
  select_->BindOutput(frame_.motor->GetIoAddress("Jog speed"), "result");
}

void RollModes::Step() {
  const auto& buttons = Plotter.buttons;
  jogsByButton_ =
      button_.MayMove(buttons.rollForward != 0 || buttons.rollReverse != 0, RollFrame::IsHalted());
  frame_.readings.modeState = static_cast<int>(state_.Get());
  // This class and RollReturnSpeed see by `compensation_` whether the roll is to go forward or back. But a
  // roll that follows the belt usually gets the speed that the gateway computes. The two can differ, because
  // the gateway also applies `Reduction` to the return speed.
  compensation_ = WholePart(frame_.BeltSpeed() * SpeedRatio() * Reduction() - frame_.returnSpeed);
  // A stop ends the following. But after some stops, such as that of a cover of the carriage, the belt still
  // finishes its advance. Then it takes the roll along.
  const bool isTakenAlong = state_.Is(State::follow) && IsPulledForward();
  if (IsFollowing() && !followingMandate_.Holds() && !isTakenAlong) state_.Go(State::softStop);
  // From the state `moveToStart` on the roll follows the belt by the jog that EnterFollowMode has begun. A
  // fault, a halt, a move or a homing ends this jog. Then `Rest` begins the mode anew, if it is still active.
  const bool needsJog = state_.Get() >= State::moveToStart;
  if (needsJog && !(frame_.motor->IsJogging(0) && axis_.refDone != 0)) state_.Go(State::stopped);
  EndStartRequestWithStop();
  switch (state_.Get()) {
    case State::stopped:
      return Rest();
    case State::enterPendulum:
      if (IsPendulumOver()) return state_.Go(State::exitPendulum);
      SetRamps(pendulumRamp);
      SwingTo(true);
      return state_.Go(State::pendulum);
    case State::pendulum:
      return Swing();
    case State::exitPendulum:
      // The reset stops the move that is under way.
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
      // The roll stands in this state, so it need not be stopped softly.
      if (IsModeOver(rollFollows)) state_.Go(State::stopped);
      return;
    case State::follow:
      return Follow();
    case State::limitReachedMin:
      return WaitAtMinimum();
    case State::limitReachedMax:
      return ReturnFromMaximum();
    case State::exitingLimits:
      // The roll follows the belt again when it has left its minimum.
      SetOff(axis_.homeInput == 0 && axis_.position > lowestPosition);
      if (IsModeOver(rollFollows)) state_.Go(State::softStop);
      return;
    case State::softStop:
      return StopSoftly();
  }
}

/// A request to go to the start waits until the belt stands, and then moves the roll by itself. So the
/// request must not outlast a stop.
void RollModes::EndStartRequestWithStop() {
  // Without a request each cycle takes a new mandate. Once there is a request, the next stop ends the
  // mandate, and with it the request.
  if (words.followStartRequest == 0) startMandate_ = {};
  if (!startMandate_.Holds() || RollFrame::IsHalted()) words.followStartRequest = 0;
}

// Without a mode

void RollModes::Rest() {
  constexpr int delayMs = 300;  // for which the roll waits before it enters an active mode
  // The E+L unit has a motor of its own, which can follow the media even while the moving roll rests. With
  // "Motion.EL.WithGrip" this motor gets its speed from the tension controller, so the controller has to be
  // on.
  edgeUnit_.EnableController();
  edgeUnit_.ClearIntegral();  // only for what the monitors show
  edgeUnit_.FollowMedia();
  // While no job is at work and the motor of the roll is idle, the E+L unit's own buttons can jog the unit's
  // motor.
  const bool turns = frame_.motor->IsJogging(0) || frame_.motor->IsMoving(0);
  if (!turns && !CurrentJob.isAtWork) edgeUnit_.FollowButtons();
  // The roll's motor keeps its power during a feed or job.
  power_ = MediaIsFed() || CurrentJob.isAtWork;

  SetLimits(MinRange(), MaxRange());
  JogByButtons();

  const std::uint8_t mode = words.activeMode;
  // Only a homed roll follows the belt. Any other would run onto its limit switches, because its place is not
  // known. The pendulum needs no such condition: its first move fails with an error that asks for a homing.
  const bool isActive = mode == rollPendulum || (mode == rollFollows && axis_.refDone != 0);
  // To follow the belt, the motor has to jog all the time. A halted motor would end this jog, so no mode
  // begins while the motor is halted.
  const bool isHalted = Plotter.media.halt != 0 || Plotter.emergencyHalt != 0 || axis_.fault != 0;
  // A mode also waits until the jog of a button or a homing has ended, because the drive would otherwise go
  // on with that motion in the name of the mode.
  if (!isActive || isHalted || !IsMotorIdle()) return state_.ResetTimer();
  if (!state_.HasLasted(delayMs)) return;
  // A drive that a limit switch has stopped shows no fault, but refuses each motion until it is reset.
  frame_.motor->ResetFault();
  state_.Go(mode == rollPendulum ? State::enterPendulum : State::enterFollow);
}

void RollModes::JogByButtons() {
  constexpr std::int32_t speed = 500;  // rpm
  const auto& buttons = Plotter.buttons;
  // Rest, which calls this function, has set the limits of the range. They end the jog of a homed roll at
  // either end. A roll that is not homed, or has no range, has no limits in its drive. So its jog ends here:
  // forward at the maximum, and back at the home switch.
  const bool hasLimits = axis_.refDone != 0 && MinRange() != MaxRange();
  const bool isAtStart = !hasLimits && axis_.homeInput != 0;
  // The drive takes the limits only when a jog begins. So a button never takes over the jog that a mode has
  // left behind, which has no limits. That jog ends first.
  const bool isIdle = IsMotorIdle();
  isJogOfButton_ = isJogOfButton_ && !isIdle;
  const bool mayJog = jogsByButton_ && (isIdle || isJogOfButton_);
  const bool goesForward = mayJog && buttons.rollForward != 0 && axis_.position < MaxRange();
  const bool goesBack = mayJog && !goesForward && buttons.rollReverse != 0 && !isAtStart;
  // The drive carries a jog with limits out as a move, and needs no speed from the gateway then. After a jog
  // without limits the drive obeys the gateway's speed whenever it has power, even before the next motion
  // begins. So the gateway gets a speed only during a jog without limits.
  fixedSpeed_ = hasLimits ? 0 : goesForward ? speed : goesBack ? -speed : 0;
  source_ = fixed;
  if (goesForward || goesBack) {
    isJogOfButton_ = true;
    frame_.driver.Jog(true, goesForward ? directionForward : directionReverse, speed, gentleRamp, gentleRamp);
  } else if (frame_.motor->IsJogging(0)) {
    SetStoppingRamp();
    frame_.driver.Jog(false, keepValue, keepValue, keepValue, keepValue);
  }
}

// The pendulum

bool RollModes::IsPendulumOver() const {
  // A homing begins only when the present move has ended. But the pendulum always goes on with its next move,
  // so it has to give way.
  return IsModeOver(rollPendulum) || frame_.motor->IsRequested(0, TWFmotion::home);
}

void RollModes::Swing() {
  if (IsPendulumOver()) return state_.Go(State::exitPendulum);
  const std::int32_t position = axis_.position;
  // At each end of the range the roll turns round as soon as it is within a margin, whose width is a setting.
  // SwingTo sends it to a target `clearance` before the end, so the margin has to be wide enough for this
  // target. Otherwise a roll at its maximum would never turn round, because a pendulum that begins anew goes
  // to the maximum first.
  const auto margin = [](ParmHandle setting) { return std::max(Parm(setting).GetInt(), 2 * clearance); };
  if (swingsToMaximum_ ? position > MaxRange() - margin("Motion.PressureRoll.StopMargin")
                       : position < MinRange() + margin("Motion.PressureRoll.StartMargin")) {
    SwingTo(!swingsToMaximum_);
  } else if (!frame_.motor->IsMoving(0)) {
    // The move has ended before the roll was there, so the pendulum begins anew.
    state_.Go(State::enterPendulum);
  }
}

void RollModes::SwingTo(bool maximum) {
  constexpr std::int32_t fullSpeed = 2000;  // rpm, at a "PendulumSpeed" of 100 %
  swingsToMaximum_ = maximum;
  frame_.driver.Move(moveAbsolute, maximum ? MaxRange() - clearance : MinRange() + clearance,
                     Parm("Motion.PressureRoll.PendulumSpeed").GetInt() * fullSpeed / 100, pendulumRamp,
                     pendulumRamp, keepValue);
}

// Following the belt

void RollModes::EnterFollowMode() {
  constexpr int standstill = 20;  // rpm; a slower motor counts as standing
  constexpr int resultMul = 4;    // the place of "result_mul" among the parameters of the block
  source_ = fixed;
  fixedSpeed_ = 0;
  followingMandate_ = {};        // takes a new mandate: the next stop ends it, and with it the following
  edgeUnit_.EnableController();  // switches on the tension controller of the E+L unit
  // A belt that runs in reverse counts as standing too: in the state `begin` the roll does not follow it.
  const bool stands = std::abs(std::int64_t{axis_.speed}) < standstill && frame_.BeltSpeed() < standstill;
  // While this function waits for the belt, somebody may have sent the roll to a position or homed it.
  if (stands && IsMotorIdle()) {
    // A drive with software limits would carry the jog out as a move, whose speed the gateway cannot set. So
    // the drive gets this one jog without limits. The limits are set again right afterwards, for whoever
    // sends the roll to a position later.
    SetLimits(0, 0);
    // The jog begins with speed 0, so the direction given here does not matter. Later the gateway gives the
    // motor its speed and, by the sign, its direction.
    frame_.driver.Jog(true, directionReverse, 0, followRamp, followRamp);
    SetLimits(MinRange(), MaxRange());
    // The parameter of `Reduction` may have changed since the block was put on the gateway.
    SetWords(*delta_, {{"result_mul", Reduction() * hundredths}});
    delta_->WriteParameter(resultMul);
    edgeUnit_.FollowMedia();
    // This notes a first place for the tuning of the return speed. The roll may still move before it follows
    // the belt, so WaitAtStart replaces this place by the one where the roll really begins.
    tuner_.BeginHere();
    // If `followStartRequest` asks for it, the roll first goes to a certain place. Otherwise it begins to
    // follow the belt where it is.
    state_.Go(words.followStartRequest != 0 ? State::moveToStart : State::waitMoveToStart);
  }
  // If the mode is over already, the roll goes back to the state `stopped`. There the function Rest also ends
  // the jog that may have just begun.
  if (IsModeOver(rollFollows)) state_.Go(State::stopped);
}

void RollModes::MoveToStart() {
  constexpr double startMm = 122;  // the start is this far from the roll's position 0
  if (axis_.position <= startMm * RollFrame::unitsPerMm) {
    Hold();
    return state_.Go(State::waitMoveToStart);
  }
  if (RollFrame::IsHalted()) {
    // The roll need not go to its start any more. In the state `stopped`, the function Rest ends its jog.
    words.followStartRequest = 0;
    return state_.Go(State::stopped);
  }
  // The roll's motor is already jogging. Its jog now gets the usual speed for moves, with a minus, because
  // the roll has to go back. Step computes `compensation_` anew in each cycle, so it has to be set here each
  // time.
  SetRamps(gentleRamp);
  compensation_ = -axis_.moveSpeed;
  Select(fixed);  // has the motor turn at the speed in `compensation_`
  LimitReturn();
  // LimitReturn enters the state `softStop` when the way back has taken too long. The request to go to the
  // start is then over.
  if (state_.Is(State::softStop)) words.followStartRequest = 0;
}

void RollModes::WaitAtStart() {
  constexpr int standstill = -5;  // rpm; the speed of a roll that still goes back is lower
  if (axis_.speed > standstill) {
    SetRamps(followRamp);
    words.followStartRequest = 0;
    // The return speed, with which the roll goes back while the belt stands, is later tuned by how far the
    // roll has drifted from here.
    tuner_.BeginHere();
    state_.Go(State::begin);
  }
  // If the mode is over already, the roll goes back to the state `stopped`. There the function Rest ends the
  // jog that EnterFollowMode has begun.
  if (IsModeOver(rollFollows)) state_.Go(State::stopped);
}

void RollModes::SetOff(bool mayFollow) {
  // A roll that the belt does not pull must not go back either, so it stands. Once the belt pulls the roll,
  // the roll may also go back, as it has to in the state `follow`.
  AllowReturn(IsPulledForward());
  // With `belt` the gateway computes the roll's speed from that of the belt.
  Select(belt);
  if (!mayFollow) return;
  edgeUnit_.FollowMedia();
  state_.Go(State::follow);
}

void RollModes::Follow() {
  // The belt also advances in maintenance, in test prints. So the roll is kept within its range whatever the
  // state of the machine is.
  Regulate();
  // The motor of the E+L unit has been set to follow the media since the state `follow` began. When the roll
  // is at an end of its range, FollowMedia also takes over what has changed in the unit's settings since
  // then.
  if (IsAtMinimum()) edgeUnit_.FollowMedia();
  if (axis_.position > MaxRange()) {
    edgeUnit_.FollowMedia();
    state_.Go(State::limitReachedMax);
    frame_.driver.Log(logAlways, "Moving Roll pos over Introduction.Range.Max ");
  }
  if (IsModeOver(rollFollows)) state_.Go(State::softStop);
}

void RollModes::Regulate() {
  constexpr std::int32_t backFromLimit = -600, aboveBeltJog = 10;  // rpm
  Source source = belt;
  // A roll beyond its maximum does not follow the belt any more, but goes back at a fixed speed. With the
  // source `fixed`, Select gives the motor the speed in `compensation_`.
  if (axis_.position > MaxRange()) {
    compensation_ = backFromLimit;
    SetRamps(limitRamp);
    frame_.driver.Log(logAlways, "MovingRoll Max limit reached: return speed=%d", backFromLimit);
    source = fixed;
  }

  // The slow feed after a job's last swathe does not count as an advance.
  const bool isAdvancing = frame_.belt->IsMoving(0) && !CurrentJob.slowFeed;
  tuner_.Tune(isAdvancing);

  // The roll goes forward with an advance, but is to stand while the belt jogs, as in a feed. So it gets a
  // return speed above the belt's speed. Its own speed would then be below 0, and AllowReturn makes that 0.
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
    // The roll would go back further, so it is stopped.
    SetStoppingRamp();
  } else if (isAdvancing) {
    // The belt pulls the roll forward, away from the minimum.
    SetRamps(followRamp);
    edgeUnit_.FollowMedia();
    return source;
  } else {
    // The belt runs, but makes no advance. For example, it jogs. The roll then stays where it is.
    AllowReturn(false);
  }
  // With the fixed speed 0 the roll stands.
  compensation_ = 0;
  return fixed;
}

void RollModes::ReturnFromMaximum() {
  // Regulate has sent the roll back at a fixed speed. If the roll does not get to its minimum in time,
  // LimitReturn ends the mode.
  if (!IsAtMinimum()) return LimitReturn();
  SetStoppingRamp();
  Hold();
  // In the next state the roll still has to come to a stand. That belongs to its way back, so the time for
  // the way back has to run on: `Select` does not reset it, as `Go` would.
  state_.Select(State::limitReachedMin);
}

void RollModes::WaitAtMinimum() {
  constexpr int standstill = -15;  // rpm; the speed of a roll that still goes back is lower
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
  constexpr int standstill = 3;    // rpm
  constexpr int longestMs = 5000;  // for the roll to stop
  axis_.jogAcc = gentleRamp;
  SetStoppingRamp();
  // After a stop the belt stands at once. With the usual ramp the roll would still go on over the belt.
  if (!followingMandate_.Holds()) axis_.jogDec = followRamp;
  Hold();
  // A motor whose driver reports a halt (`haltInput`) counts as standing, whatever its speed.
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

bool RollModes::IsMotorIdle() const {
  // A released jog does not count as requested any more, but goes on until the motor stands. Until then the
  // axis has no outcome.
  return !frame_.motor->IsBusy(0) && frame_.motor->Outcome(0).has_value();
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
  // From the return speed the motor stands in 0.13 s.
  axis_.jogDec = WholePart(9000 * frame_.returnSpeed / 1200);
}

void RollModes::AllowReturn(bool allowed) {
  lowestSpeed_ = allowed ? std::numeric_limits<std::int32_t>::min() : 0;
}

bool RollModes::IsAtMinimum() const {
  return axis_.homeInput != 0 || axis_.position < lowestPosition;
}
