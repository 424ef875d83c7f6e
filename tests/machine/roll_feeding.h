#pragma once

#include <gmock/gmock.h>

#include <algorithm>
#include <string>
#include <vector>

#include "machine/commands/commands.h"
#include "model/shared_variables.h"
#include "support/test_machine.h"

// For the tests of the machines whose rolls run by their dancers.

inline bool Feed(int direction) {
  return CTRL_Execute(CMD_MEDIA_FEED | commandWait, direction);
}

inline void Press(TestMachine& machine, const std::string& key, int ms = 100) {
  machine.Do("set key." + key + " 1");
  machine.RunFor(ms);
  machine.Do("set key." + key + " 0");
  machine.RunFor(100);
}

/// Feeds `length` mm, backwards when that is negative, and stops. The dancers of `rolls` have to stay between
/// `low` and `high` mm all the while.
inline void ExpectFeed(TestMachine& machine, double length, const std::vector<std::string>& rolls, double low,
                       double high) {
  const double start = machine.Value("belt");
  std::vector<double> lowest(rolls.size(), high), highest(rolls.size(), low);
  ASSERT_TRUE(Feed(length > 0 ? feedingForward : feedingReverse));
  EXPECT_TRUE(machine.RunUntil(
      [&] {
        for (std::size_t i = 0; i < rolls.size(); ++i) {
          const double dancer = machine.Value(rolls[i] + ".dancer");
          lowest[i] = std::min(lowest[i], dancer);
          highest[i] = std::max(highest[i], dancer);
        }
        return (machine.Value("belt") - start) / length >= 1;
      },
      40'000));
  EXPECT_TRUE(Feed(feedingStopped));
  machine.RunFor(500);
  EXPECT_EQ(machine.Value("belt.speed"), 0);
  EXPECT_THAT(lowest, testing::Each(testing::Gt(low)));
  EXPECT_THAT(highest, testing::Each(testing::Lt(high)));
}
