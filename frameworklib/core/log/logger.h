#pragma once

#include <array>
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>

#include "platform/growing_file.h"
#include "platform/mutex.h"
#include "platform/shared.h"
#include "platform/thread.h"
#include "platform/wait.h"

/// One line of the log as the ring holds it.
struct TWFlogLine {
  std::uint32_t time = 0;  ///< seconds since 1970-01-01 UTC
  std::int16_t millis = 0;
  std::uint8_t channel = 0;
  char text[120] = {};  ///< a blank and the message, 118 characters at most
};

/// The one program log. Any thread may write lines; they only go into a ring in memory, from which a thread
/// of the lowest priority copies them into the files of the folder "Logs". Lines wait in the ring until a
/// file is open.
class TWFlogger {
 public:
  static constexpr int ringSize = 8192;
  static constexpr int channelCount = 64;
  /// Bytes of a message that a line holds; the rest is cut off.
  static constexpr std::size_t longestMessage = 117;

  /// Made on first use and never destroyed.
  static TWFlogger& Instance();

  /// Adds a line on a channel (0 is "TWF") and returns its stored text, which stays until 8192 further lines
  /// have been written. Waits for no file.
  static const char* Printf(int channel, const char* format, ...) __attribute__((format(printf, 2, 3)));

  /// The number, 1 to 63, of the channel of that name (15 characters count), made on first use. 0 when all
  /// are taken.
  static int RegisterChannel(std::string_view name);

  /// The program's version, as the first file's start text names it.
  void SetVersion(std::string_view version);

  /// Opens a new log file unless one is open.
  void OpenLogFile(bool continued);
  /// Returns when every line written so far is in the file, or the disk has refused it: it is then tried
  /// again.
  void Flush();
  /// Writes what is pending, ends the writer and closes the files.
  void Stop();
  /// Deletes the oldest log files beyond 100 MiB in all.
  void CleanLog();

  /// Starts the thread that rebuilds missing index files and then lets the writer add to them.
  void CreateErrorLogThread();
  /// All log files as one zip archive; none when it could not be made.
  [[nodiscard]] std::optional<std::string> ZipLogs();

  /// For each thread that writes the crash report: from now on no lock is waited for without limit, since the
  /// thread that stands still may hold it, the event stream is not told, and Flush goes on where that thread
  /// was writing a file. Half of the ring is left to the report: what others write beyond is dropped.
  void EnterCrashMode();

  /// For the log window: lines since the start, and the line of that number while the ring holds it.
  [[nodiscard]] std::uint32_t LineCount() const;
  [[nodiscard]] bool ReadLine(std::uint32_t number, TWFlogLine& line) const;
  [[nodiscard]] std::string ChannelName(int channel) const;
  /// Grows with every new channel; the log window measures its channel column anew when it changed.
  [[nodiscard]] int ChannelsChanged() const;

 private:
  /// A place for one line. `stamp` says which line is in it and whether that is complete; a reader that finds
  /// the same stamp before and after has copied one whole line.
  struct Slot {
    static constexpr std::uint64_t Changing(std::uint64_t number) { return 2 * number + 1; }
    static constexpr std::uint64_t Holding(std::uint64_t number) { return 2 * number + 2; }

    static constexpr std::size_t wordCount = sizeof(TWFlogLine) / sizeof(std::uint64_t);

    std::atomic<std::uint64_t> stamp = 0;
    std::array<std::atomic<std::uint64_t>, wordCount> words{};
  };

  TWFlogger();

  // The ring. Lines are numbered from 0 on; line n is in slot n modulo ringSize. No thread waits for another
  // one to write, so the automation cycle logs like any other thread.
  std::uint64_t Put(TWFlogLine& line);
  [[nodiscard]] const char* TextOf(std::uint64_t number) const;
  [[nodiscard]] bool CopyLine(std::uint64_t number, TWFlogLine& line) const;
  void TellEventStream();

  // The files.
  void StartFile(std::unique_ptr<plat::GrowingFile> file, std::string name);
  std::uint64_t PutContinued();
  void WriteLogThread();
  void WriteLinesUntil(std::uint64_t end);
  bool WriteChunk(std::uint64_t end);
  [[nodiscard]] std::unique_lock<plat::Mutex> LockFiles();
  [[nodiscard]] std::int64_t LocalTime(std::int64_t seconds);
  [[nodiscard]] bool RollOver();
  void AddToHistory(const std::string& startText);

  // The index files.
  void ErrorLogThread();
  [[nodiscard]] bool RebuildIndex();

  std::atomic<bool> crashed_ = false;

  std::array<Slot, ringSize> ring_;
  std::atomic<std::uint64_t> lineCount_ = 0;

  // The names up to channelsUsed_ never change.
  std::array<std::array<char, 16>, channelCount> channels_{};
  std::atomic<int> channelsUsed_ = 0;
  std::mutex channelLock_;

  plat::Guarded<std::string> version_;

  // All below is for the thread that has LockFiles(). What changes while a file is open is atomic, because a
  // crash report goes on where a thread with the lock stands still.
  plat::Mutex filesLock_;
  plat::Mutex spareFilesLock_;
  std::atomic<bool> filesLockLost_ = false;
  std::unique_ptr<plat::GrowingFile> logFile_;
  std::unique_ptr<plat::GrowingFile> errorIndexFile_;
  std::unique_ptr<plat::GrowingFile> historyFile_;
  std::atomic<bool> isOpen_ = false;  ///< there is a logFile_
  std::string fileName_;
  std::string startText_;
  int part_ = 1;
  plat::Shared<int> fileLine_ = 0;                ///< lines in the file
  plat::Shared<int> fileErrors_ = 0;              ///< of them with an error
  std::atomic<std::uint64_t> written_ = 0;        ///< number of the next line to write
  plat::Shared<std::int64_t> sizeBefore_ = 0;     ///< of the file, before the latest lines were added
  plat::Shared<std::uint64_t> writtenAfter_ = 0;  ///< written_ as it is once they are in the file
  plat::Shared<std::uint64_t> lost_ = 0;          ///< lines before it that were overwritten unwritten
  plat::Shared<std::int64_t> lastBatch_ = 0;      ///< in ticks
  plat::Shared<std::int64_t> zoneQuarter_ = -1;   ///< quarter of an hour for which zoneAhead_ holds
  plat::Shared<std::int64_t> zoneAhead_ = 0;      ///< local time ahead of UTC, in seconds

  plat::Event stopWriter_{plat::Event::Reset::manual};
  plat::Thread writer_;
  plat::Thread indexer_;
};
