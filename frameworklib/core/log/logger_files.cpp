#include <fmt/format.h>

#include <algorithm>
#include <chrono>
#include <functional>
#include <iterator>
#include <tuple>
#include <utility>
#include <vector>

#include "frameworklib/core/log/logger.h"
#include "platform/clock.h"
#include "platform/files.h"

namespace {

constexpr int lookEveryMs = 500;
constexpr std::uint64_t fullBatch = 6144;
constexpr std::int64_t longestDelay = 60 * plat::ticks_per_second;
constexpr std::int64_t largestFile = 1 << 20;
constexpr std::uint64_t largestFolder = 100 << 20;

/// After a crash, a thread that keeps the lock of the files longer is taken for the one that stands still.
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

/// A new file named by the local time. A name that is taken leaves the next free second.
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

void TWFlogger::OpenLogFile(bool continued) {
  const auto lock = LockFiles();
  if (logFile_) return;
  std::string name;
  auto file = CreateLogFile(name);
  if (!file) return;

  if (continued) {
    PutContinued();
  } else {
    part_ = 1;
    startText_ = "Starting log Version " + version_.get();
  }
  StartFile(std::move(file), std::move(name));
  // A crash report may be the first that asks for the zone.
  std::ignore = LocalTime(plat::now().seconds);

  if (writer_.joinable()) return;
  stopWriter_.reset();
  writer_ = plat::Thread("WriteLogThread", plat::Priority::lowest, [this] { WriteLogThread(); });
}

std::unique_lock<plat::Mutex> TWFlogger::LockFiles() {
  while (!filesLockLost_) {
    if (filesLock_.try_lock_for(longestLockMs)) return {filesLock_, std::adopt_lock};
    if (crashed_) filesLockLost_ = true;
  }
  std::unique_lock lock(spareFilesLock_);
  // The thread that stands still may have written lines that it has not counted yet.
  if (isOpen_ && logFile_->size() > sizeBefore_) written_ = writtenAfter_;
  return lock;
}

void TWFlogger::StartFile(std::unique_ptr<plat::GrowingFile> file, std::string name) {
  logFile_ = std::move(file);
  fileName_ = std::move(name);
  fileLine_ = 0;
  fileErrors_ = 0;
  isOpen_ = true;
}

/// Puts the start text of a continuation file into the ring and returns the line's number.
std::uint64_t TWFlogger::PutContinued() {
  startText_ = fmt::format("continued from previous log (part {})", ++part_);
  TWFlogLine line{.text = " "};
  startText_.copy(line.text + 1, sizeof line.text - 2);
  return Put(line);
}

void TWFlogger::WriteLogThread() {
  while (!stopWriter_.wait(lookEveryMs)) {
    const std::uint64_t pending = lineCount_ - written_;
    const bool isOverdue = plat::ticks() - lastBatch_ >= longestDelay;
    if (pending >= fullBatch || (pending > 0 && isOverdue)) Flush();
  }
}

/// Writes what is pending, on the caller's thread, and starts the next file when this one is full.
void TWFlogger::Flush() {
  {
    const auto lock = LockFiles();
    if (!isOpen_) return;
    lastBatch_ = plat::ticks();
    WriteLinesUntil(lineCount_);
    // A crash report keeps to the file that is there.
    if (crashed_ || logFile_->size() <= largestFile || !RollOver()) return;
  }
  TellEventStream();
  CleanLog();
}

void TWFlogger::WriteLinesUntil(std::uint64_t end) {
  while (written_ < end && WriteChunk(end)) {
  }
}

/// Writes the next lines before `end`. False when that failed; they are then still pending.
bool TWFlogger::WriteChunk(std::uint64_t end) {
  ChunkText lines;
  ChunkText errorLines;
  int fileLine = fileLine_;
  int fileErrors = fileErrors_;

  const std::uint64_t count = lineCount_;
  const std::uint64_t oldest = std::min(end, count > ringSize ? count - ringSize : 0);
  std::uint64_t number = std::max<std::uint64_t>(written_, oldest);
  std::uint64_t lost = lost_ + (number - written_);

  while (number < end && lines.size() < chunkSize) {
    TWFlogLine line;
    if (!CopyLine(number, line)) {
      // Where the others are faster, whole stretches can be saved half a ring behind them, not single lines.
      const std::uint64_t latest = lineCount_;
      const bool isOverwritten = latest > number + ringSize;
      const std::uint64_t next = isOverwritten ? std::min(latest - ringSize / 2, end) : number + 1;
      lost += next - number;
      number = next;
      continue;
    }
    const std::int64_t time = LocalTime(line.time);
    if (lost > 0) {
      fmt::memory_buffer notice;
      fmt::format_to(std::back_inserter(notice), " {} lines lost", lost);
      AddLine(lines, time, line.millis, ChannelName(0), {notice.data(), notice.size()});
      ++fileLine;
      lost = 0;
    }
    const std::size_t begin = lines.size();
    AddLine(lines, time, line.millis, ChannelName(line.channel), line.text);
    if (std::string_view(line.text).find("SetError:") != std::string_view::npos) {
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
std::int64_t TWFlogger::LocalTime(std::int64_t seconds) {
  const std::int64_t quarter = seconds / quarterHour;
  if (quarter != zoneQuarter_ && !crashed_) {
    const plat::Calendar local = plat::calendar(seconds, plat::Zone::local);
    zoneAhead_ = plat::seconds_of(local, plat::Zone::utc) - seconds;
    zoneQuarter_ = quarter;
  }
  return seconds + zoneAhead_;
}

/// Closes the full file and goes on in a new one. Without a new one the old one grows on.
bool TWFlogger::RollOver() {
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

void TWFlogger::AddToHistory(const std::string& startText) {
  if (!historyFile_) return;
  std::ignore = historyFile_->append(
      fmt::format("{};{};{};{}\r\n", fileName_, logFile_->size(), fileErrors_.load(), startText));
}

void TWFlogger::Stop() {
  indexer_.join();
  if (!isOpen_) return;
  Flush();
  {
    const auto lock = LockFiles();
    if (!logFile_) return;
    AddToHistory(startText_);
    isOpen_ = false;
    logFile_.reset();
    errorIndexFile_.reset();
    historyFile_.reset();
  }
  stopWriter_.set();
  Printf(0, "Waiting WriteLogThread termination...");
  writer_.join();
  Printf(0, "WriteLogThread terminated.");
}

void TWFlogger::CleanLog() {
  std::string current;
  {
    const auto lock = LockFiles();
    if (logFile_) current = fileName_;
  }
  std::vector<plat::FileEntry> files = plat::list_files("Logs/*.log");
  std::ranges::reverse(files);
  std::ranges::stable_sort(files, std::greater(), &plat::FileEntry::modified);

  std::uint64_t total = 0;
  int failed = 0;
  for (const plat::FileEntry& file : files) {
    total += file.size;
    if (total > largestFolder && file.name != current && !plat::remove_file("Logs/" + file.name)) ++failed;
  }
  if (failed > 0) Printf(0, "CleanLog failed %d files", failed);
}
