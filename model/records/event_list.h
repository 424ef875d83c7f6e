#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <string_view>

#include "model/records/event_records.h"
#include "model/records/record_reader.h"
#include "platform/threads/shared.h"

/// The event log as it was at one moment, oldest first. It reads the file as records are asked for, so it
/// costs the same however long the log is. One thread at a time.
class EventLog {
 public:
  [[nodiscard]] std::size_t size() const { return file_.Count(); }
  [[nodiscard]] bool empty() const { return size() == 0; }
  /// An empty record for one that is not there.
  [[nodiscard]] EventLogRecord operator[](std::size_t index) const;

 private:
  friend class EventList;
  EventLog();

  mutable RecordReader file_;
};

/// The table of reasons ("events2.dat") and the log ("events.log"). Any thread but the automation cycle.
class EventList {
 public:
  static constexpr int reasonCount = 40;
  using Reasons = std::array<EventReason, reasonCount>;

  /// Where there is only the older "events.dat", takes that over.
  void Load();
  bool Save();

  [[nodiscard]] Reasons GetReasons() const { return reasons_.get(); }
  /// Cuts the descriptions as the file does.
  void SetReasons(const Reasons& reasons);

  /// `time` 0 is now. Both return the record's index, or -1.
  static int AppendLog(const EventLogRecord& record, std::int64_t time);
  static int LogEvent(int code, std::string_view name, std::string_view text);
  [[nodiscard]] static EventLog ReadLog();

 private:
  plat::Guarded<Reasons> reasons_;
};
extern EventList TheEventList;
