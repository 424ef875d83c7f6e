/*
 * Drives two timers with a clock that the tests move by hand: one fires periodically, the other
 * delays a change of value in one direction.
 */
#include "frameworklib/automation/control/timers.h"

#include <gtest/gtest.h>

#include "platform/clock.h"

TEST(IntervalTimer, FiresAPeriodAfterItsLastFiring) {
  plat::TestClock clock;
  IntervalTimer timer;
  const auto firesAfter = [&](std::int64_t ms) {
    clock.advance_ms(ms);
    return timer.Tick(5000);
  };
  EXPECT_FALSE(firesAfter(9000)) << "this starts it";
  EXPECT_FALSE(firesAfter(4999));
  EXPECT_EQ(timer.ElapsedMs(), 4999);
  EXPECT_TRUE(firesAfter(1001));
  // 4999 + 1001 ms make 6 s, and the next period counts from this late firing, not from when it
  // was due.
  EXPECT_EQ(timer.LastInterval(), 6 * plat::ticks_per_second);
  EXPECT_FALSE(firesAfter(4999));
  EXPECT_TRUE(firesAfter(1));
  EXPECT_TRUE(firesAfter(std::int64_t{30} * 24 * 3'600'000)) << "more than 31 bits of milliseconds";

  timer.stopped = true;
  EXPECT_FALSE(firesAfter(5000));
  timer.stopped = false;
  EXPECT_FALSE(timer.TickIfEnabled(false, 5000));
  // A tick while disabled resets the timer, so the next enabled one starts it afresh instead of
  // firing.
  EXPECT_EQ(timer.ElapsedMs(), 0);
  EXPECT_FALSE(firesAfter(5000));
  EXPECT_TRUE(firesAfter(5000));
}

TEST(DelayTimer, DelaysOneDirectionOnly) {
  plat::TestClock clock;
  DelayTimer timer;
  const auto after = [&](int value, int ms) {
    timer.Write(value);
    clock.advance_ms(ms);
    return timer.Read();
  };
  timer.SetOnDelay(500);
  EXPECT_EQ(after(1, 499), 0);
  // Writing the same value again does not restart the delay: 499 + 1 ms count together.
  EXPECT_EQ(after(1, 1), 1);
  EXPECT_EQ(after(0, 0), 0);
  EXPECT_EQ(after(1, 400), 0);
  EXPECT_EQ(after(0, 50), 0);
  EXPECT_EQ(after(1, 400), 0) << "the delay begins anew";
  EXPECT_EQ(after(1, 100), 1);

  timer.SetOffDelay(1000);
  EXPECT_EQ(after(0, 999), 1);
  EXPECT_EQ(after(0, 1), 0);
  // Setting an off delay has replaced the on delay, and the value itself comes through, not just
  // 1.
  EXPECT_EQ(after(6, 0), 6);
}
