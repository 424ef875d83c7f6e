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
constexpr std::size_t eventSize = 128, reasonSize = 40, descriptionSize = 38, notesSize = 77;

/// The older list had these built in, and its file holds only the others.
const EventReason olderBuiltInReasons[] = {
    {1, false, "Pausa programmata"}, {2, true, "Pausa non programmata"}, {3, false, "Pulizia teste"},
    {4, false, "Salto piega"},       {5, false, "Salto cucitura"},
};

void EventFields(auto&& fields, auto& event) {
  fields.Number(event.time);
  fields.Number(event.duration);
  fields.Number(event.position);
  fields.Number(event.code);
  fields.Text(event.description, descriptionSize);
  fields.Text(event.notes, notesSize);
}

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
    const auto others = std::ranges::copy(olderBuiltInReasons, reasons.begin()).out;
    ReadReasons(olderReasonsFile, {others, reasons.end()});
  }
  LoadDataFile(reasonsFile, [&] { return ReadReasons(reasonsFile, reasons); });
  reasons_.set(reasons);
  lock.unlock();
  if (takesOver) Save();
}

bool EventList::Save() {
  TWFlogger::Printf(MainAppLog(), "saving event list...");
  return SaveDataFile(reasonsFile,
                      [this] { return plat::replace_file(reasonsFile, BytesOf(reasons_.get())); });
}

void EventList::SetReasons(const Reasons& reasons) {
  Reasons stored;
  ReasonFields(FieldReader(BytesOf(reasons)), stored);
  reasons_.set(stored);
}

int EventList::AppendLog(const EventLogRecord& record, std::int64_t time) {
  EventLogRecord event = record;
  event.time = static_cast<std::int32_t>(time != 0 ? time : plat::now().seconds);
  FieldWriter fields(eventSize);
  EventFields(fields, event);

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
  // Records are only appended, and the file is only replaced whole: a reader needs no lock.
  return {};
}
