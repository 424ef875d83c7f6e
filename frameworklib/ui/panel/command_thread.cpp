#include "frameworklib/ui/panel/command_thread.h"

#include <utility>

#include "frameworklib/core/log/logger.h"
#include "frameworklib/ui/window/gui_thread.h"

int TWFcommandThread::Start(Job job) {
  constexpr int patienceMs = 500;
  // The wait holds no lock, because the running job takes the lock when it ends. So the job of another caller
  // may have begun before the lock is taken here, which is why `job_` is tested again.
  UI_Wait(free_, patienceMs);
  {
    const std::scoped_lock lock(lock_);
    if (job_.id != 0) return job_.id;
    job_ = std::move(job);
    locksInput_ = job_.locksInput;
    free_.reset();
    if (!thread_.joinable()) thread_ = plat::Thread("Command", plat::Priority::normal, [this] { Run(); });
  }
  given_.set();
  return 0;
}

int TWFcommandThread::Pending() const {
  const std::scoped_lock lock(lock_);
  return job_.id;
}

void TWFcommandThread::End() {
  if (!thread_.joinable()) return;
  // A command may take as long as it needs. On the GUI thread the panel is still repainted meanwhile.
  UI_Wait(free_, plat::forever);
  ending_ = true;
  given_.set();
  thread_.join();
  ending_ = false;
}

void TWFcommandThread::Run() {
  for (;;) {
    given_.wait();
    if (ending_) return;
    Job job;
    {
      const std::scoped_lock lock(lock_);
      job = job_;
    }
    TWFlogger::Printf(0, "Start async execution ID:%d.%d", job.id, 0);
    job.work();
    {
      const std::scoped_lock lock(lock_);
      job_ = {};
      locksInput_ = false;
      free_.set();
    }
    if (job.ended) job.ended();
  }
}
