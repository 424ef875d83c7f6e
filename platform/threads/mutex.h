#pragma once

#include <pthread.h>

namespace plat {

/// A lock that the automation cycle may share with slower threads. While a thread of higher priority waits
/// for the lock, the thread that holds it runs at that priority too. So no thread of a priority between the
/// two can delay the holder, and with it the thread that waits. Works with std::scoped_lock and
/// std::unique_lock.
class Mutex {
 public:
  Mutex();
  ~Mutex();
  Mutex(const Mutex&) = delete;
  Mutex& operator=(const Mutex&) = delete;

  void lock();
  [[nodiscard]] bool try_lock();
  /// Waits for the lock, `ms` milliseconds of real time at most. Returns true when this thread then holds the
  /// lock.
  [[nodiscard]] bool try_lock_for(int ms);
  void unlock();

 private:
  pthread_mutex_t mutex_;
};

}  // namespace plat
