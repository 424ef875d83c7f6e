#pragma once

#include <atomic>

#include "corelib/object.h"
#include "corelib/threads/ithread.h"
#include "corelib/threads/scheduler.h"

namespace tw::threads {

/// A thread that does the same step again and again. It pauses after each step that has found nothing to do.
/// stop() also ends a pause at once. Any thread may call.
class ISteadyExecutor : public IThread, public Object {
 public:
  /// `period_ms` is the length of a pause in milliseconds.
  explicit ISteadyExecutor(int period_ms) : period_ms_(period_ms) {}
  /// Waits until the thread has ended. The owner has to call stop() before the object is destroyed, because
  /// execute() belongs to the derived class, which no longer exists when this destructor begins.
  ~ISteadyExecutor() override;

  /// Lets the thread end after its present step, and does not wait for that. The step itself may call this
  /// function too.
  void cancel() { scheduler_.stop(); }

  /// These functions get and set the length of a pause in milliseconds. A pause begins at the end of a step.
  /// A new length takes effect with the next pause.
  [[nodiscard]] int getPeriod() const { return period_ms_; }
  void setPeriod(int ms) { period_ms_ = ms; }

 protected:
  /// Does one step. Returns true when the next step is to follow at once, and false when a pause is to come
  /// first.
  virtual bool execute() = 0;
  /// Repeats the step until the thread is stopped or cancelled.
  void run() override;

 private:
  void aboutToStart() final { scheduler_.start(); }
  void aboutToStop() final { scheduler_.stop(); }

  std::atomic<int> period_ms_;
  Scheduler scheduler_;
};

}  // namespace tw::threads
