#pragma once

#include <cstdint>
#include <memory>
#include <mutex>
#include <utility>

#include "corelib/system/iplatform.h"

namespace tw::threads {

class IRunnable {
 public:
  virtual ~IRunnable() = default;
  virtual void run() = 0;
};

class ITask {
 public:
  virtual ~ITask() = default;
  [[nodiscard]] virtual bool isStopping() const = 0;
  virtual bool start() = 0;
  virtual void stop() = 0;
};

/// Does its run() on a thread of its own, anew after each start. run() watches isStopping() and returns; an
/// exception that leaves it ends the program. Any thread may call.
class IThread : public IRunnable, public ITask {
 public:
  IThread() = default;
  /// The owner stops it first, from another thread. What is left of the thread then is waited for.
  ~IThread() override;
  IThread(const IThread&) = delete;
  IThread& operator=(const IThread&) = delete;

  /// False unless it was idle. Throws std::system_error, and stays idle, when there is no thread to be had.
  bool start() override;
  /// Asks a running thread to end and waits for that. A second caller meanwhile returns at once.
  void stop() override;
  /// Waits for the end of the latest start. On that thread itself, this and stop() throw std::system_error.
  void join();

  [[nodiscard]] bool isIdle() const { return state() == State::idle; }
  [[nodiscard]] bool isRunning() const { return state() == State::running; }
  [[nodiscard]] bool isStopping() const override { return state() == State::stopping; }

  /// A tw::system::ThreadPriority. It counts from the next start on.
  void setPriority(int priority);
  [[nodiscard]] int getPriority() const;

  /// Whether the id is valid, which it is from onStart() to onExit(), and the id.
  [[nodiscard]] std::pair<bool, std::uint32_t> getThreadId() const;
  [[nodiscard]] bool isCurrentThread() const;

  static void sleep(std::uint32_t ms);
  static void yield();

 protected:
  /// Called on the new thread: onStart() before run(), which is skipped when it returns false, and onExit()
  /// at the end. Whoever overrides them calls them too.
  virtual bool onStart();
  virtual void onExit();

 private:
  enum class State { idle, running, stopping };
  class Run;

  /// On the thread that starts or stops it, in one step with the change of state: they must not call back.
  virtual void aboutToStart() {}
  virtual void aboutToStop() {}

  [[nodiscard]] State state() const;
  void work();

  mutable std::mutex mutex_;
  State state_ = State::idle;
  int priority_ = system::priority_normal;
  std::pair<bool, std::uint32_t> id_{false, 0};
  std::shared_ptr<Run> latest_;
};

}  // namespace tw::threads
