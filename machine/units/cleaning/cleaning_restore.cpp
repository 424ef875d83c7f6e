#include "frameworklib/automation/control/state_list.h"
#include "frameworklib/core/app.h"
#include "frameworklib/core/mandate.h"
#include "machine/log_channels.h"
#include "machine/plotter.h"
#include "machine/units/cleaning/cleaning.h"
#include "model/codes/machine_errors.h"
#include "model/inks.h"
#include "model/machine_model.h"
#include "model/parameters.h"

namespace {

constexpr int pollMs = 250;
constexpr int longestRestoreMs = 300'000;

/// The monitors show the last state until the next cleaning.
TWFstateList& RestoreStates() {
  static TWFstateList states("Restore Pres.",
                             {"IDLE", "ATMOSPHERIC", "NEGATIVE", "OPEN INLET", "DONE", "ERROR"});
  return states;
}

bool IsVented() {
  constexpr int leastMbar = -20;
  return plat::clamp_to_integer<int>(ThePlotter->pmu.MeniscusMbar()) >= leastMbar;
}

bool MeniscusIsBack() {
  return ThePlotter->pmu.MeniscusMbar() >= INK_TargetMeniscus() - 1;
}

/// Puts the inks' tanks under the pressure, and shuts the heads off. `step`: the log's name for this step.
void SetTankPressure(InkSelection inks, InkPressure pressure, const char* step) {
  const bool refills = Parm("InkSupply.Cleaning.Load2TankDuringPurge").IsOn();
  INK_SetSelectedValves(inks, {.pressure = pressure, .disabled = !refills});
  if (refills) TWFlogger::Printf(ControlLog(), "%s: load_2tank_during_purge enabled", step);
}

}  // namespace

void HeadsCleaning::StartRestore(Restore first) {
  restore_ = plat::Thread("restore ink", plat::Priority::normal,
                          [this, first, purged = selection_, mandate = TWFmandate::Current()] {
                            const TWFmandate::Scope scope(mandate);
                            restoreResult_ = RestoreThread(first, purged);
                            RestoreStates().Select(restoreResult_);
                            restoreEnded_.set();
                          });
}

bool HeadsCleaning::FinishRestore(bool abort) {
  const bool timedOut = !abort && !restoreEnded_.wait(longestRestoreMs);
  abort_.set();
  if (restore_.joinable()) restore_.join();

  if (timedOut) TWFlogger::Printf(ControlLog(), "Restore ink pressure timeout %d expired", longestRestoreMs);
  if (timedOut || (!abort && restoreResult_ == Restore::error))
    TheApp->RaiseErrorText(errorRestoreInkPressure, {});
  return !abort && !timedOut && TWFmandate::Current().Holds();
}

HeadsCleaning::Restore HeadsCleaning::RestoreThread(Restore first, InkSelection purged) {
  if (first == Restore::atmospheric && !RestoreAtmospheric(purged)) return Restore::done;
  return RestoreNegative(purged) ? OpenInlets() : Restore::done;
}

bool HeadsCleaning::RestoreAtmospheric(InkSelection purged) {
  constexpr const char* step = "RESTORE_PRESSURE_ATMOSPHERIC";
  RestoreStates().Select(Restore::atmospheric);
  SetTankPressure(purged, InkPressure::atmospheric, step);
  if (!AwaitPressure(IsVented, ThePlotter->ink.commonValves ? 15'000 : 3000)) return false;
  TWFlogger::Printf(ControlLog(), "%s: OK", step);
  return true;
}

bool HeadsCleaning::RestoreNegative(InkSelection purged) {
  constexpr const char* step = "RESTORE_PRESSURE_NEGATIVE";
  RestoreStates().Select(Restore::negative);
  SetTankPressure(purged, InkPressure::negative, step);
  if (!AwaitPressure(MeniscusIsBack, ThePlotter->ink.commonValves ? 7000 : 2000)) return false;
  TWFlogger::Printf(ControlLog(), "%s: OK", step);
  return true;
}

bool HeadsCleaning::AwaitPressure(bool (*isReached)(), int blindMs) {
  if (!ModelIs(models::withPmu)) return Wait(blindMs);
  while (!isReached()) {
    if (!Wait(pollMs)) return false;
  }
  return true;
}

// One ink a second, each as soon as its head is wiped.
HeadsCleaning::Restore HeadsCleaning::OpenInlets() {
  constexpr int mostPasses = 180, passMs = 1000;
  RestoreStates().Select(Restore::openInlet);
  const bool opens = !Parm("InkSupply.Cleaning.OpenAllVIAfterWiping").IsOn();
  int ink = 0;
  for (int pass = 0; pass < mostPasses; ++pass) {
    if (wiped_[ink]) {
      if (opens) INK_SetOutput(OutputCode::inkValveA, ink, InkChannelInUse(ink));
      ++ink;
    }
    if (ink >= InkChannelCount || !Wait(passMs)) return Restore::done;
  }
  return Restore::error;
}

bool HeadsCleaning::AwaitMeniscusBeforeWiping() {
  constexpr int stepsPerSecond = 1000 / pollMs, mostSteps = 160;
  if (!Parm("InkSupply.Cleaning.RestoreNegPresBeforeWiping").IsOn() || !ModelIs(models::withPmu)) return true;
  for (int steps = 1; !MeniscusIsBack(); ++steps) {
    if (!Wait(pollMs)) return false;
    if (steps % stepsPerSecond == 0) {
      TWFlogger::Printf(ControlLog(), "Negative pressure restoring... %d, TankPress:%.2f",
                        steps / stepsPerSecond, ThePlotter->pmu.MeniscusMbar());
    }
    if (steps > mostSteps) {
      TWFlogger::Printf(ControlLog(), "WARNING: Timeout in Negative pressure restoring before wiping.");
      break;
    }
  }
  return true;
}
