/*
 * Checks the PID controller and the named state list through their public calls. Controller tests
 * set gains and scales, feed measurements to Compute or ComputeSimple, and compare outputs with
 * hand-worked sums. Both types also keep a static list of live objects, read by index as copies.
 * Tests that compare the whole list, or take Count() - 1 as the newest entry, depend on earlier
 * objects having left it.
 */
#include "frameworklib/automation/control/pid.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "frameworklib/automation/control/state_list.h"
#include "frameworklib/core/last_log_line.h"
#include "platform/clock.h"

using testing::ElementsAre;
using testing::HasSubstr;

TEST(Pid, ControlsWithinItsLimits) {
  TWFpid pid;
  pid.kp = 2;
  pid.ki = 0.5;
  pid.kff = 1;
  PID_SetSetPoint(pid, 10);
  EXPECT_EQ(pid.ComputeSimple(4), 0) << "disabled";
  pid.SetEnabled(true);
  EXPECT_DOUBLE_EQ(pid.Compute(4, 3), 2 * 6 + 0.5 * 6 + 3);
  // The integral grows by ki * error per call, regardless of elapsed time: 12 + 3 + 3 = 18 first,
  // then 12 + 6 + 3 = 21.
  EXPECT_DOUBLE_EQ(pid.Compute(4, 3), 2 * 6 + 2 * 0.5 * 6 + 3);
  pid.SetOutputScale(0, 0, 1000, 100);
  // The error is 10 - (-90) = 100, so the proportional part alone is 200; control stops at 100,
  // which the output scale turns into 1000.
  EXPECT_DOUBLE_EQ(pid.ComputeSimple(-90), 1000);
  EXPECT_DOUBLE_EQ(pid.control, 100);
  pid.SetEnabled(false);
  // Disabling holds the last output instead of dropping to zero.
  EXPECT_DOUBLE_EQ(pid.ComputeSimple(10), 1000);
  EXPECT_EQ(pid.historyCount, 0u);

  pid.SetEnabled(true);
  pid.deadBand = 5;
  PID_ResetState(pid);
  EXPECT_DOUBLE_EQ(pid.ComputeSimple(7), 0);
}

TEST(Pid, ScalesEachInputByItsOwnLine) {
  TWFpid pid("Scaled");
  pid.SetEnabled(true);
  pid.kp = 1;
  pid.kff = 1;
  pid.SetInputScale(0, 5, 10, 25);
  pid.SetMeasurementScale(0, 1, 100, 51);
  // Two points with the same x define no slope, so this call must leave the previous measurement
  // scale in force.
  pid.SetMeasurementScale(7, 0, 7, 100);  // no line
  pid.SetOutputScale(0, 0, 2000, 100);
  PID_SetSetPoint(pid, 40);
  EXPECT_DOUBLE_EQ(pid.ComputeSimple(20), 20 * (21 - 11));
  EXPECT_DOUBLE_EQ(pid.Compute(20, 1), 20 * (21 - 11 + 7));
  pid.Log();
  EXPECT_THAT(last_log_line(),
              HasSubstr("IN: 20.00, OUT: 17.00, set: 40.00, err: 10.00(p=10.00,i= 0.00,d= 0.00,ff= 7.00)"));
}

TEST(Pid, GivesItsMonitorCopies) {
  plat::TestClock clock;
  TWFpid pid("Watched");
  const int index = TWFpid::Count() - 1;
  TWFpid::SetHistoryIntervalAt(index, 10);
  for (int i = 0; i <= 400; ++i) {
    pid.ComputeSimple(i);
    clock.advance_ms(10);
    if (i != 2) continue;
    // The first call only starts the timing, so three calls leave two samples.
    EXPECT_EQ(TWFpid::HistoryAt(index).size(), 2u);
  }
  const auto history = TWFpid::HistoryAt(index);
  ASSERT_EQ(history.size(), TWFpid::historySize);
  // Of the 400 samples, from inputs 1 to 400, only the newest historySize remain, oldest first.
  EXPECT_EQ(history.front().input, 51);
  EXPECT_EQ(history.back().input, 400);
  // This is input 101, taken 100 samples of 10 ms after the first sample, which is itself marked.
  EXPECT_TRUE(history[50].wholeSecond);
  EXPECT_EQ(TWFpid::CopyAt(index)->now.input, 400);
  EXPECT_FALSE(TWFpid::CopyAt(index + 1));
  EXPECT_FALSE(TWFpid::CopyAt(-1));
}

TEST(Pid, ClearsTheIntegralWhenTheErrorChangesItsSign) {
  TWFpid pid;
  pid.SetEnabled(true);
  pid.zeroCrossReset = true;
  pid.ki = 1;
  pid.ComputeSimple(-0.5);
  pid.ComputeSimple(-0.5);
  // Leaving the initial zero error counts as a sign change, so only the second 0.5 is summed.
  EXPECT_DOUBLE_EQ(pid.iTerm, 0.5) << "the first error came from none";
  pid.ComputeSimple(0.2);
  EXPECT_DOUBLE_EQ(pid.iTerm, 0);
}

TEST(Pid, FillsItsHistoryOverPauses) {
  plat::TestClock clock;
  TWFpid pid;
  pid.historyInterval = 100;
  pid.ComputeSimple(1);
  clock.advance_ms(350);
  pid.ComputeSimple(2);
  // 350 ms holds three full intervals, and all three samples take the new input.
  EXPECT_EQ(pid.historyCount, 3u);
  EXPECT_TRUE(pid.history[0].wholeSecond);
  EXPECT_FALSE(pid.history[1].wholeSecond);
  EXPECT_DOUBLE_EQ(pid.history[2].input, 2);

  clock.advance_ms(24 * 3'600'000);
  pid.ComputeSimple(3);
  // A day has 864,000 intervals of 100 ms; the count keeps the total although the buffer holds far
  // fewer.
  EXPECT_EQ(pid.historyCount, 3u + 864'000u);
  for (const auto& sample : pid.history) ASSERT_DOUBLE_EQ(sample.input, 3);
  pid.historyFrozen = true;
  clock.advance_ms(1000);
  pid.ComputeSimple(4);
  EXPECT_EQ(pid.historyCount, 3u + 864'000u);
}

TEST(Pid, IsShownWhileItLives) {
  const auto names = [] {
    std::vector<std::string> all;
    for (int i = 0; i < TWFpid::Count(); ++i) all.push_back(TWFpid::CopyAt(i)->name);
    return all;
  };
  TWFpid first("Ink 1");
  {
    TWFpid second("Ink 2");
    // Registering again neither renames the entry nor adds another.
    first.Register("Ink 3");
    EXPECT_THAT(names(), ElementsAre("Ink 1", "Ink 2"));
  }
  EXPECT_THAT(names(), ElementsAre("Ink 1"));
}

TEST(StateList, NamesTheSelectedState) {
  TWFstateList list;
  // Empty entries take no number, so DOWN is state 2; leading spaces are dropped but trailing ones
  // stay.
  list.SetStateText("Lift", " IDLE, UP FAST,,DOWN ,");
  EXPECT_EQ(list.Title(), "Lift:");
  EXPECT_EQ(list.Current(), "IDLE");
  // States without a name show their number.
  for (const auto& [state, name] : std::initializer_list<std::pair<int, const char*>>{
           {1, "UP FAST"}, {2, "DOWN "}, {3, "3"}, {-1, "-1"}, {0, "IDLE"}}) {
    list.Select(state);
    EXPECT_EQ(list.Current(), name);
  }
}

TEST(StateList, LogsEachChangeOnceWhenAskedTo) {
  enum class State { idle, up };
  StateMachine lift("Lift", {"IDLE", "UP"});
  const int index = TWFstateList::Count() - 1;
  TWFstateList::ToggleLogAt(index);
  const auto lines = TWFlogger::Instance().LineCount();
  lift.SetState(State::up);
  // Selecting the current state again logs nothing, which the final count of two lines confirms.
  lift.Select(1);
  EXPECT_EQ(lift.GetState<State>(), State::up);
  EXPECT_THAT(last_log_line(), HasSubstr("Lift: UP"));
  EXPECT_EQ(lift.NextState(), 2);
  EXPECT_THAT(last_log_line(), HasSubstr("Lift: 2"));
  TWFstateList::SetLogAt(index, false);
  lift.Select(State::idle);
  EXPECT_EQ(TWFlogger::Instance().LineCount(), lines + 2);
  lift.Destroy();
  EXPECT_FALSE(TWFstateList::CopyAt(index));
}

TEST(StateList, ATitleIsShownOnce) {
  const auto shown = [] {
    std::vector<std::string> all;
    for (int i = 0; const auto list = TWFstateList::CopyAt(i); ++i)
      all.push_back(list->title + list->current);
    return all;
  };
  TWFstateList a, b, unused;
  a.SetStates("Lift", {"old"});
  b.SetStates("Door", {"x"});
  EXPECT_THAT(shown(), ElementsAre("Lift:old", "Door:x", "- not used here -"));
  // Reusing a title drops the older list's entry, so "old" disappears.
  b.SetStates("Lift", {"new"});
  EXPECT_THAT(shown(), ElementsAre("Lift:new", "- not used here -"));
}
