#pragma once

#include <gtest/gtest.h>
#include <sys/ptrace.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <csignal>

enum class End { done, killed, untraceable };

/// Runs `work` in a child process, which stops at its entry to and return from each system call, and kills it
/// at the first stop of which `is_due` says so.
template <class Work>
End kill_when(auto is_due, Work work) {
  const pid_t child = fork();
  if (child == 0) {
    if (ptrace(PTRACE_TRACEME, 0, nullptr, nullptr) != 0) _exit(1);
    raise(SIGSTOP);
    _exit(work() ? 0 : 2);
  }
  int status = 0;
  waitpid(child, &status, 0);
  if (WIFEXITED(status)) return End::untraceable;
  ptrace(PTRACE_SETOPTIONS, child, nullptr, PTRACE_O_TRACESYSGOOD);  // else a stop tells nothing of its call
  do {
    ptrace(PTRACE_SYSCALL, child, nullptr, nullptr);
    waitpid(child, &status, 0);
    if (WIFEXITED(status)) {
      EXPECT_EQ(WEXITSTATUS(status), 0);
      return End::done;
    }
  } while (!is_due(child));
  kill(child, SIGKILL);
  waitpid(child, &status, 0);
  return End::killed;
}

/// At the stop after `stops` others.
template <class Work>
End kill_at_stop(int stops, Work work) {
  return kill_when([&](pid_t) { return stops-- == 0; }, work);
}

/// Just before it gives, changes or takes a file's name, the time after `changes` others.
template <class Work>
End kill_before_renaming(int changes, Work work) {
  const auto is_due = [&](pid_t child) {
    constexpr long renaming[] = {SYS_rename, SYS_renameat, SYS_renameat2, SYS_link,
                                 SYS_linkat, SYS_unlink,   SYS_unlinkat};
    __ptrace_syscall_info stop{};
    ptrace(PTRACE_GET_SYSCALL_INFO, child, sizeof stop, &stop);
    const bool renames = stop.op == PTRACE_SYSCALL_INFO_ENTRY &&
                         std::ranges::count(renaming, static_cast<long>(stop.entry.nr)) != 0;
    return renames && changes-- == 0;
  };
  return kill_when(is_due, work);
}
