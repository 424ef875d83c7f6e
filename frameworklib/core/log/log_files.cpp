#include "frameworklib/core/log/log_files.h"

#include <fmt/format.h>

#include <algorithm>
#include <chrono>
#include <iterator>
#include <tuple>
#include <utility>

#include "frameworklib/core/log/log_channels.h"
#include "frameworklib/core/log/log_index.h"
#include "frameworklib/core/log/log_ring.h"
#include "platform/clock.h"
#include "platform/files/files.h"

namespace {

/// The number of waiting lines at which they are written into the file: three quarters of the ring.
constexpr std::uint64_t fullBatch = 6144;
/// The time in ticks since lines were last written, after which waiting lines are written even if they are
/// few.
constexpr std::int64_t longestDelay = 60 * plat::ticks_per_second;
constexpr std::int64_t largestFile = 1 << 20;  // in bytes. The log goes on in a new file after that.

/// The time in ms for which a thread may keep the lock of the files after a crash. After that the thread
/// counts as stopped by the crash.
constexpr int longestLockMs = 1000;

/// A quarter of an hour in seconds. The local time changes its distance from UTC only when such a quarter
/// begins.
constexpr std::int64_t quarterHour = 15 * 60;

/// The size in bytes at which a chunk is full. A chunk is the text of several lines, which are written into
/// the file together.
constexpr std::size_t chunkSize = 16 * 1024;
/// The text of a chunk. The text is on the stack, because the report of a crash must not need memory. The
/// last line may make a chunk larger than `chunkSize`, so the buffer has room for more.
using ChunkText = fmt::basic_memory_buffer<char, 2 * chunkSize>;

std::string_view View(const ChunkText& text) {
  return {text.data(), text.size()};
}

/// Appends a line as it stands in the file, such as "05/03/24 14:07:33.041 TWF:  Starting log". `localTime`
/// is in seconds since 1970.
void AddLine(ChunkText& out, std::int64_t localTime, int millis, std::string_view channel,
             std::string_view text) {
  using namespace std::chrono;
  const sys_seconds moment{seconds(localTime)};
  const auto midnight = floor<days>(moment);
  const year_month_day date(midnight);
  const hh_mm_ss time(moment - midnight);
  fmt::format_to(std::back_inserter(out), "{:02}/{:02}/{:02} {:02}:{:02}:{:02}.{:03} {}: {}\r\n",
                 static_cast<unsigned>(date.day()), static_cast<unsigned>(date.month()),
                 static_cast<int>(date.year()) % 100, time.hours().count(), time.minutes().count(),
                 time.seconds().count(), millis, channel, text);
}

/// Makes a new log file and puts its name into `name`. The name is the local time to the second. When that
/// name is taken, the file gets the name of the next free second. Returns null when no file can be made.
std::unique_ptr<plat::GrowingFile> CreateLogFile(std::string& name) {
  std::ignore = plat::make_folder("Logs");
  for (std::int64_t second = plat::now().seconds;; ++second) {
    const plat::Calendar time = plat::calendar(second, plat::Zone::local);
    name = fmt::format("{:04}-{:02}-{:02} {:02}.{:02}.{:02}.log", time.year, time.month, time.day, time.hour,
                       time.minute, time.second);
    const std::string path = "Logs/" + name;
    if (auto file = plat::GrowingFile::create(path)) return file;
    // The file could not be made although its name is free, for example because the disk is full.
    if (!plat::file_exists(path)) return nullptr;
  }
}

}  // namespace

TWFlogFiles::TWFlogFiles(TWFlogRing& ring, const TWFlogChannels& channels)
    : ring_(ring), channels_(channels), lastBatch_(plat::ticks()) {
  std::ignore = plat::make_folder("Logs");
}

bool TWFlogFiles::Open(bool continued, std::string_view version) {
  const auto lock = Lock();
  if (logFile_) return false;
  std::string name;
  auto file = CreateLogFile(name);
  if (!file) return false;

  // Both cases set `startText_`, the text that the history will show as the beginning of this file.
  if (continued) {
    PutContinued();
  } else {
    // The ring already has the line "Starting log" with which the file begins. TWFlogger has put it there.
    part_ = 1;
    startText_ = fmt::format("Starting log Version {}", version);
  }
  StartFile(std::move(file), std::move(name));
  // LocalTime now learns the distance from UTC, which the report of a crash can't ask the system for.
  std::ignore = LocalTime(plat::now().seconds);
  return true;
}

void TWFlogFiles::OpenIndexes() {
  const auto lock = Lock();
  errorIndexFile_ = plat::GrowingFile::open(logErrorIndexPath);
  historyFile_ = plat::GrowingFile::open(logHistoryPath);
  // The index lacks the errors that were logged before it was opened. So all errors of the open log file are
  // entered now.
  if (errorIndexFile_ && isOpen_ && fileErrors_ > 0)
    std::ignore = errorIndexFile_->append(LOG_ErrorLines(fileName_));
}

bool TWFlogFiles::Close() {
  const auto lock = Lock();
  if (!logFile_) return false;
  AddToHistory(startText_);
  // After a crash another thread may take over in the middle of this function. `isOpen_` tells that thread
  // that it can't write into the file any more.
  isOpen_ = false;
  logFile_.reset();
  errorIndexFile_.reset();
  historyFile_.reset();
  return true;
}

std::string TWFlogFiles::OpenFileName() {
  const auto lock = Lock();
  return logFile_ ? fileName_ : "";
}

std::unique_lock<plat::Mutex> TWFlogFiles::Lock() {
  // Usually this loop takes `lock_`. After a crash, the thread that has this lock may be stopped for good. If
  // the lock then does not become free within a second, it counts as lost, and all threads take `spareLock_`
  // instead.
  while (!lockLost_) {
    if (lock_.try_lock_for(longestLockMs)) return {lock_, std::adopt_lock};
    // Without a crash the thread that has the lock is only slow, and this thread goes on waiting.
    if (crashed_) lockLost_ = true;
  }
  std::unique_lock lock(spareLock_);
  // The crash may have stopped the thread that has `lock_` when it had written lines, but not yet counted
  // them in `written_`. The file is then longer than it was before these lines. They are counted now, so that
  // they are not written twice. If they were counted already, `written_` equals `writtenAfter_`, and nothing
  // changes.
  if (isOpen_ && logFile_->size() > sizeBefore_) written_ = writtenAfter_;
  return lock;
}

void TWFlogFiles::StartFile(std::unique_ptr<plat::GrowingFile> file, std::string name) {
  logFile_ = std::move(file);
  fileName_ = std::move(name);
  fileLine_ = 0;
  fileErrors_ = 0;
  isOpen_ = true;
}

std::uint64_t TWFlogFiles::PutContinued() {
  startText_ = fmt::format("continued from previous log (part {})", ++part_);
  TWFlogLine line{.text = " "};
  startText_.copy(line.text + 1, sizeof line.text - 2);
  return ring_.Put(line);
}

std::uint64_t TWFlogFiles::Pending() const {
  const std::uint64_t written = written_;  // read first, so that it can't be greater than the ring's count
  return ring_.Count() - written;
}

bool TWFlogFiles::IsBatchDue() const {
  const std::uint64_t pending = Pending();
  return pending >= fullBatch || (pending > 0 && plat::ticks() - lastBatch_ >= longestDelay);
}

bool TWFlogFiles::Flush() {
  const auto lock = Lock();
  if (!isOpen_) return false;
  lastBatch_ = plat::ticks();  // from now on a few new lines may wait for a minute (see IsBatchDue)
  WriteLinesUntil(ring_.Count());
  // The report of a crash stays in the present file, however large that gets.
  return !crashed_ && logFile_->size() > largestFile && RollOver();
}

void TWFlogFiles::WriteLinesUntil(std::uint64_t end) {
  while (written_ < end && WriteChunk(end)) {
  }
}

bool TWFlogFiles::WriteChunk(std::uint64_t end) {
  ChunkText lines;
  ChunkText errorLines;
  // The members `fileLine_` and `fileErrors_` change only when the text is in the file. If the disk refuses
  // the text, all its lines are still waiting, and must not be counted twice.
  int fileLine = fileLine_;
  int fileErrors = fileErrors_;

  // Lines that are older than the oldest line in the ring are lost.
  const std::uint64_t count = ring_.Count();
  const std::uint64_t oldest = std::min(end, count > TWFlogRing::size ? count - TWFlogRing::size : 0);
  std::uint64_t number = std::max<std::uint64_t>(written_, oldest);
  std::uint64_t lost = lost_ + (number - written_);

  while (number < end && lines.size() < chunkSize) {
    TWFlogLine line;
    if (!ring_.CopyLine(number, line)) {
      // Other threads may put lines into the ring faster than this thread copies them, and so overwrite lines
      // that still wait. This thread then skips to the newer half of the ring. So it loses few long stretches
      // of lines instead of many short ones. A line that was not overwritten, but never completed, is
      // lost alone.
      const std::uint64_t latest = ring_.Count();
      const bool isOverwritten = latest > number + TWFlogRing::size;
      const std::uint64_t next = isOverwritten ? std::min(latest - TWFlogRing::size / 2, end) : number + 1;
      lost += next - number;
      number = next;
      continue;
    }
    const std::int64_t time = LocalTime(line.time);
    // The file tells of the lost lines before the next line that was saved.
    if (lost > 0) {
      fmt::memory_buffer notice;
      fmt::format_to(std::back_inserter(notice), " {} lines lost", lost);
      AddLine(lines, time, line.millis, channels_.Name(0), {notice.data(), notice.size()});
      ++fileLine;
      lost = 0;
    }
    const std::size_t begin = lines.size();
    AddLine(lines, time, line.millis, channels_.Name(line.channel), line.text);
    // The index of errors gets a copy of the line, behind the file's name and the line's number in the file.
    if (LOG_IsError(line.text)) {
      fmt::format_to(std::back_inserter(errorLines), "{};{};{}", fileName_, fileLine,
                     View(lines).substr(begin));
      ++fileErrors;
    }
    ++fileLine;
    ++number;
  }

  // Once these two members are set, a crash may stop this thread anywhere. Lock then finds out whether the
  // text got into the file.
  sizeBefore_ = logFile_->size();
  writtenAfter_ = number;
  if (!logFile_->append(View(lines))) return false;
  if (errorIndexFile_) std::ignore = errorIndexFile_->append(View(errorLines));
  fileLine_ = fileLine;
  fileErrors_ = fileErrors;
  lost_ = lost;
  written_ = number;
  return true;
}

std::int64_t TWFlogFiles::LocalTime(std::int64_t seconds) {
  // The distance from UTC can only change when a quarter of an hour begins, so the system is not asked for
  // each line.
  const std::int64_t quarter = seconds / quarterHour;
  if (quarter != zoneQuarter_ && !crashed_) {
    // The local date and time, read as if they were in UTC, give the seconds of the local time.
    const plat::Calendar local = plat::calendar(seconds, plat::Zone::local);
    zoneAhead_ = plat::seconds_of(local, plat::Zone::utc) - seconds;
    zoneQuarter_ = quarter;
  }
  return seconds + zoneAhead_;
}

bool TWFlogFiles::RollOver() {
  std::string name;
  auto next = CreateLogFile(name);
  if (!next) return false;

  // PutContinued replaces `startText_` by the start text of the new file. The old file's start text is kept
  // here, because the history still needs it.
  const std::string startText = startText_;
  const std::uint64_t firstLine = PutContinued();
  // All lines before "continued from previous log" belong into the old file.
  WriteLinesUntil(firstLine);
  std::ignore = logFile_->append("---------- Automatic log close ----------");
  AddToHistory(startText);
  StartFile(std::move(next), std::move(name));
  // The new file gets its first line, "continued from previous log", at once. If the process were killed
  // while the file is empty, the history would list it as an empty log. Later lines wait for the next call of
  // Flush.
  WriteLinesUntil(firstLine + 1);
  return true;
}

void TWFlogFiles::AddToHistory(const std::string& startText) {
  if (!historyFile_) return;
  std::ignore = historyFile_->append(LOG_HistoryLine(fileName_, logFile_->size(), fileErrors_, startText));
}
