#include "printing/job_control.h"

#include <mutex>
#include <optional>

#include "frameworklib/core/errors.h"
#include "frameworklib/ui/window/gui_thread.h"
#include "model/codes/error_flags.h"
#include "platform/threads/thread.h"
#include "printing/job.h"
#include "printing/status_text.h"

namespace {

/// The thread that carries out the print jobs, and the job that it has at present. Any thread may call the
/// public operations.
class JobControl {
 public:
  /// Starts the thread, unless it runs already or was stopped for good.
  void Start() {
    const std::scoped_lock lock(mutex_);
    if (isStopped_ || thread_.joinable()) return;
    thread_ = plat::Thread("print jobs", plat::Priority::normal, [this] { Run(); });
  }

  /// Aborts the job that runs, and ends the thread for good.
  void Stop() {
    {
      const std::scoped_lock lock(mutex_);
      isStopped_ = true;
      if (!thread_.joinable()) return;
      // Whoever ends the program wants the heads capped. So the abort comes with a new mandate, with which
      // they can go home even if a stop has ended the job's own.
      const TWFmandate::Scope scope{TWFmandate()};
      if (task_) AbortJob();
    }
    wake_.set();
    UI_Wait(ended_, plat::forever);  // keeps the panel repainted, which `join` would not
    thread_.join();
  }

  /// Leaves a job to the thread. Returns null when there is a job already, or when the thread does not run.
  std::shared_ptr<SwatheFeed> Accept(const PrintOrder& order) {
    const std::scoped_lock lock(mutex_);
    if (isStopped_ || !thread_.joinable() || task_) return nullptr;
    task_ = {order, std::make_shared<SwatheFeed>(), TWFmandate::Current()};
    // Other threads use these words as soon as JobState tells of the new job. So all of them are set before.
    TestPrintFlags = order.kind != PrintOrder::Kind::production;
    PrintedSwathes = JobSwathes = JobAmountReceived = JobAmountExpected = 0;
    CurrentJob.firstError.with([](JobError& error) { error = {}; });
    CurrentJob.abortMandate.set({});  // nobody has aborted this job yet
    JobState = JobStateCode::starting;
    wake_.set();
    return task_->feed;
  }

 private:
  /// A job that was accepted and has not ended yet.
  struct Task {
    PrintOrder order;
    std::shared_ptr<SwatheFeed> feed;
    TWFmandate mandate;  ///< of whoever has ordered the job
  };

  /// Carries out one job after the other until the program ends.
  void Run() {
    while (const std::optional<Task> task = AwaitTask()) {
      Job(task->order, *task->feed, task->mandate).Run();
      task->feed->Close();  // a job that was refused has not closed its feed itself
      Finish();
      // Whoever waits for this signal may start another job at once. So the signal comes after Finish.
      task->feed->SignalEnd();
    }
    ended_.set();
  }

  /// Waits for the next job, and returns it. Returns nothing when the program ends and no job is left.
  std::optional<Task> AwaitTask() {
    while (true) {
      {
        const std::scoped_lock lock(mutex_);
        if (task_ || isStopped_) return task_;
        // AbortJob sets the state `aborting` even when no job runs, or when the job has just ended. Nobody
        // else would set the state back then, so this thread looks for that state every 100 ms.
        JobStateCode aborting = JobStateCode::aborting;
        (void)JobState.compare_exchange(aborting, JobStateCode::idle);
      }
      wake_.wait(JobWatch::pollMs);
    }
  }

  /// Makes room for the next job.
  void Finish() {
    const std::scoped_lock lock(mutex_);
    task_.reset();
    TestPrintFlags = 0;
    JobState = JobStateCode::idle;
  }

  /// Guards `task_` and `isStopped_`. JobState also changes from `idle` and back to it under this lock, so
  /// that it always agrees with `task_`.
  std::mutex mutex_;
  std::optional<Task> task_;  ///< the job that waits or runs
  bool isStopped_ = false;    ///< the program ends, and no job is accepted any more
  /// `wake_` tells the thread of a new job, or that it is to end. `ended_` tells that the thread has ended.
  plat::Event wake_, ended_{plat::Event::Reset::manual};
  plat::Thread thread_;
};

JobControl control;

}  // namespace

void PRINT_StartJobControl() {
  ERR_Register(errorPrintJobFailed, "<Print job failed>|$m", errorPauses);
  control.Start();
}

void PRINT_StopJobControl() {
  control.Stop();
}

std::shared_ptr<SwatheFeed> PRINT_StartJob(const PrintOrder& order) {
  return control.Accept(order);
}
