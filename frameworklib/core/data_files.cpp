#include "frameworklib/core/data_files.h"

std::unique_lock<std::recursive_mutex> LockDataFiles() {
  // Never destroyed: threads save until the process ends.
  static auto& mutex = *new std::recursive_mutex;
  return std::unique_lock(mutex);
}
