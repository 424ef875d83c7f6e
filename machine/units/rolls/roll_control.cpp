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

/// There are winders with two kinds of motor, and the bigger motor comes with two gears.
void SetWinderGear(RollUnit& winder, const MachineAxis& drive) {
  constexpr double usualGear = 30, wideGear = 45;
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
  FollowWinderWithoutWeb();
  const RollUnit &unwinder = plotter_.unwinder, &winder = plotter_.winder;
  if (plotter_.YAxis.Axis().IsJogging() || unwinder.jogForward || unwinder.jogReverse || winder.jogForward ||
      winder.jogReverse) {
    SetMachineWarning(warningMediaEnd, false);
  }
  LimitCurrents();
  GuardBeltJog();
  GuardPrinting();
  WatchMediaEnd();
  UpdateWarnings();
  RunManagers();
}

// The drives

/// Sets the winder's gear by its motor, and takes the unwinder that is selected. Both are known only when the
/// drives have been initialised.
void ROLL_ControlTask::TakeUpDrives() {
  if (const MachineAxis drive = plotter_.WinderDrv.Axis()) SetWinderGear(plotter_.winder, drive);
  if (rolls_ != BuiltinRolls::dualUnwinder) return;
  std::ignore = selector_.Changes(plotter_.dualUnwinder.selector);
  SelectUnwinder();
  Plotter.winder.rollDirection = 0;
  Parm("Status.FeederVacuum").SetInt(0);
}

void ROLL_ControlTask::SelectUnwinder() {
  plotter_.UnwinderDrv.Set(plotter_.DualUnwinderDrv[SelectedRoll(plotter_.dualUnwinder)].Get());
}

void ROLL_ControlTask::FollowUnwinderSelector() {
  const DualUnwinderWords& dual = plotter_.dualUnwinder;
  plotter_.unwinder.diameter.SetValue(std::max(dual.diameter[SelectedRoll(dual)].GetValue(), 0.0));
  if (selector_.Changes(dual.selector)) {
    CTRL_EnterLocalMode();
    Plotter.unwinder.rollDirection = 0;
    plotter_.unwinder.EnableAutoMode = rollsManual;
    isUnwinderSwitchPending_ = true;
    return;  // the roll has to leave automatic mode first
  }
  if (!isUnwinderSwitchPending_) return;

  const MachineAxis belt = plotter_.YAxis.Axis(), unwinder = plotter_.UnwinderDrv.Axis();
  const bool isHeld = unwinder.IsJogging() && unwinder->jogSpeed == 0;
  if ((unwinder.IsJogging() && !isHeld) || belt.IsJogging() || belt.IsMoving()) return;
  if (isHeld) unwinder.Jog(false);
  isUnwinderSwitchPending_ = false;
  CTRL_TryAutomaticRolls(false);
  SelectUnwinder();
  TWFlogger::Printf(AutomatLog(), "Dual unwinder switch to %d ", SelectedRoll(dual));
}

/// Without the I/O module the standard rolls have no dancers, and may only pull gently.
void ROLL_ControlTask::LimitCurrents() {
  constexpr std::int32_t gentleCurrent = 1000;
  if (rolls_ != BuiltinRolls::standard || plotter_.IoModuleDrv.IsSet()) return;
  for (const DriverSlot* slot : {&plotter_.WinderDrv, &plotter_.FrontWinderDrv, &plotter_.UnwinderDrv}) {
    if (const MachineAxis drive = slot->Axis()) drive->currentLimit = gentleCurrent;
  }
}

// The keys

void ROLL_ControlTask::ReadUnwinderKeys() {
  RollUnit& unwinder = plotter_.unwinder;
  const bool forward = unwinder.jogForwardRequest || plotter_.vx4.IsPressed(&Keys::unwinderForward);
  const bool reverse = unwinder.jogReverseRequest || plotter_.vx4.IsPressed(&Keys::unwinderReverse);
  const bool jogs = unwinderKey_.Moves(forward || reverse, Plotter.emergencyHalt) && forward != reverse;
  unwinder.jogForward = jogs && forward;
  unwinder.jogReverse = jogs && reverse;
}

void ROLL_ControlTask::ReadWinderKeys() {
  RollUnit& winder = plotter_.winder;
  const Keys& frontKeys = plotter_.vx4.frontWinderKeys;
  const bool forward = winder.jogForwardRequest || plotter_.vx4.IsPressed(&Keys::winderForward);
  const bool reverse = winder.jogReverseRequest || plotter_.vx4.IsPressed(&Keys::winderReverse);
  const bool frontForward = plotter_.frontWinder.jogForwardRequest || frontKeys.winderForward;
  const bool frontReverse = plotter_.frontWinder.jogReverseRequest || frontKeys.winderReverse;

  const int pressed = forward + reverse + frontForward + frontReverse;
  const bool jogs = winderKey_.Moves(pressed != 0, Plotter.emergencyHalt) && pressed == 1 &&
                    !winder.EnableAutoMode && !plotter_.unwinder.EnableAutoMode &&
                    ClaimWinder(forward || reverse ? selectWinder : selectFrontWinder);
  winder.jogForward = jogs && (forward || frontForward);
  winder.jogReverse = jogs && (reverse || frontReverse);
}

bool ROLL_ControlTask::ClaimWinder(WinderSelector which) {
  if (Plotter.winder.rollDirection != 0) return Plotter.winder.selector == which;

  Plotter.winder.selector = static_cast<std::uint8_t>(which);
  const TWFdrvPtr drive = (which == selectWinder ? plotter_.WinderDrv : plotter_.FrontWinderDrv).Get();
  const MachineAxis former = plotter_.ActiveWinderDrv.Axis();
  if (former.driver == drive) return true;
  former.Jog(false);  // nobody would stop it from now on
  Parm(which == selectWinder ? ParmHandle("FrontWinderOn") : "WinderOn").SetInt(0);
  plotter_.ActiveWinderDrv.Set(drive);
  return false;  // for this cycle, so that a jog of the former ends for its manager too
}

/// The diagnostics page can keep the drive of the winder without web under power. An emergency or a fault
/// ends that for good, so the page's button goes off.
void ROLL_ControlTask::FollowWinderWithoutWeb() {
  const bool isFront = Plotter.winder.selector != selectFrontWinder;
  const MachineAxis drive = (isFront ? plotter_.FrontWinderDrv : plotter_.WinderDrv).Axis();
  if (!drive || (Plotter.emergencyHalt == 0 && drive->fault == 0)) return;
  TWFparm& isOn = Parm(isFront ? ParmHandle("FrontWinderOn") : "WinderOn");
  if (isOn.IsOn()) isOn.SetInt(0);
}

// The dancers

void ROLL_ControlTask::GuardBeltJog() {
  const MachineAxis belt = plotter_.YAxis.Axis();
  const bool jogs = belt.IsJogging(), isForward = belt.Words().jogDirection == directionForward;
  const auto guard = [&](Edge& reported, bool isReached, const char* name, MachineError error, bool isError) {
    if (isReached) belt.Jog(false);
    if (!reported.Rises(isReached)) return;
    TWFlogger::Printf(AutomatLog(), "%s limit reached!", name);
    TWFapp::PostPanelUpdate(keyMediaStop, 0);
    if (isError) ReportLimit(error, rollUpperLimit);
  };
  guard(inJog_.unwinder, jogs && isForward && unwinder_.IsTooTight(), "Unwinder", errorUnwinder,
        Plotter.unwinder.rollDirection != 0);
  guard(inJog_.winder, jogs && !isForward && winder_.IsTooTight(), "Winder", errorWinder,
        Plotter.winder.rollDirection != 0);
  const bool isFeederTight = plotter_.feeder.dancer.GetValue() <= ReelManager::percentLimits.lower;
  guard(inJog_.feeder, jogs && rolls_ == BuiltinRolls::bigRoll && isFeederTight, "Feeder", errorFeeder, true);
}

void ROLL_ControlTask::GuardPrinting() {
  const bool prints = PrintingON.Value() && !plotter_.YAxis.Axis().IsJogging();
  const bool unwinds = prints && Plotter.unwinder.rollDirection != 0;
  const bool winds = prints && Plotter.winder.rollDirection != 0;
  if (inPrinting_.unwinder.Rises(unwinds && unwinder_.IsTooTight()))
    ReportLimit(errorUnwinder, rollUpperLimit);
  if (inPrinting_.winder.Rises(winds && winder_.IsTooTight())) ReportLimit(errorWinder, rollUpperLimit);
  if (rolls_ != BuiltinRolls::bigRoll) return;

  const double feeder = plotter_.feeder.dancer.GetValue();
  const auto [lower, upper] = ReelManager::percentLimits;
  if (inPrinting_.feeder.Rises(prints && feeder <= lower)) ReportLimit(errorFeeder, rollUpperLimit);
  if (feederSlack_.Rises(winds && feeder >= upper)) ReportLimit(errorFeeder, rollLowerLimit);
}

void ROLL_ControlTask::WatchMediaEnd() {
  const double diameter = plotter_.unwinder.diameter.GetValue();
  const int nearEnd = Plotter.unwinder.nearEndDiameter;
  const bool isNearEnd = nearEnd != 0 && diameter != 0 && diameter <= nearEnd;
  if (SetMachineWarning(warningMediaNearEnd, isNearEnd) && isNearEnd && JobIsPrinting()) {
    TWFapp::PostPanelUpdate(keyMediaNearEnd, 0);
  }

  // A dancer without web falls. The next roll may be put in the other way round.
  if (Plotter.unwinder.rollDirection != 0 && unwinder_.IsTooSlack()) {
    if (JobRuns() && CTRL_IsRemoteMode()) {
      for (RollUnit* roll : {&plotter_.winder, &plotter_.unwinder, &plotter_.feeder}) {
        roll->EnableAutoMode = rollsManual;
      }
      ROLL_StopJobAtMediaEnd();
    }
    Plotter.unwinder.rollDirection = 0;
    plotter_.unwinder.diameter.SetValue(0);
  }
  if (Plotter.winder.rollDirection != 0 && winder_.IsTooSlack()) {
    Plotter.winder.rollDirection = 0;
    plotter_.winder.diameter.SetValue(0);
  }
}

void ROLL_ControlTask::UpdateWarnings() {
  constexpr int hysteresis = 50;  // mm
  ROLL_UpdateDirectionWarnings(plotter_);
  const double excess = plotter_.winder.diameter.GetValue() - plotter_.winder.maxDiameter;
  if (excess > 0 || excess < -hysteresis) SetMachineWarning(warningWinderMaxDiameter, excess > 0);
}

// The managers

void ROLL_ControlTask::RunManagers() {
  unwinder_.Step();
  if (plotter_.WinderDrv.IsSet()) winder_.Step();
  if (feeder_) feeder_->Step();

  // The event is read first: whoever has reset it has asked the rolls for their mode before.
  if (RollModeEvent().is_set()) return;
  const bool isFeederDone = !feeder_ || rolls_ != BuiltinRolls::bigRoll || feeder_->IsDone();
  if (unwinder_.IsDone() && winder_.IsDone() && isFeederDone) {
    RollModeEvent().set();
  }
}
