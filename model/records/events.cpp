#include "model/records/events.h"

#include <fmt/format.h>

#include <algorithm>

#include "model/inks.h"
#include "model/parameters.h"
#include "model/records/counters.h"
#include "model/records/printed_jobs.h"
#include "model/words/job_state.h"

namespace {

// These functions return the notes of an event. Those that are not about one ink ignore the channel.

std::string InkNotes(int channel) {
  if (channel < 0 || channel >= inkChannelLimit) return "";
  return fmt::format("Ink {}: {}", channel + 1, InkColourName(InkChannelColour[channel]));
}

std::string MediaCodeNotes(int) {
  return Parm("Status.CurrentMediaCode").Format(TWFparm::forFile);
}

std::string JobNotes(int) {
  return CurrentJobRecord.with([](const PrintJobRecord& job) { return job.name; });
}

/// When AddEvent writes an event: only while the settings have the event log switched on, or always.
enum Written { withLogOn, always };

/// What AddEvent writes for an event.
struct EventRow {
  EventCode code;
  const char* text;
  std::string (*notes)(int channel) = nullptr;  ///< null for an event without notes
  Written written = withLogOn;
};

constexpr EventRow eventRows[] = {
    {eventResume, "Resume"},
    {eventRemoteModeTimeout, "Remote mode timeout"},
    {eventMediaCode, "Media code", MediaCodeNotes},
    {eventInkLow, "Ink low", InkNotes},
    {eventInkEnd, "Ink end", InkNotes},
    {eventInitializing, "Initializing"},
    {eventMachineReady, "Machine ready"},
    {eventMaintenanceMode, "Entering maintenance mode"},
    {eventPowerOff, "Power off", nullptr, always},
    {eventJobStart, "Job start", JobNotes, always},
    {eventJobEnd, "Job end", JobNotes, always},
    {eventPause, "Pause", nullptr, always},
    {eventError, "Error"},
    {eventInformationPage, "Information opened"},
    {eventSettingsPage, "Settings opened"},
    {eventMediaPage, "Media and alignments opened"},
    {eventMediaPageLeft, "Media and alignments left"},
    {eventMaintenancePage, "Maintenance opened"},
    {eventMaintenancePageLeft, "Maintenance left"},
    {eventCleaningPage, "Cleaning opened"},
};

/// Returns the row of an event, or null for a code that the table does not have.
const EventRow* RowOf(int code) {
  const auto row = std::ranges::find(eventRows, code, [](const EventRow& one) -> int { return one.code; });
  return row != std::end(eventRows) ? row : nullptr;
}

/// Returns the byte that the log stores for a code. The codes of the pages do not fit into a byte, so they
/// are moved to 152 and the numbers after it.
std::uint8_t StoredCode(int code) {
  constexpr int firstPageCode = 152;
  return static_cast<std::uint8_t>(code >= eventInformationPage ? code - eventInformationPage + firstPageCode
                                                                : code);
}

/// Counts a new event for the present job or the present idle time in the job list. `index` is the index of
/// the event's record in the log, and is returned again. With -1 no record was written, so nothing is
/// counted.
int Counted(int index) {
  if (index >= 0) CountJobEvent(index);
  return index;
}

}  // namespace

int LogEvent(int code, std::string_view text, std::string_view notes) {
  return Counted(EventList::LogEvent(StoredCode(code), text, notes));
}

int AppendEvent(const EventLogRecord& record, std::int64_t startTime) {
  return Counted(EventList::AppendLog(record, startTime));
}

EventLogRecord DescribeEvent(int code, int channel) {
  const EventRow* const known = RowOf(code);
  return {.position = MediaCounter,
          .code = StoredCode(code),
          .description = known ? known->text : fmt::format("Event {}", code),
          .notes = known && known->notes ? known->notes(channel) : ""};
}

int AddEvent(int code, int channel) {
  const EventRow* const known = RowOf(code);
  const bool wanted = (known && known->written == always) || Parm("Settings.EventLog.EnableLog").IsOn();
  return wanted ? AppendEvent(DescribeEvent(code, channel)) : -1;
}
