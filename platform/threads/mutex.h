#pragma once

#include <pthread.h>

namespace plat {

/// A lock that the automation cycle may meet: while a thread of higher priority waits for it, its holder
/// runs at that priority. Works with std::scoped_lock and std::unique_lock.
class Mutex {
 public:
  Mutex();
  ~Mutex();
  Mutex(const Mutex&) = delete;
  Mutex& operator=(const Mutex&) = delete;

  void lock();
  [[nodiscard]] bool try_lock();
  /// Waits `ms` milliseconds of real time at most.
  [[nodiscard]] bool try_lock_for(int ms);
  void unlock();

 private:
  pthread_mutex_t mutex_;
};

}  // namespace plat
