#include "platform/threads/real_timer.h"

#include <algorithm>

#include "platform/clock.h"

namespace plat {

using std::chrono::steady_clock;

std::optional<std::int64_t> RealTimer::ready_at() const {
  using Ticks = std::chrono::duration<std::int64_t, std::ratio<1, ticks_per_second>>;
  // Whoever waits compares the result with ticks(), which a test may have stopped. So the real time that is
  // left is counted from what ticks() says now. If the test does not move ticks() so far, the timer is still
  // noticed: on a test's clock, a wait looks at its timers at least once a second of real time, see
  // Alarm::real_time().
  const auto left = std::chrono::ceil<Ticks>(due_ - steady_clock::now());
  return ticks() + std::max<std::int64_t>(left.count(), 0);
}

bool RealTimer::take() {
  const auto now = steady_clock::now();
  if (now < due_) return false;
  due_ = now + period_;
  return true;
}

}  // namespace plat
