#include "frameworklib/ui/panel/command_thread.h"

#include <utility>

#include "frameworklib/core/log/logger.h"
#include "frameworklib/ui/window/gui_thread.h"

int TWFcommandThread::Start(Job job) {
  constexpr int patienceMs = 500;
  // The wait holds no lock, because the running job takes the lock when it ends. So another caller may start
  // a job after this wait and before the lock is taken here. `job_` tells whether a job is running now.
  UI_Wait(free_, patienceMs);
  const std::scoped_lock lock(lock_);
  if (job_.id == 0) {
    Begin(std::move(job));
    if (!thread_.joinable()) thread_ = plat::Thread("Command", plat::Priority::normal, [this] { Run(); });
    return 0;
  }
  if (!job.isKept) return job_.id;
  // The same command may be waiting already. Only the new one stays, because a stop may have ended the
  // mandate of the older one.
  std::erase_if(kept_, [&](const Job& kept) { return kept.id == job.id; });
  kept_.push_back(std::move(job));
  return 0;
}

void TWFcommandThread::Begin(Job job) {
  job_ = std::move(job);
  locksInput_ = job_.locksInput;
  free_.reset();
  given_.set();
}

int TWFcommandThread::Pending() const {
  const std::scoped_lock lock(lock_);
  return job_.id;
}

void TWFcommandThread::End() {
  if (!thread_.joinable()) return;
  {
    const std::scoped_lock lock(lock_);
    kept_.clear();
  }
  // A command may take as long as it needs. Meanwhile UI_Wait goes on repainting the panel.
  UI_Wait(free_, plat::forever);
  // `given_` wakes the thread from its wait for the next job, and `ending_` tells the thread to end.
  ending_ = true;
  given_.set();
  thread_.join();
  ending_ = false;  // otherwise the thread of the next Start would end instead of carrying out its job
}

void TWFcommandThread::Run() {
  for (;;) {
    given_.wait();
    if (ending_) return;
    // The job also stays in `job_` while it runs. Start and Pending see by its id that the thread is busy.
    Job job;
    {
      const std::scoped_lock lock(lock_);
      job = job_;
    }
    // This line names the command by its id with ".0" behind it, such as "ID:40.0".
    TWFlogger::Printf(0, "Start async execution ID:%d.%d", job.id, 0);
    job.work();
    {
      const std::scoped_lock lock(lock_);
      if (kept_.empty()) {
        job_ = {};
        locksInput_ = false;
        free_.set();
      } else {
        // The next job begins without a gap, so no touch can give a command between the two.
        Begin(std::move(kept_.front()));
        kept_.pop_front();
      }
    }
    // `ended` may look whether a command is running. So it is called only now that this job no longer counts.
    if (job.ended) job.ended();
  }
}
