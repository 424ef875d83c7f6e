#pragma once

#include <cstdint>
#include <memory>
#include <optional>

#include "corelib/object.h"

namespace tw::threads {

/// A place where threads wait until time has passed, or until another thread wakes them. It runs no work by
/// itself. While the scheduler is stopped, each call that would begin a wait returns false at once. Any
/// thread may call.
class Scheduler : public Object {
 public:
  /// Makes a scheduler on which threads can wait at once, without a call of start().
  Scheduler();
  /// Wakes the threads that wait.
  ~Scheduler() override { stop(); }
  Scheduler(const Scheduler&) = delete;
  Scheduler& operator=(const Scheduler&) = delete;

  /// Lets threads wait again after stop().
  void start();
  /// Wakes the threads that wait, and lets no other thread wait until start() is called.
  void stop();
  /// Returns true while threads can wait.
  [[nodiscard]] bool isActive() const;

  /// Waits `ms` milliseconds at most, on the monotonic clock. Returns true when the thread was woken, also by
  /// stop(). Returns false when the time has passed first, or when the scheduler was stopped already.
  bool waitFor(std::uint32_t ms);
  /// Waits until another thread calls notifyAll() or stop(), and then returns true. Returns false at once
  /// when the scheduler was stopped already.
  bool wait() { return waitUntil(std::nullopt); }
  /// Wakes the threads that wait now. Threads that begin to wait later are not woken.
  void notifyAll();

 private:
  struct State;

  /// Waits until the thread is woken, but not longer than until plat::ticks() reaches `due`. Without `due`
  /// the wait has no limit. Returns true when the thread was woken, also by stop(). Returns false when `due`
  /// was reached first, or when the scheduler was stopped already.
  bool waitUntil(std::optional<std::int64_t> due);

  /// The lock and the condition on which threads wait. Each waiting thread holds a pointer to them too,
  /// because it needs the lock once more after it was woken. By then the scheduler may be destroyed.
  const std::shared_ptr<State> state_;
};

}  // namespace tw::threads
