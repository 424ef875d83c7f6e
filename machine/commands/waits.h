#pragma once

#include <cstddef>
#include <functional>
#include <initializer_list>
#include <optional>

#include "platform/threads/wait.h"

// Commands and sequences of motions wait with these functions. While the GUI thread waits, its windows go on
// repainting. Any thread may wait but the automation cycle, which may only call CycleRuns.

/// Returns true while the automation cycle runs. Without the cycle no driver and no task carries out what is
/// asked of it.
[[nodiscard]] bool CycleRuns();

/// Waits until one of `items` is ready, and returns its place in the list, as plat::wait_any does. Returns
/// nothing after `ms` milliseconds, or as soon as the thread's mandate is withdrawn, because its work was
/// called off. A stop alone does not end this wait. A negative `ms` sets no limit.
[[nodiscard]] std::optional<std::size_t> WaitForAny(std::initializer_list<plat::Waitable*> items,
                                                    int ms = plat::forever);

/// Calls `holds` every `stepMs` milliseconds until it returns true. Returns false when `limitMs` have passed,
/// an error is pending or the cycle has stopped. Also returns false when a stop has ended the thread's
/// mandate, or the mandate was withdrawn.
[[nodiscard]] bool PollUntil(const std::function<bool()>& holds, int stepMs, int limitMs);

/// Waits for `ms` milliseconds between two motions. Returns true when the time is over and the next motion
/// may begin. Returns false early when `cancel` is set, the cycle has stopped, or the thread's mandate no
/// longer allows a motion to begin. That is so after a stop, and also while an operator has let go of his
/// arrow.
[[nodiscard]] bool WaitOut(int ms, plat::Waitable& cancel);

/// A lock that somebody may hold for long, as during an exchange with a unit of the machine. While the GUI
/// thread waits for the lock, its windows go on repainting. Made for std::scoped_lock; not recursive.
class ExchangeLock {
 public:
  void lock();
  [[nodiscard]] bool try_lock() { return isFree_.wait(0); }
  void unlock() { isFree_.set(); }

 private:
  plat::Event isFree_{plat::Event::Reset::automatic, true};
};
