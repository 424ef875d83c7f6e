#pragma once

#include <array>
#include <cstdint>
#include <cstdio>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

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
  /// Returns when every line written so far is in the file.
  void Flush();
  /// Writes what is pending, ends the writer and closes the files.
  void Stop();
  /// Deletes the oldest log files beyond 100 MiB in all.
  void CleanLog();

  /// Starts the thread that rebuilds missing index files and then lets the writer add to them.
  void CreateErrorLogThread();
  /// All log files as one zip archive; none when it could not be made.
  [[nodiscard]] std::optional<std::string> ZipLogs();

  /// For the crash report: from now on no lock is waited for without limit, since the thread that stands
  /// still may hold it, and Flush writes the pending lines itself when the writer does not answer.
  void EnterCrashMode();

  /// For the log window: lines since the start, the line of that number while the ring holds it, and a
  /// function called after every line on the thread that wrote it.
  [[nodiscard]] std::uint32_t LineCount() const;
  [[nodiscard]] bool ReadLine(std::uint32_t number, TWFlogLine& line) const;
  [[nodiscard]] std::string ChannelName(int channel) const;
  /// Grows with every registration; the log window measures its channel column anew when it changed.
  [[nodiscard]] int ChannelsChanged() const;
  void SetLineHook(void (*hook)(void*), void* data);
};
