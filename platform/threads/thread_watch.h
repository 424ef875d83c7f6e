#pragma once

#include <sys/types.h>

#include <vector>

#include "platform/files/descriptor.h"

namespace plat {

/// Tells whoever moves a test's clock whether the other threads of the program have caught up with it. For
/// one thread at a time.
class ThreadWatch {
 public:
  /// False while another thread runs, or waits for a processor or the disk. Threads below the caller's
  /// priority, which nobody expects in time, do not count.
  [[nodiscard]] bool others_sleep();

 private:
  struct Thread {
    pid_t id;
    Descriptor state;  ///< opening it costs five times the reading
  };
  std::vector<Thread> threads_;
};

}  // namespace plat
