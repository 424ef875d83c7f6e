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

constexpr std::uint64_t fullBatch = 6144;
constexpr std::int64_t longestDelay = 60 * plat::ticks_per_second;
constexpr std::int64_t largestFile = 1 << 20;

/// After a crash, a thread that keeps the lock of the files longer is taken for one that the crash has
/// stopped.
constexpr int longestLockMs = 1000;

/// Zones change their distance from UTC only on the quarters of an hour.
constexpr std::int64_t quarterHour = 15 * 60;

/// Text of a chunk, on the stack: the crash report must not need memory.
constexpr std::size_t chunkSize = 16 * 1024;
using ChunkText = fmt::basic_memory_buffer<char, 2 * chunkSize>;

std::string_view View(const ChunkText& text) {
  return {text.data(), text.size()};
}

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

/// A new file named by the local time. If there is such a file already, the next free second names it.
std::unique_ptr<plat::GrowingFile> CreateLogFile(std::string& name) {
  std::ignore = plat::make_folder("Logs");
  for (std::int64_t second = plat::now().seconds;; ++second) {
    const plat::Calendar time = plat::calendar(second, plat::Zone::local);
    name = fmt::format("{:04}-{:02}-{:02} {:02}.{:02}.{:02}.log", time.year, time.month, time.day, time.hour,
                       time.minute, time.second);
    const std::string path = "Logs/" + name;
    if (auto file = plat::GrowingFile::create(path)) return file;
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

  if (continued) {
    PutContinued();
  } else {
    part_ = 1;
    startText_ = fmt::format("Starting log Version {}", version);
  }
  StartFile(std::move(file), std::move(name));
  // Learns the time zone, which a crash report could not ask the system for.
  std::ignore = LocalTime(plat::now().seconds);
  return true;
}

void TWFlogFiles::OpenIndexes() {
  const auto lock = Lock();
  errorIndexFile_ = plat::GrowingFile::open(logErrorIndexPath);
  historyFile_ = plat::GrowingFile::open(logHistoryPath);
  // Errors that reached the open file before there was an index.
  if (errorIndexFile_ && isOpen_ && fileErrors_ > 0)
    std::ignore = errorIndexFile_->append(LOG_ErrorLines(fileName_));
}

bool TWFlogFiles::Close() {
  const auto lock = Lock();
  if (!logFile_) return false;
  AddToHistory(startText_);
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
  while (!lockLost_) {
    if (lock_.try_lock_for(longestLockMs)) return {lock_, std::adopt_lock};
    if (crashed_) lockLost_ = true;
  }
  std::unique_lock lock(spareLock_);
  // The thread that the crash has stopped may have written lines that it has not counted yet.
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

/// Puts the start text of a continuation file into the ring and returns the line's number.
std::uint64_t TWFlogFiles::PutContinued() {
  startText_ = fmt::format("continued from previous log (part {})", ++part_);
  TWFlogLine line{.text = " "};
  startText_.copy(line.text + 1, sizeof line.text - 2);
  return ring_.Put(line);
}

std::uint64_t TWFlogFiles::Pending() const {
  const std::uint64_t written = written_;  // first: it never passes the count
  return ring_.Count() - written;
}

bool TWFlogFiles::IsBatchDue() const {
  const std::uint64_t pending = Pending();
  return pending >= fullBatch || (pending > 0 && plat::ticks() - lastBatch_ >= longestDelay);
}

bool TWFlogFiles::Flush() {
  const auto lock = Lock();
  if (!isOpen_) return false;
  lastBatch_ = plat::ticks();
  WriteLinesUntil(ring_.Count());
  // A crash report keeps to the file that is there.
  return !crashed_ && logFile_->size() > largestFile && RollOver();
}

void TWFlogFiles::WriteLinesUntil(std::uint64_t end) {
  while (written_ < end && WriteChunk(end)) {
  }
}

/// Writes the next lines before `end`. False when that failed; they are then still pending.
bool TWFlogFiles::WriteChunk(std::uint64_t end) {
  ChunkText lines;
  ChunkText errorLines;
  int fileLine = fileLine_;
  int fileErrors = fileErrors_;

  const std::uint64_t count = ring_.Count();
  const std::uint64_t oldest = std::min(end, count > TWFlogRing::size ? count - TWFlogRing::size : 0);
  std::uint64_t number = std::max<std::uint64_t>(written_, oldest);
  std::uint64_t lost = lost_ + (number - written_);

  while (number < end && lines.size() < chunkSize) {
    TWFlogLine line;
    if (!ring_.CopyLine(number, line)) {
      // When other threads write faster than this one copies, it goes on half a ring behind them: so it saves
      // whole stretches of lines, not only single ones.
      const std::uint64_t latest = ring_.Count();
      const bool isOverwritten = latest > number + TWFlogRing::size;
      const std::uint64_t next = isOverwritten ? std::min(latest - TWFlogRing::size / 2, end) : number + 1;
      lost += next - number;
      number = next;
      continue;
    }
    const std::int64_t time = LocalTime(line.time);
    if (lost > 0) {
      fmt::memory_buffer notice;
      fmt::format_to(std::back_inserter(notice), " {} lines lost", lost);
      AddLine(lines, time, line.millis, channels_.Name(0), {notice.data(), notice.size()});
      ++fileLine;
      lost = 0;
    }
    const std::size_t begin = lines.size();
    AddLine(lines, time, line.millis, channels_.Name(line.channel), line.text);
    if (LOG_IsError(line.text)) {
      fmt::format_to(std::back_inserter(errorLines), "{};{};{}", fileName_, fileLine,
                     View(lines).substr(begin));
      ++fileErrors;
    }
    ++fileLine;
    ++number;
  }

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

/// The clock's seconds as local time. After a crash the system is not asked: that takes a lock.
std::int64_t TWFlogFiles::LocalTime(std::int64_t seconds) {
  const std::int64_t quarter = seconds / quarterHour;
  if (quarter != zoneQuarter_ && !crashed_) {
    const plat::Calendar local = plat::calendar(seconds, plat::Zone::local);
    zoneAhead_ = plat::seconds_of(local, plat::Zone::utc) - seconds;
    zoneQuarter_ = quarter;
  }
  return seconds + zoneAhead_;
}

/// Closes the full file and goes on in a new one. Without a new one the old one grows on.
bool TWFlogFiles::RollOver() {
  std::string name;
  auto next = CreateLogFile(name);
  if (!next) return false;

  const std::string startText = startText_;
  const std::uint64_t firstLine = PutContinued();
  WriteLinesUntil(firstLine);
  std::ignore = logFile_->append("---------- Automatic log close ----------");
  AddToHistory(startText);
  StartFile(std::move(next), std::move(name));
  WriteLinesUntil(firstLine + 1);
  return true;
}

void TWFlogFiles::AddToHistory(const std::string& startText) {
  if (!historyFile_) return;
  std::ignore = historyFile_->append(LOG_HistoryLine(fileName_, logFile_->size(), fileErrors_, startText));
}
