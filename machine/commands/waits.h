#pragma once

#include <cstddef>
#include <functional>
#include <initializer_list>
#include <optional>

#include "platform/threads/wait.h"

// The waits that commands are made of. On the GUI thread the windows go on repainting meanwhile. Any thread
// may wait but the automation cycle, which may only call CycleRuns.

/// Returns true while the automation cycle runs. Without it nothing is done that a driver or a task is asked
/// for.
[[nodiscard]] bool CycleRuns();

/// Waits until one of `items` is ready, and returns its place in the list, as plat::wait_any does. Returns
/// nothing after `ms` milliseconds, or as soon as the thread's mandate is withdrawn.
[[nodiscard]] std::optional<std::size_t> WaitForAny(std::initializer_list<plat::Waitable*> items,
                                                    int ms = plat::forever);

/// Calls `holds` every `stepMs` milliseconds until it returns true. Returns false when `limitMs` have passed,
/// an error is pending, the thread's mandate has ended or the cycle has stopped.
[[nodiscard]] bool PollUntil(const std::function<bool()>& holds, int stepMs, int limitMs);

/// Waits for `ms` milliseconds between two motions. Returns false early when `cancel` is set, the thread's
/// mandate has ended or the cycle has stopped.
[[nodiscard]] bool WaitOut(int ms, plat::Waitable& cancel);

/// A lock for exchanges with a unit of the machine, which may take long to answer. On the GUI thread the
/// windows go on repainting during the wait for the lock. Made for std::scoped_lock; not recursive.
class ExchangeLock {
 public:
  void lock();
  [[nodiscard]] bool try_lock() { return isFree_.wait(0); }
  void unlock() { isFree_.set(); }

 private:
  plat::Event isFree_{plat::Event::Reset::automatic, true};
};
