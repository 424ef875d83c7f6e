/*
 * Checks how a process with a crash reporter ends. Each crash happens in a child process of the
 * death test, so the handlers installed there do not touch the test program.
 */
#include "platform/processes/crash.h"

#include <gtest/gtest.h>
#include <signal.h>
#include <unistd.h>

#include <cstdlib>

using testing::KilledBySignal;

namespace {

void say_reported(const plat::crash::Report&) {
  constexpr char text[] = "reported";
  (void)!write(STDERR_FILENO, text, sizeof text);
}

// A second fault inside the reporter must end the process, not start the reporter again.
void fault_as_well(const plat::crash::Report&) {
  raise(SIGFPE);
}

TEST(CrashDeathTest, ProcessEndsByTheFaultsSignal) {
  const auto crash_with = [](void (*reporter)(const plat::crash::Report&)) {
    plat::crash::install(reporter);
    std::abort();
  };
  EXPECT_EXIT(crash_with(say_reported), KilledBySignal(SIGABRT), "reported");
  EXPECT_EXIT(crash_with(fault_as_well), KilledBySignal(SIGFPE), "");
}

TEST(CrashDeathTest, TakenAwayTheSystemHandlesFaults) {
  const auto crash = [] {
    plat::crash::install(say_reported);
    plat::crash::install(nullptr);
    std::abort();
  };
  // Empty error output proves that the reporter did not run.
  EXPECT_EXIT(crash(), KilledBySignal(SIGABRT), "^$");
}

}  // namespace
