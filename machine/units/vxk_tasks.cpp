#include "machine/units/vxk_tasks.h"

#include <utility>

#include "frameworklib/core/app.h"
#include "model/codes/machine_errors.h"
#include "model/parameters.h"
#include "model/words/warnings.h"

namespace {

/// How long an input has to tell of a fault in the supply before it is reported.
constexpr int supplyFaultMs = 2000;

void ReportTrap(const TWFflag& isDry, CarriageUnitError error, MachineWarning warning) {
  if (isDry != 0) return;
  TWFauto_ReportBusError(errorCarriageUnit, error, 0, 0, {});
  SetMachineWarning(warning, true);
}

}  // namespace

void VXK_TrapWatchTask::Run() {
  if (AreAllDry()) {
    isArmed_ = 1;
    SetMachineWarning(warningDegasserTrap, false);
    SetMachineWarning(warningVacuumTrap, false);
  } else if (isArmed_ != 0 && !HasMachineWarning(warningDegasserTrap | warningVacuumTrap)) {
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
  if (!phasesTimer_.TickIfEnabled(plotter_.phasesOk == 0 && plotter_.phasesReported == 0, supplyFaultMs))
    return;
  plotter_.phasesReported = 1;
  TheApp->RaiseErrorText(errorPhases, {});
}

void VXK_SafetyWatchTask::WatchHeadsPower() {
  const bool isOn = Plotter.headsPower != 0;
  if (!isOn) isHeadsPowerReported_ = false;
  const bool isUnanswered = isOn && plotter_.safety.headsEdm == 0 && !isHeadsPowerReported_;
  if (!headsTimer_.TickIfEnabled(isUnanswered, supplyFaultMs)) return;
  isHeadsPowerReported_ = true;
  TheApp->RaiseErrorText(errorHeadsPower, {});
}

void VXK_SafetyWatchTask::WatchFold() {
  if (!fold_.Rises(plotter_.safety.foldSwitch != 0 && carriage_.IsBusy())) return;
  carriage_.RequestReset();
  TWFauto_ReportBusError(errorFold, foldOnCarriage, 0, 0, {});
}

void VXK_BeltHeaterTask::Run() {
  constexpr int longestRestMs = 30'000, openContactMs = 1000;
  const bool isMoving = belt_.IsJogging() || belt_.IsMoving();
  if (isMoving) hasBeltMoved_ = true;
  if (restTimer_.TickIfEnabled(belt_ && !isMoving, longestRestMs)) hasBeltMoved_ = false;

  BeltHeaterWords& words = plotter_.beltHeater;
  TWFparm& isWanted = Parm("Status.BeltHeater");
  const bool runs = isWanted.IsOn() && hasBeltMoved_;
  heater_->SetConfig("Run", {runs});
  words.fans = runs;

  const std::pair<const TWFflag&, BeltHeaterError> contacts[] = {
      {words.thermalHeater, beltHeaterThermal},
      {words.thermalPad, beltHeaterPad},
      {words.thermalFans, beltHeaterFans},
  };
  for (auto timer = contactTimers_.begin(); const auto& [isClosed, error] : contacts) {
    if (!timer++->TickIfEnabled(runs && isClosed == 0, openContactMs)) continue;
    TheApp->RaiseErrorArg(errorBeltHeater, error, {});
    isWanted.SetInt(0);
  }
}
