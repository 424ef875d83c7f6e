#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>

#include "platform/files/growing_file.h"
#include "platform/threads/mutex.h"
#include "platform/threads/shared.h"

class TWFlogChannels;
class TWFlogRing;

/// Copies the lines of the log's ring into the files of the folder "Logs", and keeps the two indexes of these
/// files. Any thread may call these functions, and does the work itself.
class TWFlogFiles {
 public:
  TWFlogFiles(TWFlogRing& ring, const TWFlogChannels& channels);

  /// Opens a new log file. With `continued` the file is the next part of this run's log, otherwise it is the
  /// first part and names the version. Returns false when a file is already open, or none can be made.
  [[nodiscard]] bool Open(bool continued, std::string_view version);
  /// Opens the two index files. From now on errors and finished log files are entered there.
  void OpenIndexes();
  /// Enters the open log file into the history, and closes it and the indexes. Returns false when no log file
  /// was open.
  [[nodiscard]] bool Close();
  /// Returns the name of the open log file without its folder; an empty text when no file is open.
  [[nodiscard]] std::string OpenFileName();

  /// Returns true when the waiting lines should be written, because there are many or they have waited long.
  [[nodiscard]] bool IsBatchDue() const;
  /// Writes the lines that wait in the ring. Lines that the disk refuses go on waiting. Returns true when the
  /// file was full and a new one has been begun.
  [[nodiscard]] bool Flush();

  /// To be called after a crash. From now on no lock is waited for without limit. If the crash has stopped a
  /// thread that was writing, Flush goes on where that thread was.
  void EnterCrashMode() { crashed_ = true; }
  [[nodiscard]] bool IsInCrashMode() const { return crashed_.load(std::memory_order_relaxed); }
  /// Returns the number of lines that wait to be written.
  [[nodiscard]] std::uint64_t Pending() const;

 private:
  /// Takes the lock of the files. If a crash has stopped the thread that has this lock, another lock takes
  /// its place.
  [[nodiscard]] std::unique_lock<plat::Mutex> Lock();
  /// Makes this new file the one that lines are written into.
  void StartFile(std::unique_ptr<plat::GrowingFile> file, std::string name);
  /// Puts the line into the ring with which each further part of the log begins. Returns the line's number.
  std::uint64_t PutContinued();
  /// Writes the waiting lines whose numbers are below `end`.
  void WriteLinesUntil(std::uint64_t end);
  /// Writes the next of these lines, some 16 KiB of text. Returns false when that failed. The lines then go
  /// on waiting.
  bool WriteChunk(std::uint64_t end);
  /// Converts seconds since 1970 in UTC to seconds of the local time. After a crash the function takes the
  /// distance from UTC that it used last, because asking the system would take a lock.
  [[nodiscard]] std::int64_t LocalTime(std::int64_t seconds);
  /// Closes the full file and goes on in a new one. Returns false when no new file can be made. The old file
  /// then grows on.
  [[nodiscard]] bool RollOver();
  /// Enters the open file into the history, if that is open. `startText` says what the file begins with.
  void AddToHistory(const std::string& startText);

  TWFlogRing& ring_;
  const TWFlogChannels& channels_;
  std::atomic<bool> crashed_ = false;

  // Only the thread that has called Lock changes the following members. What changes while a file is open is
  // atomic, because the report of a crash goes on where the crash has stopped the thread with the lock.
  plat::Mutex lock_;
  plat::Mutex spareLock_;               ///< takes the place of `lock_` once that is lost
  std::atomic<bool> lockLost_ = false;  ///< the thread that has `lock_` was stopped by a crash
  std::unique_ptr<plat::GrowingFile> logFile_;
  std::unique_ptr<plat::GrowingFile> errorIndexFile_;  ///< null until OpenIndexes
  std::unique_ptr<plat::GrowingFile> historyFile_;     ///< null until OpenIndexes
  std::atomic<bool> isOpen_ = false;                   ///< true while there is a `logFile_`
  std::string fileName_;                               ///< without the folder
  std::string startText_;                              ///< what the history says about the file's beginning
  int part_ = 1;                                       ///< the file's number among the parts of this log
  plat::Shared<int> fileLine_ = 0;                     ///< the number of lines in the file
  plat::Shared<int> fileErrors_ = 0;                   ///< how many of these lines tell an error
  std::atomic<std::uint64_t> written_ = 0;             ///< the number of the next line to write
  // These two are set before lines are added to the file. They tell whoever takes over after a crash whether
  // the lines have got there.
  plat::Shared<std::int64_t> sizeBefore_ = 0;     ///< the file's size without the lines
  plat::Shared<std::uint64_t> writtenAfter_ = 0;  ///< the value that `written_` gets after the lines
  plat::Shared<std::uint64_t> lost_ = 0;          ///< lines lost from the ring that no file tells of yet
  plat::Shared<std::int64_t> lastBatch_ = 0;      ///< when lines were last written, on plat::ticks()
  // The distance of the local time from UTC.
  plat::Shared<std::int64_t> zoneQuarter_ = -1;  ///< the quarter of an hour for which `zoneAhead_` holds
  plat::Shared<std::int64_t> zoneAhead_ = 0;     ///< by how many seconds the local time is ahead
};
