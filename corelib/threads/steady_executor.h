#pragma once

#include <atomic>

#include "corelib/object.h"
#include "corelib/threads/ithread.h"
#include "corelib/threads/scheduler.h"

namespace tw::threads {

/// A thread that does one step over and over, and pauses whenever the step found nothing to do. Stopping it
/// ends a pause at once. Any thread may call.
class ISteadyExecutor : public IThread, public Object {
 public:
  explicit ISteadyExecutor(int period_ms) : period_ms_(period_ms) {}
  /// The owner stops it first.
  ~ISteadyExecutor() override;

  /// Lets the thread end after its step, and does not wait for that. The step itself may call.
  void cancel() { scheduler_.stop(); }

  /// The length of a pause, from the end of the step. A new one counts from the next pause on.
  [[nodiscard]] int getPeriod() const { return period_ms_; }
  void setPeriod(int ms) { period_ms_ = ms; }

 protected:
  /// One step. True: again at once; false: after a pause.
  virtual bool execute() = 0;
  void run() override;

 private:
  void aboutToStart() final { scheduler_.start(); }
  void aboutToStop() final { scheduler_.stop(); }

  std::atomic<int> period_ms_;
  Scheduler scheduler_;
};

}  // namespace tw::threads
