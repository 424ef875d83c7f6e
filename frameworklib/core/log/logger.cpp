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

/// The time in ms after which the writing thread looks again whether lines have to be written.
constexpr int lookEveryMs = 500;

constexpr std::size_t longestVersion = 15;  // in bytes

/// True in a thread that writes the report of a crash.
thread_local bool isReporting = false;

bool IsControl(char c) {
  return static_cast<unsigned char>(c) < ' ' || c == 0x7F;
}

/// Returns true when one of the next eight characters is a control character. Compares all eight at once,
/// which is faster than one after the other.
bool HasControl(const char* text) {
  constexpr std::uint64_t each = 0x0101010101010101;  // `c * each` has the character c in all eight bytes
  std::uint64_t bytes;
  std::memcpy(&bytes, text, sizeof bytes);
  // The control characters are those below the blank, and 0x7F. A subtraction sets the highest bit of a byte
  // that is smaller than what is subtracted. Bytes that had this bit before, as in UTF-8, are masked out.
  // To find 0x7F in the same way, that character is first turned into 0, the only value smaller than 1. A
  // character behind a control character may be taken for one too, which does not change the result.
  const std::uint64_t deleteIsZero = bytes ^ 0x7F * each;
  return (((bytes - ' ' * each) & ~bytes) | ((deleteIsZero - each) & ~deleteIsZero)) & 0x80 * each;
}

/// Replaces all control characters by blanks. Otherwise a line break or an escape sequence in a text could
/// look like further lines of the log.
void BlankControls(char* text, std::size_t size) {
  // Eight characters at a time are passed over, as long as none of them is a control character.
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
  // A number that no channel can have counts as channel 0.
  line.channel = static_cast<std::uint8_t>(channel >= 0 && channel < channelCount ? channel : 0);
  // Each text begins with a blank, which separates it from the channel's name in the file.
  line.text[0] = ' ';
  char* const message = line.text + 1;
  constexpr int room = sizeof line.text - 1;

  std::va_list arguments;
  va_start(arguments, format);
  const int length = std::vsnprintf(message, room, format, arguments);
  va_end(arguments);

  // vsnprintf returns the length of the whole message, even if it had to cut the message. The buffer takes
  // one byte more than the longest message. By this byte plat::cut sees whether it would cut a character in
  // two.
  const std::string_view whole(message, static_cast<std::size_t>(std::clamp(length, 0, room - 1)));
  const std::size_t size = plat::cut(whole, longestMessage).size();
  BlankControls(message, size);
  message[size] = '\0';

  TWFlogger& logger = Instance();
  // After a crash half of the ring is kept free for the report. So once lines that wait to be written fill
  // the other half, only threads that write the report may add lines.
  if (logger.files_.IsInCrashMode() && !isReporting && logger.files_.Pending() >= ringSize / 2) return "";
  const char* const text = logger.ring_.TextOf(logger.ring_.Put(line));
  logger.TellEventStream();
  return text;
}

void TWFlogger::TellEventStream() const {
  // After a crash the event stream is not told, because a thread that the crash has stopped may hold a lock
  // that the stream needs.
  if (!files_.IsInCrashMode()) SSE_NotifyChannel(sseLog);
}

std::uint32_t TWFlogger::LineCount() const {
  return static_cast<std::uint32_t>(ring_.Count());
}

bool TWFlogger::ReadLine(std::uint32_t number, TWFlogLine& line) const {
  const std::uint64_t count = ring_.Count();
  // The ring numbers its lines with 64 bits, but `number` has only the lower 32 of them. So the line is found
  // by its age, which is 1 for the latest line.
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
  version_.set(std::string(plat::cut(version, longestVersion)));
}

void TWFlogger::OpenLogFile(bool continued) {
  // The writing thread is started with the first file, and goes on with all further ones.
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
  TellEventStream();  // the new file begins with a line that Flush has written into the ring
  // The folder has grown by a full file, so the oldest files may have to be deleted.
  CleanLog();
}

void TWFlogger::Stop() {
  // The indexing thread has to end first, because it may still open the index files, which Close closes.
  indexer_.join();
  Flush();
  // Without an open file there is no writing thread either.
  if (!files_.Close()) return;
  stopWriter_.set();
  // The log file is closed already. So the writing thread writes nothing any more, and the next two messages
  // stay in the ring. There a debugger can show whether this function still waits for the thread.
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
  // When an index is missing, both are made anew from all finished log files. The log notes the beginning of
  // this longer work.
  if (!LOG_HasIndexes()) Printf(0, "CreateErrorLogThread() started");
  std::vector<plat::FileEntry> finished = LOG_ListFiles();
  // The file that is open now is left out, because it is indexed as it grows. Its name is asked for after the
  // listing. Otherwise a file that is opened between the two calls would be listed, but not left out.
  std::erase_if(finished, [open = files_.OpenFileName()](const auto& file) { return file.name == open; });
  // Indexes that could not be brought up to date are still of use: they only lack some older files. The
  // thread gives up only when an index file is missing.
  if (!LOG_CompleteIndexes(std::move(finished)) && !LOG_HasIndexes()) return;
  files_.OpenIndexes();
  Printf(0, "CreateErrorLogThread() ended.");
}

std::optional<std::string> TWFlogger::ZipLogs(const std::function<bool()>& isCalledOff) {
  Flush();
  return LOG_ZipFolder(isCalledOff);
}
