#include "model/records/printed_jobs.h"

#include <algorithm>
#include <optional>
#include <set>

#include "frameworklib/core/data_files.h"
#include "model/records/data_file.h"
#include "model/records/event_list.h"
#include "model/records/record_fields.h"
#include "model/records/record_reader.h"
#include "model/words/job_state.h"
#include "platform/clock.h"
#include "platform/files/files.h"

namespace {

constexpr const char* jobsFile = "printjobs6.dat";

using Status = PrintJobRecord::Status;
using Records = std::vector<PrintJobs::Record>;

/// What readers get.
struct Lists {
  PrintJobs all, valid;
};
plat::Guarded<Lists> lists;

enum class OpenEntry { none, job, idle };

/// What writers know, under LockDataFiles.
struct {
  bool loaded = false;
  OpenEntry open = OpenEntry::none;
  std::set<std::size_t> unsaved;  ///< the indexes where the file differs from the list
} writer;

bool IsValid(const PrintJobRecord& job) {
  return job.startTime != 0 && !job.name.starts_with('#');
}

/// None for another program's file. What a power cut left of a last record is passed over, and the next job
/// takes its place.
std::optional<Records> ReadJobs(RecordReader file, std::set<std::size_t>& changed) {
  if (!file.IsOpen() || (file.IsTorn() && file.Count() == 0)) return std::nullopt;
  Records jobs;
  std::set<std::size_t> cutOff;
  for (std::size_t i = 0; i < file.Count(); ++i) {
    const std::string_view bytes = file.Read(i);
    if (!IsMarked(bytes) && !IsBlank(bytes)) return std::nullopt;
    PrintJobRecord job = PrintJobRecord::FromBytes(bytes);
    if (job.status == Status::inProgress) {
      job.status = Status::error;
      if (IsMarked(bytes)) cutOff.insert(i);
    }
    jobs.push_back(std::make_shared<const PrintJobRecord>(std::move(job)));
  }
  changed = std::move(cutOff);
  return jobs;
}

void ReadLists() {
  writer = {.loaded = true, .open = OpenEntry::none, .unsaved = {}};
  std::optional<Records> read;
  LoadDataFile(jobsFile, [&] {
    return (read = ReadJobs({jobsFile, PrintJobRecord::storedSize}, writer.unsaved)).has_value();
  });
  const Records all = std::move(read).value_or(Records());
  Records valid;
  std::ranges::copy_if(all, std::back_inserter(valid), [](const auto& job) { return IsValid(*job); });
  lists.set({PrintJobs(all), PrintJobs(valid)});
}

/// Adds an entry or, with `isNew` false, replaces the last. Readers get what the next start will read.
void PutLast(const PrintJobRecord& job, bool isNew) {
  const auto stored = std::make_shared<const PrintJobRecord>(PrintJobRecord::FromBytes(job.Bytes()));
  Lists next = lists.get();
  if (isNew) {
    if (IsValid(*stored)) next.valid.Put(next.valid.size(), stored);
  } else if (!next.valid.empty() && &next.valid.back() == &next.all.back()) {
    next.valid.Put(next.valid.size() - 1, stored);
  }
  const std::size_t index = isNew ? next.all.size() : next.all.size() - 1;
  next.all.Put(index, stored);
  writer.unsaved.insert(index);
  lists.set(std::move(next));
}

/// Brings the open entry up to date in the list.
void UpdateOpenEntry(const std::function<void(PrintJobRecord&)>& change = [](PrintJobRecord&) {}) {
  if (writer.open == OpenEntry::job) {
    CurrentJobRecord.with(change);
    PutLast(CurrentJobRecord.get(), false);
  } else if (writer.open == OpenEntry::idle) {
    PrintJobRecord idle = GetPrintJobs().back();
    change(idle);
    idle.endTime = plat::now().seconds;
    idle.pauseTime = static_cast<std::int32_t>(std::max<std::int64_t>(idle.endTime - idle.startTime, 0));
    PutLast(idle, false);
  }
}

void CloseJob(Status status) {
  if (writer.open != OpenEntry::job) return;
  UpdateOpenEntry([&](PrintJobRecord& job) {
    job.status = status;
    job.endTime = plat::now().seconds;
  });
  writer.open = OpenEntry::none;
}

void Open(OpenEntry kind, PrintJobRecord entry) {
  if (!writer.loaded) ReadLists();
  CloseJob(Status::error);
  UpdateOpenEntry();

  if (entry.startTime == 0) entry.startTime = plat::now().seconds;
  entry.firstEvent = static_cast<std::int32_t>(EventList::ReadLog().size()) - 1;
  entry.eventCount = 0;
  PutLast(entry, true);
  if (kind == OpenEntry::job) CurrentJobRecord.set(std::move(entry));
  writer.open = kind;
}

bool WriteUnsaved() {
  const PrintJobs jobs = GetPrintJobs();
  while (!writer.unsaved.empty()) {
    const std::size_t index = *writer.unsaved.begin();
    if (!plat::write_record(jobsFile, index, jobs[index].Bytes())) return false;
    writer.unsaved.erase(index);
  }
  return true;
}

void ChangeAndSave(const std::function<void()>& change) {
  auto lock = LockDataFiles();
  change();
  if (writer.unsaved.empty()) return;
  lock.unlock();
  SaveRecords(jobsFile, PrintJobRecord::storedSize, WriteUnsaved);
}

}  // namespace

void LoadPrintJobs() {
  ChangeAndSave(ReadLists);
}

bool IsJobsFile(std::string_view content) {
  std::set<std::size_t> cutOff;
  return content.find_first_not_of('\0') != content.npos &&
         ReadJobs(RecordReader::Of(content, PrintJobRecord::storedSize), cutOff).has_value();
}

PrintJobs GetPrintJobs(bool validOnly) {
  return lists.with([&](const Lists& now) { return validOnly ? now.valid : now.all; });
}

void OpenJobRecord(PrintJobRecord record) {
  record.status = Status::inProgress;
  ChangeAndSave([&] { Open(OpenEntry::job, std::move(record)); });
}

void OpenIdleRecord() {
  // The entry counts as completed from the start, so a power cut makes no failed job of it.
  PrintJobRecord idle;
  idle.name = "#IDLE#";
  idle.status = Status::completed;
  ChangeAndSave([&] {
    if (writer.open == OpenEntry::none) Open(OpenEntry::idle, idle);
  });
}

void SaveJobRecord() {
  ChangeAndSave([] { UpdateOpenEntry(); });
}

void CloseJobRecord(Status status) {
  ChangeAndSave([&] { CloseJob(status); });
}

void CountJobEvent(int index) {
  const auto lock = LockDataFiles();
  UpdateOpenEntry([&](PrintJobRecord& entry) {
    // Two threads may come here in another order than they wrote.
    entry.eventCount =
        static_cast<std::uint16_t>(std::clamp<int>(index - entry.firstEvent, entry.eventCount, UINT16_MAX));
  });
}
