// The rolls of the VX4 family.

#include <gmock/gmock.h>

#include <atomic>
#include <cmath>
#include <thread>

#include "../feeding.h"
#include "machine/commands/automatic_rolls.h"
#include "machine/commands/events.h"
#include "machine/commands/modes.h"
#include "machine/commands/service.h"
#include "machine/measures.h"
#include "model/codes/machine_errors.h"
#include "model/codes/machine_keys.h"
#include "model/media_profile.h"
#include "model/parameters.h"
#include "model/words/job_state.h"
#include "model/words/warnings.h"
#include "simulation/devices/drives/lxm32_drive.h"

namespace {

using sim::Variant;
using testing::Contains;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;

// Compares two positions in either direction; the small threshold keeps rounding from counting as
// movement.
bool Turns(TestMachine& machine, const char* roll) {
  const double before = machine.Value(roll);
  machine.RunFor(200);
  return std::abs(machine.Value(roll) - before) > 1e-3;
}

TEST(RollControl, AKeyTeachesTheDirectionAndTightensNoFurtherThanTheSetPoint) {
  TestMachine machine(11);
  Plotter.unwinder.rollDirection = Plotter.winder.rollDirection = 0;
  ASSERT_TRUE(machine.Start());
  for (const std::string roll : {"unwinder", "winder"}) {
    // 330 mm is a slack web, so the key has some way to tighten before it reaches the set point. A
    // lower reading means more tension.
    machine.Do("set " + roll + ".dancer 330");
    machine.RunFor(100);
    // The key is held much longer than tightening needs; the roll has to stop by itself near its
    // set point, or the web would tear.
    Press(machine, roll + "_reverse", 4000);
  }
  EXPECT_EQ(Plotter.unwinder.rollDirection, 1);
  EXPECT_EQ(Plotter.winder.rollDirection, 1);
  EXPECT_NEAR(machine.Value("unwinder.dancer"), 245, 5);
  EXPECT_NEAR(machine.Value("winder.dancer"), 258, 5) << "a tension of 50 %";
  EXPECT_FALSE(HasMachineWarning(warningUnwinderNotReady | warningWinderNotReady));
}

TEST(RollControl, TheWinderWhoseKeyTeachesTheDirectionHasTheWeb) {
  TestMachine machine({11, Variant::front_winder});
  ASSERT_TRUE(machine.Start());
  Press(machine, "winder_forward", 500);
  machine.Do("set key.winder_forward 1");
  Press(machine, "front_winder_forward", 500);
  machine.Do("set key.winder_forward 0");
  // So far neither winder has moved, neither by the one key alone nor by the other pressed while
  // the first was held.
  EXPECT_EQ(machine.Value("winder"), 0);
  EXPECT_EQ(machine.Value("front_winder"), 0);

  // From one key straight to the other: the first winder must not be left turning.
  Plotter.winder.rollDirection = 0;
  machine.Do("set front_winder.threaded 0");
  // The flags are set directly instead of through the simulated keys, so that one can fall and the
  // other rise with nothing in between.
  machine.plotter.FrontWinderJogFwd = 1;
  machine.RunFor(500);
  EXPECT_TRUE(Turns(machine, "front_winder"));
  machine.plotter.FrontWinderJogFwd = 0;
  machine.plotter.WinderJogFwd = 1;
  machine.RunFor(1000);
  // The front winder has to be stopped although its own key is up and the other winder's key is
  // now the one being served.
  EXPECT_FALSE(Turns(machine, "front_winder"));
  machine.plotter.WinderJogFwd = 0;
  machine.RunFor(100);
  Press(machine, "winder_forward", 1000);
  // A fresh press of the key both teaches the direction and settles which winder has the web.
  EXPECT_EQ(Plotter.winder.rollDirection, 1);
  EXPECT_EQ(Plotter.winder.selector, 1);
}

TEST(RollControl, ASwitchOfModeEndsWhenAllDancersAreAtTheirSetPoints) {
  TestMachine machine(11);
  ASSERT_TRUE(machine.Start());
  for (const int tension : {50, 70}) {
    CurrentMedia.tension = static_cast<std::uint8_t>(tension);
    ASSERT_TRUE(SetRolls(rollsAutomatic));
    // The expected position follows from the tension: 50 % gives 50 + 4 * (100 - 47.5) = 260 mm,
    // and 70 % gives 50 + 4 * (100 - 66.5) = 184 mm.
    EXPECT_NEAR(machine.Value("winder.dancer"), 50 + 4 * (100 - tension * 0.95), 12);
    // One that has left automatic mode by itself keeps nobody waiting.
    machine.plotter.unwinder.EnableAutoMode = rollsManual;
    machine.RunFor(100);
    EXPECT_TRUE(SetRolls(rollsManual));
  }

  ASSERT_TRUE(Feed(feedingForward));
  machine.RunFor(500);
  ASSERT_TRUE(Feed(feedingStopped));  // now the belt's drive tells that it stands
  ASSERT_TRUE(SetRolls(rollsAutomatic));
  // The rolls are already automatic, at the tension of 70 %. The request has to search again and
  // bring the dancer from about 184 to about 262 mm.
  CurrentMedia.tension = 50;
  ASSERT_TRUE(SetRolls(rollsRequestAutomatic));
  EXPECT_NEAR(machine.Value("winder.dancer"), 262, 10);

  // Not waited for, so the search is still under way when manual mode is asked for. The request
  // adds no need of its own: a single SetRolls(rollsManual) ends the mode.
  CTRL_Execute(CMD_UW_SETOPMODE, rollsRequestAutomatic);
  EXPECT_TRUE(SetRolls(rollsManual)) << "it waits for the search";
  EXPECT_EQ(machine.plotter.winder.EnableAutoMode, rollsManual);
  ASSERT_TRUE(SetRolls(rollsAutomatic));
  Press(machine, "unwinder_forward", 1500);
  EXPECT_EQ(machine.plotter.winder.EnableAutoMode, rollsAutomatic) << "a roll's key ends a feed's mode";
  ASSERT_TRUE(SetRolls(rollsManual));
  CTRL_SetTestModeOfRolls(true);
  // Changing the test mode returns before the rolls have switched; the event tells when they have.
  // In test mode, unlike in a feed's mode, a roll's key does end automatic mode.
  ASSERT_TRUE(machine.RunUntil([] { return RollModeEvent().is_set(); }));
  Press(machine, "unwinder_forward", 1500);
  EXPECT_EQ(machine.plotter.winder.EnableAutoMode, rollsManual);
}

TEST(RollControl, TheRollsStayAutomaticForAsLongAsSomebodyNeedsThem) {
  TestMachine machine(11);
  ASSERT_TRUE(machine.Start());
  const RollUnit& winder = machine.plotter.winder;
  // Starts the switch without waiting, so that Follow finds it still in progress.
  CTRL_Execute(CMD_UW_SETOPMODE, rollsAutomatic);
  EXPECT_TRUE(AutomaticRolls().Follow()) << "it waits for the first one's switch";
  EXPECT_EQ(winder.EnableAutoMode, rollsAutomatic) << "the first one still needs them";
  ASSERT_TRUE(SetRolls(rollsManual));
  EXPECT_EQ(winder.EnableAutoMode, rollsManual);

  // Two who wait for the same search give the rolls back at the same moment.
  for (int round = 0; round < 5; ++round) {
    // Two requests make two needs, and both have to be given back before the rolls become manual.
    // The search requested next adds none, but both threads have to wait for it.
    ASSERT_TRUE(SetRolls(rollsAutomatic) && SetRolls(rollsAutomatic));
    CTRL_Execute(CMD_UW_SETOPMODE, rollsRequestAutomatic);
    std::atomic<int> given = 0;
    const auto giveBack = [&] {
      SetRolls(rollsManual);
      ++given;
    };
    // The threads are joined at the end of each round, before the counter they use goes away and
    // the next round begins.
    const std::jthread first(giveBack), second(giveBack);
    ASSERT_TRUE(machine.RunUntil([&] { return given == 2; }));
    EXPECT_EQ(winder.EnableAutoMode, rollsManual);
  }
}

// The variants differ in the rolls that take part, and a wrong direction has to be noticed in each
// of them.
class WrongDirection : public testing::TestWithParam<Variant> {};
INSTANTIATE_TEST_SUITE_P(, WrongDirection,
                         testing::Values(Variant::none, Variant::big_roll, Variant::dual_unwinder));

TEST_P(WrongDirection, IsForgottenBeforeTheRollTearsTheWeb) {
  TestMachine machine({11, GetParam()});
  ASSERT_TRUE(machine.Start());
  for (const auto& [roll, direction] : {std::pair("unwinder", &Plotter.unwinder.rollDirection),
                                        std::pair("winder", &Plotter.winder.rollDirection)}) {
    for (const auto feed : {feedingStopped, feedingForward, feedingReverse}) {
      SCOPED_TRACE(testing::Message() << roll << ' ' << feed);
      // Both dancers start from the same middle position, so a case does not depend on how the one
      // before it ended.
      for (const char* line : {"set unwinder.dancer 235", "set winder.dancer 235"}) machine.Do(line);
      machine.RunFor(300);
      // Both directions are right at first, because a feed could not begin with a wrong one.
      Plotter.unwinder.rollDirection = Plotter.winder.rollDirection = 1;
      if (feed != feedingStopped) {
        ASSERT_TRUE(Feed(feed));
        // The direction is turned round only when the belt is already moving, which tests that the
        // running control notices it, not just the search.
        machine.RunFor(1000);
        *direction = -1;
        machine.RunFor(4000);
        Feed(feedingStopped);
        machine.TakeErrors();  // the belt was stopped at a dancer's limit
        machine.CloseErrorBox();
      }
      // If the feed has already made the program forget the direction, zero stays. Otherwise, as
      // when there was no feed, the wrong direction is set for the search to find.
      if (*direction != 0) *direction = -1;
      // The result is not checked, since a search with a wrong direction may well fail. What
      // counts is that the direction becomes zero.
      SetRolls(rollsAutomatic);
      EXPECT_TRUE(machine.RunUntil([direction] { return *direction == 0; }, 20'000));
      SetRolls(rollsManual);
      // Clears the expected errors and their box, so that the next round starts without them.
      machine.TakeErrors();
      machine.CloseErrorBox();
    }
  }
}

TEST_P(WrongDirection, OfAKeyEndsItsJogBeforeATightWebTears) {
  TestMachine machine({11, GetParam()});
  ASSERT_TRUE(machine.Start());
  for (const auto& [roll, direction] : {std::pair("unwinder", &Plotter.unwinder.rollDirection),
                                        std::pair("winder", &Plotter.winder.rollDirection)}) {
    // The belt stops when a roll that does not follow has its dancer at 50 mm.
    for (const int mm : {49, 55}) {
      SCOPED_TRACE(testing::Message() << roll << ' ' << mm);
      *direction = 0;
      // The two positions lie on either side of the 50 mm limit: 49 is already past it, 55 is not
      // yet.
      machine.Do("set " + std::string(roll) + ".dancer " + std::to_string(mm));
      machine.RunFor(300);
      // With an unknown direction the key may turn the roll the wrong way. The jog has to end
      // while the dancer is still above 15 mm, and the opposite key must then teach the right
      // direction.
      Press(machine, std::string(roll) + "_reverse", 3000);
      EXPECT_GT(machine.Value(std::string(roll) + ".dancer"), 15);
      Press(machine, std::string(roll) + "_forward", 3000);
      EXPECT_EQ(*direction, 1);
    }
  }
}

TEST(RollControl, SomebodyWhoPullsAtTheMediaMakesNoDirectionWrong) {
  TestMachine machine(11);
  ASSERT_TRUE(machine.Start());
  ASSERT_TRUE(SetRolls(rollsAutomatic));
  for (const char* roll : {"unwinder", "winder"}) {
    // Moves the dancer from 230 to 30 mm in short steps while the roll tries to correct it. The
    // dancer then runs against the roll's effort just as with a wrong direction, yet the direction
    // must be kept.
    for (int mm = 230; mm > 20; mm -= 10) {
      machine.Do("set " + std::string(roll) + ".dancer " + std::to_string(mm));
      machine.RunFor(20);
    }
    machine.RunFor(3000);
    EXPECT_GT(machine.Value(std::string(roll) + ".dancer"), 200);
  }
  EXPECT_EQ(Plotter.unwinder.rollDirection, 1);
  EXPECT_EQ(Plotter.winder.rollDirection, 1);
}

TEST(RollControl, ASearchThatFindsNoSetPointKeepsTheBeltStanding) {
  TestMachine machine(11);
  ASSERT_TRUE(machine.Start());
  // The drive may lag behind, so the jam shows as a search that finds nothing and not as a fault
  // of the drive itself.
  machine.plant.device<sim::Drive>("0:15").tolerate_lag(true);
  machine.Do("jam 0:15");
  PLOTTER& plotter = machine.plotter;
  BreakSearchOff(machine, {&plotter.winder, &plotter.unwinder, &plotter.feeder});
  EXPECT_FALSE(Feed(feedingForward));
  EXPECT_TRUE(machine.AwaitError(errorWinder, rollSetpointSearchTimeout, 0));
  EXPECT_THAT(machine.TakePanelCommands(), Contains(keyMediaStop));
  machine.RunFor(500);
  // The belt's position is still zero, so it did not move at all before the feed was refused.
  EXPECT_EQ(machine.Value("belt"), 0);
}

TEST(RollControl, ATightDancerStopsTheBeltAndIsReportedOnce) {
  TestMachine machine(11);
  Parm("Motion.Belt.JogSpeed").SetInt(50);
  ASSERT_TRUE(machine.Start());
  ASSERT_TRUE(Feed(feedingForward));
  machine.plant.device<sim::Drive>("0:14").tolerate_lag(true);
  machine.Do("jam 0:14");
  // The feed goes on while the jammed unwinder gives no media, until its dancer passes the limit
  // of 50 mm.
  ASSERT_TRUE(machine.RunUntil([&] { return machine.Value("unwinder.dancer") < 50; }));
  machine.RunFor(1000);
  EXPECT_EQ(machine.Value("belt.speed"), 0);
  // The dancer stays at its limit for the whole wait, but log, panel command and error each come
  // once and not in every cycle.
  EXPECT_THAT(machine.Logged("Unwinder limit reached!"), SizeIs(1));
  EXPECT_THAT(machine.TakePanelCommands(), ElementsAre(keyMediaStop));
  const auto isLimit = testing::AllOf(testing::Field(&TWFerrorEvent::code, errorUnwinder),
                                      testing::Field(&TWFerrorEvent::sub1, rollUpperLimit));
  EXPECT_THAT(machine.TakeErrors(), ElementsAre(isLimit));

  // A print that starts with the dancer still at its limit reports it anew, once per print.
  for (int job = 0; job < 2; ++job) {
    PrintingON.Set(true);
    machine.RunFor(200);
    EXPECT_THAT(machine.TakeErrors(), ElementsAre(isLimit));
    PrintingON.Set(false);
    machine.RunFor(50);
  }
}

/// Moves the belt as a page does, which needs no automatic mode. Returns how far the belt has gone, in mm.
double MoveBelt(TestMachine& machine, double mm) {
  const double start = machine.Value("belt");
  // The result is left aside because a dancer may break the move off; the distance, with its sign,
  // tells how far it came.
  CTRL_Execute(CMD_Y_POSITION | commandWait, YCounts(mm), moveRelative, YSpeed(50));
  machine.RunFor(500);
  return machine.Value("belt") - start;
}

TEST(RollControl, AMovePullsAtNoTightWebInEitherDirection) {
  TestMachine machine(11);
  // The winder does not follow, so going back tightens its web. The first move stops short of 400
  // mm, and the second cannot even begin.
  Plotter.winder.rollDirection = 0;
  ASSERT_TRUE(machine.Start());
  EXPECT_GT(MoveBelt(machine, -600), -400);
  EXPECT_GT(MoveBelt(machine, -600), -1);
  EXPECT_THAT(machine.TakePanelCommands(), ElementsAre(keyMediaStop, keyMediaStop));
  EXPECT_THAT(machine.TakeErrors(), IsEmpty()) << "the warning tells of the winder";
  // Only the direction that tightens is blocked. The opposite one runs its full 600 mm and gives
  // the winder's web its slack back.
  EXPECT_NEAR(MoveBelt(machine, 600), 600, 1) << "a move that slackens the tight web";

  // Going on forward now tightens the unwinder's web, and here an error is expected, since no
  // warning speaks for that roll.
  EXPECT_LT(MoveBelt(machine, 600), 300);
  EXPECT_TRUE(machine.AwaitError(errorUnwinder, rollUpperLimit, 500));
}

class MissingDancer : public testing::TestWithParam<const char*> {};
INSTANTIATE_TEST_SUITE_P(, MissingDancer,
                         testing::Values("Devices.Enable.IOmodule", "Devices.Enable.Winder"));

// With the winder or the IO module disabled, the reading of 49 must not count as a limit, and the
// move runs its full 50 mm.
TEST_P(MissingDancer, StopsNoMove) {
  TestMachine machine(11);
  TWFparm::FindByName(GetParam()).SetInt(0);
  machine.Do("set winder.dancer 49");  // an input without a dancer reads the same as a tight one
  ASSERT_TRUE(machine.Start());
  EXPECT_NEAR(MoveBelt(machine, -50), -50, 1);
}

TEST(RollControl, AJobPausesBeforeItTearsTheWebOfARollThatDoesNotFollow) {
  TestMachine machine(11);
  Plotter.unwinder.rollDirection = 0;
  ASSERT_TRUE(machine.StartAndHome());
  JobState = JobStateCode::printing;
  CTRL_EnterRemoteMode();
  CurrentJob.isAtWork = true;
  PrintingON.Set(true);
  // Taken while the job is in control, to show that the pause takes the control away from its
  // holder.
  const TWFmandate ofJob;
  EXPECT_LT(MoveBelt(machine, 600), 400);
  EXPECT_FALSE(CTRL_IsRemoteMode());
  EXPECT_FALSE(ofJob.Holds());
  // The job pauses and is not aborted: its state remains, while remote mode and mandate are gone.
  EXPECT_EQ(JobState, JobStateCode::printing);
  // These are globals, so they are put back for the tests that follow.
  CurrentJob.isAtWork = false;
  JobState = JobStateCode::idle;
}

TEST(RollControl, TheStepsOfAJobTellTheDiametersAndTheMediasEndStopsIt) {
  TestMachine machine(11);
  ASSERT_TRUE(machine.StartAndHome());
  JobState = JobStateCode::printing;
  CTRL_EnterRemoteMode();
  PrintingON.Set(true);
  // The rolls are asked for only if they are not automatic yet, which avoids a second need that
  // nobody would give back.
  if (!machine.plotter.winder.EnableAutoMode) {
    ASSERT_TRUE(SetRolls(rollsAutomatic));
  }
  // Twelve steps make 720 mm, about three quarters of a turn at 300 mm and nearly two turns at 120
  // mm. That must be enough to work out both diameters.
  for (int step = 0; step < 12; ++step) {
    ASSERT_TRUE(CTRL_Execute(CMD_Y_POSITION | commandWait, YCounts(60), moveRelative, YSpeed(30)));
    machine.RunFor(500);
  }
  EXPECT_NEAR(machine.plotter.unwinder.diameter.GetValue(), 300, 30);
  EXPECT_NEAR(machine.plotter.winder.diameter.GetValue(), 120, 15);
  EXPECT_THAT(machine.TakePanelCommands(), IsEmpty());

  // The limit is put above the diameter of about 300 just found, so the media counts as nearly
  // used up. This pauses the job; the real end below aborts it.
  Plotter.unwinder.nearEndDiameter = 350;
  machine.RunFor(100);
  EXPECT_TRUE(HasMachineWarning(warningMediaNearEnd));
  EXPECT_THAT(machine.TakePanelCommands(), ElementsAre(keyPauseAndPark));

  machine.Do("set media 0");
  machine.RunFor(500);
  EXPECT_EQ(JobState, JobStateCode::aborting);
  EXPECT_FALSE(CTRL_IsRemoteMode());
  EXPECT_TRUE(HasMachineWarning(warningMediaEnd));
  EXPECT_TRUE(HasMachineWarning(warningUnwinderNotReady));
  EXPECT_FALSE(Turns(machine, "unwinder"));
  JobState = JobStateCode::idle;
}

TEST(RollControl, EachStartFindsTheSelectedUnwinderAndTheSelectorChangesIt) {
  TestMachine machine({11, Variant::dual_unwinder});
  ASSERT_TRUE(machine.Start());
  // The second start must find the selected unwinder again, without relying on a change of the
  // selector.
  ASSERT_TRUE(machine.Restart());
  Press(machine, "unwinder_forward", 500);
  const double first = machine.Value("unwinder");
  EXPECT_GT(first, 0);
  EXPECT_EQ(machine.Value("second_unwinder"), 0);

  machine.Do("set second_unwinder.diameter 200");
  machine.Do("set key.second_unwinder 1");
  machine.RunFor(500);
  // After the change the roll's direction has to be taught again, while the diameter already is
  // the second roll's.
  EXPECT_TRUE(HasMachineWarning(warningUnwinderNotReady));
  EXPECT_NEAR(machine.plotter.unwinder.diameter.GetValue(), 200, 2);
  Press(machine, "module_unwinder_forward", 2500);
  EXPECT_GT(machine.Value("second_unwinder"), 0);
  // The key moves only the selected roll; the first one keeps its position.
  EXPECT_NEAR(machine.Value("unwinder"), first, 0.01);
  EXPECT_EQ(Plotter.unwinder.rollDirection, 1);

  // Makes the drive hold its roll at standstill. The hold must not outlast the change back to the
  // first roll, or the key could not turn it.
  Parm("Motion.Unwinder.Standstill").SetInt(1);
  machine.RunFor(500);
  machine.Do("set key.second_unwinder 0");
  machine.RunFor(500);
  Press(machine, "unwinder_forward", 500);
  EXPECT_GT(machine.Value("unwinder"), first + 0.01) << "its drive held the other roll";
}

TEST(RollControl, AWideMachinesBigWinderMotorHasItsOwnGearAfterEachStart) {
  TestMachine machine(11);
  Parm("Motion.Carriage.PrintingWidth").SetInt(2301);
  Parm("Devices.Enable.IOmodule").SetInt(0);                               // the simulated one is narrow
  // The motor is changed before the first start, so that the program meets it when it sets up the
  // drive.
  machine.plant.device<sim::Lxm32Drive>("0:15").set_motor_type(15632101);  // BMI1002P32A
  ASSERT_TRUE(machine.Start());
  ASSERT_TRUE(machine.Restart());
  // 32768 * 45 = 1474560 counts. The restart shows that the gear is set on each start and not
  // multiplied again.
  EXPECT_EQ(machine.plotter.winder.countsPerRevolution, 32768 * 45);
  EXPECT_EQ(machine.plotter.WinderDrv.Axis()->currentLimit, 1000) << "it has no dancer";
}

TEST(RollControl, TheServicePagesButtonsLeaveTheRollsToAFeed) {
  TestMachine machine({11, Variant::big_roll});
  Parm("Motion.Belt.JogSpeed").SetInt(50);
  ASSERT_TRUE(machine.Start());
  ASSERT_TRUE(Feed(feedingForward));
  machine.RunFor(1000);
  // Presses and releases the feeder's button and lets go of the unwinder in the middle of a feed.
  // Either would disturb the control of the rolls if it were carried out.
  CTRL_JogFeeder(true, directionReverse, false);
  machine.RunFor(300);
  CTRL_JogFeeder(false, directionReverse, false);
  CTRL_HoldRoll(machine.plotter.UnwinderDrv, false);
  machine.RunFor(4000);
  EXPECT_NE(machine.Value("belt.speed"), 0);
  for (const char* dancer : {"unwinder.dancer", "feeder.dancer", "winder.dancer"}) {
    // The dancers may swing between 120 and 380 mm, but none may run to an end of its way.
    EXPECT_NEAR(machine.Value(dancer), 250, 130) << dancer;
  }
  ASSERT_TRUE(Feed(feedingStopped));
}

TEST(RollControl, AGainThatIsNoNumberLetsTheRollStand) {
  TestMachine machine({11, Variant::big_roll});
  ASSERT_TRUE(machine.Start());
  ASSERT_TRUE(SetRolls(rollsAutomatic));
  // The dancers are moved away from their set points, so a working control would have to turn the
  // rolls; standing still is then no accident.
  machine.Do("set unwinder.dancer 200");
  machine.Do("set winder.dancer 150");
  // The unusable values come only once the rolls are automatic, so that they reach a control that
  // is already running.
  machine.plotter.winder.diameter.Calibrate(0, 0, 10000, -500);
  Parm("Motion.WinderBigRoll.Kp").SetDouble(-50, false);
  machine.RunFor(200);
  EXPECT_FALSE(Turns(machine, "unwinder"));
  EXPECT_FALSE(Turns(machine, "winder"));
}

TEST(RollControl, ADancerWithoutRangeLetsTheRollStand) {
  TestMachine machine(11);
  // Leaves the dancer without a range to measure in. The search must end with its error, and the
  // roll must not have turned at all, since no reading could tell it when to stop.
  Parm("Motion.Unwinder.RangeMin").SetInt(450);
  ASSERT_TRUE(machine.Start());
  EXPECT_FALSE(SetRolls(rollsAutomatic));
  EXPECT_TRUE(machine.AwaitError(errorUnwinder, rollSetpointSearchTimeout, 0));
  EXPECT_EQ(machine.Value("unwinder"), 0);
}

}  // namespace
