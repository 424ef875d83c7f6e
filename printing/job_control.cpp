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

class JobControl {
 public:
  void Start() {
    const std::scoped_lock lock(mutex_);
    if (isStopped_ || thread_.joinable()) return;
    thread_ = plat::Thread("print jobs", plat::Priority::normal, [this] { Run(); });
  }

  void Stop() {
    {
      const std::scoped_lock lock(mutex_);
      isStopped_ = true;
      if (!thread_.joinable()) return;
      const TWFmandate::Scope scope{TWFmandate()};  // whoever ends the program wants the heads capped
      if (task_) AbortJob();
    }
    wake_.set();
    UI_Wait(ended_, plat::forever);
    thread_.join();
  }

  std::shared_ptr<SwatheFeed> Accept(const PrintOrder& order) {
    const std::scoped_lock lock(mutex_);
    if (isStopped_ || !thread_.joinable() || task_) return nullptr;
    task_ = {order, std::make_shared<SwatheFeed>(), TWFmandate::Current()};
    TestPrintFlags = order.kind != PrintOrder::Kind::production;
    PrintedSwathes = JobSwathes = JobAmountReceived = JobAmountExpected = 0;
    CurrentJob.firstError.with([](JobError& error) { error = {}; });
    CurrentJob.abortMandate.set({});
    JobState = JobStateCode::starting;
    wake_.set();
    return task_->feed;
  }

 private:
  struct Task {
    PrintOrder order;
    std::shared_ptr<SwatheFeed> feed;
    TWFmandate mandate;
  };

  void Run() {
    while (const std::optional<Task> task = AwaitTask()) {
      Job(task->order, *task->feed, task->mandate).Run();
      task->feed->Close();
      Finish();
      task->feed->SignalEnd();
    }
    ended_.set();
  }

  /// Waits for the next job; none at the program's end.
  std::optional<Task> AwaitTask() {
    while (true) {
      {
        const std::scoped_lock lock(mutex_);
        if (task_ || isStopped_) return task_;
        // Somebody has aborted a job that was over, or none at all.
        JobStateCode aborting = JobStateCode::aborting;
        (void)JobState.compare_exchange(aborting, JobStateCode::idle);
      }
      wake_.wait(JobWatch::pollMs);
    }
  }

  void Finish() {
    const std::scoped_lock lock(mutex_);
    task_.reset();
    TestPrintFlags = 0;
    JobState = JobStateCode::idle;
  }

  std::mutex mutex_;  ///< JobState leaves 0 and returns to it under this lock, together with the task
  std::optional<Task> task_;
  bool isStopped_ = false;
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
