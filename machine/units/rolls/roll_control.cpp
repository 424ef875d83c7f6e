#include "machine/units/rolls/roll_control.h"

#include <algorithm>
#include <utility>

#include "frameworklib/core/app.h"
#include "machine/commands/commands.h"
#include "machine/commands/events.h"
#include "machine/commands/modes.h"
#include "machine/families/drives.h"
#include "machine/inside/machine_axis.h"
#include "machine/log_channels.h"
#include "machine/measures.h"
#include "machine/plotter.h"
#include "model/codes/machine_keys.h"
#include "model/parameters.h"
#include "model/words/job_state.h"
#include "model/words/shared_variables.h"
#include "model/words/warnings.h"
#include "platform/number.h"

namespace {

using Keys = Vx4Words::Keys;

void ReportLimit(MachineError roll, RollError limit) {
  TWFauto_ReportBusError(roll, limit, 0, 0, {});
}

/// Sets the winder's gear ratio, which depends on the type of the winder's motor. A bigger motor has another
/// gear on a wide machine. With a motor of an unknown type the winder keeps the gear ratio that the
/// configuration has set.
void SetWinderGear(RollUnit& winder, const MachineAxis& drive) {
  constexpr double usualGear = 30, wideGear = 45;
  // The highest current of a bigger motor, in tenths of the unit in which the drive takes its limit. All
  // other motors keep the limit of the configuration, which is lower.
  constexpr std::int32_t bigMotorCurrent = 4300;
  TWFanswer answer;
  drive.driver->GetInfo("MotorType", {}, answer);
  const std::string_view motor = answer.Text(0).value_or("");
  if (motor == "BMI0703P16A") {
    winder.gearRatio = usualGear;
  } else if (motor == "BMI1002P16A" || motor == "BMI1002P32A") {
    winder.gearRatio = IsWideMachine() ? wideGear : usualGear;
    drive->currentLimit = bigMotorCurrent;
  }
  winder.countsPerRevolution =
      plat::clamp_to_integer<std::int32_t>(countsPerMotorRevolution * winder.gearRatio);
  TWFlogger::Printf(AutomatLog(), "Plotter.Winder.GearRatio=%d",
                    plat::clamp_to_integer<int>(winder.gearRatio));
}

DualUnwinderWords::Index SelectedRoll(const DualUnwinderWords& dual) {
  return dual.selector ? DualUnwinderWords::roll1000 : DualUnwinderWords::roll500;
}

}  // namespace

ROLL_ControlTask::ROLL_ControlTask(PLOTTER& plotter, BuiltinRolls rolls, double feederSpeed)
    : plotter_(plotter), rolls_(rolls), winder_(plotter, rolls), unwinder_(plotter, rolls) {
  if (plotter.FeederDrv.IsSet()) feeder_.emplace(plotter, feederSpeed);
}

void ROLL_ControlTask::Run() {
  if (std::exchange(isFirstCycle_, false)) TakeUpDrives();
  if (rolls_ == BuiltinRolls::dualUnwinder) FollowUnwinderSelector();
  ReadUnwinderKeys();
  ReadWinderKeys();
  ClearButtonOfIdleWinder();
  const RollUnit &unwinder = plotter_.unwinder, &winder = plotter_.winder;
  const bool isMediaMoved = plotter_.YAxis.Axis().IsJogging() || unwinder.jogForward || unwinder.jogReverse ||
                            winder.jogForward || winder.jogReverse;
  // The warning that the media has ended stands until the operator moves the belt or a roll.
  if (isMediaMoved) SetMachineWarning(warningMediaEnd, false);
  LimitCurrents();
  GuardBelt();
  GuardPrinting();
  WatchMediaEnd();
  UpdateWarnings();
  RunManagers();
}

// The drives

void ROLL_ControlTask::TakeUpDrives() {
  if (const MachineAxis drive = plotter_.WinderDrv.Axis()) SetWinderGear(plotter_.winder, drive);
  if (rolls_ != BuiltinRolls::dualUnwinder) return;
  // This only notes the selector's position, so that FollowUnwinderSelector does not take it for a change.
  std::ignore = selector_.Changes(plotter_.dualUnwinder.selector);
  SelectUnwinder();
  // The winder begins without a direction. With an external feeder, VX4_ExternalFeederTask has the winder
  // learn its direction when the operator switches the feeder's vacuum on. So the vacuum is off at first.
  Plotter.winder.rollDirection = 0;
  Parm("Status.FeederVacuum").SetInt(0);
}

void ROLL_ControlTask::SelectUnwinder() {
  plotter_.UnwinderDrv.Set(plotter_.DualUnwinderDrv[SelectedRoll(plotter_.dualUnwinder)].Get());
}

void ROLL_ControlTask::FollowUnwinderSelector() {
  const DualUnwinderWords& dual = plotter_.dualUnwinder;
  // Each of the two unwinders has a sensor for its diameter, and `unwinder` shows the one that is selected. 0
  // means that the diameter is not known.
  plotter_.unwinder.diameter.SetValue(std::max(dual.diameter[SelectedRoll(dual)].GetValue(), 0.0));
  if (selector_.Changes(dual.selector)) {
    CTRL_EnterLocalMode();
    Plotter.unwinder.rollDirection = 0;
    plotter_.unwinder.EnableAutoMode = rollsManual;
    // The change comes in a later cycle. Before that the unwinder's manager has to leave automatic mode,
    // which it does at the end of this cycle.
    isUnwinderSwitchPending_ = true;
    return;
  }
  if (!isUnwinderSwitchPending_) return;

  const MachineAxis belt = plotter_.YAxis.Axis(), unwinder = plotter_.UnwinderDrv.Axis();
  // A drive that jogs at speed 0 only holds its roll, and need not be waited for.
  const bool isHeld = unwinder.IsJogging() && unwinder->jogSpeed == 0;
  if ((unwinder.IsJogging() && !isHeld) || belt.IsJogging() || belt.IsMoving()) return;
  if (isHeld) unwinder.Jog(false);
  isUnwinderSwitchPending_ = false;
  // The automatic mode that the unwinder test page has asked for ends too.
  CTRL_SetTestModeOfRolls(false);
  SelectUnwinder();
  TWFlogger::Printf(AutomatLog(), "Dual unwinder switch to %d ", SelectedRoll(dual));
}

bool ROLL_ControlTask::KnowsDancers() const {
  return rolls_ != BuiltinRolls::standard || plotter_.IoModuleDrv.IsSet();
}

void ROLL_ControlTask::LimitCurrents() {
  // The highest current of each roll's motor. With an I/O module a winder's motor has the limit 3700 or 4300,
  // and an unwinder's motor has none.
  constexpr std::int32_t gentleCurrent = 1000;
  if (KnowsDancers()) return;
  // This also replaces the limit that SetWinderGear has set for a big motor.
  for (const DriverSlot* slot : {&plotter_.WinderDrv, &plotter_.FrontWinderDrv, &plotter_.UnwinderDrv}) {
    if (const MachineAxis drive = slot->Axis()) drive->currentLimit = gentleCurrent;
  }
}

// The keys

void ROLL_ControlTask::ReadUnwinderKeys() {
  RollUnit& unwinder = plotter_.unwinder;
  const bool forward = unwinder.jogForwardRequest || plotter_.vx4.IsPressed(&Keys::unwinderForward);
  const bool reverse = unwinder.jogReverseRequest || plotter_.vx4.IsPressed(&Keys::unwinderReverse);
  // A key that was already pressed when a stop came or automatic mode ended moves nothing until it is
  // released and pressed anew. Otherwise automatic mode needs no check here, because the unwinder's manager
  // begins no jog by key in this mode.
  const bool isHalted = Plotter.emergencyHalt || (unwinder_.IsAutomatic() && ROLL_AreInUse());
  const bool mayJog = unwinderKey_.MayMove(forward || reverse, isHalted) && forward != reverse;
  unwinder.jogForward = mayJog && forward;
  unwinder.jogReverse = mayJog && reverse;
}

void ROLL_ControlTask::ReadWinderKeys() {
  RollUnit& winder = plotter_.winder;
  // IsPressed looks at the keys of the machine and of the roll modules. The front winder has keys of its own.
  const Keys& frontKeys = plotter_.vx4.frontWinderKeys;
  const bool forward = winder.jogForwardRequest || plotter_.vx4.IsPressed(&Keys::winderForward);
  const bool reverse = winder.jogReverseRequest || plotter_.vx4.IsPressed(&Keys::winderReverse);
  const bool frontForward = plotter_.frontWinder.jogForwardRequest || frontKeys.winderForward;
  const bool frontReverse = plotter_.frontWinder.jogReverseRequest || frontKeys.winderReverse;

  const int pressed = forward + reverse + frontForward + frontReverse;
  // A key that was already pressed when a stop came or automatic mode ended moves nothing until it is
  // released and pressed anew.
  const bool isHalted = Plotter.emergencyHalt || (winder_.IsAutomatic() && ROLL_AreInUse());
  // SelectWinderByKey comes last, because it may also change to the other winder. So a key that may not jog,
  // as in automatic mode, does not change the winder either.
  const bool mayJog = winderKey_.MayMove(pressed != 0, isHalted) && pressed == 1 && !winder.EnableAutoMode &&
                      !plotter_.unwinder.EnableAutoMode &&
                      SelectWinderByKey(forward || reverse ? selectWinder : selectFrontWinder);
  // Both winders share the words of `winder`, because its manager runs the one that is selected.
  winder.jogForward = mayJog && (forward || frontForward);
  winder.jogReverse = mayJog && (reverse || frontReverse);
}

bool ROLL_ControlTask::SelectWinderByKey(WinderSelector which) {
  if (Plotter.winder.rollDirection != 0) return Plotter.winder.selector == which;

  Plotter.winder.selector = static_cast<std::uint8_t>(which);
  const TWFdrvPtr drive = (which == selectWinder ? plotter_.WinderDrv : plotter_.FrontWinderDrv).Get();
  const MachineAxis former = plotter_.ActiveWinderDrv.Axis();
  if (former.driver == drive) return true;
  // The manager is about to run the other drive, so nobody would stop the former one later. The former
  // winder's button on the diagnostics page goes off too, because its drive no longer holds the roll.
  former.Jog(false);
  Parm(which == selectWinder ? ParmHandle("FrontWinderOn") : "WinderOn").SetInt(0);
  plotter_.ActiveWinderDrv.Set(drive);
  // The key counts only from the next cycle on. So the manager sees no key in this cycle, and takes a jog
  // that it has begun with the former drive as ended.
  return false;
}

void ROLL_ControlTask::ClearButtonOfIdleWinder() {
  const bool isFrontIdle = Plotter.winder.selector != selectFrontWinder;
  const MachineAxis drive = (isFrontIdle ? plotter_.FrontWinderDrv : plotter_.WinderDrv).Axis();
  if (!drive || (Plotter.emergencyHalt == 0 && drive->fault == 0)) return;
  TWFparm& isOn = Parm(isFrontIdle ? ParmHandle("FrontWinderOn") : "WinderOn");
  if (isOn.IsOn()) isOn.SetInt(0);
}

// The dancers

void ROLL_ControlTask::GuardBelt() {
  const bool isJogging = plotter_.YAxis.Axis().IsJogging();
  // Dancers that are not known read as if they were at their limit. That must not stop the belt's moves.
  // The same holds for the dancer of a roll that the machine lacks.
  const BeltPull pull = isJogging || KnowsDancers() ? ROLL_GetBeltPull(plotter_) : BeltPull::nowhere;
  const auto pullsAt = [&](BeltPull side, const DriverSlot& roll) {
    return pull == side && (isJogging || roll.IsSet());
  };
  // While a job prints, GuardPrinting reports the limit of a roll that follows the belt, which ends the job.
  const bool isReportedByPrinting = PrintingON.Value() && !isJogging;
  // Stops the belt while a dancer is at its limit. `reported` makes the rest happen once for each time that
  // the dancer gets there.
  const auto guard = [&](Edge& reported, bool isReached, const char* name, MachineError error,
                         bool raisesError) {
    const bool stops = isReached && !(isReportedByPrinting && raisesError);
    if (stops) ROLL_StopBelt(plotter_);
    if (!reported.Rises(stops)) return;
    TWFlogger::Printf(AutomatLog(), "%s limit reached!", name);
    // The belt may run for a media feed. The panel then ends the rest of the feed, such as the rolls'
    // automatic mode.
    TWFapp::PostPanelUpdate(keyMediaStop, 0);
    if (raisesError) ReportLimit(error, rollUpperLimit);
  };
  // A roll whose direction is not known does not follow the belt. When its dancer reaches the limit, the belt
  // stops as well, but no error is raised.
  guard(inMotion_.unwinder, pullsAt(BeltPull::atUnwinder, plotter_.UnwinderDrv) && unwinder_.IsTooTight(),
        "Unwinder", errorUnwinder, Plotter.unwinder.rollDirection != 0);
  guard(inMotion_.winder, pullsAt(BeltPull::atWinder, plotter_.WinderDrv) && winder_.IsTooTight(), "Winder",
        errorWinder, Plotter.winder.rollDirection != 0);
  // The feeder is a driven roller between the belt and the winder of a big roll. Its dancer has a low value
  // when it is pulled up. In a feed forward the feeder itself can pull its dancer up.
  const bool isFeederTight = plotter_.feeder.dancer.GetValue() <= ReelManager::percentLimits.lower;
  guard(inMotion_.feeder,
        (isJogging || pull == BeltPull::atWinder) && rolls_ == BuiltinRolls::bigRoll && isFeederTight,
        "Feeder", errorFeeder, true);
}

void ROLL_ControlTask::GuardPrinting() {
  // GuardBelt watches the dancers while the belt jogs.
  const bool prints = PrintingON.Value() && !plotter_.YAxis.Axis().IsJogging();
  // A roll whose direction is not known does not follow the belt, and its limit is not reported.
  const bool unwinds = prints && Plotter.unwinder.rollDirection != 0;
  const bool winds = prints && Plotter.winder.rollDirection != 0;
  if (inPrinting_.unwinder.Rises(unwinds && unwinder_.IsTooTight()))
    ReportLimit(errorUnwinder, rollUpperLimit);
  if (inPrinting_.winder.Rises(winds && winder_.IsTooTight())) ReportLimit(errorWinder, rollUpperLimit);
  if (rolls_ != BuiltinRolls::bigRoll) return;

  // The dancer's value falls as the dancer rises. So a low value means that the dancer is at its
  // upper limit.
  const double feeder = plotter_.feeder.dancer.GetValue();
  const auto [lower, upper] = ReelManager::percentLimits;
  if (inPrinting_.feeder.Rises(prints && feeder <= lower)) ReportLimit(errorFeeder, rollUpperLimit);
  // The dancer also hangs down when there is no media on the winder. So its lower limit is reported only
  // while the winder's direction is known.
  if (feederSlack_.Rises(winds && feeder >= upper)) ReportLimit(errorFeeder, rollLowerLimit);
}

void ROLL_ControlTask::WatchMediaEnd() {
  // A diameter of 0 is not known yet, and a limit of 0 switches the warning off.
  const double diameter = plotter_.unwinder.diameter.GetValue();
  const int nearEnd = Plotter.unwinder.nearEndDiameter;
  const bool isNearEnd = nearEnd != 0 && diameter != 0 && diameter <= nearEnd;
  // Once, when the warning begins, the panel is asked to pause the job and to bring the heads home.
  if (SetMachineWarning(warningMediaNearEnd, isNearEnd) && isNearEnd && JobIsPrinting()) {
    TWFapp::PostPanelUpdate(keyPauseAndPark, 0);
  }

  // A dancer without media falls. The direction is then forgotten, because the next roll may be put in the
  // other way round.
  if (Plotter.unwinder.rollDirection != 0 && unwinder_.IsTooSlack()) {
    // A paused job is not aborted, because the machine is in local mode during a pause.
    if (JobRuns() && CTRL_IsRemoteMode()) {
      // The rolls leave automatic mode at once, and not only when the job gives them back at its end.
      for (RollUnit* roll : {&plotter_.winder, &plotter_.unwinder, &plotter_.feeder}) {
        roll->EnableAutoMode = rollsManual;
      }
      ROLL_StopJobAtMediaEnd();
    }
    // An unwinder that is still in automatic mode stands from now on, because it has no direction.
    Plotter.unwinder.rollDirection = 0;
    plotter_.unwinder.diameter.SetValue(0);
  }
  if (Plotter.winder.rollDirection != 0 && winder_.IsTooSlack()) {
    Plotter.winder.rollDirection = 0;
    plotter_.winder.diameter.SetValue(0);
  }
}

void ROLL_ControlTask::UpdateWarnings() {
  // The hysteresis keeps the warning from coming and going while the diameter wavers around its limit.
  constexpr int hysteresis = 50;  // mm
  ROLL_UpdateDirectionWarnings(plotter_);
  const double excess = plotter_.winder.diameter.GetValue() - plotter_.winder.maxDiameter;
  if (excess > 0 || excess < -hysteresis) SetMachineWarning(warningWinderMaxDiameter, excess > 0);
}

// The managers

void ROLL_ControlTask::RunManagers() {
  unwinder_.Step();
  // `winder_` runs the selected winder. This can also be the front winder, but only on a machine that has the
  // other winder too.
  if (plotter_.WinderDrv.IsSet()) winder_.Step();
  if (feeder_) feeder_->Step();

  // Whoever changes the mode writes the rolls' requests first, and resets the event last. So once the event
  // is seen to be reset here, IsDone looks at the new requests.
  if (RollModeEvent().is_set()) return;
  // The feeder belongs to the winder of a big roll. The parameter that enables the feeder may be on without a
  // big roll, and then nobody waits for the feeder.
  const bool isFeederDone = !feeder_ || rolls_ != BuiltinRolls::bigRoll || feeder_->IsDone();
  if (unwinder_.IsDone() && winder_.IsDone() && isFeederDone) {
    RollModeEvent().set();
  }
}
