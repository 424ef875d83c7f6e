/*
 * Wraps a POSIX mutex whose priority inheritance is fixed at construction, and turns a timed wait
 * into a deadline on the monotonic clock.
 */
#include "platform/threads/mutex.h"

#include <ctime>

#ifdef __SANITIZE_THREAD__
#include <sanitizer/tsan_interface.h>
#endif

namespace plat {

Mutex::Mutex() {
  pthread_mutexattr_t attributes;
  pthread_mutexattr_init(&attributes);
  // This has to come before pthread_mutex_init(), which takes the protocol from the attributes;
  // afterwards they can be destroyed.
  pthread_mutexattr_setprotocol(&attributes, PTHREAD_PRIO_INHERIT);
  pthread_mutex_init(&mutex_, &attributes);
  pthread_mutexattr_destroy(&attributes);
}

Mutex::~Mutex() {
  pthread_mutex_destroy(&mutex_);
}

void Mutex::lock() {
  pthread_mutex_lock(&mutex_);
}

bool Mutex::try_lock() {
  return pthread_mutex_trylock(&mutex_) == 0;
}

bool Mutex::try_lock_for(int ms) {
  timespec end{};
  clock_gettime(CLOCK_MONOTONIC, &end);
  // The sum can exceed one second, so the carry goes into the seconds: 1500 ms from 0.7 s gives
  // 1'200'000'000 ns, hence 2 s more and 200'000'000 ns.
  const long ns = end.tv_nsec + ms % 1000 * 1'000'000L;
  end.tv_sec += ms / 1000 + ns / 1'000'000'000;
  end.tv_nsec = ns % 1'000'000'000;
  if (pthread_mutex_clocklock(&mutex_, CLOCK_MONOTONIC, &end) != 0) return false;
#ifdef __SANITIZE_THREAD__
  // The thread sanitizer sees all other ways of locking by itself, but has to be told of this one.
  __tsan_mutex_pre_lock(&mutex_, __tsan_mutex_try_lock);
  __tsan_mutex_post_lock(&mutex_, __tsan_mutex_try_lock, 0);
#endif
  return true;
}

void Mutex::unlock() {
  pthread_mutex_unlock(&mutex_);
}

}  // namespace plat
