#pragma once

#include <cstdint>
#include <string_view>

#include "model/records/event_list.h"

// What the program enters into the event log. Each entry waits for the disk: any thread but the automation
// cycle. Those that write return the record's index, or -1.

enum EventCode : int {
  eventResume = 20,
  eventRemoteModeTimeout = 33,
  eventMediaCode = 37,
  eventInkLow = 38,
  eventInkEnd = 39,
  eventInitializing = 120,
  eventMachineReady = 121,
  eventMaintenanceMode = 122,
  eventPowerOff = 123,
  eventJobStart = 130,
  eventJobEnd = 131,
  eventPause = 132,
  eventHeadsCleaning = 140,  ///< plus the CleaningKind
  eventError = 200,

  // Where the operator went. A record's code is one byte: these are stored as 152 to 160.
  eventInformationPage = 1732,
  eventSettingsPage = 1734,
  eventMediaPage = 1736,
  eventMediaPageLeft = 1737,
  eventMaintenancePage = 1738,
  eventMaintenancePageLeft = 1739,
  eventCleaningPage = 1740,
};

/// Written whatever the settings say.
int LogEvent(int code, std::string_view text, std::string_view notes = {});
/// The same for a whole record. `startTime` 0 is now.
int AppendEvent(const EventLogRecord& record, std::int64_t startTime = 0);

/// The event with its text, and the media counter as its position. `row` is the ink channel, from 0, of the
/// events that are about one.
[[nodiscard]] EventLogRecord DescribeEvent(int code, int row = 0);
/// Writes that record while "Settings.EventLog.EnableLog" is on; power off, a job's start, end and pause
/// always.
int AddEvent(int code, int row = 0);

[[nodiscard]] inline EventLog ReadEventLog() {
  return EventList::ReadLog();
}
inline bool SaveEventList() {
  return TheEventList.Save();
}
