#include "machine/units/vxk_tasks.h"

#include <utility>

#include "frameworklib/core/app.h"
#include "model/codes/machine_errors.h"
#include "model/parameters.h"
#include "model/words/warnings.h"

namespace {

/// How long an input has to tell of a fault in the power supply before the error is raised.
constexpr int supplyFaultMs = 2000;

/// Raises the error of one ink trap and sets its warning, unless the trap is dry. A trap catches ink that has
/// got into a vacuum line.
void ReportTrap(const TWFflag& isDry, CarriageUnitError error, MachineWarning warning) {
  if (isDry != 0) return;
  TWFauto_ReportBusError(errorCarriageUnit, error, 0, 0, {});
  SetMachineWarning(warning, true);
}

}  // namespace

void VXK_TrapWatchTask::Run() {
  // Until a carriage's board has sent its inputs, its traps read as if there were ink in them. So ink is
  // reported only after all traps have been dry, which `isArmed_` tells.
  if (AreAllDry()) {
    isArmed_ = 1;
    SetMachineWarning(warningDegasserTrap, false);
    SetMachineWarning(warningVacuumTrap, false);
  } else if (isArmed_ != 0 && !HasMachineWarning(warningDegasserTrap | warningVacuumTrap)) {
    // The warnings that are set here stand until all traps are dry again. Until then no ink is reported, not
    // even in another trap.
    for (int i = 0; i < carriages_; ++i) {
      ReportTrap(Plotter.carriage.degasserTrap[i], carriageInkInDegasserTrap, warningDegasserTrap);
      ReportTrap(Plotter.carriage.vacuumTrap[i], carriageInkInVacuumTrap, warningVacuumTrap);
    }
  }
}

bool VXK_TrapWatchTask::AreAllDry() const {
  for (int i = 0; i < carriages_; ++i) {
    if (Plotter.carriage.degasserTrap[i] == 0 || Plotter.carriage.vacuumTrap[i] == 0) return false;
  }
  return true;
}

void VXK_SafetyWatchTask::Run() {
  WatchPhases();
  WatchHeadsPower();
  WatchFold();
}

void VXK_SafetyWatchTask::WatchPhases() {
  // The error is raised only once in a run of the program, because `phasesReported` is never cleared.
  if (!phasesTimer_.TickIfEnabled(plotter_.phasesOk == 0 && plotter_.phasesReported == 0, supplyFaultMs))
    return;
  plotter_.phasesReported = 1;
  TheApp->RaiseErrorText(errorPhases, {});
}

void VXK_SafetyWatchTask::WatchHeadsPower() {
  const bool isOn = Plotter.headsPower != 0;
  if (!isOn) isHeadsPowerReported_ = false;
  // `headsEdm` is the feedback of the contactor that switches the heads' power.
  const bool isUnanswered = isOn && plotter_.safety.headsEdm == 0 && !isHeadsPowerReported_;
  if (!headsTimer_.TickIfEnabled(isUnanswered, supplyFaultMs)) return;
  isHeadsPowerReported_ = true;
  TheApp->RaiseErrorText(errorHeadsPower, {});
}

void VXK_SafetyWatchTask::WatchFold() {
  if (!fold_.Rises(plotter_.safety.foldSwitch != 0 && carriage_.IsBusy())) return;
  carriage_.HaltMotion();
  TWFauto_ReportBusError(errorFold, foldOnCarriage, 0, 0, {});
}

void VXK_BeltHeaterTask::Run() {
  constexpr int longestRestMs = 30'000;  // how long the belt may stand before the heater goes off
  constexpr int openContactMs = 1000;    // how long a thermal contact has to be open to count as too hot
  const bool isMoving = belt_.IsJogging() || belt_.IsMoving();
  // The heater may run only while the belt is in use. But on a machine without a driver for the belt (`belt_`
  // is false) the heater may always run.
  if (isMoving) isBeltInUse_ = true;
  if (restTimer_.TickIfEnabled(belt_ && !isMoving, longestRestMs)) isBeltInUse_ = false;

  BeltHeaterWords& words = plotter_.beltHeater;
  TWFparm& isWanted = Parm("Status.BeltHeater");  // the operator's switch for the heater
  const bool runs = isWanted.IsOn() && isBeltInUse_;
  heater_->SetConfig("Run", {runs});
  words.fans = runs;

  const std::pair<const TWFflag&, BeltHeaterError> contacts[] = {
      {words.thermalHeater, beltHeaterThermal},
      {words.thermalPad, beltHeaterPad},
      {words.thermalFans, beltHeaterFans},
  };
  for (auto timer = contactTimers_.begin(); const auto& [isClosed, error] : contacts) {
    if (!timer++->TickIfEnabled(runs && isClosed == 0, openContactMs)) continue;
    // The operator has to switch an overheated heater on again himself.
    TheApp->RaiseErrorArg(errorBeltHeater, error, {});
    isWanted.SetInt(0);
  }
}
