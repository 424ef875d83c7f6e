// This file holds the settings of a servo drive, what the driver does while the axis is idle, and the
// steps that all motions have in common.

#include "drivers/drives/servo_drive.h"
#include "frameworklib/automation/bus/bus.h"
#include "model/codes/error_flags.h"

#include <algorithm>
#include <string>
#include <utility>

using namespace cia402;

namespace {

/// The time-out in ms of an axis whose configuration sets none.
constexpr int usualTimeout = 90'000;
/// The longest time in ms until a drive has its power and shows the operating mode of the motion.
constexpr int longestPowerUp = 10'000;
/// A time in ms that is added to the value of "PowerTimeout". When the drive has not shown after this sum
/// that its power is off, the program waits no longer.
constexpr int powerOffMargin = 1500;
/// The longest time in ms for which the reset of a fault is ordered.
constexpr int longestResetMs = 100;

/// A motor below this speed counts as standing.
constexpr int creepingRpm = 10;

/// Returns the names of the states as one text, with a comma after each.
[[nodiscard]] std::string NamesOf(std::span<const ServoDrive::State> states) {
  std::string names;
  for (const ServoDrive::State& state : states) (names += state.name) += ',';
  return names;
}

}  // namespace

ServoDrive::ServoDrive(std::string_view name, int id, std::string_view address, std::uint8_t nodeOptions,
                       const Make& make)
    : FieldDriver(name, id, address, nodeOptions),
      make_(make),
      scalingUnits_(make.unitsPerRevolution),
      state_(Name(), NamesOf(make.states)) {
  UseAxis(0);
  axis_.timeout = usualTimeout;
}

void ServoDrive::RegisterFaults(std::span<const TWFerrorRow> faults, unsigned moreFlags) {
  // This general text is for codes that `faults` lacks. "$u" stands for the driver's name, "|" begins a new
  // line, and the words between < and > are translated.
  RegisterErrors("$u|<Driver error>", {});
  for (const TWFerrorRow& row : faults) {
    RegisterError1(errorDriver, row.subCode, row.text,
                   (row.flags != 0 ? row.flags : errorNeedsRestart) | moreFlags);
  }
}

bool ServoDrive::SetConfig(std::string_view name, TWFvalues values) {
  // "AdjustJogSpeed" and "HomePosition" are for the running axis: the first changes the speed of a jog, and
  // the second requests a homing. The other rows are settings for the machine's configuration.
  static constexpr ConfigKey keys[] = {
      {"AdjustJogSpeed", Member<&ServoDrive::SetJogStep>},
      {"ConfigFile", [](ServoDrive& self, std::string_view file) { self.dictionary_.file = file; }},
      {"EncoderScaling",
       [](ServoDrive& self, std::int32_t revolutions, std::int32_t units) {
         self.scalingRevolutions_ = revolutions;
         self.scalingUnits_ = units;
       }},
      {"PowerTimeout", Member<&ServoDrive::powerTimeout_>},
      {"MillimetersPerRound", Member<&ServoDrive::millimetersPerRound_>},
      {"HomePosition",
       [](ServoDrive& self, std::int32_t position) { self.HomeOnTheSpot({.position = position}); }},
  };
  return ConfigureOrIgnore(keys, name, values);
}

ServoDrive::Scaling ServoDrive::GetScaling() const {
  const Scaling scaling{scalingRevolutions_, scalingUnits_};
  return scaling.revolutions != 0 && scaling.units != 0 ? scaling : Scaling{1, make_.unitsPerRevolution};
}

int ServoDrive::TakeEncoderRefresh() {
  encoderRefresh_ = axis_.encoderRefresh;
  return encoderRefresh_ * timerUnitsPerMs;
}

void ServoDrive::Unload() {
  // A gateway that has lost one node keeps the other nodes going. But the cycle has ended, so this drive gets
  // no further orders, and its motor might go on turning until the buses are disconnected. The quick stop
  // uses the motor's power. Without power the motor would coast, or its brake would have to catch it.
  if (device && TheBus.PendingError().code != 0) {
    // Clearing the bit `noQuickStop` orders the quick stop. Without the other two bits the drive gets no
    // second order together with it. TWFauto sends this control word before it disconnects the buses.
    ChangeControl(0, control::noQuickStop | control::start | control::resetFault);
  }
}

void ServoDrive::ResetFaultAtStart() {
  constexpr int lookEveryMs = 5;
  // The fault is reset by the rising edge of this bit.
  Write(object::controlWord, control::resetFault);
  const std::int64_t end = plat::ticks_ms() + longestResetMs;
  constexpr unsigned troubles = status::fault | status::error;
  while ((ReadNumber(object::statusWord).value_or(0) & troubles) != 0 && plat::ticks_ms() < end) {
    plat::sleep_ms(lookEveryMs);
  }
  // The bit goes off again, so that the next reset has a rising edge, too.
  Write(object::controlWord, control::off);
}

void ServoDrive::ShowSwitches(std::uint32_t inputs, const Switches& switches) {
  axis_.homeInput = (inputs & switches.home) != 0;
  axis_.posLimit = (inputs & switches.positiveLimit) != 0;
  axis_.negLimit = (inputs & switches.negativeLimit) != 0;
}

// The cycle

void ServoDrive::Process() {
  if (Logs(logWords)) LogChanges();
  KeepEncoderRefresh();
  FollowResetRequest();
  // OrderMode needs to know whether the drive has shown the mode that was ordered last, even if only for a
  // moment. So this is noted in each cycle.
  wasModeShown_ = wasModeShown_ || IsModeShown();
  // No motion begins while the drive is being switched off. A drive that got its power back before it noticed
  // the loss could go on with its last motion.
  if (isSwitchingOff_) return WaitForPowerOff();
  if (GetPhase() != Phase::idle) return axis_.fault != 0 ? EndByFault() : Step();
  if (ResetFaultIfDue()) {
    // A drive can also need a reset without a fault, for example when a limit switch has stopped the motor.
    // During such a reset the power of the idle axis is switched as usual.
    if (axis_.fault == 0) KeepIdlePower();
    return;
  }
  // While the axis's word `isHeldBack` is set, no request may begin, so that a driver with two motors can
  // start both together. NextRequest is called nevertheless, because it also ends the requests that were
  // withdrawn.
  const std::optional<Request> next = NextRequest(0);
  const bool begins = next && axis_.isHeldBack == 0 && !RefuseIfHalted(*next);
  begins ? Begin(*next) : KeepIdlePower();
}

bool ServoDrive::ResetFault() {
  isResetAsked_ = true;
  return true;
}

bool ServoDrive::NeedsReset() const {
  return axis_.fault != 0 || Shows(status::error) || HasStoppedItself();
}

bool ServoDrive::HasStoppedItself() const {
  // The drive has power, and shows a quick stop that the program has not ordered.
  return Shows(status::enabled) && !Shows(status::noQuickStop) && (Control() & control::noQuickStop) != 0;
}

void ServoDrive::FollowResetRequest() {
  // The plain look comes first, so that the exchange is made only when a reset was asked for.
  if (isResetAsked_ && isResetAsked_.exchange(false)) {
    isResetDue_ = true;
    soundTime_.Reset();
  }
  // The reset may be the answer to an emergency message, which can come before the status that shows the
  // fault. So the drive has to look sound for a while before the reset is forgotten.
  if (isResetDue_ && soundTime_.TickIfEnabled(!NeedsReset(), longestDelayMs)) isResetDue_ = false;
}

bool ServoDrive::ResetFaultIfDue() {
  const bool isUnderWay = (Control() & control::resetFault) != 0;
  if (!isUnderWay) {
    // A reset that the drive does not need stays due for now. FollowResetRequest forgets it after a while.
    if (!isResetDue_ || !NeedsReset()) return false;
    // A drive with a fault gets no power during the reset. After any other error it keeps its power, because
    // the motor may be holding the heads up.
    axis_.fault != 0 ? SetControl(control::resetFault) : ChangeControl(control::resetFault);
    resetTime_.Start();
  }
  // The reset goes on until the drive shows that it has worked, or until its time is over. If another reset
  // is asked for meanwhile, this one serves for both.
  isResetDue_ = false;
  if (NeedsReset() && resetTime_.ElapsedMs() < longestResetMs) return true;
  // If the drive still has its fault, the next motion fails in its first cycles (EndByFault).
  ChangeControl(0, control::resetFault);
  return false;
}

bool ServoDrive::RefuseIfHalted(const Request& request) {
  // A jog or torque is held: it lasts until its request is withdrawn. A homing is not refused here, because
  // it may be one on the spot. That turns nothing, but only gives the motor's place a new position, so it may
  // begin during a halt. Begin ends any other homing.
  const bool isHeld = request.motion == TWFmotion::jog || request.motion == TWFmotion::torque;
  if (axis_.halt == 0 || (!isHeld && request.motion != TWFmotion::move)) return false;
  // Only a move raises the error. Tasks repeat a held request in every cycle, and each would raise the error
  // again.
  if (!isHeld) SetError(errorDriverHalted);
  Finish(0, request.ticket, errorDriverHalted);
  return true;
}

void ServoDrive::LogChanges() {
  const auto hasChanged = [](auto& logged, auto now) { return std::exchange(logged, now) != now; };
  const std::int32_t shownMode = Received(make_.received.mode);
  // An unknown mode is logged like modeNone. No mode is below 0, because the byte is read without a sign.
  const int mode = shownMode < modeCount ? shownMode : modeNone;
  const BitNames& names = make_.bitNames[mode];
  if (hasChanged(logged_.status, StatusWord())) LogStatus(names);
  if (hasChanged(logged_.mode, shownMode)) Log(logWords, "OPMODE: %s", modeNames[mode]);
  if (hasChanged(logged_.control, Control())) LogBits(logWords, "CONTROL: ", Control(), names.control);
  if (hasChanged(logged_.currentLimit, currentLimit_)) Log(logRegisters, "I_MAX %d", currentLimit_);
  LogOwnChanges();
}

void ServoDrive::KeepEncoderRefresh() {
  if (axis_.encoderRefresh == encoderRefresh_) return;
  Write(make_.refreshTimer, TakeEncoderRefresh());
  Log(logProgress, "encoder refresh changed to %d ms", encoderRefresh_);
}

bool ServoDrive::OrderMode(Mode mode) {
  constexpr int longestWaitMs = 1000, restMs = 500;
  // The drive has not shown the mode that was ordered last, but still has time for that.
  const bool isModeAwaited = !wasModeShown_ && modeWait_.ElapsedMs() < longestWaitMs;
  // The order stands when the drive shows the mode or still has time to show it. Otherwise the mode is
  // ordered again, for example when the drive has left it by itself.
  if (mode == orderedMode_ && (isModeAwaited || IsModeShown())) return true;
  // Until the drive shows the mode that was ordered last, it shows an older one, which could pass for the
  // answer to a new order.
  if (isModeAwaited) return false;
  if (make_.ordersModeByObject) {
    // A drive whose motor still turns refuses another mode. So after a refusal it is left alone for a while.
    if (isModeRefused_ && modeWait_.ElapsedMs() < restMs) return false;
    modeWait_.Start();  // after a refusal `restMs` counts from here
    const bool hadError = TheBus.PendingError().code != 0;
    isModeRefused_ = !Write(object::mode, mode);
    // A refusal is no error yet, because the drive may take the next order. But an error that was pending
    // before stays.
    if (isModeRefused_ && !hadError) TheBus.DropError(accSdoWriteFailed, device->node);
    if (isModeRefused_) return false;
  } else {
    Send(make_.sent.mode, mode);
  }
  orderedMode_ = mode;
  // An MKT gets the order modeNone before a homing or jog, so that it leaves the mode of its last motion. The
  // drive need not show modeNone, so after it another mode may be ordered at once.
  wasModeShown_ = mode == modeNone;
  modeWait_.Start();  // the time that the drive has to show the mode begins
  return true;
}

void ServoDrive::ReportRefusedMode() {
  if (isModeRefused_) TheBus.SetError(ACC_BUS::KindOf(device->busType), accSdoWriteFailed, 0, device->node);
}

// Power

void ServoDrive::SetControl(unsigned word) {
  // A change of one of these bits switches the drive's power on or off. The drive shows that only some
  // milliseconds later. A motion that begins meanwhile must not trust what the drive still shows of its
  // power, so the order is noted here (see IsPowerStatusNew).
  constexpr unsigned power = control::switchOn | control::enableOperation;
  if (((word ^ Control()) & power) != 0) {
    powerOrder_.Start();
    hasShownPowerOff_ = false;
  }
  Send(make_.sent.control, word);
}

void ServoDrive::KeepIdlePower() {
  // An axis reset (TWFdrv::RequestAxisReset) stops a motion, and resets no fault. An idle axis has no motion,
  // so the axis reset is forgotten.
  axis_.resetRequest = 0;
  const bool wantsPower = axis_.power != 0;
  // An idle axis loses its power when the command Power has been off for the time "PowerTimeout". The timer
  // then begins anew, so this is repeated from time to time, and changes nothing once the drive is off.
  if (powerOffDelay_.TickIfEnabled(!wantsPower, powerTimeout_)) {
    if (OrdersPower()) Log(logFaults, "disable power");
    // Process also calls this function while it resets a drive that shows an error but no fault. The bit for
    // this reset stays.
    return SwitchOff(Control() & control::resetFault);
  }
  // A halt takes the power away without the delay "PowerTimeout". After an emergency the torque is soon cut,
  // and a drive that still has power then raises a fault.
  const bool mustLosePower = axis_.halt != 0 && OrdersPower();
  // Without the command Power the drive now either waits for the end of its delay or is off.
  if (!wantsPower && !mustLosePower) return;
  // A drive with a fault gets no power, whatever the command says. This cannot cut the reset of the fault
  // short, because Process does not call this function during such a reset.
  if (axis_.fault != 0) return SetControl(control::off);
  // This order replaces the whole control word, so it also ends a reset that is under way. Most commands
  // reset the drive again before they begin a motion. A reset that begins later in the halt goes on, because
  // this function then leaves its bit set.
  if (mustLosePower) return SwitchOff(HaltedControl());
  // The command Power is set. It gives the drive power, except during a halt, in which the drive stays
  // without power.
  const unsigned reset = Control() & control::resetFault;
  SetControl(axis_.halt != 0 ? HaltedControl() | reset : Control() | control::enabled);
}

bool ServoDrive::ShowsPower() const {
  return (StatusWord() & (status::switchedOn | status::operationEnabled)) != 0;
}

void ServoDrive::SwitchOff(unsigned control) {
  hadPower_ = ShowsPower();  // WaitForPowerOff needs this
  // There is nothing to wait for when the drive shows no power and was not ordered any. But the end of a
  // motion may already have called this function, and the drive is then still being switched off.
  isSwitchingOff_ = isSwitchingOff_ || hadPower_ || OrdersPower();
  SetControl(control);
  powerOffWait_.Start();
}

void ServoDrive::WaitForPowerOff() {
  // An axis reset (TWFdrv::RequestAxisReset) stops a motion. No motion is under way here, so the reset is
  // forgotten. But when a request already waits, the reset is meant for that request.
  if (!NextRequest(0)) axis_.resetRequest = 0;
  // A drive that showed no power when it was switched off may just have been powering up, and show its power
  // only now. So it is watched for a while.
  if (!ShowsPower() && (hadPower_ || powerOffWait_.ElapsedMs() >= longestDelayMs)) {
    isSwitchingOff_ = false;
    hasShownPowerOff_ = true;
  } else if (powerOffWait_.Tick(std::int64_t{powerTimeout_} + powerOffMargin)) {
    // The next motion must not wait for ever. The setting "PowerTimeout" also lengthens this wait.
    Log(logFaults, "---------------------> disable power timeout");
    isSwitchingOff_ = false;
  }
}

// Every motion

void ServoDrive::Begin(const Request& request) {
  request_ = request;
  // A jog of a referenced axis with software limits is carried out as a move to the limit. IsJogPosition
  // looks only at the request, so here it returns true for every jog.
  const bool isToTheLimit = IsJogPosition() && HasSoftwareLimits() && axis_.refDone != 0;
  // A brand of drive that cannot do the motion has no state for the beginning of such a motion.
  if (!Enter(isToTheLimit ? TWFmotion::move : request.motion, Phase::init)) return Refuse(0, request);
  if (CurrentMotion() == TWFmotion::home) TakeHomePosition();
  if (CurrentMotion() == TWFmotion::move) TakeGoal();
  givenSetPoints_ = 0;
  isModeRefused_ = false;
  // The drive may still show its answer to an order from before this motion. IsPowerStatusNew allows for
  // that.
  hadNewPowerOrder_ = !hasShownPowerOff_ && powerOrder_.ElapsedMs() < longestDelayMs;
  sinceProgress_.Start();
  // A homing that searches for the home switch does not begin during a halt, because it turns the motor. A
  // homing on the spot may begin: it only gives the motor's place a new position.
  if (CurrentMotion() == TWFmotion::home && MustHomingStop()) return EndHalted();
  // A drive with a fault gets no orders. The next cycle ends the motion.
  if (axis_.fault == 0) Step();
}

bool ServoDrive::Enter(TWFmotion motion, Phase phase) {
  const auto found = std::ranges::find_if(
      make_.states, [&](const State& state) { return state.motion == motion && state.phase == phase; });
  if (found == make_.states.end()) return false;
  state_.Go(static_cast<int>(found - make_.states.begin()));
  return true;
}

void ServoDrive::Go(Phase phase) {
  std::ignore = Enter(CurrentMotion(), phase);
}

void ServoDrive::Step() {
  if (CurrentMotion() == TWFmotion::home) return StepHoming();
  if (CurrentMotion() == TWFmotion::move) return StepPositioning();
  FollowHeldRequest();
}

bool ServoDrive::HaltIfAsked() {
  if (!IsHaltAsked()) return false;
  ChangeControl(control::halt);
  Log(logFaults, "Halt raised!");
  AwaitStop(Phase::haltAck);
  return true;
}

void ServoDrive::StepHalt() {
  // When a jog or torque is requested again during the halt, the newer request ends together with this one.
  // Otherwise the motor could start again right after the halt. A newer move is not taken over, and its turn
  // comes after this motion. A homing never gets here, because StepHoming also looks after its halt.
  if (request_.motion != TWFmotion::move) TakeOver(0, request_);
  // A drive that meets a limit switch while it slows down stops by itself, and never shows the halt as done.
  // The motion then ends as soon as the motor hardly turns. The error bit has to be set as well, because the
  // drive may still show for a moment the quick stop that has ended its last motion.
  const bool hasDriveStoppedItself = Shows(status::error) && HasStoppedItself();
  if (!hasDriveStoppedItself) {
    if (HasHalted()) return EndHalted();
  } else if (IsSpeedNew() && Creeps()) {
    FailByFault("Halt");
    return SwitchOff(HaltedControl());
  }
  LimitStop(errorDriverHalted);
}

void ServoDrive::EndHalted() {
  Log(logProgress, "Halt done!");
  // A motion that was withdrawn raises no error, and ends with code 0. Its request fails nevertheless if the
  // caller has given it up (TWFdrv::Abandon). If the axis already has an error, no second one is raised
  // either: the motion may have been stopped just because of the first.
  const bool endsQuietly = IsMotionWithdrawn() || axis_.errorCode != 0;
  endsQuietly ? End(IsMotionWithdrawn() ? 0 : errorDriverHalted) : Fail(errorDriverHalted);
  // The next motion waits until the drive shows that its power is off. A drive that got its power back before
  // it noticed the loss would go on with the halted motion.
  SwitchOff(HaltedControl());
}

void ServoDrive::FollowWithdrawal() {
  // The axis keeps only the newest request of each kind, which may be newer than that of the present motion.
  // When this newest request is withdrawn, as by TWFdrv::Abandon, the present motion has to end as well.
  if (!CurrentRequest(0, request_.motion).on) request_.on = false;
}

void ServoDrive::NoteStopSpeed() {
  // The first speed counts, because a fault may come while the motor already slows down for a halt.
  if (GetPhase() != Phase::idle && axis_.stopSpeed == 0) axis_.stopSpeed = SpeedUnderWay();
}

std::int32_t ServoDrive::SpeedUnderWay() {
  if (IsSpeedNew()) return axis_.speed;
  if (CurrentMotion() == TWFmotion::home) {
    // In the phases before `waitStart` the drive only powers up. A homing on the spot never turns the motor,
    // but only gives its place a new position. A search for the home switch has a fast and a slow speed.
    // Which of them the motor has now is not known, so the higher one counts.
    const bool searches = GetPhase() >= Phase::waitStart && !homePosition_;
    return searches ? ToDrive(std::max<std::int32_t>(axis_.homeValue1, axis_.homeValue2)) : 0;
  }
  // `targetVelocity` is the speed that a jog has ordered. During a torque it is 0.
  if (CurrentMotion() != TWFmotion::move) return Sent(make_.sent.targetVelocity);
  // While the drive has a fault, its "target reached" does not mean that the motor has arrived.
  const bool hasArrived = GetPhase() == Phase::run && axis_.fault == 0 && HasArrived();
  return givenSetPoints_ == 0 || hasArrived ? 0 : Sent(make_.sent.profileVelocity);
}

bool ServoDrive::Creeps() const {
  // The limit is at least 1, so that a standing motor is always below it. With a coarse "EncoderScaling" the
  // conversion can give 0.
  return std::abs(std::int64_t{axis_.speed}) < std::max(ToDrive(creepingRpm), 1);
}

void ServoDrive::AwaitStop(Phase phase) {
  NoteStopSpeed();
  sinceProgress_.Start();
  Go(phase);
}

void ServoDrive::LimitStop(TWFdriverError error) {
  // With the time-out 0 a move of an MKT may take any time, but no stop may.
  const std::int32_t timeout = axis_.timeout;
  if (sinceProgress_.ElapsedMs() >= (timeout > 0 ? timeout : usualTimeout)) GiveUp(error);
}

void ServoDrive::LimitPowerUp(TWFdriverError error) {
  // An open cover may have cut the torque. A homing on the spot turns nothing, so it may wait until the
  // torque is back, and its 10 s begin anew. But it does not wait after it was withdrawn (`request_.on` is
  // false then). Nor does it wait when a jog or move is requested: that motion would wait behind the homing,
  // and begin by itself when the torque is back.
  const bool isOnTheSpot = CurrentMotion() == TWFmotion::home && homePosition_;
  // While its torque is cut, a drive has its voltage but does not get ready for power.
  const bool hasNoTorque = Shows(status::voltage) && !Shows(status::ready);
  // These are true as soon as a jog or move is requested, even if it has yet to begin.
  const bool isMotionWaiting = IsJogging(0) || IsMoving(0);
  if (isOnTheSpot && request_.on && hasNoTorque && !isMotionWaiting) sinceProgress_.Start();
  if (sinceProgress_.ElapsedMs() < longestPowerUp) return;
  ReportRefusedMode();
  GiveUp(error);
}

void ServoDrive::GiveUp(TWFdriverError error) {
  Fail(error);
  SwitchOff();
}

void ServoDrive::Fail(TWFdriverError error) {
  SetError(error);
  End(error);
}

void ServoDrive::FailByFault(const char* label) {
  ReadFault(label);
  End(errorDriverFault);
}

void ServoDrive::EndByFault() {
  // A jog or torque that was requested again while this one was under way ends together with this one.
  if (request_.motion == TWFmotion::jog || request_.motion == TWFmotion::torque) TakeOver(0, request_);
  if (GetPhase() == Phase::init) {
    // The motion has not got beyond its first phase, so it ends without the phase `end`. In that phase a jog
    // or torque logs a line. Tasks repeat such a request in every cycle, and these lines would fill the log.
    End(errorDriverFault);
  } else {
    // In the phase `end` Step calls End. A homing also passes CompleteHoming there, which does not mark an
    // axis with a fault as homed.
    Go(Phase::end);
    Step();
  }
  SwitchOff();
}

void ServoDrive::End(int code) {
  if (code == 0 && axis_.fault != 0) code = errorDriverFault;
  const TWFmotion motion = CurrentMotion();
  if (motion == TWFmotion::home) {
    RestoreHomingMethod();
  } else if (motion == TWFmotion::move) {
    DropSetPoint(code != 0);
  } else {
    SendHeldValue(false);  // the speed of the jog, or the torque, becomes 0
  }
  OnEnd(motion);
  axis_.resetRequest = 0;  // an axis reset only stops the motion under way, and resets no fault
  axis_.stopSpeed = 0;
  // The delay "PowerTimeout", after which an idle axis loses its power, begins anew.
  powerOffDelay_.Reset();
  state_.Go(0);  // the idle state, which is the first of every brand
  Finish(0, request_.ticket, code);
}
