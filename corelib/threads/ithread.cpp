#include "corelib/threads/ithread.h"

#include <functional>
#include <system_error>

#include "corelib/system/platform_windows.h"
#include "platform/threads/thread.h"

namespace tw::threads {

using system::platform;

/// The thread that one call of IThread::start() has made. Any number of other threads may wait for its end.
class IThread::Run {
 public:
  explicit Run(std::function<void()> body)
      : thread_("Worker", plat::Priority::normal, [this, body = std::move(body)] {
          current_ = this;
          body();
        }) {}

  void join() {
    if (current_ == this) {
      // The text is the one with which the Boost thread library reports the same mistake.
      throw std::system_error(std::make_error_code(std::errc::resource_deadlock_would_occur),
                              "boost thread: trying joining itself");
    }
    // The first thread that comes here joins `thread_`. For all later ones there is nothing left to join.
    const std::scoped_lock lock(joining_);
    thread_.join();
  }

 private:
  /// The run whose thread is the calling thread, or null.
  static inline thread_local const Run* current_ = nullptr;

  std::mutex joining_;  ///< held by the thread that joins, as only one at a time may do so
  plat::Thread thread_;
};

IThread::~IThread() {
  join();
}

bool IThread::start() {
  const std::scoped_lock lock(mutex_);
  if (state_ != State::idle) return false;
  // Here a derived class can undo what its aboutToStop() has done at the last stop.
  aboutToStart();
  // The previous thread may not have ended yet, although its onExit() has already made the object idle. The
  // new thread waits for that end, so the caller of start() need not. The new thread then empties
  // `previous`. Otherwise the object of the ended thread would stay in memory for as long as the new thread
  // runs.
  latest_run_ = std::make_shared<Run>([this, previous = latest_run_]() mutable {
    if (previous) std::exchange(previous, nullptr)->join();
    work();
  });
  // The state changes only now, so the object stays idle when no thread could be made. The new thread cannot
  // set the state back to idle too early, because onExit() has to wait for `mutex_`.
  state_ = State::running;
  return true;
}

void IThread::stop() {
  std::unique_lock lock(mutex_);
  // When another caller has already asked the thread to end, this call does not wait.
  if (state_ != State::running) return;
  state_ = State::stopping;
  // Here a derived class can wake its thread from a pause, so that the thread ends soon.
  aboutToStop();
  const std::shared_ptr<Run> run = latest_run_;
  // The lock is released before the wait, because the thread itself needs it in onExit().
  lock.unlock();
  run->join();
}

void IThread::join() {
  std::unique_lock lock(mutex_);
  const std::shared_ptr<Run> run = latest_run_;
  // The lock is released before the wait, because the thread itself needs it in onExit().
  lock.unlock();
  if (run) run->join();
}

void IThread::setPriority(int priority) {
  const std::scoped_lock lock(mutex_);
  priority_ = priority;
}

int IThread::getPriority() const {
  const std::scoped_lock lock(mutex_);
  return priority_;
}

std::pair<bool, std::uint32_t> IThread::getThreadId() const {
  const std::scoped_lock lock(mutex_);
  return id_;
}

bool IThread::isCurrentThread() const {
  const auto [is_valid, id] = getThreadId();
  return is_valid && platform().isSameThread(id, platform().getCurrentThreadId());
}

void IThread::sleep(std::uint32_t ms) {
  platform().sleep(ms);
}

void IThread::yield() {
  system::IPlatform::yield();
}

bool IThread::onStart() {
  const std::uint32_t id = platform().getCurrentThreadId();
  std::unique_lock lock(mutex_);
  id_ = {true, id};
  const int priority = priority_;
  lock.unlock();
  // Each thread begins with normal priority, so only a different priority has to be set.
  if (priority != system::priority_normal) platform().setThreadPriority(id, priority);
  return true;
}

void IThread::onExit() {
  const std::scoped_lock lock(mutex_);
  id_.first = false;
  state_ = State::idle;
}

IThread::State IThread::state() const {
  const std::scoped_lock lock(mutex_);
  return state_;
}

void IThread::work() {
  platform().notifyThreadStart();
  try {
    if (onStart()) run();
    onExit();
  } catch (...) {
    // The exception ends the program. The end of the thread is still reported before that.
    platform().notifyThreadExit();
    throw;
  }
  platform().notifyThreadExit();
}

}  // namespace tw::threads
