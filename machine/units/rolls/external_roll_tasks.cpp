#include "machine/units/rolls/external_roll_tasks.h"

#include <cmath>
#include <utility>

#include "frameworklib/core/app.h"
#include "frameworklib/core/mandate.h"
#include "machine/commands/events.h"
#include "machine/commands/modes.h"
#include "machine/log_channels.h"
#include "machine/units/rolls/external_rolls.h"
#include "machine/units/rolls/rolls.h"
#include "machine/units/unit_tasks.h"
#include "model/codes/machine_keys.h"
#include "model/words/job_state.h"
#include "model/words/shared_variables.h"
#include "platform/number.h"

namespace {

/// The speed of the media in a jog by key and in the search for the dancer's set-point, in mm/s.
constexpr int slowSpeed = 150;
/// The deceleration of a roll that follows its dancer, as a multiple of its acceleration.
constexpr double hardBraking = 1.6;

// The limits of the dancer in %. The dancer has left a limit again only when it has passed the second value
// of the line.
constexpr double upperLimit = 90, belowUpperLimit = 85;
constexpr double lowerLimit = 5, aboveLowerLimit = 7;

bool LacksReadyBit(const SafetyDevice& device) {
  return (device.status & SafetyDevice::ready) == 0;
}

}  // namespace

// The two units

ExternalRoll ExternalRoll::Unwinder(PLOTTER& plotter) {
  return {.plotter = plotter,
          .unit = plotter.extUnwinder,
          .manager = plotter.extUnwinderManager,
          // This word lies in `Plotter`, because a parameter is bound to it.
          .direction = Plotter.extUnwinder.rollDirection,
          .safety = plotter.safety.devices[SafetyDevice::unwinder],
          .name = "Unwinder",
          .error = errorUnwinder,
          .failureWarning = warningUnwinderFailure,
          .notReadyWarning = warningUnwinderNotReady,
          .torqueTimeout = "Motion.ExtUnwinder.TorqueTimeout"};
}

ExternalRoll ExternalRoll::Winder(PLOTTER& plotter) {
  return {.plotter = plotter,
          .unit = plotter.extWinder,
          .manager = plotter.extWinderManager,
          // This word lies in `Plotter`, because a parameter is bound to it.
          .direction = Plotter.extWinder.rollDirection,
          .safety = plotter.safety.devices[SafetyDevice::winder],
          .name = "Winder",
          .error = errorWinder,
          .failureWarning = warningWinderFailure,
          .notReadyWarning = warningWinderNotReady,
          .torqueTimeout = "Motion.ExtWinder.TorqueTimeout"};
}

ExtRollSpeed ExternalRoll::ComputeSpeed(TWFpid& controller, double beltSpeed) const {
  // The controller works in % of the belt's highest speed, which is 0 on a machine without a belt drive.
  const double fullSpeed = plotter.belt.maxMediaSpeed;  // m/s
  const double percent = controller.Compute(Dancer(), fullSpeed > 0 ? beltSpeed * 100 / fullSpeed : 0);
  constexpr int mmPerMetre = 1000;
  return EXTROLL_SpeedToRpm(plat::clamp_to_integer<int>(fullSpeed * percent / 100 * mmPerMetre), unit);
}

void ExternalRoll::Jog(int driveDirection, const ExtRollSpeed& motor, double braking) const {
  unit.drive.Axis().Jog(true, driveDirection, motor.rpm, motor.acceleration,
                        plat::clamp_to_integer<std::int32_t>(motor.acceleration * braking));
}

void ExternalRoll::JogForJob() const {
  Jog(PayOutDirection(), {manager.speed, manager.acceleration});
}

void ExternalRoll::Prepare(TWFpid& controller, double lowest, double highest, double kp, double ki,
                           double kff) const {
  PID_ResetState(controller);
  controller.SetLimits(lowest, highest);
  PID_SetSetPoint(controller, manager.setPoint);
  controller.kp = kp;
  controller.ki = ki;
  controller.kff = kff;
  controller.SetEnabled(true);
  manager.speed = 0;
}

bool ExternalRoll::WatchEmergency() const {
  safety.delay.Write((safety.status & SafetyDevice::alarm) != 0);
  const bool stands = safety.delay.Read() != 0;
  SetMachineWarning(failureWarning, stands);
  return stands;
}

// A driven roll

void ExtRollTask::Run() {
  dancer_ = roll_.Dancer();
  ReadKeys();
  WatchUnit();
  WatchUpperLimit();
  // A dancer without media falls. The next roll may be put in the other way round, so the roll's direction is
  // forgotten.
  if (roll_.direction != 0 && dancer_ < lowerLimit) {
    OnMediaEnd();
    roll_.direction = 0;
  }
  if (roll_.manager.searchRequest != 0) {
    // This request comes from SearchSetPoint, which waits until the dancer has found its set-point. The
    // request is cleared last, because from then on SearchSetPoint takes the roll's state for the result.
    OrderSearch();
    roll_.manager.searchRequest = 0;
  }
  Step();
}

void ExtRollTask::ReadKeys() {
  const bool isForward = roll_.unit.jogForwardRequest != 0, isReverse = roll_.unit.jogReverseRequest != 0;
  const bool isBeltJogging = belt_.IsJogging();
  // A feed asks for automatic mode only when washer and pressure roll are in place, and a job only when the
  // heads are. A key that is pressed before that must not take the roll away. But a jog that began earlier
  // goes on. A roll that is still in manual mode when the job prints does not follow the belt, so its keys
  // count again.
  const bool mayStillNeedRoll = MediaIsFed() || (CurrentJob.isAtWork && !PrintingON.Value());
  const bool isTaken = mayStillNeedRoll && key_ == 0;
  // While the belt jogs, the keys make it faster or slower, and move no roll. They don't end the roll's
  // automatic mode either, as long as somebody needs this mode.
  const bool isInUse = isBeltJogging || isTaken || (roll_.manager.IsAutomatic() && ROLL_AreInUse());
  // A key that was held when a stop came, or when the roll was given back, has to be released and pressed
  // anew.
  const bool mayMove = heldKey_.MayMove(isForward || isReverse, Plotter.emergencyHalt != 0 || isInUse);
  key_ = mayMove && !isInUse ? isForward - isReverse : 0;
  // The warning that the media has ended stands until the operator moves the belt or the roll.
  if (isBeltJogging || key_ != 0) SetMachineWarning(warningMediaEnd, false);
}

void ExtRollTask::WatchUpperLimit() {
  if (dancer_ < belowUpperLimit) isAtUpperLimit_ = false;
  if (dancer_ < upperLimit) return;

  const BeltPull pull = ROLL_GetBeltPull(roll_.plotter);
  const bool isJogging = belt_.IsJogging();
  // A job stops when a roll that follows the belt is at its limit. So the job's belt is not stopped here.
  const bool stopsJob = PrintingON.Value() && !isJogging && roll_.direction != 0;
  const bool isPulled = pull == traits_.pull && !stopsJob;
  // The winder can also pull its own web too tight while the belt is fed forward. The belt is then stopped
  // only once, because the next feed slackens this web.
  const bool isFedForward = isJogging && pull == BeltPull::atUnwinder && !isAtUpperLimit_;
  if (isPulled || isFedForward) ROLL_StopBelt(roll_.plotter);
  if (isAtUpperLimit_) return;

  if (isPulled || isFedForward) {
    TWFlogger::Printf(AutomatLog(), "%s", traits_.beltLimitText);
    // The panel ends the feed for which the belt runs.
    TWFapp::PostPanelUpdate(keyMediaStop, 0);
  } else if (stopsJob) {
    // This ends the roll's jog. The direction does not matter here, because each jog that turns the roll
    // gives its own. The error below then ends the job. Until the job has ended, FollowPrinting may turn an
    // unwinder again, which makes the media slacker.
    drive_.Jog(false, directionReverse);
    TWFlogger::Printf(AutomatLog(), "%s", traits_.printLimitText);
  } else {
    return;  // the belt does not pull at this roll, and no job runs that this roll takes part in
  }
  isAtUpperLimit_ = true;
  // A roll whose direction is not known does not follow the belt, so its limit is not reported.
  if (roll_.direction != 0) TWFauto_ReportBusError(roll_.error, rollUpperLimit, 0, 0, {});
}

void ExtRollTask::Step() {
  switch (roll_.manager.state.GetState<State>()) {
    case State::idle:
    case State::searchT0:  // never entered; only the monitors' list of the states names this state
      return WaitForOrder();
    case State::run:
      return StartKeyJog();
    case State::waitRelease:
      return FollowKeyJog();
    case State::waitTorque:
      return KeepTorque();
    case State::waitEnd:
      if (drive_.IsBusy()) return;
      Go(State::waitEnd2);
      TWFlogger::Printf(AutomatLog(), "TW Ex %sRollDirection=%d", roll_.name, roll_.direction.load());
      return;
    case State::waitEnd2:
      // A key that was pressed in the meantime begins no jog before it is released and pressed again.
      if (key_ == 0) Go(State::idle);
      return;
    case State::enterAuto:
      return StartSearch();
    case State::waitAuto:
      return Search();
    case State::automatic:
      return RunAutomatic();
  }
}

void ExtRollTask::WaitForOrder() {
  if (roll_.unit.EnableAutoMode != 0) return OrderSearch();
  if (key_ == 0) return;
  OnKeyJog();
  if (!KeyWouldOverstretch()) Go(State::run);
}

bool ExtRollTask::KeyWouldOverstretch() const {
  // `direction` is the key that pays media out: 1 forward, -1 reverse, 0 not known.
  const bool takesMediaUp = key_ * roll_.direction < 0;
  return takesMediaUp && dancer_ >= roll_.manager.setPoint;
}

void ExtRollTask::StartKeyJog() {
  // The key may have been released again within one cycle. But the drive may still hold the roll under power
  // from before, and this hold ends here.
  if (key_ == 0) {
    drive_.Jog(false);
    return Go(State::idle);
  }
  // FollowKeyJog learns the roll's direction from how far the dancer moves away from this position.
  dancerAtKey_ = dancer_;
  jogKey_ = key_;
  // A drive that an error has stopped does not turn before it is reset.
  reset_.Begin(drive_);
  roll_.Jog(key_ > 0 ? directionForward : directionReverse, EXTROLL_SpeedToRpm(slowSpeed, roll_.unit));
  Go(State::waitRelease);
}

void ExtRollTask::FollowKeyJog() {
  constexpr double tellingRise = 3;  // a dancer that has moved by so many % tells the roll's direction
  // A change to the other key ends the jog too, even if it takes only one cycle.
  if (key_ != jogKey_) return HoldForAWhile();
  reset_.Follow(drive_);
  // The dancer rises when the media gets tighter. A key that makes it rise takes media up, and the roll's
  // direction is that of the key that pays media out.
  const double rise = dancer_ - dancerAtKey_;
  if (roll_.direction == 0 && std::abs(rise) > tellingRise) {
    roll_.direction = static_cast<std::int8_t>(rise > 0 ? -key_ : key_);
  }
  // Once the media is tight enough, the roll stands until the key is released.
  if (KeyWouldOverstretch()) Hold();
}

void ExtRollTask::Hold() const {
  // A jog at speed 0 stops the roll, but is requested like a motion that begins. A stop may have ended the
  // mandate of this cycle, for example when another drive has failed. With that mandate the request would be
  // refused, and the roll would turn on. So the request gets a new mandate.
  const TWFmandate::Scope scope{TWFmandate()};
  drive_.Jog(true, keepValue, 0);
}

void ExtRollTask::HoldForAWhile() {
  Hold();
  torqueTimer_.Start();
  Go(State::waitTorque);
}

void ExtRollTask::KeepTorque() {
  // The state `idle` begins the next jog or automatic mode.
  if (key_ != 0 || roll_.unit.EnableAutoMode != 0) return Go(State::idle);
  if (!torqueTimer_.Tick(Parm(roll_.torqueTimeout).GetInt())) return;
  drive_.Jog(false);
  Go(State::waitEnd);
}

/// Lets the next step begin the search for the set-point. Also notes whether automatic mode is asked for,
/// because the search ends when automatic mode is taken back later.
void ExtRollTask::OrderSearch() {
  std::ignore = isAutoModeAsked_.Changes(roll_.unit.EnableAutoMode != 0);
  Go(State::enterAuto);
}

void ExtRollTask::StartSearch() {
  // 1 when the media has to get tighter, -1 when it has to get slacker.
  const int towardsTight = dancer_ < roll_.manager.setPoint ? 1 : -1;
  const ExtRollSpeed motor = EXTROLL_SpeedToRpm(slowSpeed, roll_.unit);
  TWFlogger::Printf(AutomatLog(), "ENTER_AUTO_MODE UW: speed_rpm=%d, acc=%d", motor.rpm, motor.acceleration);
  // `direction` is 1 when the roll pays media out as it turns forward, and -1 when it does so in reverse. To
  // make the media tighter, the roll has to turn the other way.
  //
  // A roll whose direction is not known (0) turns in reverse, which may be the wrong way. It does not turn
  // for long: a winder's search then ends in the next cycle, and an unwinder's after 5 s at the latest.
  const bool turnsForward = towardsTight * roll_.direction < 0;
  roll_.Jog(turnsForward ? directionForward : directionReverse, motor, hardBraking);
  dancerAtSearch_ = dancer_;
  searchTimer_.Start();
  Go(State::waitAuto);
}

bool ExtRollTask::HasFoundSetPoint() const {
  constexpr double window = 3;  // %
  return std::abs(dancer_ - roll_.manager.setPoint) < window;
}

void ExtRollTask::Search() {
  constexpr int longestSearchMs = 5000;
  constexpr double tellingRise = 3;  // %
  const bool isAsked = roll_.unit.EnableAutoMode != 0;
  // Automatic mode was taken back during the search, so the search ends.
  if (isAutoModeAsked_.Changes(isAsked) && !isAsked) return HoldForAWhile();
  if (HasFoundSetPoint()) {
    Hold();
    isPaused_ = false;
    roll_.Prepare(roll_.manager.feedController, -100, 100, traits_.kp, 0, traits_.kff);
    Go(State::automatic);
    return;
  }
  // The roll turns to slacken media that is too tight, and the media gets even tighter. So the direction was
  // wrong. Somebody may have pulled at the media while a key taught the direction.
  const bool isWrong = dancer_ >= upperLimit && dancer_ > dancerAtSearch_ + tellingRise;
  if (isWrong) roll_.direction = 0;
  if (isWrong || searchTimer_.Tick(longestSearchMs)) {
    roll_.unit.EnableAutoMode = 0;
    Hold();  // the drive keeps the roll under power, also in `idle`
    TWFauto_ReportBusError(roll_.error, rollSetpointSearchTimeout, 0, 0, {});
    TWFapp::PostPanelUpdate(keyMediaStop, 0);  // the panel ends a feed that is under way
    Go(State::idle);
  }
}

void ExtRollTask::RunAutomatic() {
  // A roll that has lost its media also loses its direction, and leaves automatic mode.
  if (roll_.direction == 0) roll_.unit.EnableAutoMode = 0;
  if (roll_.unit.EnableAutoMode == 0) return HoldForAWhile();
  // The speed that job control has computed counts only for the job's own feeds. After a pause or a stop has
  // ended remote mode, the belt stands, but a roll with that speed would go on turning.
  if (CurrentJob.isAtWork && CTRL_IsRemoteMode() && roll_.manager.speed != 0) return FollowPrinting();
  if (MediaFeedingSpeed.Value() != 0) return FollowBelt();

  Hold();
  if (CurrentJob.isAtWork) return;
  if (key_ == 0) return OnBeltStanding();
  // A key ends automatic mode, unless somebody needs the mode (see ReadKeys). The state `waitTorque`
  // then goes on to `idle` at once, and `idle` begins the key's jog.
  roll_.unit.EnableAutoMode = 0;
  Go(State::waitTorque);
  TWFlogger::Printf(AutomatLog(), "TW Ex %s AUTO_MODE: Reset EnableAutoMode from AUTO_MODE", roll_.name);
}

void ExtRollTask::FollowBelt() {
  constexpr int periodMs = 100;
  constexpr int standstill = 2;  // rpm
  if (!controlTick_.Tick(periodMs)) return;
  // The axis's `speed` is in rpm of the belt's motor. MediaFeedingSpeed is the same speed in m/s.
  if (std::abs(belt_.Words().speed) <= standstill) return Hold();
  // The speed is negative when the roll has to take media up. The roll then turns against the direction in
  // which it pays media out.
  const ExtRollSpeed motor = roll_.ComputeSpeed(roll_.manager.feedController, MediaFeedingSpeed.Value());
  roll_.Jog(roll_.PayOutDirection(), motor, hardBraking);
}

bool ExtRollTask::Pause() {
  // A roll that turns is paused even if it was paused before, because job control may have set it going
  // again.
  if (std::exchange(isPaused_, true) && drive_->jogSpeed == 0) return false;
  drive_.Jog(true, directionForward, 0);  // at the speed 0 the direction does not matter
  return true;
}

void ExtRollTask::Resume() {
  roll_.JogForJob();
  isPaused_ = false;
}

// The unwinder

EXTUNWINDER_ManagerTask::EXTUNWINDER_ManagerTask(PLOTTER& plotter)
    : ExtRollTask(ExternalRoll::Unwinder(plotter),
                  {.pull = BeltPull::atUnwinder,
                   .beltLimitText = "TW ex Unwinder max limit reached! Jog Y",
                   .printLimitText = "TW ex Unwinder max limit reached! Printing phase",
                   .kp = -1.35,
                   .kff = 1}) {}

void EXTUNWINDER_ManagerTask::WatchUnit() {
  // A roll whose direction is not known can't follow the belt, so it counts as not ready.
  SetMachineWarning(roll_.notReadyWarning,
                    Plotter.media.present != 0 && (LacksReadyBit(roll_.safety) || roll_.direction == 0));
  if (roll_.WatchEmergency() && key_ == 0) {
    carriage_.HaltMotion();
    belt_.HaltMotion();
  }
  // OnMediaEnd sets this flag when it logs a fallen dancer. After a rise the next fall is logged again.
  if (dancer_ > aboveLowerLimit) isAtLowerLimit_ = false;
}

void EXTUNWINDER_ManagerTask::OnMediaEnd() {
  if (JobRuns() && CTRL_IsRemoteMode()) {
    TWFlogger::Printf(AutomatLog(), "TW ex Unwinder EnterLocalMode due to media end");
    roll_.unit.EnableAutoMode = 0;
    SetMachineWarning(warningMediaEnd, true);
    CTRL_EnterLocalMode();
  }
  // A key can also turn a roll without media, so the jog of a pressed key goes on. Such a jog can teach the
  // roll's direction anew while the dancer is still down. This function is then called again, and
  // `isAtLowerLimit_` keeps it from logging the same end once more.
  if (key_ != 0 || isAtLowerLimit_) return;
  Hold();
  TWFlogger::Printf(AutomatLog(), "TW ex Unwinder min limit reached!");
  isAtLowerLimit_ = true;
}

void EXTUNWINDER_ManagerTask::FollowPrinting() {
  constexpr double slackAllowed = 5;  // how far the dancer may hang below its set-point, in %
  if (dancer_ > roll_.manager.setPoint) {
    Resume();
  } else if (dancer_ < roll_.manager.setPoint - slackAllowed && Pause()) {
    TWFlogger::Printf(AutomatLog(), "TW Ex Unwinder stopped: Plotter.ExtUnwinder.Sensor=%lf", dancer_);
  }
}

// The winder

EXTWINDER_ManagerTask::EXTWINDER_ManagerTask(PLOTTER& plotter)
    : ExtRollTask(ExternalRoll::Winder(plotter),
                  {.pull = BeltPull::atWinder,
                   .beltLimitText = "TW Ex Winder limit reached! Jog Y",
                   .printLimitText = "TW EX Winder limit reached! printing phase",
                   .kp = -1,
                   .kff = -1}) {}

void EXTWINDER_ManagerTask::WatchUnit() {
  // A roll whose direction is not known can't follow the belt, so it counts as not ready.
  SetMachineWarning(roll_.notReadyWarning, Plotter.media.present != 0 && roll_.direction == 0);
  if (roll_.WatchEmergency() && key_ == 0) {
    carriage_.HaltMotion();
    // This ends the roll's jog. The direction does not matter here, because each jog that turns the roll
    // gives its own.
    drive_.Jog(false, directionReverse);
  }

  // The hysteresis keeps the warning from coming and going while the diameter wavers around its limit.
  constexpr double hysteresis = 50;  // mm
  const double excess = roll_.unit.diameter.GetValue() - roll_.unit.maxDiameter;
  if (excess > 0 || excess < -hysteresis) SetMachineWarning(warningWinderMaxDiameter, excess > 0);
}

/// From the first jog by key on, the winder's set-point is 67 %. Before that it is the one that
/// EXTWINDER_Setup has set.
void EXTWINDER_ManagerTask::OnKeyJog() {
  constexpr int setPointAfterKey = 67;  // %
  roll_.manager.setPoint = setPointAfterKey;
}

bool EXTWINDER_ManagerTask::HasFoundSetPoint() const {
  // The machine also runs without media on the winder. The winder's direction is then not known, and its
  // dancer can't reach the set-point.
  return ExtRollTask::HasFoundSetPoint() || roll_.direction == 0;
}

bool EXTWINDER_ManagerTask::IsTooTight() const {
  constexpr double pullAllowed = 10;  // how far the dancer may be pulled above its set-point, in %
  return dancer_ > roll_.manager.setPoint + pullAllowed;
}

void EXTWINDER_ManagerTask::FollowPrinting() {
  if (dancer_ < roll_.manager.setPoint) {
    Resume();
  } else if (IsTooTight() && Pause()) {
    TWFlogger::Printf(AutomatLog(), "TW Ex Winder stopped: Plotter.ExtWinder.Sensor=%lf", dancer_);
  }
}

void EXTWINDER_ManagerTask::OnBeltStanding() {
  // The roll stands already, because RunAutomatic holds it. Pause is only called so that the log tells of it
  // once, and not in each cycle.
  if (IsTooTight() && Pause())
    TWFlogger::Printf(AutomatLog(), "TW Ex Winder stopped in AUTO_MODE: in Undefined");
}

// The smaller tasks

/// Ends the wait of the command that has changed the rolls' mode, once each driven roll is in its new mode.
void EXTROLL_DoneTask::Run() {
  // Returns true when the roll is in the mode that was asked for. A roll that the program does not drive
  // needs no change of its mode.
  const auto isDone = [](const RollUnit& unit, const ExtRollManager& manager) {
    using State = ExtRollManager::State;
    if (!unit.drive.IsSet()) return true;
    if (unit.EnableAutoMode == 0) return !manager.IsAutomatic();
    return manager.state.GetState<State>() == State::automatic;
  };
  // Whoever changes the mode writes the rolls' requests first, and resets the event last. So once the event
  // is seen to be reset here, `isDone` looks at the new requests.
  if (RollModeEvent().is_set()) return;
  if (isDone(plotter_.extUnwinder, plotter_.extUnwinderManager) &&
      isDone(plotter_.extWinder, plotter_.extWinderManager)) {
    RollModeEvent().set();
  }
}

/// Watches a unit that runs by itself. The program does not move its roll, and reads neither its dancer nor
/// its keys.
void ExtRollEmergencyTask::Run() {
  // The status tells nothing before the unit has reported itself to the safety controller.
  if ((roll_.safety.status & SafetyDevice::reports) == 0) return;
  // A job that began without media does not need the unit.
  const bool usesMedia = !JobRuns() || CurrentJob.mediaPresentAtStart;
  SetMachineWarning(roll_.notReadyWarning,
                    usesMedia && LacksReadyBit(roll_.safety) && Plotter.media.present != 0);
  if (roll_.WatchEmergency()) roll_.plotter.XAxis.Axis().HaltMotion();
}

void EXTROLL_LinkTask::Run() {
  LINK_UpdateOutputs();
}
