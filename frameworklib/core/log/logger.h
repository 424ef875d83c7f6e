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

/// The one program log. Any thread may write lines; they only go into a ring in memory, from which a thread
/// of the lowest priority copies them into the files of the folder "Logs". Lines wait in the ring until a
/// file is open.
class TWFlogger {
 public:
  static constexpr int ringSize = TWFlogRing::size;
  static constexpr int channelCount = TWFlogChannels::capacity;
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
  /// Returns when every line written so far is in the file. Lines that the disk refuses are tried again
  /// later.
  void Flush();
  /// Writes what is pending, ends the writer and closes the files.
  void Stop();
  /// Deletes the oldest log files beyond 100 MiB in all.
  void CleanLog();

  /// Starts the thread that enters what the index files lack and then lets the writer add to them.
  void CreateErrorLogThread();
  /// All log files as one zip archive; none when it could not be made, or was called off.
  [[nodiscard]] std::optional<std::string> ZipLogs(const std::function<bool()>& isCalledOff = {});

  /// Called by each thread that writes the crash report. A thread that the crash has stopped may hold a lock
  /// or be writing a file. So from now on no lock is waited for without limit, the event stream is not told,
  /// and Flush goes on where such a thread has stopped. Half of the ring is left to the report: what others
  /// write beyond is dropped.
  void EnterCrashMode();

  /// For the log window: lines since the start, and the line of that number while the ring holds it.
  [[nodiscard]] std::uint32_t LineCount() const;
  [[nodiscard]] bool ReadLine(std::uint32_t number, TWFlogLine& line) const;
  [[nodiscard]] std::string ChannelName(int channel) const;
  /// Grows with every new channel; the log window measures its channel column anew when it changed.
  [[nodiscard]] int ChannelsChanged() const;

 private:
  TWFlogger();

  void TellEventStream() const;
  void WriteLogThread();
  void ErrorLogThread();

  TWFlogRing ring_;
  TWFlogChannels channels_;
  TWFlogFiles files_{ring_, channels_};
  plat::Guarded<std::string> version_;

  plat::Event stopWriter_{plat::Event::Reset::manual};
  plat::Thread writer_;
  plat::Thread indexer_;
};
