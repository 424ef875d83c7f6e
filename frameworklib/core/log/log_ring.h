#pragma once

#include <array>
#include <atomic>
#include <cstddef>
#include <cstdint>

/// One line of the log, as the ring holds it.
struct TWFlogLine {
  std::uint32_t time = 0;    ///< seconds since 1970-01-01 UTC
  std::int16_t millis = 0;   ///< the milliseconds that have passed since `time`
  std::uint8_t channel = 0;  ///< the number of the line's channel (see TWFlogChannels)
  /// A blank, the message of at most 117 bytes, and a zero byte. The last of the 120 bytes is always 0.
  char text[120] = {};
};

/// The latest lines of the log, in memory. The lines are numbered from 0 on. Any thread may put lines in and
/// copy lines out. A thread that puts a line in never waits for another thread, so the automation cycle may
/// write into the log like any other thread.
class TWFlogRing {
 public:
  static constexpr int size = 8192;  ///< the lines that the ring holds

  /// Puts a line into the ring and returns its number. The line gets the present time.
  std::uint64_t Put(TWFlogLine& line);
  /// Returns the number of lines since the program began.
  [[nodiscard]] std::uint64_t Count() const { return count_.load(std::memory_order_acquire); }
  /// Returns the text of the line with this number, as it lies in the ring. The text stays until the ring has
  /// come round and another line takes its place.
  [[nodiscard]] const char* TextOf(std::uint64_t number) const;
  /// Copies the line with this number. Returns false when the ring does not have the line. If a thread is
  /// just writing the line, the function waits for that, but only 50 ms, because a crash may have stopped
  /// that thread.
  [[nodiscard]] bool CopyLine(std::uint64_t number, TWFlogLine& line) const;

 private:
  /// The place of one line in the ring. `stamp` tells which line is there, and whether the line is complete.
  /// A reader looks at `stamp` before and after it copies the words. If the stamp is the same, the copy is
  /// one whole line.
  struct Slot {
    /// The stamps of the line with this number, while a thread writes it and once it is complete. The first
    /// is odd and the second even, and both grow with the number. A stamp of 0 means that the slot has never
    /// been used.
    static constexpr std::uint64_t Changing(std::uint64_t number) { return 2 * number + 1; }
    static constexpr std::uint64_t Holding(std::uint64_t number) { return 2 * number + 2; }

    static constexpr std::size_t wordCount = sizeof(TWFlogLine) / sizeof(std::uint64_t);

    std::atomic<std::uint64_t> stamp = 0;
    std::array<std::atomic<std::uint64_t>, wordCount> words{};  ///< the bytes of the TWFlogLine
  };

  std::array<Slot, size> slots_;          ///< line n is in slot n modulo size
  std::atomic<std::uint64_t> count_ = 0;  ///< the number of the next line
};
