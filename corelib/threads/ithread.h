#pragma once

#include <cstdint>
#include <memory>
#include <mutex>
#include <utility>

#include "corelib/system/iplatform.h"

namespace tw::threads {

/// Something whose work is done by calling run().
class IRunnable {
 public:
  virtual ~IRunnable() = default;
  virtual void run() = 0;
};

/// Something that can be started and stopped.
class ITask {
 public:
  virtual ~ITask() = default;
  /// Returns true from the call of stop() until the task has ended.
  [[nodiscard]] virtual bool isStopping() const = 0;
  /// Starts the task and returns true. Returns false when the task is already running or stopping.
  virtual bool start() = 0;
  /// Asks the running task to end, and waits until it has ended. Returns at once when the task does not
  /// run, or is stopping already.
  virtual void stop() = 0;
};

/// A thread that can be started again and again. Each start makes a new thread of the system, which calls
/// run(). A derived class writes run() so that it returns soon after isStopping() has become true. An
/// exception that leaves run() ends the program. Any thread may call.
class IThread : public IRunnable, public ITask {
 public:
  IThread() = default;
  /// Waits until the thread has ended. The owner has to call stop() before the object is destroyed, because
  /// run() belongs to the derived class, which no longer exists when this destructor begins. Neither stop()
  /// nor this destructor may be called on the object's own thread.
  ~IThread() override;
  IThread(const IThread&) = delete;
  IThread& operator=(const IThread&) = delete;

  /// Starts a thread and returns true. Returns false while the thread of an earlier start is still at work.
  /// Throws std::system_error when the system has no thread to give; the object then stays idle.
  bool start() override;
  /// Asks the running thread to end and waits until it has ended. Another thread that calls stop() meanwhile
  /// does not wait.
  void stop() override;
  /// Waits until the thread of the latest start has ended, without asking it to end. On that thread itself,
  /// join() and stop() throw std::system_error, because the thread would wait for itself.
  void join();

  [[nodiscard]] bool isIdle() const { return state() == State::idle; }
  [[nodiscard]] bool isRunning() const { return state() == State::running; }
  [[nodiscard]] bool isStopping() const override { return state() == State::stopping; }

  /// Sets the priority of the threads that later starts make. `priority` is a tw::system::ThreadPriority.
  void setPriority(int priority);
  [[nodiscard]] int getPriority() const;

  /// Returns whether the thread has a valid id, and that id. The id is valid from onStart() to onExit().
  [[nodiscard]] std::pair<bool, std::uint32_t> getThreadId() const;
  /// Returns true when the calling thread is this object's own thread.
  [[nodiscard]] bool isCurrentThread() const;

  static void sleep(std::uint32_t ms);
  static void yield();

 protected:
  /// The new thread calls onStart() before run(), and onExit() at its end. When onStart() returns false,
  /// run() is left out. An override has to call the function that it overrides: onStart() notes the thread's
  /// id and sets its priority, and onExit() notes that the thread has done its work.
  virtual bool onStart();
  virtual void onExit();

 private:
  enum class State { idle, running, stopping };
  /// The thread that one call of start() has made.
  class Run;

  /// start() calls aboutToStart() before it makes the new thread. stop() calls aboutToStop() before it waits
  /// for the thread's end, so an override can wake the thread from a pause. The object is locked during both
  /// calls, so no other start() or stop() comes between the override and the change of state. An override
  /// must not call functions such as isRunning() or stop(). They lock the object too, so the thread would
  /// wait for itself.
  virtual void aboutToStart() {}
  virtual void aboutToStop() {}

  [[nodiscard]] State state() const;
  /// The body of each new thread. Calls onStart(), run() and onExit(), and tells the program through the
  /// platform object when the thread begins and ends.
  void work();

  mutable std::mutex mutex_;
  State state_ = State::idle;
  int priority_ = system::priority_normal;
  std::pair<bool, std::uint32_t> id_{false, 0};  ///< as getThreadId() returns it
  std::shared_ptr<Run> latest_run_;              ///< null before the first start
};

}  // namespace tw::threads
