#include "frameworklib/core/log/log_ring.h"

#include <bit>
#include <chrono>
#include <thread>
#include <type_traits>

#include "platform/clock.h"

static_assert(sizeof(TWFlogLine) == 128 && std::is_trivially_copyable_v<TWFlogLine>);

namespace {

/// The time in ms that a thread may need to copy a line into the ring. After that the thread counts as
/// stopped by a crash.
constexpr int longestLineMs = 50;

}  // namespace

std::uint64_t TWFlogRing::Put(TWFlogLine& line) {
  const plat::WallTime now = plat::now();
  line.time = static_cast<std::uint32_t>(now.seconds);
  line.millis = static_cast<std::int16_t>(now.milliseconds);

  while (true) {
    const std::uint64_t number = count_.fetch_add(1, std::memory_order_acq_rel);
    Slot& slot = slots_[number % size];
    std::uint64_t stamp = slot.stamp.load(std::memory_order_relaxed);
    // The stamp tells which line is in the slot: it grows with the line's number, and is odd while a thread
    // is writing the line. While a thread is interrupted in this loop, the others may fill the whole ring and
    // come to the same slot. So another thread may be writing into the slot, or a later line may be there
    // already. In both cases this line gets a new number, and so another slot, and no line has the old
    // number. In all other cases the slot is unused or holds an older line, which gives way to this line.
    const bool isFree = stamp % 2 == 0 && stamp < Slot::Changing(number);
    if (!isFree || !slot.stamp.compare_exchange_strong(stamp, Slot::Changing(number))) continue;

    const auto words = std::bit_cast<std::array<std::uint64_t, Slot::wordCount>>(line);
    // `release` lets a reader notice the change: whoever copies one of the new words also sees the stamp that
    // was set above.
    for (std::size_t i = 0; i < words.size(); ++i) slot.words[i].store(words[i], std::memory_order_release);
    slot.stamp.store(Slot::Holding(number), std::memory_order_release);
    return number;
  }
}

const char* TWFlogRing::TextOf(std::uint64_t number) const {
  return reinterpret_cast<const char*>(slots_[number % size].words.data()) + offsetof(TWFlogLine, text);
}

bool TWFlogRing::CopyLine(std::uint64_t number, TWFlogLine& line) const {
  const Slot& slot = slots_[number % size];
  // The slot's stamp tells which line is in the slot, and grows with the line's number. It is Holding(number)
  // once the line with this number is complete, and lower before. A thread takes the number of its line
  // first, and then writes the line into the slot. This loop waits until the line is complete, but not for
  // ever, because a crash may have stopped that thread.
  for (int i = 0; slot.stamp.load(std::memory_order_acquire) < Slot::Holding(number); ++i) {
    // The second condition means that the slot now belongs to a later line, so this line is lost.
    if (i == longestLineMs || count_ > number + size) return false;
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }
  // A higher stamp means that a later line has taken the slot.
  if (slot.stamp.load(std::memory_order_acquire) != Slot::Holding(number)) return false;
  std::array<std::uint64_t, Slot::wordCount> words;
  for (std::size_t i = 0; i < words.size(); ++i) words[i] = slot.words[i].load(std::memory_order_acquire);
  line = std::bit_cast<TWFlogLine>(words);
  // If a thread has begun to write a later line into the slot meanwhile, the copy may be a mixture of both.
  return slot.stamp.load(std::memory_order_relaxed) == Slot::Holding(number);
}
