#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>

#include "frameworklib/core/log/log_channels.h"
#include "frameworklib/core/log/log_files.h"
#include "frameworklib/core/log/log_ring.h"
#include "platform/threads/shared.h"
#include "platform/threads/thread.h"
#include "platform/threads/wait.h"

/// The program's log. Any thread may write lines. A line only goes into a ring in memory, so that writing it
/// never waits for the disk. A thread of the lowest priority copies the lines from the ring into the files of
/// the folder "Logs". Before a file is open, the lines wait in the ring.
class TWFlogger {
 public:
  static constexpr int ringSize = TWFlogRing::size;
  static constexpr int channelCount = TWFlogChannels::capacity;
  /// The longest message that a line holds, in bytes. The rest of a longer message is cut off.
  static constexpr std::size_t longestMessage = 117;

  /// Returns the one logger. The first call makes it, and nothing ever destroys it.
  static TWFlogger& Instance();

  /// Adds a line to the log, on a channel that RegisterChannel has returned. Channel 0 is "TWF". Returns the
  /// line's text as it stands in the ring, where it stays until 8192 further lines have been written. After a
  /// crash a line may be dropped (see EnterCrashMode). The result is then an empty text.
  static const char* Printf(int channel, const char* format, ...) __attribute__((format(printf, 2, 3)));

  /// Returns the number of the channel with this name, from 1 to 63. The first call with a name makes the
  /// channel. Only the first 15 bytes of the name count. Returns 0 when all channels are taken, or the name
  /// is empty.
  static int RegisterChannel(std::string_view name);

  /// Sets the program's version, which the index of the log files names for each run.
  void SetVersion(std::string_view version);

  /// Opens a new log file unless one is open, and starts the thread that writes it. With `continued` the file
  /// is the next part of this run's log, so that the log can go on after Stop. When the open file is full,
  /// Flush begins the next part by itself.
  void OpenLogFile(bool continued);
  /// Writes all waiting lines into the open file, and returns when that is done. When the disk refuses lines,
  /// they stay in the ring, and the next call tries again.
  void Flush();
  /// Writes the remaining lines, ends the writing thread and closes the files.
  void Stop();
  /// Deletes the oldest log files, so that the others have no more than 100 MiB together.
  void CleanLog();

  /// Starts a thread that brings the two indexes of the log files up to date (see log_index.h). From then on
  /// new errors and finished files are entered as they come.
  void CreateErrorLogThread();
  /// Returns all files of the folder "Logs" as one zip archive. Returns nothing when the archive could not be
  /// made, or `isCalledOff` has returned true meanwhile. May take two minutes.
  [[nodiscard]] std::optional<std::string> ZipLogs(const std::function<bool()>& isCalledOff = {});

  /// Prepares the log for the report of a crash. Each thread that writes the report has to call this first.
  ///
  /// The crash has stopped a thread, which may hold a lock or have been writing a file. So from now on the
  /// log waits only a second for the lock of its files, the event stream is not told of new lines, and Flush
  /// goes on where the stopped thread was. Half of the ring is kept free for the report: the lines of other
  /// threads are dropped while the other half waits to be written.
  void EnterCrashMode();

  // The following functions are for the log window and the web pages.
  /// Returns the number of lines since the program began.
  [[nodiscard]] std::uint32_t LineCount() const;
  /// Copies the line with this number, counted from 0. Returns false when the line is no longer in the ring,
  /// or has not been written yet.
  [[nodiscard]] bool ReadLine(std::uint32_t number, TWFlogLine& line) const;
  /// Returns the name of the channel; an empty text when no channel has this number.
  [[nodiscard]] std::string ChannelName(int channel) const;
  /// Returns a number that grows with each new channel. So the log window learns when it has to measure the
  /// width of the names anew.
  [[nodiscard]] int ChannelsChanged() const;

 private:
  TWFlogger();

  /// Tells the web's event stream that the log has changed.
  void TellEventStream() const;
  /// The body of the thread that writes the files.
  void WriteLogThread();
  /// The body of the thread that brings the index files up to date.
  void ErrorLogThread();

  TWFlogRing ring_;
  TWFlogChannels channels_;
  TWFlogFiles files_{ring_, channels_};
  plat::Guarded<std::string> version_;

  plat::Event stopWriter_{plat::Event::Reset::manual};  ///< tells the thread `writer_` to end
  plat::Thread writer_;                                 ///< runs WriteLogThread
  plat::Thread indexer_;                                ///< runs ErrorLogThread
};
