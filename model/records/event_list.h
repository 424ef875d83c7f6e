#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <string_view>

#include "model/records/event_records.h"
#include "model/records/record_reader.h"
#include "platform/threads/shared.h"

/// The event log as it was at one moment, with the oldest record first. A record is read from the file only
/// when somebody asks for it, so a long log costs no more than a short one. Only one thread at a time may use
/// the same object.
class EventLog {
 public:
  [[nodiscard]] std::size_t size() const { return file_.Count(); }
  [[nodiscard]] bool empty() const { return size() == 0; }
  /// Returns the record with this index, or an empty one when the log has no such record.
  [[nodiscard]] EventLogRecord operator[](std::size_t index) const;

 private:
  friend class EventList;
  EventLog();

  mutable RecordReader file_;
};

/// The files behind the event log: the table of reasons for a standstill ("events2.dat") and the log itself
/// ("events.log"). Any thread may call these functions, but not the automation cycle.
class EventList {
 public:
  static constexpr int reasonCount = 40;
  using Reasons = std::array<EventReason, reasonCount>;

  /// Reads the table of reasons. If there is only the file of an older version, "events.dat", its reasons are
  /// taken over and saved in the new file.
  void Load();
  /// Saves the table of reasons. Returns true on success.
  bool Save();

  [[nodiscard]] Reasons GetReasons() const { return reasons_.get(); }
  /// Replaces the table of reasons in memory. Descriptions that are too long for the file are cut, so that
  /// they read the same now and after the next start.
  void SetReasons(const Reasons& reasons);

  // AppendLog and LogEvent append a record to the log, and return its index, or -1 when the disk has refused
  // the record. They do not count the event in the job list. So other code calls the functions of events.h,
  // which do both.
  /// `time` replaces the time in the record. It is in s since 1970, and 0 stands for now.
  static int AppendLog(const EventLogRecord& record, std::int64_t time);
  static int LogEvent(int code, std::string_view name, std::string_view text);
  /// Returns the event log as it is now.
  [[nodiscard]] static EventLog ReadLog();

 private:
  plat::Guarded<Reasons> reasons_;
};
extern EventList TheEventList;
