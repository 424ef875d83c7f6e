/*
 * Feeds the belt of a simulated machine and checks what has to go along with it: the washer, the
 * pressure roll, and the winder and unwinder. Feed starts, reverses or stops the belt, and its
 * effect is read from MediaFeeding, the status bits and the plant. Several tests let a second
 * thread move the belt or raise the washer while a feed is asked for or a stop comes in. The
 * automatic mode of the rolls is shared by several users, so tests also check that it is given
 * back.
 */
#include <gmock/gmock.h>

#include <chrono>
#include <functional>
#include <future>
#include <utility>

#include "../feeding.h"
#include "machine/commands/apply.h"
#include "machine/commands/commands.h"
#include "machine/commands/service.h"
#include "machine/commands/status.h"
#include "machine/measures.h"
#include "model/parameters.h"
#include "model/records/counters.h"
#include "model/words/shared_variables.h"
#include "model/words/warnings.h"
#include "support/operator.h"
#include "support/test_machine.h"

using testing::IsEmpty;

namespace {

class FeedOfModel : public testing::TestWithParam<int> {};
INSTANTIATE_TEST_SUITE_P(Media, FeedOfModel, testing::Values(0, 3, 8, 11, 12));

TEST_P(FeedOfModel, MovesTheBeltAndTheCounter) {
  TestMachine machine(GetParam());
  ASSERT_TRUE(machine.StartAndHome());
  const bool hasWasher = machine.plotter.WasherDrv.IsSet();
  Plotter.washer.status = 1;
  Parm("Status.Vacuum").SetInt(1);
  const double start = machine.Value("belt");

  ASSERT_TRUE(Feed(feedingForward));
  // Asking again for the direction that is already running succeeds and does not disturb the feed.
  EXPECT_TRUE(Feed(feedingForward));
  EXPECT_EQ(CTRL_GetStatusBits({StatusCode::mediaFeeding, StatusCode::vacuum}), 0b11U);
  EXPECT_TRUE(!hasWasher || machine.IsOn("washer.up"));
  EXPECT_TRUE(machine.RunUntil([&] { return machine.Value("belt") > start + 100; }));

  // Model 8 is left out of the reverse feed. On the others the washer must not touch a belt that
  // runs backwards.
  if (GetParam() != 8) {
    ASSERT_TRUE(Feed(feedingReverse));
    EXPECT_TRUE(machine.RunUntil([&] { return machine.Value("belt.speed") < 0; }, 1000));
    EXPECT_EQ(CTRL_GetStatus(StatusCode::mediaFeeding), feedingReverse);
    EXPECT_FALSE(hasWasher && machine.IsOn("washer.up"));
  }

  EXPECT_TRUE(Feed(feedingStopped));
  machine.RunFor(3000);
  EXPECT_EQ(machine.Value("belt.speed"), 0);
  EXPECT_EQ(CTRL_GetStatusBits({StatusCode::mediaFeeding, StatusCode::vacuum}), 0U);
  // The feed has switched the rolls to automatic for its own use and must hand that back when it
  // stops.
  EXPECT_FALSE(machine.plotter.winder.EnableAutoMode);
  CTRL_UpdateEncoders();
  machine.RunFor(300);
  // The counter's unit is a thousand times that of the plant: 0.25 stands for 250. The reverse
  // stretch is subtracted, since the comparison is with the net way from the start.
  EXPECT_NEAR(MediaCounter * 1000, machine.Value("belt") - start, 2);
}

TEST(Media, AFeedWhoseBeltHasFailedEndsAndCanBeStartedAgain) {
  TestMachine machine(11);
  ASSERT_TRUE(machine.Start());
  ASSERT_TRUE(Feed(feedingForward));
  machine.Do("fail 0:12 A320");
  // Nobody asks for a stop here: the feed has to notice the failed belt and end by itself.
  EXPECT_TRUE(machine.RunUntil([] { return MediaFeeding.Value() == feedingStopped; }, 2000));
  machine.RunFor(500);
  EXPECT_FALSE(machine.plotter.winder.EnableAutoMode);
  EXPECT_FALSE(machine.TakeErrors().empty());

  machine.CloseErrorBox();
  // Closing the box is not enough for a new start in this test; the drive's fault is reset as
  // well.
  CTRL_SetOutput(OutputCode::yResetFault, 1);
  machine.RunFor(500);
  EXPECT_TRUE(Feed(feedingForward));
  EXPECT_TRUE(machine.RunUntil([&] { return machine.Value("belt.speed") > 0; }, 1000));
}

TEST(Media, AFeedThatIsTakenBackJustAsTheBeltStartsEnds) {
  TestMachine machine(11);
  ASSERT_TRUE(machine.Start());
  // Stays true until the belt jogs and its done event is set. Used as the mandate's condition, it
  // withdraws the right to go on at exactly that moment.
  const auto hasNotStarted = [] {
    const MachineAxis belt = ThePlotter->YAxis.Axis();
    return !(belt.IsJogging() && belt.driver->DoneEvent(belt.index)->is_set());
  };
  const TWFmandate::Scope scope(TWFmandate().While(hasNotStarted));
  EXPECT_FALSE(Feed(feedingForward));
  // Returning false is not sufficient: the feed must also be taken back, and the belt that has
  // just started must come to rest.
  EXPECT_EQ(MediaFeeding.Value(), feedingStopped);
  EXPECT_TRUE(machine.RunUntil([&] { return machine.Value("belt.speed") == 0; }, 2000));
}

TEST(Media, ABrokenRollStopsAFeedOnlyWhenMediaRunsOverIt) {
  TestMachine machine(11);
  ASSERT_TRUE(machine.StartAndHome());
  const auto direction = Plotter.winder.rollDirection.load();
  // Guards the test's premise: with a direction of 0 the broken roll would not matter, and the
  // refusal below would prove nothing.
  ASSERT_NE(direction, 0);
  Break(machine, "0:15");
  EXPECT_FALSE(Feed(feedingForward));
  EXPECT_TRUE(machine.AwaitError(errorDriverFault));
  machine.CloseErrorBox();
  // The roll is still broken, but media no longer runs over it, so the same feed is accepted.
  Plotter.winder.rollDirection = 0;
  EXPECT_TRUE(Feed(feedingForward));
  EXPECT_TRUE(machine.RunUntil([&] { return machine.Value("belt.speed") > 0; }, 1000));
}

TEST(Media, AnOpenFrontCoverExcusesNoRollThatItLeavesRunning) {
  TestMachine machine(11);
  ASSERT_TRUE(machine.StartAndHome());
  Break(machine, "0:14");
  // An open cover could pass for the reason why a roll does not answer. The feed must still report
  // the broken one, and the belt must not move.
  machine.Do("set cover 1");
  machine.RunFor(500);
  const double start = machine.Value("belt");
  EXPECT_FALSE(Feed(feedingForward));
  EXPECT_TRUE(machine.AwaitError(errorDriverFault));
  machine.RunFor(1000);
  EXPECT_NEAR(machine.Value("belt"), start, 1);
}

TEST(Media, AFeedEndsBeforeItTearsTheWebFromARollThatHasFailed) {
  TestMachine machine(8);
  ASSERT_TRUE(machine.StartAndHome());
  ASSERT_TRUE(Feed(feedingForward));
  machine.RunFor(1000);
  machine.Do("fail 14 2310");
  // The failing roll has to stop the belt without a call to Feed.
  EXPECT_TRUE(machine.RunUntil([&] { return machine.Value("belt.speed") == 0; }, 2000));
  EXPECT_FALSE(machine.TakeErrors().empty());
}

TEST(Media, AFeedWhoseWasherOrRollFailsLeavesNothingBehind) {
  TestMachine machine(12);
  Parm("Devices.Enable.MovingRoll").SetInt(0);
  ASSERT_TRUE(machine.Start());
  Plotter.washer.status = 1;
  // Without air the washer cannot come up, so the feed fails halfway and has to undo its state,
  // the lamp and the belt.
  machine.Do("set air 0");
  EXPECT_FALSE(Feed(feedingForward));
  EXPECT_EQ(MediaFeeding.Value(), feedingStopped);
  EXPECT_EQ(machine.plotter.media.movingLamp, 0);
  EXPECT_EQ(machine.Value("belt.speed"), 0);
  machine.Do("set air 1");
  machine.RunFor(1000);
  // Clears what the first failure has left, so that the second one starts from a clean state.
  machine.TakeErrors();
  machine.CloseErrorBox();

  Plotter.washer.status = 0;
  // Now the feed needs the pressure roll. The moving roll's device was disabled before the start,
  // so the request to lower it is not answered and has to be withdrawn.
  Plotter.introduction.pressureRoll = 1;
  EXPECT_FALSE(Feed(feedingForward)) << "nobody lowers the roll";
  EXPECT_FALSE(Plotter.introduction.lowerRequest);

  Plotter.introduction.pressureRoll = 0;
  EXPECT_TRUE(Feed(feedingForward));
}

TEST(Media, TheWasherMeetsABeltThatMovesAndTheRollComesDown) {
  TestMachine machine(12);
  ASSERT_TRUE(machine.StartAndHome());
  Parm("Settings.Belt.WasherOverrun").SetInt(40);
  const double start = machine.Value("belt");
  EXPECT_TRUE(CTRL_Execute(CMD_WASHER | commandWait, 1));
  EXPECT_TRUE(machine.IsOn("washer.up"));
  // Two positionings: the belt runs forward while the washer rises and then returns, which is why
  // it ends within 1 of its start.
  EXPECT_EQ(machine.Logged("Executing CMD_Y_POSITION").size(), 2U);
  EXPECT_NEAR(machine.Value("belt"), start, 1);

  Plotter.introduction.pressureRoll = 1;
  EXPECT_TRUE(Feed(feedingForward));
  EXPECT_TRUE(machine.IsOn("pressure_roll.down"));
}

TEST(Media, TheBeltGoesBackForTheWasherOnlyWhenOneThatTurnsBackHasSunk) {
  TestMachine machine(3);
  ASSERT_TRUE(machine.StartAndHome());
  Parm("Settings.Belt.WasherOverrun").SetInt(5);
  const auto raise = [] { return CTRL_Execute(CMD_WASHER | commandWait, 1); };
  const auto broken = AsOperator(raise);
  ASSERT_TRUE(machine.RunUntil([&] { return machine.IsOn("washer.up"); }, 20'000));
  machine.RunFor(2000);
  // A short stop in the middle of the first command makes the washer turn back.
  machine.StopFor(20, "cover");
  ASSERT_TRUE(machine.RunUntil(
      [&] { return broken.wait_for(std::chrono::seconds(0)) == std::future_status::ready; }, 20'000));
  // The premise of what follows: the first command is over, but the washer has not come down yet.
  ASSERT_TRUE(machine.IsOn("washer.up")) << "it is still sinking";

  const auto second = AsOperator(raise);
  EXPECT_TRUE(machine.RunUntil([&] { return machine.Value("belt.speed") < 0; }, 20'000));
  // The belt is already running back at this point, so the washer must have sunk before that and
  // not merely have been told to.
  EXPECT_FALSE(machine.IsOn("washer.up"));
  EXPECT_TRUE(machine.RunUntil([&] { return machine.IsOn("washer.up"); }, 20'000));
  // Gives the second command time to finish before the test leaves.
  machine.RunFor(10'000);
}

TEST(Media, AStopThatTurnsThePressureRollBackIsNoFaultOfTheRoll) {
  // The stop with its delay in milliseconds after the request to lower the roll: one right at the
  // beginning, one later, and an emergency stop in between.
  constexpr std::pair<const char*, int> stops[] = {{"cover", 20}, {"cover", 800}, {"emergency", 300}};
  TestMachine machine(12);
  ASSERT_TRUE(machine.StartAndHome());
  for (const auto& [stop, moment] : stops) {
    SCOPED_TRACE(testing::Message() << stop << " after " << moment << " ms");
    Plotter.introduction.pressureRoll = 1;
    // On its own thread, because Feed waits for the roll and the stop has to come during that
    // wait.
    const auto feeding = AsOperator([] { return Feed(feedingForward); });
    ASSERT_TRUE(machine.RunUntil([] { return Plotter.introduction.lowerRequest != 0; }, 10'000));
    machine.RunFor(moment);
    machine.StopFor(20, stop);
    machine.RunFor(4000);
    EXPECT_FALSE(machine.IsOn("pressure_roll.down"));
    // The roll has not come down, but the stop is the cause, so no fault of the roll may be
    // reported.
    EXPECT_THAT(machine.TakeErrors(), IsEmpty());
    machine.CloseErrorBox();
    Plotter.introduction.pressureRoll = 0;
  }
}

TEST_P(FeedOfModel, BeginsWhenTheBeltHasBeenMovedBack) {
  TestMachine machine(GetParam());
  ASSERT_TRUE(machine.StartAndHome());
  const double start = machine.Value("belt");
  // Holds the rolls in automatic mode around the way back, so the feed that comes in meets a
  // second user of them.
  const auto way = AsOperator([] {  // as the panel's button does it
    return SetRolls(rollsAutomatic) &&
           CTRL_Execute(CMD_Y_POSITION | commandWait, -YCounts(60), moveRelative, YJogSpeed()) &&
           SetRolls(rollsManual);
  });
  ASSERT_TRUE(machine.RunUntil([&] { return machine.Value("belt") < start - 5; }, 20'000));
  EXPECT_TRUE(Feed(feedingForward));
  // The way back is 60. Being more than 40 behind the start when Feed returns shows that the feed
  // let it finish and did not cut it off near the 5 where it was asked for.
  EXPECT_LT(machine.Value("belt"), start - 40);
  EXPECT_TRUE(machine.RunUntil([&] { return machine.Value("belt") > start; }, 20'000));
}

class WasherOfModel : public testing::TestWithParam<int> {};
INSTANTIATE_TEST_SUITE_P(Media, WasherOfModel, testing::Values(3, 13));

TEST_P(WasherOfModel, IsDownForAWayBackAndRisesForAFeedThatIsAskedForMeanwhile) {
  TestMachine machine(GetParam());
  ASSERT_TRUE(machine.StartAndHome());
  Plotter.washer.status = 1;
  // Two moments for asking, early and late in the way back. std::function lets lambdas of
  // different types share the array.
  const std::pair<const char*, std::function<bool()>> moments[] = {
      {"the washer goes down", [&] { return !machine.IsOn("washer.up"); }},
      {"the belt runs back", [&] { return machine.Value("belt.speed") < 0; }},
  };
  for (const auto& [moment, hasCome] : moments) {
    SCOPED_TRACE(moment);
    ASSERT_TRUE(Feed(feedingForward));
    ASSERT_TRUE(Feed(feedingStopped));
    // The stopped feed has left the washer up, so the way back has something to lower.
    ASSERT_TRUE(machine.IsOn("washer.up"));

    const double start = machine.Value("belt");
    const auto way = AsOperator(
        [] { return CTRL_Execute(CMD_Y_POSITION | commandWait, -YCounts(60), moveRelative, YJogSpeed()); });
    ASSERT_TRUE(machine.RunUntil(hasCome, 20'000));
    EXPECT_FALSE(machine.IsOn("washer.up"));
    EXPECT_TRUE(Feed(feedingForward));
    EXPECT_TRUE(machine.IsOn("washer.up"));
    EXPECT_LT(machine.Value("belt"), start - 40) << "the feed has waited for the whole way back";
    const auto isOver = [&] { return way.wait_for(std::chrono::seconds(0)) == std::future_status::ready; };
    EXPECT_TRUE(machine.RunUntil(isOver, 20'000));
  }
}

TEST_P(WasherOfModel, WashesWhenItIsSwitchedOnInALaterFeed) {
  TestMachine machine(GetParam());
  ASSERT_TRUE(machine.StartAndHome());
  ASSERT_TRUE(Feed(feedingForward));
  ASSERT_TRUE(Feed(feedingStopped));
  // The washer is switched on during the second feed, so what the first one left behind must not
  // keep it down.
  ASSERT_TRUE(Feed(feedingForward));
  Parm("Status.Washer").SetInt(1);
  // Changing the parameter alone is not the whole switch: this call makes the running feed act on
  // it.
  CTRL_FollowWasherSwitch();
  EXPECT_TRUE(machine.RunUntil([&] { return machine.IsOn("washer.up"); }, 5000));
  EXPECT_EQ(Plotter.washer.brushStop, 0);
  ASSERT_TRUE(Feed(feedingStopped));
  EXPECT_EQ(Plotter.washer.brushStop, 1);
}

TEST(Media, TheRollsAreAutomaticUntilTheLastUserGivesThatBack) {
  TestMachine machine(11);
  ASSERT_TRUE(machine.Start());
  const TWFflag& isAutomatic = machine.plotter.unwinder.EnableAutoMode;
  // The number of users stays at 0 instead of becoming -1; otherwise the next user would not get
  // automatic mode.
  EXPECT_TRUE(SetRolls(rollsManual)) << "one too many is not remembered";
  EXPECT_TRUE(SetRolls(rollsAutomatic));
  EXPECT_TRUE(SetRolls(rollsAutomatic));
  EXPECT_TRUE(SetRolls(rollsManual));
  EXPECT_TRUE(isAutomatic);
  // Does not count as another user: of two users one has given back, leaving 1, and the single
  // release below is enough to reach 0 and manual mode.
  EXPECT_TRUE(SetRolls(rollsRequestAutomatic));
  EXPECT_TRUE(SetRolls(rollsManual));
  EXPECT_FALSE(isAutomatic);
  EXPECT_THAT(machine.Logged("TIMEOUT"), IsEmpty());
}

TEST(Media, ARestartLeavesTheRollsInManualModeWithoutUsers) {
  TestMachine machine(11);
  ASSERT_TRUE(machine.Start());
  const TWFflag& isAutomatic = machine.plotter.unwinder.EnableAutoMode;
  ASSERT_TRUE(SetRolls(rollsAutomatic));
  // One user is still registered when the machine restarts.
  ASSERT_TRUE(machine.Restart());
  EXPECT_FALSE(isAutomatic);
  EXPECT_TRUE(SetRolls(rollsAutomatic));
  // Had the old user survived, the count would go from 1 to 2 and back to 1, and the rolls would
  // stay automatic.
  EXPECT_TRUE(SetRolls(rollsManual));
  EXPECT_FALSE(isAutomatic);
}

TEST(Media, TheSearchFindsBothDiametersAndWarnsOfTheEnd) {
  TestMachine machine(11);
  ASSERT_TRUE(machine.Start());
  Plotter.unwinder.nearEndDiameter = 150;
  // Below the limit of 150 set above, so the search has to raise the warning as well as find the
  // diameter.
  machine.Do("set unwinder.diameter 130");
  machine.Do("set winder.diameter 200");
  const double start = machine.Value("belt");
  ASSERT_TRUE(CTRL_Execute(CMD_UW_FIND_DIAMETERS | commandWait));
  EXPECT_NEAR(machine.plotter.unwinder.diameter.GetValue(), 130, 15);
  EXPECT_NEAR(machine.plotter.winder.diameter.GetValue(), 200, 25);
  EXPECT_TRUE(HasMachineWarning(warningMediaNearEnd));
  // The search may move the belt, but has to bring it back to within 1 of where it was.
  EXPECT_NEAR(machine.Value("belt"), start, 1);
  EXPECT_FALSE(machine.plotter.winder.EnableAutoMode);

  ASSERT_TRUE(Feed(feedingForward));
  machine.RunFor(1000);
  // Started in the middle of a feed: the search ends the feed and does not resume it, and the
  // rolls are manual afterwards.
  EXPECT_TRUE(CTRL_Execute(CMD_UW_FIND_DIAMETERS | commandWait));
  EXPECT_FALSE(MediaIsFed()) << "the feed ends first";
  EXPECT_FALSE(machine.plotter.winder.EnableAutoMode);
}

}  // namespace
