#include "pages/frame/panel_events.h"

#include <algorithm>
#include <optional>
#include <utility>
#include <vector>

#include "model/parameters.h"
#include "model/records/counters.h"
#include "model/records/printed_jobs.h"
#include "model/words/job_state.h"
#include "model/words/machine_state.h"
#include "pages/frame/efw_panel_api.h"
#include "platform/clock.h"
#include "platform/number.h"

namespace {

/// The standstills before this moment are settled, so the operator is not asked about them again. In seconds
/// since 1970.
std::int64_t explainedUntil = 0;

/// Returns true when the settings ask for an event log.
bool KeepsLog() {
  return Parm("Settings.EventLog.EnableLog").IsOn();
}

/// Returns the reasons that the operator can choose from. The entries of the table that are not in use have
/// the code 0.
std::vector<EventReason> ReasonsInUse() {
  std::vector<EventReason> reasons;
  for (const EventReason& reason : TheEventList.GetReasons()) {
    if (reason.code != 0) reasons.push_back(reason);
  }
  return reasons;
}

/// Lets the operator choose a reason, and type remarks where the reason requires them. Returns nothing when
/// he closes the list without a choice, or types no remarks where they are required.
std::optional<EventLogRecord> AskForReason(std::string_view title, const std::vector<EventReason>& reasons) {
  std::vector<std::string> texts;
  for (const EventReason& reason : reasons) texts.push_back(reason.description);
  const auto chosen = EfwPanelApi::AskChoice(title, texts);
  if (!chosen) return std::nullopt;

  const EventReason& reason = reasons[*chosen];
  EventLogRecord record = {.position = MediaCounter, .code = reason.code, .description = reason.description};
  if (!reason.remarksRequired) return record;
  record.notes = EfwPanelApi::AskText("<Remarks>").value_or("");
  if (record.notes.empty()) return std::nullopt;
  return record;
}

/// Asks the operator why the machine has stood since the moment `since`, and records his answer. Asks nothing
/// when the log is off, no reason is defined, or the standstill was shorter than the settings say. `since` is
/// in seconds since 1970, or 0 when the moment is not known, and then nothing is asked either. Returns false
/// only when the operator was asked and has given no reason.
bool ExplainStandstill(std::string_view title, std::int64_t since) {
  const std::int64_t start = std::max(since, explainedUntil);
  const std::vector<EventReason> reasons = ReasonsInUse();
  const bool isLong = plat::now().seconds - start > Parm("Settings.EventLog.MinimumPauseTime").GetInt();
  if (!KeepsLog() || since == 0 || !isLong || reasons.empty()) return true;

  std::optional<EventLogRecord> record = AskForReason(title, reasons);
  if (!record) return false;
  explainedUntil = plat::now().seconds;
  record->duration = plat::clamp_to_integer<std::int32_t>(static_cast<double>(explainedUntil - start));
  AppendEvent(*record, start);
  return true;
}

/// Asks for the reason of the present pause, as ExplainStandstill does.
bool ExplainPause() {
  return ExplainStandstill("<Pause reason>", PauseStartTime);
}

}  // namespace

bool RecordResume() {
  if (!ExplainPause()) return false;
  explainedUntil = plat::now().seconds;  // also settles a pause that was too short for a question
  if (!JobRuns()) {
    // From now on the machine waits for a job in remote mode. The settings can limit how long it may wait,
    // and can ask for an entry in the list of printed jobs that stands for this time.
    RemoteIdleStartTime = plat::ticks_ms();
    if (Parm("Settings.EventLog.CreateIdlePrintJob").IsOn()) OpenIdleRecord();
  }
  AddEvent(eventResume);
  return true;
}

void RecordPageEvent(EventCode event) {
  // The operator gets to the page even if he gives no reason for the pause. In this case he is asked once
  // more when he resumes printing.
  if (Parm("Settings.EventLog.EnableAdvancedMaintenanceLog").IsOn()) ExplainPause();
  AddEvent(event);
}

void RecordPowerOffReason() {
  static bool wasAsked = false;
  if (std::exchange(wasAsked, true) || !Parm("Settings.EventLog.RequestPowerOffReason").IsOn()) return;
  ExplainStandstill("<Power off reason>", PowerOffTime());
}

void RecordPowerOff() {
  static bool wasRecorded = false;
  if (!std::exchange(wasRecorded, true)) AddEvent(eventPowerOff);
}
