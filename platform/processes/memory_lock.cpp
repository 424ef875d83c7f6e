#include "platform/processes/memory_lock.h"

#include <sys/mman.h>
#include <sys/resource.h>
#include <unistd.h>

#include <cstddef>

namespace plat {
namespace {

/// Raises the limit as far as it may be raised, and tells whether that is the end of it.
bool lift_limit() {
  rlimit limit{};
  if (getrlimit(RLIMIT_MEMLOCK, &limit) != 0) return false;
  limit.rlim_cur = limit.rlim_max;
  if (setrlimit(RLIMIT_MEMLOCK, &limit) != 0) return false;
  if (limit.rlim_cur == RLIM_INFINITY) return true;

  // Whether a privilege overrides it is best asked of the system. Addresses without access take no memory.
  const std::size_t too_much = limit.rlim_cur + static_cast<std::size_t>(getpagesize());
  void* const probe = mmap(nullptr, too_much, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_LOCKED, -1, 0);
  return probe != MAP_FAILED && munmap(probe, too_much) == 0;
}

}  // namespace

bool lock_memory() {
  return lift_limit() && mlockall(MCL_CURRENT) == 0 && mlockall(MCL_FUTURE | MCL_ONFAULT) == 0;
}

}  // namespace plat
