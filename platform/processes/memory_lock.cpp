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

std::atomic<bool> is_locked = false;  ///< lock_memory() has succeeded

/// Raises the limit of locked memory as far as the system allows. Returns true when the process may then lock
/// memory without limit.
bool lift_limit() {
  rlimit limit{};
  if (getrlimit(RLIMIT_MEMLOCK, &limit) != 0) return false;
  limit.rlim_cur = limit.rlim_max;
  if (setrlimit(RLIMIT_MEMLOCK, &limit) != 0) return false;
  if (limit.rlim_cur == RLIM_INFINITY) return true;

  // There is a limit, but a privilege may override it. To find out, the program locks more than the limit for
  // a moment. That takes no memory, because nobody may access these addresses.
  const std::size_t too_much = limit.rlim_cur + static_cast<std::size_t>(getpagesize());
  void* const probe = mmap(nullptr, too_much, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_LOCKED, -1, 0);
  return probe != MAP_FAILED && munmap(probe, too_much) == 0;
}

}  // namespace

bool lock_memory() {
  // The first call of mlockall() reads in all that the process has now. With MCL_ONFAULT it would lock only
  // the pages that are already in memory. So the second call, which has this flag, concerns only the memory
  // that the process gets later. What the first call has locked stays locked.
  is_locked = lift_limit() && mlockall(MCL_CURRENT) == 0 && mlockall(MCL_FUTURE | MCL_ONFAULT) == 0;
  return is_locked;
}

void give_back_free_memory() {
  static std::mutex one_at_a_time;
  const std::scoped_lock lock(one_at_a_time);
  // The system takes back only pages that are not locked.
  if (is_locked) munlockall();
  malloc_trim(0);
  // With MCL_ONFAULT, a page that is not in memory is locked only when it is used. Without this flag the
  // process would at once take again much of what it has just given back.
  if (is_locked) mlockall(MCL_CURRENT | MCL_FUTURE | MCL_ONFAULT);
}

}  // namespace plat
