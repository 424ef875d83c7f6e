/*
 * Checks waiting for events, semaphores, timers and other descriptors, alone or through wait_any
 * and wait_all, in real time or under a TestClock. A successful wait also takes something: an
 * automatic event is reset, a semaphore loses one pass, a timer its tick. Many expectations
 * therefore depend on the waits before them. The tests with threads look for lost wake-ups, for
 * events destroyed right after they woke somebody, and for waits disturbed by signals or by a
 * change of clock.
 */
#include "platform/threads/wait.h"

#include <gtest/gtest.h>
#include <pthread.h>
#include <signal.h>
#include <sys/socket.h>

#include <array>
#include <atomic>
#include <chrono>
#include <limits>
#include <memory>
#include <thread>
#include <vector>

#include "platform/clock.h"

namespace {

using plat::Event;

/// Long enough for the busiest machine; only a fault waits for it.
constexpr int patience_ms = 30'000;

/// One end of a connection, ready when the other end has written.
class Peer : public plat::Waitable {
 public:
  Peer() {
    std::array<int, 2> ends{};
    EXPECT_EQ(socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends.data()), 0);
    ours_ = plat::Descriptor(ends[0]);
    theirs_ = plat::Descriptor(ends[1]);
  }
  void write() const { EXPECT_EQ(send(theirs_.get(), "x", 1, 0), 1); }
  // The end of a connection counts as readable, so closing the far end makes this one ready for
  // good.
  void close() { theirs_.close(); }
  [[nodiscard]] int wait_descriptor() const override { return ours_.get(); }

 private:
  plat::Descriptor ours_;
  plat::Descriptor theirs_;
};

TEST(Event, AutomaticLetsOneThroughForEachSetAndManualAllUntilReset) {
  Event automatic;
  EXPECT_FALSE(automatic.wait(0));
  automatic.set();
  // An event remembers that it was set, not how often, so one wait uses up both calls.
  automatic.set();
  EXPECT_TRUE(automatic.is_set());
  EXPECT_TRUE(automatic.wait());
  EXPECT_FALSE(automatic.wait(0));

  Event manual(Event::Reset::manual, true);
  EXPECT_TRUE(manual.wait());
  EXPECT_EQ(plat::wait_any({&manual}), 0u);
  manual.reset();
  EXPECT_FALSE(manual.is_set());
  EXPECT_FALSE(manual.wait(0));
  EXPECT_EQ(plat::wait_any({&manual}, 0), std::nullopt);
}

/// Several threads hand over work and set the event after each piece; others take all the work there is and
/// wait when there is none. One wake-up lost leaves work lying and everybody asleep.
void hammer(Event::Reset reset) {
  constexpr int producers = 3;
  constexpr int consumers = 3;
  constexpr int pieces = 20'000;
  std::atomic<int> work = 0;
  std::atomic<int> done = 0;
  Event event(reset);
  Event finished(Event::Reset::manual);

  std::vector<std::thread> threads;
  threads.reserve(producers + consumers);
  for (int i = 0; i < consumers; ++i) {
    threads.emplace_back([&] {
      while (true) {
        // The reset has to come before the work is taken. In the opposite order it could wipe out
        // the set for a piece added in between, and that piece would be left lying.
        if (reset == Event::Reset::manual) event.reset();
        // The counter is relaxed, so it is up to the event to make a woken consumer see the work
        // that was added before the set.
        done += work.exchange(0, std::memory_order_relaxed);
        // Whoever adds the last of the 60,000 pieces gets here. The event is manual, so it wakes
        // all other consumers, which then find the same total and leave too.
        if (done == producers * pieces) return finished.set();
        ASSERT_TRUE(plat::wait_any({&event, &finished}, patience_ms)) << "a wake-up was lost";
      }
    });
  }
  for (int i = 0; i < producers; ++i) {
    threads.emplace_back([&] {
      for (int piece = 0; piece < pieces; ++piece) {
        work.fetch_add(1, std::memory_order_relaxed);
        event.set();
        // The consumers have to fall asleep now and then.
        if (piece % 16 == 0) std::this_thread::yield();
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
}

TEST(Event, LosesNoWakeUpBetweenManyThreads) {
  hammer(Event::Reset::automatic);
  hammer(Event::Reset::manual);
}

TEST(Event, MayBeDestroyedByTheThreadThatItWoke) {
  constexpr int rounds = 1'000;
  std::atomic<Event*> handed_over = nullptr;
  std::thread setter([&] {
    for (int i = 0; i < rounds; ++i) {
      // Sleeps until the main thread has handed over an event, then empties the slot so that the
      // same event is not set twice.
      handed_over.wait(nullptr);
      handed_over.exchange(nullptr)->set();
    }
  });
  for (int i = 0; i < rounds; ++i) {
    // The event dies at the end of the round, perhaps while the other thread is still inside
    // set(), which therefore must not touch it once the waiter can see it set. Even rounds poll
    // first and then wait without sleeping; odd rounds go straight to the wait.
    const auto event = std::make_unique<Event>();
    handed_over = event.get();
    handed_over.notify_one();
    while (i % 2 == 0 && !event->is_set()) std::this_thread::yield();
    ASSERT_TRUE(event->wait(patience_ms));
  }
  setter.join();
}

TEST(Event, WaitIsNotCutShortNorRestartedBySignals) {
  struct sigaction handler {};
  struct sigaction previous {};
  // The handler does nothing, but without one the signal would end the process. SA_RESTART is not
  // set, so system calls that wait may come back interrupted.
  handler.sa_handler = [](int) {};
  sigaction(SIGUSR1, &handler, &previous);

  std::atomic<bool> over = false;
  std::thread waiter([&] {
    Event never;
    const std::int64_t start = plat::ticks_ms();
    EXPECT_FALSE(never.wait(30));
    EXPECT_GE(plat::ticks_ms() - start, 30);
    over = true;
  });
  // A signal about every millisecond hits a wait of 30. If each one started the wait afresh, it
  // would not end; if one cut it short, the measured time would be too small.
  while (!over) {
    pthread_kill(waiter.native_handle(), SIGUSR1);
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }
  waiter.join();
  sigaction(SIGUSR1, &previous, nullptr);
}

TEST(WaitAny, TakesOnlyTheLowestReadyItemOfAnyKind) {
  const plat::TestClock clock;
  Peer peer;
  Event first;
  // The first tick is due at once. The next comes a second later on a test clock that nobody
  // moves, so this timer is ready just once.
  plat::PeriodicTimer timer(1'000'000);
  Event last;
  const auto wait = [&] { return plat::wait_any({&first, &peer, &timer, &last}, 0); };

  last.set();
  EXPECT_EQ(plat::wait_any({&first, &peer, &timer, &last}), 2u);
  EXPECT_EQ(wait(), 3u);
  EXPECT_EQ(wait(), std::nullopt);

  peer.write();
  last.set();
  first.set();
  // `first` and `peer` are taken in turn, while `last`, though ready all along, stays set because
  // a lower item was chosen each time.
  EXPECT_EQ(wait(), 0u);
  EXPECT_EQ(wait(), 1u);
  EXPECT_TRUE(last.is_set());

  Peer closed;
  closed.close();
  EXPECT_EQ(plat::wait_any({&first, &closed}), 1u);
}

TEST(WaitAll, TakesAllOrNothing) {
  Event one;
  Event other;
  // With a period of an hour, the tick due at once is the only one within the test. If the failed
  // wait took it, the second wait_all could not succeed.
  plat::PeriodicTimer timer(3'600'000'000);
  one.set();
  EXPECT_FALSE(plat::wait_all({&timer, &one, &other}, 5));
  EXPECT_TRUE(one.is_set());

  std::thread setter([&] { other.set(); });
  EXPECT_TRUE(plat::wait_all({&timer, &one, &other}, patience_ms));
  setter.join();
  EXPECT_FALSE(one.is_set());
  EXPECT_FALSE(other.is_set());
  EXPECT_FALSE(timer.wait(0));
}

TEST(WaitAll, GivesBackWhatItTookInVain) {
  /// Looks ready, but another thread is faster, the first time.
  class Contested : public Peer {
   public:
    // Fails the first time and succeeds from then on. By then wait_all may have taken the event
    // and the timer's tick, and it has to return both before it tries again: the next tick is an
    // hour away, far beyond the patience.
    bool take() override { return std::exchange(is_ours_, true); }

   private:
    bool is_ours_ = false;
  };
  Event event;
  plat::PeriodicTimer timer(3'600'000'000);
  Contested contested;
  event.set();
  contested.write();
  EXPECT_TRUE(plat::wait_all({&event, &timer, &contested}, patience_ms));
  EXPECT_FALSE(event.is_set());
}

TEST(Semaphore, LetsOneWaitThroughForEachReleaseUpToItsLimit) {
  plat::Semaphore passes(2);
  plat::Event open(plat::Event::Reset::manual);
  EXPECT_FALSE(passes.wait(0));
  EXPECT_TRUE(passes.release());
  EXPECT_TRUE(passes.release());
  EXPECT_FALSE(passes.release());

  // The passes are there but `open` is not set, so none may be taken. The count of 1 after the
  // next call shows that only the successful wait took one of the two.
  EXPECT_FALSE(plat::wait_all({&passes, &open}, 0));
  open.set();
  EXPECT_TRUE(plat::wait_all({&passes, &open}, 0));
  EXPECT_EQ(passes.count(), 1);
  passes.drain();
  EXPECT_FALSE(passes.wait(0));

  // Declared after the semaphore, so it is joined before the semaphore is destroyed.
  const std::jthread other([&] { passes.release(); });
  EXPECT_TRUE(passes.wait());
}

TEST(PeriodicTimer, TicksAtOnceAndMergesLateTicks) {
  plat::TestClock clock;
  plat::PeriodicTimer timer(10'000);
  EXPECT_TRUE(timer.wait());
  EXPECT_FALSE(timer.wait(0));

  // The ticks at 10, 20 and 30 ms become one. The next stays at 40 ms, counted from the start and
  // not from the late wait at 35: nothing at 39, a tick at 40.
  clock.advance_ms(35);
  EXPECT_TRUE(timer.wait());
  EXPECT_FALSE(timer.wait(0));
  clock.advance_ms(4);
  EXPECT_FALSE(timer.wait(0));
  clock.advance_ms(1);
  EXPECT_TRUE(timer.wait(0)) << "a late tick must not move the ones after it";
}

TEST(PeriodicTimer, KeepsItsPeriodInRealTime) {
  const std::int64_t start = plat::ticks();
  plat::PeriodicTimer timer(2'000);
  // Eleven ticks span ten periods, as the first comes at once: at least 20 ms.
  for (int tick = 0; tick <= 10; ++tick) ASSERT_TRUE(timer.wait(patience_ms));
  EXPECT_GE(plat::ticks() - start, 20 * plat::ticks_per_ms);
}

TEST(TestClock, MovesTheTimeOutsOfWaitingThreads) {
  plat::TestClock clock;
  Event never;
  std::atomic<int> over = 0;
  std::thread event_waiter([&] {
    EXPECT_FALSE(never.wait(3'600'000));
    ++over;
  });
  std::thread sleeper([&] {
    plat::sleep_ms(3'600'000);
    ++over;
  });
  // Stops short of the 3,600,000 ms that both threads wait for, so neither may be over. The next
  // call has no limit, because a thread may have begun its wait only after the clock had moved.
  EXPECT_FALSE(clock.advance_until([&] { return over > 0; }, 3'000'000, 1'000'000));
  constexpr auto no_limit = std::numeric_limits<std::int64_t>::max();
  EXPECT_TRUE(clock.advance_until([&] { return over == 2; }, no_limit, 600'000));
  event_waiter.join();
  sleeper.join();
}

TEST(TestClock, LeavesNoWaitHangingWhenItComesOrGoes) {
  Event never;
  plat::PeriodicTimer timer(20'000);
  std::atomic<int> rounds = 0;
  std::atomic<bool> stop = false;
  std::thread waiter([&] {
    while (!stop) {
      EXPECT_FALSE(never.wait(5));
      EXPECT_TRUE(timer.wait());
      ++rounds;
    }
  });
  const auto expect_progress = [&] {
    const int before = rounds;
    // Two rounds are asked for because the first may have been almost over when counting began.
    const std::int64_t start = plat::ticks_ms();
    while (rounds < before + 2 && plat::ticks_ms() - start < patience_ms) plat::sleep_ms(1);
    EXPECT_GE(rounds, before + 2);
  };
  expect_progress();
  {
    plat::TestClock clock;
    const int before = rounds;
    EXPECT_TRUE(clock.advance_until([&] { return rounds >= before + 2; }));
    // Puts the test time a day ahead just before the clock goes. A deadline still counted in that
    // time would lie far in the future and leave the waiter hanging, which the second
    // expect_progress would notice.
    clock.advance_ms(86'400'000);
  }
  expect_progress();
  stop = true;
  waiter.join();
}

}  // namespace
