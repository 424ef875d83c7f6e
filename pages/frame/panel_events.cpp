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

/// No standstill before this time is asked about again; s since 1970.
std::int64_t explainedUntil = 0;

bool KeepsLog() {
  return Parm("Settings.EventLog.EnableLog").IsOn();
}

std::vector<EventReason> ReasonsInUse() {
  std::vector<EventReason> reasons;
  for (const EventReason& reason : TheEventList.GetReasons()) {
    if (reason.code != 0) reasons.push_back(reason);
  }
  return reasons;
}

/// None when the operator dismisses a question.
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

/// Records why the machine has stood since `since` (0: not known), if that is long enough to ask. False when
/// the operator does not tell.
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

bool ExplainPause() {
  return ExplainStandstill("<Pause reason>", PauseStartTime);
}

}  // namespace

bool RecordResume() {
  if (!ExplainPause()) return false;
  explainedUntil = plat::now().seconds;
  if (!JobRuns()) {
    RemoteIdleStartTime = plat::now().seconds;
    if (Parm("Settings.EventLog.CreateIdlePrintJob").IsOn()) OpenIdleRecord();
  }
  AddEvent(eventResume);
  return true;
}

void RecordPageEvent(EventCode event) {
  // Without an answer the question comes again when the operator resumes.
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
