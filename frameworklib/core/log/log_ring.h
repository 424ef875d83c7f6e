#pragma once

#include <array>
#include <atomic>
#include <cstddef>
#include <cstdint>

/// One line of the log as the ring holds it.
struct TWFlogLine {
  std::uint32_t time = 0;  ///< seconds since 1970-01-01 UTC
  std::int16_t millis = 0;
  std::uint8_t channel = 0;
  char text[120] = {};  ///< a blank and the message, 118 characters at most
};

/// The last lines of the log, numbered from 0 on. Any thread may put and copy. No thread waits for another
/// one to put, so the automation cycle logs like any other thread.
class TWFlogRing {
 public:
  static constexpr int size = 8192;

  /// Gives the line its time and a place; returns its number.
  std::uint64_t Put(TWFlogLine& line);
  /// Lines since the start.
  [[nodiscard]] std::uint64_t Count() const { return count_.load(std::memory_order_acquire); }
  /// The text where it lies in the ring, until that has come round.
  [[nodiscard]] const char* TextOf(std::uint64_t number) const;
  /// False when the line has been overwritten. A line that a thread is just writing is waited for, but not if
  /// a crash has stopped that thread.
  [[nodiscard]] bool CopyLine(std::uint64_t number, TWFlogLine& line) const;

 private:
  /// A place for one line. `stamp` says which line is in it and whether that is complete; a reader that finds
  /// the same stamp before and after has copied one whole line.
  struct Slot {
    static constexpr std::uint64_t Changing(std::uint64_t number) { return 2 * number + 1; }
    static constexpr std::uint64_t Holding(std::uint64_t number) { return 2 * number + 2; }

    static constexpr std::size_t wordCount = sizeof(TWFlogLine) / sizeof(std::uint64_t);

    std::atomic<std::uint64_t> stamp = 0;
    std::array<std::atomic<std::uint64_t>, wordCount> words{};
  };

  std::array<Slot, size> slots_;  ///< line n is in slot n modulo size
  std::atomic<std::uint64_t> count_ = 0;
};
