#include "platform/processes/memory_lock.h"

#include <gtest/gtest.h>
#include <sys/mman.h>
#include <sys/resource.h>

#include <algorithm>
#include <fstream>
#include <string>

#include "platform/threads/thread.h"
#include "support/host/privilege.h"

namespace {

/// A line of this process's status: "VmLck:" counts the locked addresses, "VmRSS:" the memory in use.
long kilobytes(const std::string& name) {
  std::ifstream status("/proc/self/status");
  std::string word;
  while (status >> word && word != name) {
  }
  long value = -1;
  status >> value;
  return value;
}

TEST(MemoryLock, IsRefusedUnderALimitThatWouldStopTheProgramLater) {
  rlimit limit{};
  ASSERT_EQ(getrlimit(RLIMIT_MEMLOCK, &limit), 0);
  // Enough for all that is mapped now, where the computer grants that much.
  limit.rlim_cur = limit.rlim_max = std::min<rlim_t>(limit.rlim_max, 1 << 30);
  ASSERT_EQ(setrlimit(RLIMIT_MEMLOCK, &limit), 0);
  GiveUpPrivilege(CAP_IPC_LOCK);

  EXPECT_FALSE(plat::lock_memory());
  EXPECT_EQ(kilobytes("VmLck:"), 0);
}

#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)  // they lock nothing
TEST(MemoryLock, CoversALaterThreadButSpendsNothingOnItsUnusedStack) {
  if (!plat::lock_memory()) GTEST_SKIP() << "no right to lock memory";
  const long locked = kilobytes("VmLck:"), used = kilobytes("VmRSS:");
  EXPECT_GT(locked, 0);

  plat::Thread("later", plat::Priority::normal, [&] {
    EXPECT_LT(kilobytes("VmRSS:") - used, (kilobytes("VmLck:") - locked) / 10);
  }).join();
  munlockall();
}
#endif

}  // namespace
