#pragma once

#include <atomic>
#include <deque>
#include <functional>
#include <mutex>

#include "platform/threads/thread.h"
#include "platform/threads/wait.h"

/// Carries out commands that take long, one at a time, so that they don't hold up the GUI thread. Its thread
/// starts with the first command. Any thread may call, but End and the destructor are for the GUI thread
/// only.
class TWFcommandThread {
 public:
  struct Job {
    int id = 0;                       ///< the command's id, never 0
    bool locksInput = false;          ///< no control of the panel reacts to a touch while the command runs
    bool isKept = false;              ///< waits for its turn instead of being dropped
    std::function<void()> work = {};  ///< carries the command out
    /// Called on the command thread when the work has ended and the next job can begin. The panel uses it to
    /// end the flashing of the command's control.
    std::function<void()> ended = {};
  };

  ~TWFcommandThread() { End(); }

  /// Hands the job to the command thread. Returns 0 when the thread has taken the job. If another command is
  /// running, this function waits up to 500 ms for its end. If that command still runs then, the new job is
  /// dropped, and the id of the running command is returned. But a job with `isKept` then waits for its turn,
  /// and the result is 0.
  int Start(Job job);
  /// Returns the id of the command that is being carried out; 0 for none.
  [[nodiscard]] int Pending() const;
  /// True while a command runs whose job has `locksInput`.
  [[nodiscard]] bool LocksInput() const { return locksInput_; }
  /// Waits until the running command has ended, and then ends the thread. Jobs that still wait for their turn
  /// are dropped. The next Start begins a new thread. The panel calls this function when its run is over.
  void End();

 private:
  /// What the thread does: carries out one job after the other until End is called.
  void Run();
  /// Makes `job` the running job, and wakes the thread for it. The caller holds `lock_`.
  void Begin(Job job);

  mutable std::mutex lock_;
  Job job_;               ///< the running job; its id is 0 when there is none. Under `lock_`
  std::deque<Job> kept_;  ///< the jobs that wait for their turn, the oldest first. Under `lock_`
  std::atomic<bool> locksInput_ = false;
  std::atomic<bool> ending_ = false;                    ///< tells the thread to end
  plat::Event given_;                                   ///< wakes the thread for a new job, or for its end
  plat::Event free_{plat::Event::Reset::manual, true};  ///< set while no job runs
  plat::Thread thread_;
};
