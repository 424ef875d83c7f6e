#pragma once

#include <cstdint>
#include <string_view>

#include "model/records/event_list.h"

// What the program enters into the event log. Any thread may call these functions, but not the automation
// cycle, because each entry waits for the disk. The functions that write an entry return the index of its
// record in the log, or -1 when no record was written.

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
  eventHeadsCleaning = 140,  ///< the code of a soft cleaning; 141 is a normal and 142 a strong one
  eventError = 200,

  // These events tell that the operator has opened a page, or has left it. A record has only one byte for its
  // code, so these codes are stored as 152 to 160.
  eventInformationPage = 1732,
  eventSettingsPage = 1734,
  eventMediaPage = 1736,
  eventMediaPageLeft = 1737,
  eventMaintenancePage = 1738,
  eventMaintenancePageLeft = 1739,
  eventCleaningPage = 1740,
};

/// Writes an event that happens now, even when the settings have switched the event log off.
int LogEvent(int code, std::string_view text, std::string_view notes = {});
/// Writes a whole record, even when the settings have switched the event log off. `startTime` is when the
/// event began, in s since 1970; 0 stands for now. It replaces the time in the record.
int AppendEvent(const EventLogRecord& record, std::int64_t startTime = 0);

/// Returns a record of an event, with the event's text, and with the media counter as its position. For an
/// event that is about one ink, `channel` is the ink's channel, counted from 0.
[[nodiscard]] EventLogRecord DescribeEvent(int code, int channel = 0);
/// Writes the record that DescribeEvent returns, but only while "Settings.EventLog.EnableLog" is on. The
/// power off and a job's start, end and pause are always written.
int AddEvent(int code, int channel = 0);

/// Returns the event log as it is now.
[[nodiscard]] inline EventLog ReadEventLog() {
  return EventList::ReadLog();
}
/// Saves the table of reasons for a standstill. Returns true on success.
inline bool SaveEventList() {
  return TheEventList.Save();
}
