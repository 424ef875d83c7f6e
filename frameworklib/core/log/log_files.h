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

/// Copies the lines of the log's ring into the files of the folder "Logs", and keeps their two indexes. Any
/// thread may call; the work is done on that thread.
class TWFlogFiles {
 public:
  TWFlogFiles(TWFlogRing& ring, const TWFlogChannels& channels);

  /// Opens a new file: the first of a run of that version, or the next part. False when one is open already
  /// or none can be made.
  [[nodiscard]] bool Open(bool continued, std::string_view version);
  /// From now on errors and finished files go into the indexes.
  void OpenIndexes();
  /// Enters the open file into the history and closes all. False when none was open.
  [[nodiscard]] bool Close();
  /// The open file's name without its folder; empty when no file is open.
  [[nodiscard]] std::string OpenFileName();

  /// Whether so many lines wait, or some for so long, that they should be written.
  [[nodiscard]] bool IsBatchDue() const;
  /// Writes the lines that wait; those that the disk refuses wait on. True when the file was full and the
  /// next has begun.
  [[nodiscard]] bool Flush();

  /// After a crash: from now on no lock is waited for without limit, and Flush goes on where a thread that
  /// the crash has stopped was writing.
  void EnterCrashMode() { crashed_ = true; }
  [[nodiscard]] bool IsInCrashMode() const { return crashed_.load(std::memory_order_relaxed); }
  /// Lines that wait to be written.
  [[nodiscard]] std::uint64_t Pending() const;

 private:
  [[nodiscard]] std::unique_lock<plat::Mutex> Lock();
  void StartFile(std::unique_ptr<plat::GrowingFile> file, std::string name);
  std::uint64_t PutContinued();
  void WriteLinesUntil(std::uint64_t end);
  bool WriteChunk(std::uint64_t end);
  [[nodiscard]] std::int64_t LocalTime(std::int64_t seconds);
  [[nodiscard]] bool RollOver();
  void AddToHistory(const std::string& startText);

  TWFlogRing& ring_;
  const TWFlogChannels& channels_;
  std::atomic<bool> crashed_ = false;

  // All below is for the thread that has Lock(). What changes while a file is open is atomic, because a crash
  // report goes on where the crash has stopped a thread with the lock.
  plat::Mutex lock_;
  plat::Mutex spareLock_;
  std::atomic<bool> lockLost_ = false;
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
  plat::Shared<std::uint64_t> lost_ = 0;          ///< lines lost from the ring that no file tells of yet
  plat::Shared<std::int64_t> lastBatch_ = 0;      ///< in ticks
  plat::Shared<std::int64_t> zoneQuarter_ = -1;   ///< quarter of an hour for which zoneAhead_ holds
  plat::Shared<std::int64_t> zoneAhead_ = 0;      ///< local time ahead of UTC, in seconds
};
