/*
 * Checks line splitting, random numbers, time formatting and the CRC. The random tests rely on
 * state shared by all TWFrandom objects: a seed restarts the one sequence, and an object made
 * without a seed carries on from wherever the last draw left it.
 */
#include "frameworklib/core/utilities.h"

#include <gmock/gmock.h>

#include <limits>
#include <thread>

#include "support/host/temporary_folder.h"

using testing::ElementsAre;
using testing::IsEmpty;

TEST(TextFile, IsCutIntoLinesAndPieces) {
  const TemporaryFolder folder;
  folder.write("index", "a,, b;c\r\n\n,last\nno line");
  const TWFtextFile file("index");
  // Text after the last line break is dropped, so "no line" is not a line and index 3 below is out
  // of range, which yields no pieces.
  EXPECT_THAT(file.lines, ElementsAre("a,, b;c", "", ",last"));
  // Empty pieces vanish but spaces stay, hence " b".
  EXPECT_THAT(file.SplitLine(0, ",;"), ElementsAre("a", " b", "c"));
  EXPECT_THAT(file.SplitLine(1, ","), IsEmpty());
  EXPECT_THAT(file.SplitLine(2, ","), ElementsAre("last"));
  EXPECT_THAT(file.SplitLine(3, ","), IsEmpty());
  EXPECT_THAT(TWFtextFile("missing").lines, IsEmpty());
}

TEST(Random, IsOneSequenceForAllObjects) {
  const auto draw = [](TWFrandom& random) {
    return std::vector{random.Next(), random.Next(), random.Next()};
  };
  TWFrandom first(5);
  const std::vector<int> start = draw(first);
  const std::vector<int> next = draw(first);
  EXPECT_NE(start, next);

  TWFrandom again(5);
  EXPECT_EQ(draw(again), start);
  TWFrandom unseeded;
  // The object above used up draws 1 to 3 of seed 5, so this one gets draws 4 to 6.
  EXPECT_EQ(draw(unseeded), next);

  std::vector<std::thread> threads;
  threads.reserve(4);
  for (int i = 0; i < 4; ++i) {
    threads.emplace_back([] {
      for (int draws = 0; draws < 1000; ++draws) EXPECT_GE(TWFrandom().Next(), 0);
    });
  }
  for (std::thread& thread : threads) thread.join();
}

TEST(Time, IsWrittenByItsFlags) {
  constexpr std::int64_t limit = std::numeric_limits<std::int64_t>::max();
  struct Case {
    int flags;
    std::int64_t seconds;
    const char* text;
  };
  // A zero or unrepresentable time is written as zeros, not as an error. Durations gain a days
  // part when needed: 90061 is 86400 + 3600 + 60 + 1. The lowest 64-bit value has no positive
  // counterpart, so its sign cannot simply be flipped.
  const Case cases[] = {
      {timeDate | timeOfDay | timeMillis, 1'700'000'000, "14/11/23 22:13:20.007"},
      {timeDateLongYear | timeHourMinute, 4'000'000'000, "02/10/2096 07:06"},
      {timeFileDate, 1'700'000'000, "231114"},
      {timeDate | timeOfDay, 0, "00/00/0000:00:00"},
      {timeDateLongYear, 0, "00/00/0000"},
      {timeDateLongYear, limit, "00/00/0000"},
      {timeDate, -limit - 1, "00/00/00"},
      {timeDuration, 3'661, "1:01:01"},
      {timeDuration, 90'061, "1:01:01:01"},
      {timeDuration, -5, "-0:00:05"},
      {timeDuration, -limit - 1, "-106751991167300:15:30:08"},
  };
  for (const Case& c : cases) EXPECT_EQ(TIME_Format(c.flags, c.seconds, 7, true), c.text);
}

TEST(Crc32, IsTheStandardOne) {
  EXPECT_EQ(CRC32_Compute("123456789"), 0xCBF43926u);
}
