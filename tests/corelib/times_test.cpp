/*
 * Checks how times are parsed, written, counted from 1970 and shifted between local time and UTC.
 * Most cases go through the compact text form, so a failure there can show up in the other tests
 * as well. The time zone and the program's clock are overridden for the length of a scope, which
 * makes the results independent of the machine.
 */
#include "corelib/times.h"

#include <gtest/gtest.h>

#include "corelib/byte_fixtures.h"
#include "platform/clock.h"
#include "support/host/time_zone.h"

namespace {

using namespace tw::utils;

TEST(Times, ReadAndWriteTheCompactForm) {
  // Each row is a text and what it becomes after being read and written again; an empty result
  // means it was refused. Milliseconds are written without leading zeros, so .005 comes back as
  // .5. Hour 25 rolls over to 01:00 of the next day, but 29 February 2023 is refused. Years begin
  // at 1400.
  const std::pair<const char*, const char*> cases[] = {
      {"20240229235959", "20240229235959"},
      {"20240101120000.005", "20240101120000.5"},
      {"14000101120000.123", "14000101120000.123"},
      {"20240101120000X123", "20240101120000"},
      {"20240101120000.", "20240101120000"},
      {"20240101250000", "20240102010000"},
      {"20230229000000", ""},
      {"2024xx01000000", ""},
      {"13991231000000", ""},
      {"2024010112000", ""},
      {"20240101120000.1234", ""},
  };
  for (const auto& [text, again] : cases) EXPECT_EQ(format_timestamp(parse_timestamp(text)), again) << text;
  // One second plus 1500 ms carries over into 2.500 s.
  EXPECT_EQ(format_timestamp(make_ptime(2024, 1, 1, 0, 0, 1, 1500)), "20240101000002.500");
  // Before 1970 the fraction is cut off as well, without moving on to the next second.
  EXPECT_EQ(truncate_to_seconds(parse_timestamp("19600101120001.999")), parse_timestamp("19600101120001"));
}

TEST(Times, CountFromTheEpoch) {
  const ptime later = parse_timestamp("19700101000001.500");
  EXPECT_EQ(ptime_to_epoch_milliseconds(later), 1500u);
  EXPECT_EQ(epoch_milliseconds_to_ptime(1500), later);
  // A count too large for the time type gives an invalid time, not a wrapped one.
  EXPECT_FALSE(is_valid_time(epoch_milliseconds_to_ptime(~std::uint64_t{0})));
  // The epoch itself is already refused: the time has to lie after it.
  EXPECT_EQ(ErrorOf([] { (void)ptime_to_epoch_milliseconds(epoch_milliseconds_to_ptime(0)); }),
            "time must be greater than epoch");
  // A time before the epoch is held at 0. The next value does not fit a signed 32-bit count, and
  // its fraction is dropped.
  EXPECT_EQ(ptime_to_time_t(parse_timestamp("19691231235959")), 0);
  EXPECT_EQ(ptime_to_time_t(parse_timestamp("21000101000000.900")), 4'102'444'800);
}

TEST(Times, SpecialValues) {
  // A default ptime is not a date at all; it counts as 0 here and stays invalid through the
  // conversions.
  const ptime none, never(boost::posix_time::pos_infin);
  EXPECT_EQ(ptime_to_time_t(none) + milliseconds_of(none), 0);
  EXPECT_FALSE(is_valid_time(truncate_to_seconds(none)) || is_valid_time(local_to_utc(none)));
  // Infinity passes as valid, so callers that format or count it must expect the exception below.
  EXPECT_TRUE(is_valid_time(never));
  for (const ptime& infinite : {never, ptime(boost::posix_time::neg_infin)}) {
    EXPECT_THROW((void)format_timestamp(infinite), std::out_of_range);
    EXPECT_THROW((void)ptime_to_time_t(infinite), std::out_of_range);
  }
  EXPECT_EQ(ErrorOf([] { (void)utc_to_local(parse_timestamp("19691231235959")); }),
            "Cannot convert dates prior to Jan 1, 1970");
}

TEST(Times, ShiftByTheOffsetOfTheirOwnMoment) {
  // Rows hold a POSIX zone rule, a local time and its UTC. In such rules a negative offset lies
  // ahead of UTC: CET-1 turns 12:00 into 11:00 in January and, with summer time, into 10:00 in
  // July. At 5:30 ahead, 02:00 falls on the day before.
  const std::array<const char*, 3> cases[] = {
      {"CET-1CEST,M3.5.0,M10.5.0/3", "20240115120000.7", "20240115110000.7"},
      {"CET-1CEST,M3.5.0,M10.5.0/3", "20440715120000", "20440715100000"},
      {"IST-5:30", "20240115020000", "20240114203000"},
      {"EST5", "20240115120000.999", "20240115170000.999"},
  };
  for (const auto& [rule, local, utc] : cases) {
    const TimeZone zone(rule);
    EXPECT_EQ(format_timestamp(local_to_utc(parse_timestamp(local))), utc);
    EXPECT_EQ(format_timestamp(utc_to_local(parse_timestamp(utc))), local);
  }
}

TEST(Times, DeadlinesFollowTheProgramsClock) {
  const plat::TestClock clock({1000, 900});
  const auto fields = [](const auto& time) { return std::pair<long, long>(time.tv_sec, time.tv_nsec); };
  std::timespec time{1, 2};
  // With clock 0 the result is 0 and the passed time keeps its old fields.
  EXPECT_EQ(get_time(time, 0), 0);
  EXPECT_EQ(fields(time), std::pair(1L, 2L));
  EXPECT_EQ(get_time(time, clock_utc), 1);
  EXPECT_EQ(fields(time), std::pair(1000L, 900'000'000L));
  EXPECT_EQ(fields(time_after_milliseconds(2999)), std::pair(1002L, 1'899'000'000L));
  EXPECT_EQ(fields(time_after_seconds(5)), std::pair(1005L, 900'000'000L));
  const Timeval span = milliseconds_to_timeval(2500);
  EXPECT_EQ(std::pair(span.tv_sec, span.tv_usec), std::pair(2, 500'000));
}

}  // namespace
