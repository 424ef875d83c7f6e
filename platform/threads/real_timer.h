#pragma once

#include <chrono>

#include "platform/threads/wait.h"

namespace plat {

/// Ready one period of real time after it was made or last taken, whatever a test does to the clock: for the
/// times of a protocol, whose peer knows nothing of that clock. For one thread.
class RealTimer : public Waitable {
 public:
  explicit RealTimer(std::chrono::milliseconds period) : period_(period) {}

  [[nodiscard]] int wait_descriptor() const override { return -1; }
  [[nodiscard]] std::optional<std::int64_t> ready_at() const override;
  bool take() override;

 private:
  const std::chrono::milliseconds period_;
  std::chrono::steady_clock::time_point due_ = std::chrono::steady_clock::now() + period_;
};

}  // namespace plat
