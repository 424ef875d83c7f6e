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
/// files: that of the errors, and the history, which lists the finished files (see log_index.h). Any thread
/// may call these functions. The calling thread does the work itself.
class TWFlogFiles {
 public:
  TWFlogFiles(TWFlogRing& ring, const TWFlogChannels& channels);

  /// Opens a new log file. With `continued` the file is the next part of this run's log, so that a log that
  /// was closed can go on. Otherwise it is the first part, and the history of the log files will name
  /// `version` for it. Returns false when a file is already open, or none can be made. When the open file is
  /// full, Flush begins the next part by itself.
  [[nodiscard]] bool Open(bool continued, std::string_view version);
  /// Opens the two index files. From now on errors and finished log files are entered in them as they come.
  void OpenIndexes();
  /// Enters the open log file into the history, and closes the file and both indexes. Lines that still wait
  /// in the ring stay there. Returns false when no log file was open.
  [[nodiscard]] bool Close();
  /// Returns the name of the open log file without its folder; an empty text when no file is open.
  [[nodiscard]] std::string OpenFileName();

  /// Returns true when the waiting lines should be written, because there are many or they have waited long.
  [[nodiscard]] bool IsBatchDue() const;
  /// Writes the lines that wait in the ring. Lines that the disk refuses go on waiting. Returns true when the
  /// file was full and a new one has been begun.
  [[nodiscard]] bool Flush();

  /// To be called after a crash. From now on a thread that keeps the lock of the files for a second counts as
  /// stopped by the crash, and the others go on without this lock. If the stopped thread was writing, Flush
  /// goes on where that thread was.
  void EnterCrashMode() { crashed_ = true; }
  [[nodiscard]] bool IsInCrashMode() const { return crashed_.load(std::memory_order_relaxed); }
  /// Returns the number of lines that wait to be written.
  [[nodiscard]] std::uint64_t Pending() const;

 private:
  /// Takes the lock of the files. If a crash has stopped the thread that has this lock, another lock takes
  /// its place.
  [[nodiscard]] std::unique_lock<plat::Mutex> Lock();
  /// Makes `file` the log file that lines are written into from now on. `name` is its name without the
  /// folder.
  void StartFile(std::unique_ptr<plat::GrowingFile> file, std::string name);
  /// Counts one more part of this run's log. Sets `startText_` to the text with which the part begins, such
  /// as "continued from previous log (part 2)", and puts this text into the ring as a line. Returns the
  /// line's number in the ring.
  std::uint64_t PutContinued();
  /// Writes the waiting lines whose numbers are below `end`.
  void WriteLinesUntil(std::uint64_t end);
  /// Writes the next waiting lines whose numbers are below `end`, but only some 16 KiB of text. Returns false
  /// when that failed. The lines then go on waiting.
  bool WriteChunk(std::uint64_t end);
  /// Converts seconds since 1970 in UTC to seconds of the local time. After a crash the function takes the
  /// distance from UTC that it used last, because asking the system would take a lock, which the crash may
  /// have left locked.
  [[nodiscard]] std::int64_t LocalTime(std::int64_t seconds);
  /// Closes the full log file and goes on in a new one. Returns false when no new file can be made. The old
  /// file then grows on.
  [[nodiscard]] bool RollOver();
  /// Enters the open log file into the history of the log files. Does nothing while the history is not open.
  /// `startText` says what the log file begins with.
  void AddToHistory(const std::string& startText);

  TWFlogRing& ring_;
  const TWFlogChannels& channels_;
  std::atomic<bool> crashed_ = false;

  // A thread changes the following members only after it has called Lock. The members that change whenever
  // lines are written are atomic, because Pending and IsBatchDue read them without the lock. After a crash
  // they are also read by the thread that goes on with the writing, while the stopped thread still has
  // `lock_`.
  plat::Mutex lock_;
  plat::Mutex spareLock_;               ///< takes the place of `lock_` once that is lost
  std::atomic<bool> lockLost_ = false;  ///< the thread that has `lock_` was stopped by a crash
  std::unique_ptr<plat::GrowingFile> logFile_;
  std::unique_ptr<plat::GrowingFile> errorIndexFile_;  ///< null until OpenIndexes
  std::unique_ptr<plat::GrowingFile> historyFile_;     ///< null until OpenIndexes
  std::atomic<bool> isOpen_ = false;                   ///< true while there is a `logFile_`
  std::string fileName_;                               ///< without the folder
  /// Tells how the file begins, such as "continued from previous log (part 2)". This text is written into the
  /// history when the file is closed.
  std::string startText_;
  int part_ = 1;                      ///< the file's number among the parts of this log
  plat::Shared<int> fileLine_ = 0;    ///< the number of lines in the file
  plat::Shared<int> fileErrors_ = 0;  ///< how many of these lines tell an error
  /// The number of the line that is written next. The ring numbers all lines of a run from 0 on.
  std::atomic<std::uint64_t> written_ = 0;
  // These two are set before lines are added to the file. They tell whoever takes over after a crash whether
  // the lines have got into the file.
  plat::Shared<std::int64_t> sizeBefore_ = 0;     ///< the file's size without the lines
  plat::Shared<std::uint64_t> writtenAfter_ = 0;  ///< the value that `written_` gets after the lines
  /// The number of lines that were lost from the ring before they could be written, and that no log file
  /// mentions yet. A notice of the loss is written before the next line.
  plat::Shared<std::uint64_t> lost_ = 0;
  plat::Shared<std::int64_t> lastBatch_ = 0;  ///< when lines were last written, on plat::ticks()
  /// The quarter of an hour for which `zoneAhead_` holds, counted from 1970 on. LocalTime asks the system for
  /// the distance from UTC only when the quarter has changed.
  plat::Shared<std::int64_t> zoneQuarter_ = -1;
  plat::Shared<std::int64_t> zoneAhead_ = 0;  ///< by how many seconds the local time is ahead of UTC
};
