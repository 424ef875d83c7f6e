#include "platform/processes/memory_lock.h"

#include <malloc.h>
#include <sys/mman.h>
#include <sys/resource.h>
#include <unistd.h>

#include <atomic>
#include <cstddef>
#include <mutex>

namespace plat {
namespace {

std::atomic<bool> is_locked = false;

/// Raises the limit as far as it may be raised. True when the process may then lock without limit.
bool lift_limit() {
  rlimit limit{};
  if (getrlimit(RLIMIT_MEMLOCK, &limit) != 0) return false;
  limit.rlim_cur = limit.rlim_max;
  if (setrlimit(RLIMIT_MEMLOCK, &limit) != 0) return false;
  if (limit.rlim_cur == RLIM_INFINITY) return true;

  // Whether a privilege overrides the limit is best asked of the system, by locking more than that. Addresses
  // without access take no memory.
  const std::size_t too_much = limit.rlim_cur + static_cast<std::size_t>(getpagesize());
  void* const probe = mmap(nullptr, too_much, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_LOCKED, -1, 0);
  return probe != MAP_FAILED && munmap(probe, too_much) == 0;
}

}  // namespace

bool lock_memory() {
  is_locked = lift_limit() && mlockall(MCL_CURRENT) == 0 && mlockall(MCL_FUTURE | MCL_ONFAULT) == 0;
  return is_locked;
}

void give_back_free_memory() {
  static std::mutex one_at_a_time;
  const std::scoped_lock lock(one_at_a_time);
  // The system takes no locked page back.
  if (is_locked) munlockall();
  malloc_trim(0);
  if (is_locked) mlockall(MCL_CURRENT | MCL_FUTURE | MCL_ONFAULT);
}

}  // namespace plat
