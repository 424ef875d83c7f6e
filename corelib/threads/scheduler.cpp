#include "corelib/threads/scheduler.h"

#include <condition_variable>
#include <mutex>

#include "platform/clock.h"

namespace tw::threads {

struct Scheduler::State {
  std::mutex mutex;
  std::condition_variable woken;
  bool is_active = true;
  /// Counts the calls of wake(). A waiting thread tells by this number that it was really woken, because a
  /// condition variable can also return without a reason.
  std::uint64_t wake_ups = 0;

  /// To be called with `mutex` locked.
  void wake() {
    ++wake_ups;
    woken.notify_all();
  }
};

Scheduler::Scheduler() : state_(std::make_shared<State>()) {}

void Scheduler::start() {
  const std::scoped_lock lock(state_->mutex);
  state_->is_active = true;
}

void Scheduler::stop() {
  const std::scoped_lock lock(state_->mutex);
  state_->is_active = false;
  state_->wake();
}

bool Scheduler::isActive() const {
  const std::scoped_lock lock(state_->mutex);
  return state_->is_active;
}

bool Scheduler::waitFor(std::uint32_t ms) {
  return waitUntil(plat::ticks() + ms * plat::ticks_per_ms);
}

void Scheduler::notifyAll() {
  const std::scoped_lock lock(state_->mutex);
  state_->wake();
}

bool Scheduler::waitUntil(std::optional<std::int64_t> due) {
  // This copy keeps the lock in memory, because the scheduler may be destroyed during the wait.
  const std::shared_ptr<State> state = state_;
  std::unique_lock lock(state->mutex);
  if (!state->is_active) return false;
  // The loop ends when `wake_ups` shows that this thread was woken, or when `due` is reached. One wait may
  // not be enough: when a test moves the clock, real_time_until() returns half a millisecond at most, so that
  // the thread soon looks at the clock again.
  for (const std::uint64_t before = state->wake_ups; state->wake_ups == before;) {
    if (!due) {
      state->woken.wait(lock);
    } else if (const auto left = plat::real_time_until(*due); left.count() > 0) {
      state->woken.wait_for(lock, left);
    } else {
      return false;
    }
  }
  return true;
}

}  // namespace tw::threads
