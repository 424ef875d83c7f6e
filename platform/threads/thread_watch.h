#pragma once

#include <sys/types.h>

#include <vector>

#include "platform/files/descriptor.h"

namespace plat {

/// Tells whether all other threads of the program sleep. Whoever moves a test's clock then knows that they
/// have done all that was due until now. Only one thread at a time may use a watch.
class ThreadWatch {
 public:
  /// Returns false while another thread runs, or waits for a processor or the disk. A test's clock should
  /// then not move on yet. Threads of a lower priority than the caller's do not count, because nothing relies
  /// on them being in time.
  [[nodiscard]] bool others_sleep();

 private:
  struct Thread {
    pid_t id;
    /// The thread's file in /proc that tells its state. It stays open, because to open it takes five times as
    /// long as to read it.
    Descriptor state;
  };
  /// The threads that others_sleep has found, in the order of their start. They are kept for its next call.
  std::vector<Thread> threads_;
};

}  // namespace plat
