#pragma once

#include <chrono>
#include <functional>
#include <thread>

/// For what other threads and processes do in their own time: looks until `done` holds. False after `limit`,
/// which only a fault reaches.
[[nodiscard]] inline bool Eventually(const std::function<bool()>& done,
                                     std::chrono::milliseconds limit = std::chrono::minutes(1)) {
  const auto end = std::chrono::steady_clock::now() + limit;
  while (!done()) {
    if (std::chrono::steady_clock::now() > end) return false;
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }
  return true;
}
