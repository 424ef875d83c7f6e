/*
 * Checks what the system makes of plat threads: scheduling policy, rank, name, the stack for
 * signal handlers, and the priority that a mutex lends. The facts are gathered inside the running
 * thread and read by the test after join. Tests that need real-time priority probe for it first
 * and are skipped without it.
 */
#include "platform/threads/thread.h"

#include <gtest/gtest.h>
#include <pthread.h>
#include <sched.h>
#include <signal.h>
#include <sys/resource.h>
#include <unistd.h>

#include <array>
#include <atomic>
#include <chrono>
#include <fstream>
#include <sstream>
#include <string>

#include "platform/threads/mutex.h"
#include "platform/threads/thread_watch.h"
#include "platform/threads/wait.h"
#include "support/eventually.h"
#include "support/host/privilege.h"

namespace {

using plat::Priority;
using plat::Thread;

/// Takes the right to real-time priority from the calling thread and from those that it starts.
void give_up_real_time() {
  rlimit limit{};
  ASSERT_EQ(getrlimit(RLIMIT_RTPRIO, &limit), 0);
  // Either this limit or CAP_SYS_NICE is enough to enter real time, so both have to go.
  limit.rlim_cur = 0;
  ASSERT_EQ(setrlimit(RLIMIT_RTPRIO, &limit), 0);
  GiveUpPrivilege(CAP_SYS_NICE);
}

bool may_run_in_real_time() {
  bool refused = false;
  // The callback refers to a local variable, so it has to be taken away again before this function
  // returns.
  plat::on_priority_refused([&] { refused = true; });
  Thread("probe", Priority::highest, [] {}).join();
  plat::on_priority_refused(nullptr);
  return !refused;
}

/// How the system ranks a thread just now, lower first: below 0 in real time, 20 with niceness 0.
int rank(pid_t thread) {
  std::ifstream file("/proc/self/task/" + std::to_string(thread) + "/stat");
  std::string line;
  std::getline(file, line);
  // The name stands in parentheses and may itself hold spaces and parentheses, so counting starts
  // after the last one. The first field there is number 3; the loop ends with number 18, the
  // priority, in `field`.
  std::istringstream fields(line.substr(line.rfind(')') + 1));
  std::string field;
  for (int number = 3; number <= 18; ++number) fields >> field;
  return std::stoi(field);
}

struct Traits {
  int policy = -1;
  int rank = 0;
  std::string name;
};

Traits traits_of_thread(Priority priority) {
  Traits traits;
  Thread("a name longer than the system takes", priority, [&] {
    // The system reports the reset-on-fork flag within the policy, where it would spoil the
    // comparison.
    traits.policy = sched_getscheduler(0) & ~SCHED_RESET_ON_FORK;
    traits.rank = rank(gettid());
    std::array<char, 64> name{};
    pthread_getname_np(pthread_self(), name.data(), name.size());
    traits.name = name.data();
  }).join();
  return traits;
}

TEST(Thread, RunsInItsPriorityClass) {
  if (!may_run_in_real_time()) GTEST_SKIP() << "no right to real-time priority";
  const Traits critical = traits_of_thread(Priority::time_critical);
  const Traits highest = traits_of_thread(Priority::highest);
  const Traits normal = traits_of_thread(Priority::normal);
  const Traits lowest = traits_of_thread(Priority::lowest);
  EXPECT_EQ(critical.policy, SCHED_FIFO);
  EXPECT_EQ(highest.policy, SCHED_FIFO);
  EXPECT_EQ(traits_of_thread(Priority::idle).policy, SCHED_IDLE);
  EXPECT_LT(critical.rank, highest.rank);
  EXPECT_LT(highest.rank, normal.rank);
  EXPECT_LT(normal.rank, lowest.rank);
  // Linux keeps 15 characters of a thread's name.
  EXPECT_EQ(normal.name, "a name longer t");

  // A new thread takes over its creator's scheduling by default. Without a class of its own, or a
  // reset, the inner thread would run in real time and have a rank below 0.
  Traits started_by_critical;
  Thread("outer", Priority::time_critical, [&] {
    started_by_critical = traits_of_thread(Priority::normal);
  }).join();
  EXPECT_EQ(started_by_critical.rank, normal.rank);
}

TEST(Thread, GoesOnWithoutTheRightToRealTimeAndSaysSoOnce) {
  std::atomic<int> reports = 0;
  plat::on_priority_refused([&] { ++reports; });
  Thread("without rights", Priority::normal, [&] {
    give_up_real_time();
    EXPECT_EQ(traits_of_thread(Priority::time_critical).policy, SCHED_OTHER);
    EXPECT_EQ(traits_of_thread(Priority::highest).policy, SCHED_OTHER);
    EXPECT_EQ(traits_of_thread(Priority::lowest).policy, SCHED_BATCH);
  }).join();
  // Two threads were refused real time, one as time_critical and one as highest, but only one
  // report may come.
  EXPECT_EQ(reports, 1);
}

/// Uses up the calling thread's stack.
int overflow(int depth) {
  // The volatile frame and the addition after the call keep the recursion from becoming a loop, so
  // that each level takes over 4 KiB.
  volatile char frame[4096];
  frame[0] = static_cast<char>(depth);
  return depth < 0 ? 0 : overflow(depth + 1) + frame[0];
}

TEST(Thread, HandlesTheOverflowOfItsStackOnAnother) {
  const auto overflow_a_thread = [] {
    struct sigaction handler {};
    // The handler needs more than 32 KiB, and writing to the low end of `room` proves that the
    // other stack has them. Exit code 42 shows that it ran; with no usable stack the system would
    // kill the process by the signal.
    handler.sa_handler = [](int) {
      volatile char room[32 * 1024];
      room[0] = 42;
      _exit(room[0]);
    };
    // This flag has an effect only in a thread that has registered an alternate stack, so the
    // thread itself must have done that.
    handler.sa_flags = SA_ONSTACK;
    sigaction(SIGSEGV, &handler, nullptr);
    Thread("overflow", Priority::normal, [] { overflow(0); }).join();
  };
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  EXPECT_EXIT(overflow_a_thread(), testing::ExitedWithCode(42), "");
}

TEST(Mutex, LendsItsHolderThePriorityOfTheThreadThatWaits) {
  if (!may_run_in_real_time()) GTEST_SKIP() << "no right to real-time priority";
  plat::Mutex mutex;
  plat::Event locked;
  int lent_rank = 0;
  Thread holder("holder", Priority::lowest, [&] {
    mutex.lock();
    locked.set();
    // The holder keeps the mutex until it finds itself in real time, which happens only once the
    // waiter blocks on it. Its limit of 60 s is below the waiter's 120 s, so if nothing is lent,
    // the mutex is still released and the rank check at the end fails.
    const auto limit = std::chrono::steady_clock::now() + std::chrono::seconds(60);
    while ((lent_rank = rank(gettid())) >= 0 && std::chrono::steady_clock::now() < limit) {
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    mutex.unlock();
  });
  locked.wait();
  EXPECT_FALSE(mutex.try_lock());
  EXPECT_FALSE(mutex.try_lock_for(1));
  Thread("waiter", Priority::time_critical, [&] {
    EXPECT_TRUE(mutex.try_lock_for(120'000));
    mutex.unlock();
  }).join();
  holder.join();
  EXPECT_LT(lent_rank, 0);
}

TEST(ThreadWatch, SeesAThreadThatWorksUntilItSleeps) {
  plat::ThreadWatch watch;
  plat::Event begun, end;
  std::atomic<bool> works = true;
  // The name imitates the end of a name followed by a sleeping state, to mislead a reader that
  // stops at the first parenthesis.
  const Thread worker("a) S (name", Priority::normal, [&] {
    begun.set();
    while (works) {
    }
    end.wait();
  });
  begun.wait();
  EXPECT_TRUE(Eventually([&] { return !watch.others_sleep(); }));
  works = false;
  EXPECT_TRUE(Eventually([&] { return watch.others_sleep(); }));
  // The worker waits without a limit and can end only after this.
  end.set();
}

}  // namespace
