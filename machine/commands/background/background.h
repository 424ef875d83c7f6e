#pragma once

#include <mutex>
#include <string>

#include "frameworklib/core/mandate.h"
#include "platform/threads/shared.h"
#include "platform/threads/thread.h"
#include "platform/threads/wait.h"

/// Work on a thread of its own, of which one runs at a time and which can be called off. It has its caller's
/// mandate.
class Background {
 public:
  /// False, and nothing happens, while it runs. `prepare` is the caller's share of the work.
  bool Begin(const char* name, void (*prepare)(), void (*work)()) {
    if (bool ran = false; !runs_.compare_exchange(ran, true)) return false;
    const std::scoped_lock lock(mutex_);
    if (thread_.joinable()) thread_.join();
    cancel.reset();
    prepare();
    thread_ = plat::Thread(name, plat::Priority::normal, [this, work, mandate = TWFmandate::Current()] {
      const TWFmandate::Scope scope(mandate);
      work();
      runs_ = false;
    });
    return true;
  }
  [[nodiscard]] bool Runs() const { return runs_; }
  /// Calls it off and waits for its end.
  void End() {
    const std::scoped_lock lock(mutex_);
    cancel.set();
    if (thread_.joinable()) thread_.join();
    cancel.reset();
  }

  plat::Event cancel{plat::Event::Reset::manual};

 private:
  plat::Shared<bool> runs_ = false;
  std::mutex mutex_;  ///< for the thread
  plat::Thread thread_;
};
