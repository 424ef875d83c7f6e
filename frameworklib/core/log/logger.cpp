#include "frameworklib/core/log/logger.h"

#include <algorithm>
#include <bit>
#include <chrono>
#include <cstdarg>
#include <cstddef>
#include <cstdio>
#include <cstring>
#include <thread>
#include <tuple>
#include <type_traits>

#include "frameworklib/core/upward.h"
#include "platform/clock.h"
#include "platform/files.h"
#include "platform/text.h"

static_assert(sizeof(TWFlogLine) == 128 && std::is_trivially_copyable_v<TWFlogLine>);

namespace {

/// A thread that needs longer to copy a line into the ring is taken for one that a crash has stopped.
constexpr int longestLineMs = 50;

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
  std::ignore = plat::make_folder("Logs");
  lastBatch_ = plat::ticks();
  channels_[0] = {'T', 'W', 'F'};
  channelsUsed_ = 1;
  TWFlogLine first{.text = " Starting log"};
  Put(first);
}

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
  if (logger.crashed_ && !isReporting && logger.lineCount_ - logger.written_ >= ringSize / 2) return "";
  const char* const text = logger.TextOf(logger.Put(line));
  logger.TellEventStream();
  return text;
}

/// Gives the line its time and a place in the ring; returns its number.
std::uint64_t TWFlogger::Put(TWFlogLine& line) {
  const plat::WallTime now = plat::now();
  line.time = static_cast<std::uint32_t>(now.seconds);
  line.millis = static_cast<std::int16_t>(now.milliseconds);

  while (true) {
    const std::uint64_t number = lineCount_.fetch_add(1, std::memory_order_acq_rel);
    Slot& slot = ring_[number % ringSize];
    std::uint64_t stamp = slot.stamp.load(std::memory_order_relaxed);
    // A thread that was interrupted here may need so long that the ring comes round; the next slot is free.
    const bool isFree = stamp % 2 == 0 && stamp < Slot::Changing(number);
    if (!isFree || !slot.stamp.compare_exchange_strong(stamp, Slot::Changing(number))) continue;

    const auto words = std::bit_cast<std::array<std::uint64_t, Slot::wordCount>>(line);
    // Whoever reads one of these words also sees that the line changes.
    for (std::size_t i = 0; i < words.size(); ++i) slot.words[i].store(words[i], std::memory_order_release);
    slot.stamp.store(Slot::Holding(number), std::memory_order_release);
    return number;
  }
}

const char* TWFlogger::TextOf(std::uint64_t number) const {
  return reinterpret_cast<const char*>(ring_[number % ringSize].words.data()) + offsetof(TWFlogLine, text);
}

/// False when the line has been overwritten. One that a thread is just writing is waited for, but not if that
/// thread stands still.
bool TWFlogger::CopyLine(std::uint64_t number, TWFlogLine& line) const {
  const Slot& slot = ring_[number % ringSize];
  for (int i = 0; slot.stamp.load(std::memory_order_acquire) < Slot::Holding(number); ++i) {
    if (i == longestLineMs || lineCount_ > number + ringSize) return false;
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }
  if (slot.stamp.load(std::memory_order_acquire) != Slot::Holding(number)) return false;
  std::array<std::uint64_t, Slot::wordCount> words;
  for (std::size_t i = 0; i < words.size(); ++i) words[i] = slot.words[i].load(std::memory_order_acquire);
  line = std::bit_cast<TWFlogLine>(words);
  return slot.stamp.load(std::memory_order_relaxed) == Slot::Holding(number);
}

void TWFlogger::TellEventStream() {
  // The thread that stands still after a crash may hold what the event stream needs.
  if (!crashed_.load(std::memory_order_relaxed)) SSE_NotifyChannel(sseLog);
}

int TWFlogger::RegisterChannel(std::string_view name) {
  TWFlogger& logger = Instance();
  std::array<char, 16> entry{};
  BlankControls(entry.data(), plat::cut(name, entry.size() - 1).copy(entry.data(), entry.size() - 1));
  if (entry[0] == '\0') return 0;

  const std::scoped_lock lock(logger.channelLock_);
  const int used = logger.channelsUsed_;
  const auto* const begin = logger.channels_.begin();
  const auto* const known = std::find(begin + 1, begin + used, entry);
  if (known != begin + used) return static_cast<int>(known - begin);
  if (used == channelCount) return 0;
  logger.channels_[used] = entry;
  logger.channelsUsed_.store(used + 1, std::memory_order_release);
  return used;
}

std::string TWFlogger::ChannelName(int channel) const {
  if (channel < 0 || channel >= channelsUsed_.load(std::memory_order_acquire)) return {};
  return channels_[channel].data();
}

int TWFlogger::ChannelsChanged() const {
  return channelsUsed_;
}

std::uint32_t TWFlogger::LineCount() const {
  return static_cast<std::uint32_t>(lineCount_.load(std::memory_order_acquire));
}

bool TWFlogger::ReadLine(std::uint32_t number, TWFlogLine& line) const {
  const std::uint64_t count = lineCount_.load(std::memory_order_acquire);
  // The number has lost its upper half; it means one of the last lines.
  const std::uint32_t age = static_cast<std::uint32_t>(count) - number;
  return age >= 1 && age <= ringSize && age <= count && CopyLine(count - age, line);
}

void TWFlogger::EnterCrashMode() {
  isReporting = true;
  crashed_ = true;
}

void TWFlogger::SetVersion(std::string_view version) {
  version_.set(std::string(plat::cut(version, 15)));
}
