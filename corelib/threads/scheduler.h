#pragma once

#include <cstdint>
#include <memory>
#include <optional>

#include "corelib/object.h"

namespace tw::threads {

/// A place to wait that can be called off: while it is stopped, every wait returns false at once. It runs
/// nothing itself. Any thread may call.
class Scheduler : public Object {
 public:
  /// Active.
  Scheduler();
  /// Wakes those who wait.
  ~Scheduler() override { stop(); }
  Scheduler(const Scheduler&) = delete;
  Scheduler& operator=(const Scheduler&) = delete;

  void start();
  /// Wakes those who wait.
  void stop();
  [[nodiscard]] bool isActive() const;

  /// True when woken, false when the time passed first, on the monotonic clock.
  bool waitFor(std::uint32_t ms);
  bool wait() { return waitUntil(std::nullopt); }
  /// Wakes those who wait now, and nobody who comes later.
  void notifyAll();

 private:
  struct State;

  bool waitUntil(std::optional<std::int64_t> due);

  /// Each waiter holds it too, as it needs the lock once more after it was woken.
  const std::shared_ptr<State> state_;
};

}  // namespace tw::threads
