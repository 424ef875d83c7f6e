/*
 * Checks the conversion between seconds and calendar fields in both directions, and the test clock
 * that replaces wall time and ticks for as long as it exists.
 */
#include "platform/clock.h"

#include <gtest/gtest.h>

#include <ctime>
#include <string>

#include "support/host/time_zone.h"

namespace {

using plat::Calendar;
using plat::Zone;

std::string text(const Calendar& time) {
  std::string text;
  for (const int field :
       {time.year, time.month, time.day, time.hour, time.minute, time.second, time.weekday}) {
    text += std::to_string(field) + ' ';
  }
  return text;
}

TEST(Calendar, ConvertsBothWays) {
  // Central European rules fixed for the test: one hour ahead of UTC, two in summer. So 12:34:56
  // UTC in February is 13:34:56 local, while the July case is 09:46:40 UTC and 11:46:40 local.
  const TimeZone zone("CET-1CEST,M3.5.0,M10.5.0/3");
  const struct {
    std::int64_t seconds;
    Zone zone;
    Calendar time;
  } cases[] = {
      {0, Zone::utc, {1970, 1, 1, 0, 0, 0, 4}},
      {-1, Zone::utc, {1969, 12, 31, 23, 59, 59, 3}},
      {1'709'210'096, Zone::utc, {2024, 2, 29, 12, 34, 56, 4}},
      {1'709'210'096, Zone::local, {2024, 2, 29, 13, 34, 56, 4}},
      {1'720'000'000, Zone::local, {2024, 7, 3, 11, 46, 40, 3}},
      {4'102'444'800, Zone::utc, {2100, 1, 1, 0, 0, 0, 5}},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(text(plat::calendar(c.seconds, c.zone)), text(c.time));
    EXPECT_EQ(plat::seconds_of(c.time, c.zone), c.seconds);
  }
  // Fields beyond their range carry over: month 14 of 2023 is February 2024, which has 29 days, so
  // day 30 is 1 March.
  EXPECT_EQ(plat::seconds_of({.year = 2023, .month = 14, .day = 30, .hour = 12}, Zone::utc),
            plat::seconds_of({.year = 2024, .month = 3, .day = 1, .hour = 12}, Zone::utc));
}

TEST(TestClock, ReplacesBothClocksAndNeverTurnsTicksBack) {
  const std::int64_t before = plat::ticks();
  std::int64_t at_the_end = 0;
  {
    plat::TestClock clock({1'000, 900});
    const std::int64_t start = plat::ticks();
    EXPECT_GE(start, before);
    clock.advance_ms(1'200);
    // A millisecond is 10,000 ticks. The wall clock goes from 1,000.900 s to 1,002.100 s.
    EXPECT_EQ(plat::ticks() - start, 12'000'000);
    EXPECT_EQ(plat::now().seconds, 1'002);
    EXPECT_EQ(plat::now().milliseconds, 100);

    // Setting the wall clock leaves the ticks alone; they grow by the 1 ms advanced afterwards.
    clock.set_wall({5, 7});
    clock.advance_ms(1);
    EXPECT_EQ(plat::now().seconds, 5);
    EXPECT_EQ(plat::now().milliseconds, 8);
    EXPECT_EQ(plat::ticks() - start, 12'010'000);
    at_the_end = plat::ticks();
  }
  EXPECT_GE(plat::ticks(), at_the_end);
  EXPECT_NEAR(static_cast<double>(plat::now().seconds), static_cast<double>(std::time(nullptr)), 5);
}

TEST(TestClock, FlowsAtItsSpeed) {
  const plat::TestClock clock({0, 0}, 10'000);
  const std::int64_t start = plat::ticks_ms();
  // At 10,000 times real speed these 100 seconds take about 10 ms.
  plat::sleep_ms(100'000);
  EXPECT_GE(plat::ticks_ms() - start, 100'000);
}

}  // namespace
