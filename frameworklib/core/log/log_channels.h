#pragma once

#include <array>
#include <atomic>
#include <mutex>
#include <string_view>

/// The names of the log's channels, by number; 0 is "TWF". Any thread; reading takes no lock.
class TWFlogChannels {
 public:
  static constexpr int capacity = 64;

  /// The number of the channel of that name (15 bytes count), made on first use. 0 when all are taken.
  int Register(std::string_view name);
  /// Empty for a number that is not in use.
  [[nodiscard]] std::string_view Name(int channel) const;
  [[nodiscard]] int Count() const { return used_.load(std::memory_order_acquire); }

 private:
  using Entry = std::array<char, 16>;

  std::array<Entry, capacity> names_{Entry{"TWF"}};  ///< those up to used_ never change
  std::atomic<int> used_ = 1;
  std::mutex registering_;
};
