/*
 * Checks a restartable thread object, a scheduler that others wait on, and an executor that
 * repeats a step and pauses when a step finds no work. The tests pass control between threads with
 * events and polled conditions instead of fixed sleeps, and a test clock moves time where a period
 * has to pass. Periods of an hour turn a lost wake-up into a hang that cannot be missed.
 */
#include <gtest/gtest.h>
#include <pthread.h>
#include <sched.h>

#include <atomic>
#include <future>
#include <thread>

#include "corelib/byte_fixtures.h"
#include "corelib/threads/steady_executor.h"
#include "platform/clock.h"
#include "platform/files/files.h"
#include "platform/host.h"
#include "platform/threads/wait.h"
#include "support/eventually.h"

namespace {

using namespace std::chrono_literals;
using namespace tw::threads;

constexpr int an_hour = 3'600'000;

// Stops in its own destructor because the members that run() uses are destroyed before the base
// class's destructor begins.
struct Thread : IThread {
  ~Thread() override { stop(); }
  // A false result keeps run() from being called, which the end of the first test relies on.
  bool onStart() override { return IThread::onStart() && may_run; }
  void run() override { work(); }

  std::function<void()> work;
  bool may_run = true;
};

struct Executor : ISteadyExecutor {
  using ISteadyExecutor::ISteadyExecutor;
  ~Executor() override { stop(); }
  // True means that there is more to do. With busy_steps at 4, steps 1 to 3 return true and the
  // fourth returns false, so the first pause follows step 4. With 0, a pause follows each step.
  bool execute() override { return ++steps < busy_steps; }

  std::atomic<int> steps = 0;
  int busy_steps = 0;
};

template <class F>
bool IsDone(const std::future<F>& future) {
  // A wait of zero length only polls, so an unfinished call does not block the test.
  return future.wait_for(0s) == std::future_status::ready;
}

TEST(IThread, RunsOncePerStartUntilStopped) {
  // A wait uses up the signal; otherwise the second round would not block and the last check of
  // this test would fail.
  plat::Event began, may_end;
  Thread thread;
  thread.work = [&] {
    EXPECT_TRUE(thread.isCurrentThread());
    began.set();
    may_end.wait();
    EXPECT_TRUE(thread.isStopping());
  };
  // Stopping and joining a thread that was never started must return at once.
  thread.stop();
  thread.join();
  for (int round = 0; round < 2; ++round) {
    EXPECT_FALSE(thread.getThreadId().first);
    ASSERT_TRUE(thread.start());
    EXPECT_FALSE(thread.start());
    began.wait();
    EXPECT_TRUE(thread.isRunning() && thread.getThreadId().first);
    EXPECT_FALSE(thread.isCurrentThread());

    // This stop blocks in another thread, as the work is held until may_end is set.
    auto first_stop = std::async(std::launch::async, [&] { thread.stop(); });
    ASSERT_TRUE(Eventually([&] { return thread.isStopping(); }));
    // A second stop returns although the work still runs; the next line shows the first one still
    // waiting. A start is refused in this state too.
    thread.stop();
    EXPECT_FALSE(thread.start() || IsDone(first_stop));
    may_end.set();
    thread.join();
    EXPECT_TRUE(thread.isIdle());
  }

  thread.may_run = false;
  thread.start();
  thread.join();
  EXPECT_FALSE(began.is_set());
}

TEST(IThread, TakesItsPriorityAtTheStartAndDoesNotWaitForItself) {
  Thread thread;
  thread.work = [&] {
    thread.setPriority(tw::system::priority_idle);
    // The thread was started with the lowest priority, which shows as SCHED_BATCH. The new value
    // is only stored: getPriority() reports it, but the running thread keeps its policy.
    EXPECT_EQ(sched_getscheduler(0), SCHED_BATCH);
    EXPECT_TRUE(ErrorOf([&] { thread.join(); }).starts_with("boost thread: trying joining itself"));
    // Waiting for itself would never end, so it throws instead.
    EXPECT_THROW(thread.stop(), std::system_error);
  };
  thread.setPriority(tw::system::priority_lowest);
  thread.start();
  thread.join();
  EXPECT_EQ(thread.getPriority(), tw::system::priority_idle);
}

TEST(IThread, StaysIdleWhenThereIsNoThreadToBeHad) {
  pthread_attr_t usual, impossible;
  pthread_getattr_default_np(&usual);
  pthread_attr_init(&impossible);
  // A stack of 2^60 bytes cannot be mapped, so creating a thread fails. The attribute is the
  // default of the whole process and has to be put back before the executor is started again.
  pthread_attr_setstacksize(&impossible, std::size_t{1} << 60);
  ASSERT_EQ(pthread_setattr_default_np(&impossible), 0);
  Executor executor(an_hour);
  EXPECT_THROW(executor.start(), std::system_error);
  pthread_setattr_default_np(&usual);

  EXPECT_TRUE(executor.isIdle());
  // A failed start must leave nothing behind that a stop would wait for or that blocks the next
  // start.
  executor.stop();
  EXPECT_TRUE(executor.start());
}

TEST(IThread, EndsTheProgramWhenItsWorkThrows) {
  Thread thread;
  thread.work = [] { throw std::runtime_error("left the work"); };
  // The statement runs in a child process, so the exception ends that one and not the test
  // program.
  EXPECT_DEATH((thread.start(), thread.join()), "left the work");
}

TEST(Scheduler, TimesOutOnTheMonotonicClockAlone) {
  plat::TestClock clock;
  Scheduler scheduler;
  // Nobody waits yet, and the notification is not kept: the wait below still times out.
  scheduler.notifyAll();
  const std::int64_t start = plat::ticks_ms();
  auto waited = std::async(std::launch::async, [&] { return scheduler.waitFor(1000); });
  ASSERT_TRUE(clock.advance_until([&] {
    // The wall clock is set back an hour on each poll. A wait measured by it would not come to its
    // end.
    clock.set_wall({plat::now().seconds - 3600, 0});
    return IsDone(waited);
  }));
  EXPECT_FALSE(waited.get());
  EXPECT_GE(plat::ticks_ms() - start, 1000);

  waited = std::async(std::launch::async, [&] { return scheduler.waitFor(1000); });
  // Notifies again on each poll, since a call made before the other thread waits would be lost.
  // The wall clock runs ahead by an hour each time, which must not count as a timeout.
  ASSERT_TRUE(Eventually([&] {
    clock.set_wall({plat::now().seconds + 3600, 0});
    scheduler.notifyAll();
    return IsDone(waited);
  }));
  EXPECT_TRUE(waited.get());

  scheduler.stop();
  EXPECT_FALSE(scheduler.isActive() || scheduler.wait() || scheduler.waitFor(an_hour));
  scheduler.start();
  EXPECT_TRUE(scheduler.isActive());
}

/// Whether a thread of this process sleeps in the system.
bool IsAsleep(std::uint32_t thread) {
  const auto status = plat::read_file("/proc/self/task/" + std::to_string(thread) + "/stat");
  // The state letter follows the thread's name in parentheses, and S is an interruptible sleep. An
  // id that is still 0 has no such file and counts as not asleep.
  return status && status->find(") S ") != std::string::npos;
}

TEST(Scheduler, WakesAllWhoWaitWhenItGoes) {
  auto scheduler = std::make_unique<Scheduler>();
  std::vector<std::future<bool>> waiters;
  for (int i = 0; i < 3; ++i) {
    std::atomic<std::uint32_t> id = 0;
    // The id lives for one round only. The thread writes it before it waits, and the round goes on
    // once the thread is seen asleep.
    waiters.push_back(std::async(std::launch::async, [&id, i, &place = *scheduler] {
      id = plat::thread_id();
      return i == 0 ? place.wait() : place.waitFor(an_hour);
    }));
    ASSERT_TRUE(Eventually([&] { return IsAsleep(id); }));
  }
  scheduler.reset();
  for (auto& waiter : waiters) EXPECT_TRUE(waiter.get());
}

TEST(SteadyExecutor, PausesOnlyAfterAStepWithoutWork) {
  plat::TestClock clock;
  Executor executor(100);
  executor.busy_steps = 4;
  executor.start();
  ASSERT_TRUE(Eventually([&] { return executor.steps == 4; }));

  const std::int64_t start = plat::ticks_ms();
  // Steps 5, 6 and 7 each need a pause of 100 ms before them, hence at least 300 ms.
  ASSERT_TRUE(clock.advance_until([&] { return executor.steps >= 7; }));
  EXPECT_GE(plat::ticks_ms() - start, 300);

  executor.setPeriod(an_hour);
  // One more step is tolerated, as one may already be due when the period changes.
  const int steps = executor.steps;
  EXPECT_FALSE(clock.advance_until([&] { return executor.steps > steps + 1; }, 1000));
  executor.stop();

  // Reset while no thread runs, so the restarted executor again makes four steps before it pauses.
  executor.steps = 0;
  executor.start();
  EXPECT_TRUE(Eventually([&] { return executor.steps == 4; }));
}

TEST(SteadyExecutor, NeverMissesACancelRightAfterItsStart) {
  Executor executor(an_hour);
  for (int i = 0; i < 50; ++i) {
    ASSERT_TRUE(executor.start());
    // The cancel may arrive before the new thread reaches its first pause. If it were lost there,
    // join() would wait for an hour.
    executor.cancel();
    executor.join();
  }
}

TEST(SteadyExecutor, SurvivesStartStopAndCancelFromAllSides) {
  Executor executor(an_hour);  // a stop that lost its wake-up would hang
  {
    // The jthreads join at the end of this block, so all racers are through before the last join.
    // Each start is followed by a stop or a cancel from the same racer, so nothing should be left
    // running.
    std::vector<std::jthread> racers;
    for (int racer = 0; racer < 4; ++racer) {
      racers.emplace_back([&executor, racer] {
        for (int i = 0; i < 100; ++i) {
          executor.start();
          racer % 2 == 0 ? executor.stop() : executor.cancel();
          IThread::yield();
        }
      });
    }
  }
  executor.join();
  EXPECT_TRUE(executor.isIdle());
}

}  // namespace
