#pragma once

#include <array>
#include <atomic>
#include <mutex>
#include <string_view>

/// The names of the log's channels. Each line of the log belongs to a channel, whose name tells which part of
/// the program has written the line. Each channel has a number, and channel 0 is "TWF". Any thread may call
/// these functions. Reading a name takes no lock.
class TWFlogChannels {
 public:
  static constexpr int capacity = 64;  ///< the most channels, channel 0 included

  /// Returns the number of the channel with this name. The first call with a name makes the channel. Only the
  /// first 15 bytes of the name count. Returns 0 for an empty name, or when all channels are taken.
  int Register(std::string_view name);
  /// Returns the name of a channel; an empty text when no channel has this number.
  [[nodiscard]] std::string_view Name(int channel) const;
  /// Returns the number of channels.
  [[nodiscard]] int Count() const { return used_.load(std::memory_order_acquire); }

 private:
  using Entry = std::array<char, 16>;  ///< a name, which ends with a zero byte

  /// The names of all channels. A channel's number is its place here. A name that is in use never changes.
  std::array<Entry, capacity> names_{Entry{"TWF"}};
  std::atomic<int> used_ = 1;  ///< the number of channels
  std::mutex registering_;     ///< lets one thread at a time add a channel
};
