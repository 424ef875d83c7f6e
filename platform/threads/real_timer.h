#pragma once

#include <chrono>

#include "platform/threads/wait.h"

namespace plat {

/// A timer that is ready one period after it was made, and again one period after each successful take(). It
/// runs on real time, even while a test moves the program's clock. So it serves the time-outs of protocols,
/// whose other side knows nothing of the test's clock. Only one thread may use a timer.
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
