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

constexpr int pollMs = 250;                ///< the time between two looks at the pressure
constexpr int longestRestoreMs = 300'000;  ///< after this time the restore of the pressure has failed

/// Returns the list that shows the monitors how far the restore of the pressure is. Its names stand in the
/// order of HeadsCleaning::Restore. The list keeps its last state until the next cleaning.
TWFstateList& RestoreStates() {
  static TWFstateList states("Restore Pres.",
                             {"IDLE", "ATMOSPHERIC", "NEGATIVE", "OPEN INLET", "DONE", "ERROR"});
  return states;
}

/// Returns true when the pressure of the purge has gone from the tanks, except for 20 mbar at most. The
/// pressure unit measures a vacuum, so a pressure is negative.
bool IsVented() {
  constexpr int leastMbar = -20;
  return plat::clamp_to_integer<int>(ThePlotter->pmu.MeniscusMbar()) >= leastMbar;
}

/// Returns true when the vacuum holds the ink in the nozzles again, or lacks at most 1 mbar of its target.
bool MeniscusIsBack() {
  return ThePlotter->pmu.MeniscusMbar() >= INK_TargetMeniscus() - 1;
}

/// Connects the tanks of these inks with `pressure`, and closes the inlets and outlets of their heads. `step`
/// is the name of this step in the log.
void SetTankPressure(InkSelection inks, InkPressure pressure, const char* step) {
  const bool refills = Parm("InkSupply.Cleaning.Load2TankDuringPurge").IsOn();
  // Valves A and B are not named here, so they are closed.
  INK_SetSelectedValves(inks, {.pressure = pressure, .disabled = !refills});
  if (refills) TWFlogger::Printf(ControlLog(), "%s: load_2tank_during_purge enabled", step);
}

}  // namespace

void HeadsCleaning::StartRestore(Restore first) {
  restore_ = plat::Thread("restore ink", plat::Priority::normal,
                          [this, first, purged = selection_, mandate = TWFmandate::Current()] {
                            const TWFmandate::Scope scope(mandate);  // a stop also ends the thread's waits
                            restoreResult_ = RestoreThread(first, purged);
                            RestoreStates().Select(restoreResult_);  // for the monitors
                            restoreEnded_.set();
                          });
}

bool HeadsCleaning::FinishRestore(bool abort) {
  const bool timedOut = !abort && !restoreEnded_.wait(longestRestoreMs);
  abort_.set();
  if (restore_.joinable()) restore_.join();

  if (timedOut) TWFlogger::Printf(ControlLog(), "Restore ink pressure timeout %d expired", longestRestoreMs);
  // The thread's state `error` means that a head was not wiped in time. The restore does not count as cut
  // short then, because the tanks are under vacuum again. With `abort` no error is raised here, because the
  // cleaning has already failed in another step, or was stopped.
  if (timedOut || (!abort && restoreResult_ == Restore::error))
    TheApp->RaiseErrorText(errorRestoreInkPressure, {});
  // A stop also cuts the thread's work short, but the thread's last state is `done` then. Only the mandate,
  // which the stop has ended, tells of that.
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
  // A machine without a pressure unit waits for a fixed time. With common valves this time is longer, because
  // all tanks are vented through one valve.
  const int blindMs = ThePlotter->ink.commonValves ? 15'000 : 3000;
  if (!AwaitPressure(IsVented, blindMs)) return false;
  TWFlogger::Printf(ControlLog(), "%s: OK", step);
  return true;
}

bool HeadsCleaning::RestoreNegative(InkSelection purged) {
  constexpr const char* step = "RESTORE_PRESSURE_NEGATIVE";
  RestoreStates().Select(Restore::negative);
  SetTankPressure(purged, InkPressure::negative, step);
  // A machine without a pressure unit waits for a fixed time, which is longer with common valves.
  const int blindMs = ThePlotter->ink.commonValves ? 7000 : 2000;
  if (!AwaitPressure(MeniscusIsBack, blindMs)) return false;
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

HeadsCleaning::Restore HeadsCleaning::OpenInlets() {
  constexpr int mostPasses = 180, passMs = 1000;  // so the wiping may take 3 minutes
  RestoreStates().Select(Restore::openInlet);
  // With this option the inlets stay closed until the cleaning ends. Then Clean() opens them all at once.
  const bool opens = !Parm("InkSupply.Cleaning.OpenAllVIAfterWiping").IsOn();
  // The inks follow one another, one in each pass. An ink whose head is not wiped yet holds up the inks
  // behind it. An ink that is not cleaned counts as wiped from the start.
  int ink = 0;
  for (int pass = 0; pass < mostPasses; ++pass) {
    if (wiped_[ink]) {
      if (opens) INK_SetOutput(OutputCode::inkValveA, ink, INK_IsUsable(ink));
      ++ink;
    }
    if (ink >= InkChannelCount || !Wait(passMs)) return Restore::done;
  }
  return Restore::error;
}

bool HeadsCleaning::AwaitMeniscusBeforeWiping() {
  constexpr int stepsPerSecond = 1000 / pollMs;
  constexpr int mostSteps = 160;  // 40 s; after that the heads are wiped in any case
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
