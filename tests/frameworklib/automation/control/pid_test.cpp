#include "frameworklib/automation/control/pid.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "frameworklib/automation/control/state_list.h"
#include "platform/clock.h"

using testing::ElementsAre;

TEST(Pid, ControlsWithinItsLimits) {
  TWFpid pid;
  pid.kp = 2;
  pid.ki = 0.5;
  pid.kff = 1;
  PID_SetSetPoint(pid, 10);
  EXPECT_EQ(pid.Compute(4), 0) << "disabled";
  pid.SetEnabled(true);
  EXPECT_DOUBLE_EQ(pid.Compute(4, 3), 2 * 6 + 0.5 * 6 + 3);
  EXPECT_DOUBLE_EQ(pid.Compute(4, 3), 2 * 6 + 2 * 0.5 * 6 + 3);
  pid.SetOutputScale(0, 0, 1000, 100);
  EXPECT_DOUBLE_EQ(pid.Compute(-90), 1000);
  EXPECT_DOUBLE_EQ(pid.control, 100);
  pid.SetEnabled(false);
  EXPECT_DOUBLE_EQ(pid.Compute(10), 1000);
  EXPECT_EQ(pid.historyCount, 0u);

  pid.SetEnabled(true);
  pid.deadBand = 5;
  PID_ResetState(pid);
  EXPECT_DOUBLE_EQ(pid.Compute(7), 0);
}

TEST(Pid, ClearsTheIntegralWhenTheErrorChangesItsSign) {
  TWFpid pid;
  pid.SetEnabled(true);
  pid.zeroCrossReset = true;
  pid.ki = 1;
  pid.Compute(-0.5);
  pid.Compute(-0.5);
  EXPECT_DOUBLE_EQ(pid.iTerm, 0.5) << "the first error came from none";
  pid.Compute(0.2);
  EXPECT_DOUBLE_EQ(pid.iTerm, 0);
}

TEST(Pid, FillsItsHistoryOverPauses) {
  plat::TestClock clock;
  TWFpid pid;
  pid.historyInterval = 100;
  pid.Compute(1);
  clock.advance_ms(350);
  pid.Compute(2);
  EXPECT_EQ(pid.historyCount, 3u);
  EXPECT_TRUE(pid.history[0].wholeSecond);
  EXPECT_FALSE(pid.history[1].wholeSecond);
  EXPECT_DOUBLE_EQ(pid.history[2].input, 2);

  clock.advance_ms(24 * 3'600'000);
  pid.Compute(3);
  EXPECT_EQ(pid.historyCount, 3u + 864'000u);
  for (const auto& sample : pid.history) ASSERT_DOUBLE_EQ(sample.input, 3);
  pid.historyFrozen = true;
  clock.advance_ms(1000);
  pid.Compute(4);
  EXPECT_EQ(pid.historyCount, 3u + 864'000u);
}

TEST(Pid, IsShownWhileItLives) {
  const auto names = [] {
    std::vector<std::string> all;
    TWFpid::ForEach([&](TWFpid& pid) { all.push_back(pid.Name()); });
    return all;
  };
  TWFpid first("Ink 1");
  {
    TWFpid second("Ink 2");
    first.Register("Ink 3");
    EXPECT_THAT(names(), ElementsAre("Ink 1", "Ink 2"));
  }
  EXPECT_THAT(names(), ElementsAre("Ink 1"));
}

TEST(StateList, NamesTheSelectedState) {
  TWFstateList list;
  list.SetStateText("Lift", " IDLE, UP FAST,,DOWN ,");
  EXPECT_EQ(list.Title(), "Lift:");
  EXPECT_EQ(list.Current(), "IDLE");
  for (const auto& [state, name] : std::initializer_list<std::pair<int, const char*>>{
           {1, "UP FAST"}, {2, "DOWN "}, {3, "3"}, {-1, "-1"}, {0, "IDLE"}}) {
    list.Select(state);
    EXPECT_EQ(list.Current(), name);
  }
}

TEST(StateList, ATitleIsShownOnce) {
  const auto shown = [] {
    std::vector<std::string> all;
    TWFstateList::ForEach([&](TWFstateList& list) { all.push_back(list.Title() + list.Current()); });
    return all;
  };
  TWFstateList a, b, unused;
  a.SetStates("Lift", {"old"});
  b.SetStates("Door", {"x"});
  EXPECT_THAT(shown(), ElementsAre("Lift:old", "Door:x", "- not used here -"));
  b.SetStates("Lift", {"new"});
  EXPECT_THAT(shown(), ElementsAre("Lift:new", "- not used here -"));
}
