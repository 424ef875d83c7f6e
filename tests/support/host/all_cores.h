#pragma once

#include <sched.h>

/// For a program that a test has just started, and that would else share the one core to which the test may
/// be bound.
inline void AllowAllCores(pid_t process) {
  cpu_set_t all;
  CPU_ZERO(&all);
  for (int core = 0; core < CPU_SETSIZE; ++core) CPU_SET(core, &all);
  sched_setaffinity(process, sizeof all, &all);
}
