#pragma once

#include <cstddef>
#include <functional>
#include <initializer_list>
#include <optional>

#include "platform/threads/wait.h"

// The waits that commands are made of. On the GUI thread the windows go on repainting meanwhile. Any thread
// but the cycle, which may only ask CycleRuns.

/// While the cycle stands, nothing that is asked of a driver or a task is done.
[[nodiscard]] bool CycleRuns();

/// Waits as plat::wait_any does. Also returns none as soon as the thread's mandate is withdrawn.
[[nodiscard]] std::optional<std::size_t> WaitForAny(std::initializer_list<plat::Waitable*> items,
                                                    int ms = plat::forever);

/// Asks `holds` every `stepMs` until it does. False when an error is pending, the thread's mandate has ended,
/// the cycle has stopped or `limitMs` have passed.
[[nodiscard]] bool PollUntil(const std::function<bool()>& holds, int stepMs, int limitMs);

/// A pause between two motions. False, and at once, when `cancel` is set, the thread's mandate has ended or
/// the cycle has stopped.
[[nodiscard]] bool WaitOut(int ms, plat::Waitable& cancel);

/// A lock that is held for as long as a unit takes to answer. For std::scoped_lock; not recursive.
class ExchangeLock {
 public:
  void lock();
  [[nodiscard]] bool try_lock() { return isFree_.wait(0); }
  void unlock() { isFree_.set(); }

 private:
  plat::Event isFree_{plat::Event::Reset::automatic, true};
};
