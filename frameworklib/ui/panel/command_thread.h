#pragma once

#include <atomic>
#include <functional>
#include <mutex>

#include "platform/threads/thread.h"
#include "platform/threads/wait.h"

/// Runs the commands that take long and must not hold up the GUI thread, one at a time. The thread starts
/// with the first. Any thread.
class TWFcommandThread {
 public:
  struct Job {
    int id = 0;
    bool locksInput = false;
    std::function<void()> work = {};
    std::function<void()> ended = {};  ///< on the command thread too, when that is free again
  };

  ~TWFcommandThread() { End(); }

  /// Returns 0, or the id that still runs after 500 ms: then the new job is dropped.
  int Start(Job job);
  /// The id that runs; 0: none.
  [[nodiscard]] int Pending() const;
  [[nodiscard]] bool LocksInput() const { return locksInput_; }
  /// Waits for the job that runs, and ends the thread.
  void End();

 private:
  void Run();

  mutable std::mutex lock_;
  Job job_;
  std::atomic<bool> locksInput_ = false;
  std::atomic<bool> ending_ = false;
  plat::Event given_;
  plat::Event free_{plat::Event::Reset::manual, true};
  plat::Thread thread_;
};
