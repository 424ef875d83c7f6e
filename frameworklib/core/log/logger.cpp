#include "frameworklib/core/log/logger.h"

#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <cstring>
#include <utility>
#include <vector>

#include "frameworklib/core/log/log_archive.h"
#include "frameworklib/core/log/log_index.h"
#include "frameworklib/core/upward.h"
#include "platform/text.h"

namespace {

constexpr int lookEveryMs = 500;

/// This thread writes the crash report.
thread_local bool isReporting = false;

bool IsControl(char c) {
  return static_cast<unsigned char>(c) < ' ' || c == 0x7F;
}

/// Eight characters at once: whether one of them is a control character.
bool HasControl(const char* text) {
  constexpr std::uint64_t each = 0x0101010101010101;
  std::uint64_t bytes;
  std::memcpy(&bytes, text, sizeof bytes);
  const std::uint64_t deleteIsZero = bytes ^ 0x7F * each;
  return (((bytes - ' ' * each) & ~bytes) | ((deleteIsZero - each) & ~deleteIsZero)) & 0x80 * each;
}

/// A line break or an escape sequence inside a text must not look like further lines.
void BlankControls(char* text, std::size_t size) {
  while (size >= 8 && !HasControl(text)) {
    text += 8;
    size -= 8;
  }
  std::replace_if(text, text + size, IsControl, ' ');
}

}  // namespace

TWFlogger& TWFlogger::Instance() {
  static TWFlogger& logger = *new TWFlogger;
  return logger;
}

TWFlogger::TWFlogger() {
  TWFlogLine first{.text = " Starting log"};
  ring_.Put(first);
}

// Lines

const char* TWFlogger::Printf(int channel, const char* format, ...) {
  TWFlogLine line;
  line.channel = static_cast<std::uint8_t>(channel >= 0 && channel < channelCount ? channel : 0);
  line.text[0] = ' ';
  char* const message = line.text + 1;
  constexpr int room = sizeof line.text - 1;

  std::va_list arguments;
  va_start(arguments, format);
  const int length = std::vsnprintf(message, room, format, arguments);
  va_end(arguments);

  const std::string_view whole(message, static_cast<std::size_t>(std::clamp(length, 0, room - 1)));
  const std::size_t size = plat::cut(whole, longestMessage).size();
  BlankControls(message, size);
  message[size] = '\0';

  TWFlogger& logger = Instance();
  if (logger.files_.IsInCrashMode() && !isReporting && logger.files_.Pending() >= ringSize / 2) return "";
  const char* const text = logger.ring_.TextOf(logger.ring_.Put(line));
  logger.TellEventStream();
  return text;
}

void TWFlogger::TellEventStream() const {
  // A thread that the crash has stopped may hold what the event stream needs.
  if (!files_.IsInCrashMode()) SSE_NotifyChannel(sseLog);
}

std::uint32_t TWFlogger::LineCount() const {
  return static_cast<std::uint32_t>(ring_.Count());
}

bool TWFlogger::ReadLine(std::uint32_t number, TWFlogLine& line) const {
  const std::uint64_t count = ring_.Count();
  // The number has lost its upper half; it means one of the last lines.
  const std::uint32_t age = static_cast<std::uint32_t>(count) - number;
  return age >= 1 && age <= ringSize && age <= count && ring_.CopyLine(count - age, line);
}

void TWFlogger::EnterCrashMode() {
  isReporting = true;
  files_.EnterCrashMode();
}

// Channels

int TWFlogger::RegisterChannel(std::string_view name) {
  std::string clean(name);
  BlankControls(clean.data(), clean.size());
  return Instance().channels_.Register(clean);
}

std::string TWFlogger::ChannelName(int channel) const {
  return std::string(channels_.Name(channel));
}

int TWFlogger::ChannelsChanged() const {
  return channels_.Count();
}

// Files

void TWFlogger::SetVersion(std::string_view version) {
  version_.set(std::string(plat::cut(version, 15)));
}

void TWFlogger::OpenLogFile(bool continued) {
  if (!files_.Open(continued, version_.get()) || writer_.joinable()) return;
  stopWriter_.reset();
  writer_ = plat::Thread("WriteLogThread", plat::Priority::lowest, [this] { WriteLogThread(); });
}

void TWFlogger::WriteLogThread() {
  while (!stopWriter_.wait(lookEveryMs)) {
    if (files_.IsBatchDue()) Flush();
  }
}

void TWFlogger::Flush() {
  const bool hasNewFile = files_.Flush();
  if (!hasNewFile) return;
  TellEventStream();  // about the new file's first line
  CleanLog();
}

void TWFlogger::Stop() {
  indexer_.join();
  Flush();
  if (!files_.Close()) return;
  stopWriter_.set();
  Printf(0, "Waiting WriteLogThread termination...");
  writer_.join();
  Printf(0, "WriteLogThread terminated.");
}

void TWFlogger::CleanLog() {
  const int failed = LOG_DeleteOldFiles(files_.OpenFileName());
  if (failed > 0) Printf(0, "CleanLog failed %d files", failed);
}

void TWFlogger::CreateErrorLogThread() {
  indexer_ = plat::Thread("ErrorLogThread", plat::Priority::normal, [this] { ErrorLogThread(); });
}

void TWFlogger::ErrorLogThread() {
  if (!LOG_HasIndexes()) Printf(0, "CreateErrorLogThread() started");
  std::vector<plat::FileEntry> finished = LOG_ListFiles();
  // The open file is indexed as it grows. Asked after the listing, as it may have been opened meanwhile.
  std::erase_if(finished, [open = files_.OpenFileName()](const auto& file) { return file.name == open; });
  if (!LOG_CompleteIndexes(std::move(finished)) && !LOG_HasIndexes()) return;
  files_.OpenIndexes();
  Printf(0, "CreateErrorLogThread() ended.");
}

std::optional<std::string> TWFlogger::ZipLogs(const std::function<bool()>& isCalledOff) {
  Flush();
  return LOG_ZipFolder(isCalledOff);
}
