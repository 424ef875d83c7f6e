#include "machine/units/cleaning/cleaning.h"

#include <limits>
#include <mutex>
#include <string>

#include "frameworklib/core/mandate.h"
#include "frameworklib/ui/panel/panel_api.h"
#include "machine/commands/apply.h"
#include "machine/commands/commands.h"
#include "machine/commands/long_functions.h"
#include "machine/commands/parking.h"
#include "machine/commands/status.h"
#include "machine/commands/waits.h"
#include "machine/inside/machine_axis.h"
#include "machine/log_channels.h"
#include "machine/plotter.h"
#include "machine/units/ink/ink_fill_up.h"
#include "model/inks.h"
#include "model/machine_model.h"
#include "model/parameters.h"
#include "model/records/counters.h"
#include "model/records/events.h"
#include "model/words/job_state.h"
#include "model/words/machine_state.h"
#include "model/words/shared_variables.h"
#include "platform/clock.h"

namespace {

constexpr int simulatedCleaningMs = 5000;  ///< how long a cleaning lasts when the control is simulated

/// Keeps the drives of the carriage and of the heads' height powered, or ends that. Between the many short
/// moves of a wiping the drives would otherwise go off and on again.
void KeepAxesPowered(bool on) {
  CTRL_SetOutput(OutputCode::xKeepPosition, on);
  // The set `withPmu` holds all models but the legacy ones. On a legacy machine only the carriage's drive is
  // kept powered.
  if (ModelIs(models::withPmu)) CTRL_SetOutput(OutputCode::zPower, on);
}

/// Returns true when the program is already ending, so that no cleaning may begin any more. The program's end
/// waits only for a cleaning that had begun before. A cleaning during a job may still begin, because the
/// program's end first waits for the job, and then for the cleaning.
[[nodiscard]] bool IsBarredByProgramEnd() {
  return ThePanel != nullptr && ThePanel->IsEnding() && !JobRuns();
}

}  // namespace

std::optional<int> WIPING_CleanHeads(int kind) {
  if (kind < 0 || kind >= cleaningKindCount) return std::nullopt;
  InkSelection selection;
  for (int ink = 0; ink < InkChannelCount; ++ink) selection[ink] = Parm("Color%dManualCleaning", ink).IsOn();
  return HeadsCleaning(selection).Execute(static_cast<CleaningKind>(kind));
}

std::optional<int> HeadsCleaning::Execute(CleaningKind kind) {
  // The cleaning keeps its caller's mandate, but only for the carriage's side. So an open cover on the
  // media's side does not end the cleaning.
  const TWFmandate::Scope scope(TWFarea::carriage);
  TWFflag& running = ThePlotter->ink.cleaningRunning;
  if (running.exchange(1) != 0) return std::nullopt;
  const std::int64_t startTime = plat::now().seconds, startMs = plat::ticks_ms();

  // With the option "-no_ctrl" (ControlSimulation) nothing moves. The cleaning only takes its time, and
  // succeeds.
  if (ControlSimulation) CTRL_Delay(simulatedCleaningMs);
  // `running` is set before IsBarredByProgramEnd looks at the program's end. So either the program's end
  // waits for this cleaning, or the cleaning does not begin.
  const bool cleaned = ControlSimulation || (!IsBarredByProgramEnd() && Clean(kind));
  running = 0;
  if (!cleaned) return std::nullopt;
  return RecordCleaning(kind, startTime, plat::ticks_ms() - startMs);
}

bool HeadsCleaning::Clean(CleaningKind kind) {
  // In a job's pause the operator can touch the carriage's arrows and the house button during a cleaning.
  // Their commands wait for this lock.
  const std::scoped_lock turn(CTRL_WayOfHeads());
  // This call ends a fill-up of the inks, which uses the same valves, and all other long functions. Then it
  // waits until the ink is back under vacuum.
  if (!CTRL_FreeInkSupply()) return false;
  // An ink that takes no part counts as wiped, because the thread that restores the pressure waits until all
  // inks are wiped.
  MarkWiped(~selection_);
  // A feed of the media that still runs ends here, and the washer goes down from the belt.
  if (MediaIsFed()) {
    CTRL_Execute(CMD_MEDIA_FEED, feedingStopped);
    CTRL_Execute(CMD_WASHER, 0);
  }

  bool cleaned = false;
  if (MoveToCleaningPosition()) {
    // With common valves the pressure of the purge reaches the tanks of all inks. So the inlets of all heads
    // are closed, and the recipe opens only those of the inks that are cleaned.
    if (ThePlotter->ink.commonValves) SetAllValvesA(false);
    const InkSelection purged = selection_;  // the wiping may add inks to the selection
    cleaned = PurgeAndWipe(kind);
    // A cleaning or a restore of the pressure that was cut short may have left the tanks open to the air, or
    // under the pressure of the purge. The ink would then run out of the heads, so it is taken back under
    // vacuum. `cleaned` stays true when only the restore has failed.
    const bool isRestored = FinishRestore(/*abort=*/!cleaned);
    if (!isRestored) INK_TakeBack(purged);
    // The cleaning may have left inlets of heads closed, so the inlets of all usable inks are opened. Inlets
    // that have to stay shut while inks are taken back are opened later by INK_FillUpTask.
    CTRL_OpenInkValves();
  }

  // The recipe has switched the refill of some tanks off. This call switches the refill on again, except for
  // inks that are out of service.
  CTRL_ApplyInkChannels(/*updateUnit=*/true, /*applyOutputs=*/false);
  // A cleaning that was cut short may have left the wiper's water and the capping pumps on.
  CTRL_SetOutput(OutputCode::wiperWater, wiperWaterOff);
  // This output selects how the ink's vacuum is made. The cleaning has selected the pump, and here the
  // setting counts again. When a job goes on instead, the job sets this output as it ends.
  if (!PrintGoesOn()) CTRL_SetOutput(OutputCode::inkVacuumByPump, Parm("InkSupply.VacuumType").GetInt());
  for (int ink = 0; ink < InkChannelCount; ++ink) INK_SetOutput(OutputCode::cappingPump, ink, false);
  return cleaned;
}

bool HeadsCleaning::PurgeAndWipe(CleaningKind kind) {
  if (!RunRecipe(RecipeOf(kind))) return false;
  // From here on a second thread brings the pressure back. The recipe of a soft cleaning ends with vented
  // tanks. The other recipes end with tanks under pressure, which have to be vented before they get their
  // vacuum back.
  StartRestore(kind == cleaningSoft ? Restore::negative : Restore::atmospheric);
  CountCleaning(kind);
  // In spite of its name, PurgeAtCapping presses no more ink out. It lets the heads drip over the capping.
  if (!PurgeAtCapping()) return false;

  KeepAxesPowered(true);  // otherwise the drives would go off and on between the short moves of the wiping
  bool succeeded = AwaitMeniscusBeforeWiping();
  if (succeeded) {
    // For the wiping the inlets of all heads are closed below. With this option they all stay closed until
    // the end of the cleaning. Without the option, the thread that brings the pressure back opens them
    // earlier, ink by ink (OpenInlets). Here the option is only logged.
    if (Parm("InkSupply.Cleaning.OpenAllVIAfterWiping").IsOn()) {
      TWFlogger::Printf(ControlLog(), "Open_all_VI_after_wiping: enabled");
    }
    CTRL_CloseInkValves();
    succeeded = WipeHeads() && ReturnFromCleaning();
  }
  KeepAxesPowered(false);
  return succeeded;
}

bool HeadsCleaning::RunRecipe(const CleaningRecipe& recipe) {
  // This output selects how the vacuum is made, and 1 selects the pump. A cleaning uses the pump even if
  // "InkSupply.VacuumType" selects the Venturi nozzle.
  CTRL_SetOutput(OutputCode::inkVacuumByPump, 1);
  for (const CleaningStep& step : recipe) {
    if (step.perGroup && ModelIs(models::withSharedHeads)) {
      if (!PurgeByColour(step)) return false;
    } else {
      INK_SetSelectedValves(selection_, step.valves);
    }
    // Most steps take their time here. PurgeByColour has already taken the same time for each colour, and has
    // then closed the inlets of its heads. Here the time passes once more, with these inlets closed, while
    // the pumps go on sucking ink out of the capping.
    if (!Wait(step.durationMs)) return false;
  }
  return true;
}

bool HeadsCleaning::PurgeByColour(const CleaningStep& step) {
  // A colour whose time is over keeps the valves of the step, but the inlet of its heads (valve A) is closed.
  InkValves shut = step.valves;
  shut.a = false;
  for (const InkSelection inksOfColour : PurgeGroups(selection_)) {
    INK_SetSelectedValves(inksOfColour, step.valves);
    if (!Wait(step.durationMs)) return false;
    INK_SetSelectedValves(inksOfColour, shut);
  }
  return true;
}

void HeadsCleaning::SetAllValvesA(bool open) {
  if (!open) return CTRL_CloseInkValves();
  // A test bench for pressure units (PmuTestMode) has no heads, so its valves stay closed.
  for (int ink = 0; ink < inkChannelLimit; ++ink) {
    INK_SetOutput(OutputCode::inkValveA, ink, ink < InkChannelCount && InkChannelInUse(ink) && !PmuTestMode);
  }
}

void HeadsCleaning::CountCleaning(CleaningKind kind) const {
  using Usage = PrintJobRecord::Ink;
  // The job's record has one count for each kind of cleaning, in the order of CleaningKind.
  constexpr std::uint8_t Usage::*counts[cleaningKindCount] = {&Usage::softCleanings, &Usage::normalCleanings,
                                                              &Usage::strongCleanings};
  std::array<double, cleaningKindCount> millilitres{};
  for (int each = 0; each < cleaningKindCount; ++each) millilitres[each] = InkPerCleaning(each);

  for (int ink = 0; ink < InkChannelCount; ++ink) {
    if (!selection_[ink]) continue;
    // The record also tells how much ink all cleanings of the job have used. That is estimated from their
    // number.
    CurrentJobRecord.with([&](PrintJobRecord& job) {
      Usage& usage = job.inks[ink];
      std::uint8_t& count = usage.*counts[kind];
      if (count < std::numeric_limits<std::uint8_t>::max()) ++count;
      double total = 0;
      for (int each = 0; each < cleaningKindCount; ++each) total += usage.*counts[each] * millilitres[each];
      usage.inkToClean = static_cast<float>(total);
    });
    CountInkCleaning(ink, kind);
  }
}

int HeadsCleaning::RecordCleaning(CleaningKind kind, std::int64_t startTime, std::int64_t durationMs) const {
  constexpr const char* names[cleaningKindCount] = {"Soft", "Normal", "Strong"};
  std::string inks;
  for (int ink = 0; ink < inkChannelLimit; ++ink) {
    if (selection_[ink]) inks += (inks.empty() ? "" : ", ") + std::to_string(ink + 1);
  }

  EventLogRecord record;
  record.code = static_cast<std::uint8_t>(int{eventHeadsCleaning} + kind);
  record.description = std::string("Heads cleaning (") + names[kind] + ")";
  record.notes = "Inks: " + inks;
  record.duration = static_cast<std::int32_t>(durationMs / 1000);
  return AppendEvent(record, startTime);
}

bool HeadsCleaning::Wait(int ms) {
  return WaitOut(ms, abort_);
}
