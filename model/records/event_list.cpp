#include "model/records/event_list.h"

#include <algorithm>
#include <span>

#include "frameworklib/core/data_files.h"
#include "frameworklib/core/log/logger.h"
#include "model/app_log.h"
#include "model/records/data_file.h"
#include "model/records/record_fields.h"
#include "platform/clock.h"
#include "platform/files/files.h"

EventList TheEventList;

namespace {

constexpr const char* logFile = "events.log";
constexpr const char* reasonsFile = "events2.dat";
constexpr const char* olderReasonsFile = "events.dat";
// The sizes of the two kinds of record, and of their texts with the zero at the end, in bytes.
constexpr std::size_t eventSize = 128, reasonSize = 40, descriptionSize = 38, notesSize = 77;

/// The reasons that older versions of the program had built in. The file of such a version holds only the
/// reasons that come after these.
const EventReason olderBuiltInReasons[] = {
    {1, false, "Pausa programmata"}, {2, true, "Pausa non programmata"}, {3, false, "Pulizia teste"},
    {4, false, "Salto piega"},       {5, false, "Salto cucitura"},
};

/// Reads or writes the fields of a record of the log in their order. `fields` is a FieldReader or a
/// FieldWriter.
void EventFields(auto&& fields, auto& event) {
  fields.Number(event.time);
  fields.Number(event.duration);
  fields.Number(event.position);
  fields.Number(event.code);
  fields.Text(event.description, descriptionSize);
  fields.Text(event.notes, notesSize);
}

/// Reads or writes the fields of the whole table of reasons in their order. `fields` is a FieldReader or a
/// FieldWriter.
void ReasonFields(auto&& fields, auto&& reasons) {
  for (auto& reason : reasons) {
    fields.Number(reason.code);
    fields.Number(reason.remarksRequired);
    fields.Text(reason.description, descriptionSize);
  }
}

std::string BytesOf(const EventList::Reasons& reasons) {
  FieldWriter fields(reasons.size() * reasonSize);
  ReasonFields(fields, reasons);
  return fields.Bytes();
}

/// Reads a table of reasons from a file. Returns false when the file cannot be read.
bool ReadReasons(std::string_view path, std::span<EventReason> reasons) {
  const auto bytes = plat::read_file(path);
  if (bytes) ReasonFields(FieldReader(*bytes), reasons);
  return bytes.has_value();
}

}  // namespace

EventLog::EventLog() : file_(logFile, eventSize) {}

EventLogRecord EventLog::operator[](std::size_t index) const {
  EventLogRecord event;
  EventFields(FieldReader(file_.Read(index)), event);
  return event;
}

void EventList::Load() {
  auto lock = LockDataFiles();
  Reasons reasons;
  const bool takesOver = !plat::file_exists(reasonsFile) && plat::file_exists(olderReasonsFile);
  if (takesOver) {
    // The older version had its first reasons built in, and its file holds only the others. The new table
    // begins with the built-in reasons, too.
    const auto others = std::ranges::copy(olderBuiltInReasons, reasons.begin()).out;
    ReadReasons(olderReasonsFile, {others, reasons.end()});
  }
  // Without a new file LoadDataFile reads nothing, so the reasons that were taken over stay.
  LoadDataFile(reasonsFile, [&] { return ReadReasons(reasonsFile, reasons); });
  reasons_.set(reasons);
  // Save is called without the lock. It raises an error when it fails, and no lock should be held while other
  // parts of the program answer an error.
  lock.unlock();
  if (takesOver) Save();
}

bool EventList::Save() {
  TWFlogger::Printf(MainAppLog(), "saving event list...");
  return SaveDataFile(reasonsFile,
                      [this] { return plat::replace_file(reasonsFile, BytesOf(reasons_.get())); });
}

void EventList::SetReasons(const Reasons& reasons) {
  // The table is turned into the bytes of the file and read back, which cuts long descriptions.
  Reasons stored;
  ReasonFields(FieldReader(BytesOf(reasons)), stored);
  reasons_.set(stored);
}

int EventList::AppendLog(const EventLogRecord& record, std::int64_t time) {
  EventLogRecord event = record;
  event.time = static_cast<std::int32_t>(time != 0 ? time : plat::now().seconds);
  FieldWriter fields(eventSize);
  EventFields(fields, event);

  // If the disk refuses the record, SaveRecords writes it later, when this function has already returned. So
  // the index must live as long as the function that writes the record.
  const auto index = std::make_shared<int>(-1);
  SaveRecords(logFile, eventSize, [index, bytes = std::string(fields.Bytes())] {
    if (!plat::append_record(logFile, bytes)) return false;
    *index = static_cast<int>(ReadLog().size()) - 1;
    return true;
  });
  return *index;
}

int EventList::LogEvent(int code, std::string_view name, std::string_view text) {
  return AppendLog(
      {.code = static_cast<std::uint8_t>(code), .description = std::string(name), .notes = std::string(text)},
      0);
}

EventLog EventList::ReadLog() {
  // The new EventLog opens the file. It needs no lock, because records are only appended to the file, and a
  // restore replaces the file as a whole.
  return {};
}
