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

/// The lists that GetPrintJobs returns: all entries, and only the valid ones.
struct Lists {
  PrintJobs all, valid;
};
plat::Guarded<Lists> lists;

/// Tells whether the last entry of the list is open, and if so, whether it belongs to a job or to an idle
/// time, which is the time between two jobs.
enum class OpenEntry { none, job, idle };

/// The state that the functions which change the list share. Used only under LockDataFiles.
struct {
  bool loaded = false;  ///< the file has been read
  OpenEntry open = OpenEntry::none;
  std::set<std::size_t> unsaved;  ///< the indexes of entries that the file still has to get
} writer;

/// Returns true for an entry that GetPrintJobs returns with `validOnly`.
bool IsValid(const PrintJobRecord& job) {
  return job.startTime != 0 && !job.name.starts_with('#');
}

/// Returns the jobs that the file holds, or nothing when the file is missing, damaged or from another
/// program. A part of a last record, as a power cut can leave it, is left out, and the next job takes its
/// place. A file that holds only such a part counts as damaged. A job that is still in progress in the file
/// was cut off, so it gets the status "error". Its index goes into `changed`, because the file does not have
/// the new status yet.
std::optional<Records> ReadJobs(RecordReader file, std::set<std::size_t>& changed) {
  if (!file.IsOpen() || (file.IsTorn() && file.Count() == 0)) return std::nullopt;
  Records jobs;
  std::set<std::size_t> cutOff;
  for (std::size_t i = 0; i < file.Count(); ++i) {
    const std::string_view bytes = file.Read(i);
    // A blank record is a place that was never written. When the file has become shorter than the list,
    // write_record fills the gap with such records.
    if (!IsMarked(bytes) && !IsBlank(bytes)) return std::nullopt;
    PrintJobRecord job = PrintJobRecord::FromBytes(bytes);
    if (job.status == Status::inProgress) {
      job.status = Status::error;
      // The zeros of a blank record also read as "in progress". But such a record stands for no job, so the
      // file needs no change there.
      if (IsMarked(bytes)) cutOff.insert(i);
    }
    jobs.push_back(std::make_shared<const PrintJobRecord>(std::move(job)));
  }
  // `changed` gets the indexes only when the whole file is sound. The entries of a damaged file are not taken
  // into the list, so they can't be written either.
  changed = std::move(cutOff);
  return jobs;
}

/// Reads the file, and makes both lists of GetPrintJobs from it: that of all entries and that of the valid
/// ones. To be called under LockDataFiles.
void ReadLists() {
  writer = {.loaded = true, .open = OpenEntry::none, .unsaved = {}};
  std::optional<Records> read;
  // ReadJobs gives the jobs that were cut off the status "error", and enters them into `unsaved`. So the next
  // save writes them into the file again.
  LoadDataFile(jobsFile, [&] {
    return (read = ReadJobs({jobsFile, PrintJobRecord::storedSize}, writer.unsaved)).has_value();
  });
  const Records all = std::move(read).value_or(Records());
  Records valid;
  std::ranges::copy_if(all, std::back_inserter(valid), [](const auto& job) { return IsValid(*job); });
  lists.set({PrintJobs(all), PrintJobs(valid)});
}

/// Adds an entry to the list or, with `isNew` false, replaces the last one. The entry is stored as the file
/// would give it back, so that readers see the same now and after the next start.
void PutLast(const PrintJobRecord& job, bool isNew) {
  const auto stored = std::make_shared<const PrintJobRecord>(PrintJobRecord::FromBytes(job.Bytes()));
  Lists next = lists.get();
  if (isNew) {
    if (IsValid(*stored)) next.valid.Put(next.valid.size(), stored);
  } else if (!next.valid.empty() && &next.valid.back() == &next.all.back()) {
    // Both lists end with the same record, so the entry is replaced in both. An idle time is not in the list
    // of valid entries, so it is replaced only in the list of all.
    next.valid.Put(next.valid.size() - 1, stored);
  }
  const std::size_t index = isNew ? next.all.size() : next.all.size() - 1;
  next.all.Put(index, stored);
  writer.unsaved.insert(index);
  lists.set(std::move(next));
}

/// Makes a change to the open entry, and brings the entry up to date in the list. Without `change` the list
/// still gets what others have changed in CurrentJobRecord, or how long the idle time has lasted. Does
/// nothing when no entry is open.
void UpdateOpenEntry(const std::function<void(PrintJobRecord&)>& change = [](PrintJobRecord&) {}) {
  if (writer.open == OpenEntry::job) {
    CurrentJobRecord.with(change);
    PutLast(CurrentJobRecord.get(), false);
  } else if (writer.open == OpenEntry::idle) {
    // An idle time has its entry only in the list, because CurrentJobRecord still holds the last job.
    PrintJobRecord idle = GetPrintJobs().back();
    change(idle);
    // The idle time has lasted until now, and counts as one long pause.
    idle.endTime = plat::now().seconds;
    idle.pauseTime = static_cast<std::int32_t>(std::max<std::int64_t>(idle.endTime - idle.startTime, 0));
    PutLast(idle, false);
  }
}

/// Ends the open entry of a job with this status. Does nothing when no job's entry is open.
void CloseJob(Status status) {
  if (writer.open != OpenEntry::job) return;
  UpdateOpenEntry([&](PrintJobRecord& job) {
    job.status = status;
    job.endTime = plat::now().seconds;
  });
  writer.open = OpenEntry::none;
}

/// Adds an entry to the list and leaves it open. The entry that was open before gets its end.
void Open(OpenEntry kind, PrintJobRecord entry) {
  // Without the older entries in the list, the new one would overwrite the first entry of the file.
  if (!writer.loaded) ReadLists();
  // If the open entry is that of a job, nobody has told how the job has ended. So it counts as an error.
  CloseJob(Status::error);
  // If the open entry is that of an idle time, it gets its end here. After a job no entry is open any more,
  // and this call does nothing.
  UpdateOpenEntry();

  if (entry.startTime == 0) entry.startTime = plat::now().seconds;
  // The last record that the log has now is the one before the first event of this entry.
  entry.firstEvent = static_cast<std::int32_t>(EventList::ReadLog().size()) - 1;
  entry.eventCount = 0;
  PutLast(entry, true);
  if (kind == OpenEntry::job) CurrentJobRecord.set(std::move(entry));
  writer.open = kind;
}

/// Writes the entries that the file still has to get. Stops at the first failure and returns false.
bool WriteUnsaved() {
  const PrintJobs jobs = GetPrintJobs();
  while (!writer.unsaved.empty()) {
    const std::size_t index = *writer.unsaved.begin();
    if (!plat::write_record(jobsFile, index, jobs[index].Bytes())) return false;
    writer.unsaved.erase(index);
  }
  return true;
}

/// Calls `change`, which changes the list, under LockDataFiles. Then writes the changed entries into the
/// file.
void ChangeAndSave(const std::function<void()>& change) {
  auto lock = LockDataFiles();
  change();
  if (writer.unsaved.empty()) return;
  // SaveRecords takes the lock itself while it writes. The lock is given up here, because a failed save
  // raises an error, and no lock should be held while other parts of the program answer an error.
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
  // The entry has the status "completed" from its beginning. Otherwise a power cut would make a failed job of
  // it.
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
    // `firstEvent` is the record before the entry's first event, so the difference is the number of events.
    // The count never falls, even when two threads call this function in another order than they have written
    // their events.
    entry.eventCount =
        static_cast<std::uint16_t>(std::clamp<int>(index - entry.firstEvent, entry.eventCount, UINT16_MAX));
  });
}
