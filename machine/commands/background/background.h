#pragma once

#include <mutex>
#include <string>

#include "frameworklib/core/mandate.h"
#include "platform/threads/shared.h"
#include "platform/threads/thread.h"
#include "platform/threads/wait.h"

/// Runs a piece of work on a thread of its own, with the mandate of whoever begins the work. Only one piece
/// of work runs at a time. It can be called off.
class Background {
 public:
  /// Begins the work on a thread with this name. `prepare` is done first, on the caller's thread. Returns
  /// false, and does nothing, while the last work still runs.
  bool Begin(const char* name, void (*prepare)(), void (*work)()) {
    if (bool ran = false; !runs_.compare_exchange(ran, true)) return false;
    const std::scoped_lock lock(mutex_);
    // The last work has ended, but its thread has not been joined yet.
    if (thread_.joinable()) thread_.join();
    cancel.reset();
    prepare();
    thread_ = plat::Thread(name, plat::Priority::normal, [this, work, mandate = TWFmandate::Current()] {
      const TWFmandate::Scope scope(mandate);
      work();
      // From here on Begin accepts new work. It joins this thread first.
      runs_ = false;
    });
    return true;
  }
  [[nodiscard]] bool Runs() const { return runs_; }
  /// Calls the work off, and waits until its thread has ended.
  void End() {
    const std::scoped_lock lock(mutex_);
    cancel.set();
    if (thread_.joinable()) thread_.join();
    cancel.reset();
  }

  /// Set when the work is called off. The work itself has to look at this event, and to end then.
  plat::Event cancel{plat::Event::Reset::manual};

 private:
  plat::Shared<bool> runs_ = false;
  std::mutex mutex_;  ///< guards `thread_`
  plat::Thread thread_;
};
