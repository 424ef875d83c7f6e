// The VX3: its inverters' rolls, wiper and dryer.

#include <gmock/gmock.h>

#include <tuple>

#include "../feeding.h"
#include "machine/commands/modes.h"
#include "machine/measures.h"
#include "model/codes/machine_errors.h"
#include "model/codes/machine_keys.h"
#include "model/parameters.h"
#include "model/words/job_state.h"
#include "model/words/warnings.h"
#include "model/words/wiper_request.h"
#include "simulation/devices/drives/inverter.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;

constexpr int vx3 = 8;

// Input 4 belongs to the same inverter whose output 1 switches the plain dryer in the last test of
// these.
void SetThermalSwitch(TestMachine& machine, bool on) {
  machine.plant.device<sim::Inverter>("14").set_input(4, on);
}

TEST(Vx3, HomesFeedsAMetreAndTakesUpTheSlack) {
  TestMachine machine(vx3);
  Parm("Motion.Belt.JogSpeed").SetInt(40);
  ASSERT_TRUE(machine.StartAndHome());
  EXPECT_TRUE(machine.IsOn("capped"));
  ASSERT_TRUE(FeedsAMetre(machine, {"unwinder", "winder"}, 100));
  machine.RunFor(4000);
  // The dancer's value falls as the web gets tighter: these tests set 300 for a slack web and find
  // about 225 for a tight one. A value below 245 therefore means that the slack is gone.
  EXPECT_LT(machine.Value("unwinder.dancer"), 245);
  EXPECT_FALSE(HasMachineWarning(warningUnwinderNotReady | warningWinderNotReady));

  Press(machine, "feed");
  Press(machine, "pause");
  EXPECT_THAT(machine.TakePanelCommands(), ElementsAre(keyMediaForward, keyPause));
}

/// Stops a feed and clears what has stopped it.
void InterruptFeed(TestMachine& machine, bool byCover) {
  ASSERT_TRUE(Feed(feedingForward));
  machine.RunFor(3000);
  byCover ? machine.StopFor(300, "cover") : CTRL_HandleError(nullptr);
  Feed(feedingStopped);
  machine.RunFor(1000);
  machine.CloseErrorBox();
}

TEST(Vx3, AfterAStopTheNextFeedNeedsNoKeyAndTakesUpTheSlack) {
  TestMachine machine(vx3);
  Parm("Motion.Belt.JogSpeed").SetInt(40);
  ASSERT_TRUE(machine.StartAndHome());
  for (const bool byCover : {false, true}) {
    SCOPED_TRACE(byCover ? "cover" : "error");
    InterruptFeed(machine, byCover);
    const double slack = machine.Value("unwinder.dancer");
    // For 6 s the unwinder has to leave the web exactly as it is, since nothing may turn by itself
    // after a stop. It still knows its direction, hence no warning, and the next feed takes up the
    // slack.
    machine.RunFor(6000);
    EXPECT_EQ(machine.Value("unwinder.dancer"), slack);
    EXPECT_FALSE(HasMachineWarning(warningUnwinderNotReady));

    EXPECT_TRUE(FeedsAMetre(machine, {"unwinder", "winder"}, 100));
    machine.RunFor(4000);
    EXPECT_LT(machine.Value("unwinder.dancer"), 245);
  }

  // The known direction has to survive a restart as well, so a feed works without a roll key being
  // pressed first.
  InterruptFeed(machine, false);
  ASSERT_TRUE(machine.Restart());
  machine.RunFor(4000);
  EXPECT_FALSE(HasMachineWarning(warningUnwinderNotReady));
  EXPECT_TRUE(FeedsAMetre(machine, {"unwinder", "winder"}, 100));

  // At the higher belt speed the slack is taken up by hand with the reverse key before the next
  // feed.
  Parm("Motion.Belt.JogSpeed").SetInt(100);
  InterruptFeed(machine, false);
  Press(machine, "unwinder_reverse", 1500);
  EXPECT_LT(machine.Value("unwinder.dancer"), 245);
  EXPECT_TRUE(FeedsAMetre(machine));
  machine.RunFor(4000);
  // Without media the unwinder can't tighten anything, and within 3.5 s it has to report that it
  // is not ready.
  machine.Do("set media 0");
  machine.RunFor(3500);
  EXPECT_TRUE(HasMachineWarning(warningUnwinderNotReady));
  machine.TakeErrors();
}

TEST(Vx3, ARollThatWasTurnedRoundDuringAStopDoesNotTearTheWeb) {
  TestMachine machine(vx3);
  Parm("Motion.Belt.JogSpeed").SetInt(40);
  ASSERT_TRUE(machine.StartAndHome());
  InterruptFeed(machine, false);
  // Flipping the stored direction has the same effect as turning the roll round: what the machine
  // believes no longer agrees with the simulated roll.
  Plotter.unwinder.rollDirection = -Plotter.unwinder.rollDirection;
  // Empties the list, so that the check below proves exactly one stop, given by the machine itself
  // during this feed.
  std::ignore = machine.TakePanelCommands();
  Feed(feedingForward);
  machine.RunFor(5000);
  EXPECT_THAT(machine.TakePanelCommands(), ElementsAre(keyMediaStop));
  EXPECT_TRUE(HasMachineWarning(warningUnwinderNotReady));
  Feed(feedingStopped);
  machine.TakeErrors();
}

TEST(Vx3, ARollThatWasTurnedRoundIsFoundOutAlsoWhenAnotherStopComes) {
  TestMachine machine(vx3);
  Parm("Motion.Belt.JogSpeed").SetInt(40);
  ASSERT_TRUE(machine.StartAndHome());
  InterruptFeed(machine, false);
  Plotter.unwinder.rollDirection = -Plotter.unwinder.rollDirection;
  Feed(feedingForward);
  // Waits for the dancer switch to respond, then lets 150 ms pass, so that the error comes while
  // the machine is still finding out about the wrong direction.
  ASSERT_TRUE(machine.RunUntil([&] { return machine.plotter.unwinder.dancerSwitch != 0; }, 5000));
  machine.RunFor(150);
  CTRL_HandleError(nullptr);
  machine.RunFor(3000);
  // Smaller values mean a tighter web, so staying above 50 shows that the unwinder did not go on
  // pulling after the error.
  EXPECT_GT(machine.Value("unwinder.dancer"), 50);
  machine.TakeErrors();
}

TEST(Vx3, SlackRollsAreForgottenAndLearnedByTighteningThem) {
  TestMachine machine(vx3);
  // Both dancers are slack before the start, so neither direction can be taken as known and both
  // warnings have to come.
  machine.Do("set unwinder.dancer 300");
  machine.Do("set winder.dancer 300");
  ASSERT_TRUE(machine.Start());
  machine.RunFor(1000);
  EXPECT_TRUE(HasMachineWarning(warningUnwinderNotReady));
  EXPECT_TRUE(HasMachineWarning(warningWinderNotReady));

  // Tightening by key teaches the direction: the machine sees which way the roll turned when the
  // web became tight. The two rolls end with opposite signs, 1 for the unwinder and -1 for the
  // winder.
  Press(machine, "unwinder_reverse", 2500);
  Press(machine, "winder_reverse", 2500);
  EXPECT_EQ(Plotter.unwinder.rollDirection, 1);
  EXPECT_EQ(Plotter.winder.rollDirection, -1);
  const double tight = machine.Value("unwinder.dancer");
  EXPECT_NEAR(tight, 225, 20);
  EXPECT_NEAR(machine.Value("winder.dancer"), 225, 20);
  // On a web that is already tight the same key may not move the roll, so the dancer must keep
  // exactly the value read before.
  Press(machine, "unwinder_reverse", 500);
  EXPECT_EQ(machine.Value("unwinder.dancer"), tight);

  machine.Do("set media 0");
  machine.RunFor(3500);
  EXPECT_TRUE(HasMachineWarning(warningUnwinderNotReady));
  // The winder is given more time than the unwinder. Its warning must still be absent 11 s after
  // the dancer went slack and present after 15.5 s.
  machine.Do("set winder.dancer 400");
  machine.RunFor(11'000);
  EXPECT_FALSE(HasMachineWarning(warningWinderNotReady));
  machine.RunFor(4500);
  EXPECT_TRUE(HasMachineWarning(warningWinderNotReady));
}

TEST(Vx3, NeitherAKeyNorTheBeltPullsOnAtATightWebOfUnknownDirection) {
  TestMachine machine(vx3);
  // A direction of 0 means unknown. The web is tight here, so the keys have no slack from which
  // the direction could be learned.
  Plotter.unwinder.rollDirection = Plotter.winder.rollDirection = 0;
  ASSERT_TRUE(machine.Start());
  Press(machine, "unwinder_reverse", 3000);
  Press(machine, "winder_reverse", 3000);
  // A single entry for each roll in 3 s of holding shows that the roll is stopped once and not
  // tried again while the key stays down.
  EXPECT_THAT(machine.Logged("=== UNWINDER CRITICAL STOP!!"), SizeIs(1));
  EXPECT_THAT(machine.Logged("=== WINDER CRITICAL STOP!!"), SizeIs(1));
  EXPECT_GT(machine.Value("unwinder.dancer"), 190);
  EXPECT_GT(machine.Value("winder.dancer"), 220);

  // With both directions unknown the feed has to be called off before the belt has gone 1 mm, by
  // one stop command.
  Feed(feedingForward);
  machine.RunFor(1000);
  EXPECT_LT(machine.Value("belt"), 1);
  EXPECT_THAT(machine.TakePanelCommands(), ElementsAre(keyMediaStop));
}

TEST(Vx3, TheWinderGivesWebToABeltThatIsMovedBack) {
  TestMachine machine(vx3);
  Parm("Motion.Belt.JogSpeed").SetInt(60);
  ASSERT_TRUE(machine.StartAndHome());
  // Moves the belt back by mm with the rolls in automatic mode and returns the way it really went,
  // positive for backwards. The command waits for its end, so the belt has arrived when the value
  // is read.
  const auto moveBack = [&](double mm) {
    const double start = machine.Value("belt");
    EXPECT_TRUE(SetRolls(rollsAutomatic));
    CTRL_Execute(CMD_Y_POSITION | commandWait, YCounts(-mm), moveRelative, YJogSpeed());
    EXPECT_TRUE(SetRolls(rollsManual));
    return start - machine.Value("belt");
  };
  // A test print can begin by taking the media back, and end before it has fed any.
  CurrentJob.isAtWork = true;
  // Six moves take back 648 mm with no feed in between, so the winder has to give web from its
  // roll each time. Slack left from one move would not be enough.
  for (int print = 0; print < 6; ++print) EXPECT_NEAR(moveBack(108), 108, 1);
  CurrentJob.isAtWork = false;
  EXPECT_NEAR(machine.Value("winder.dancer"), 242, 10);
  ASSERT_TRUE(FeedsAMetre(machine));
  // Together these moves take back 2700 mm, far more than the metre just fed, and after each one
  // the dancer must be back near its usual place.
  for (const double way : {1500, 600, 600}) {
    EXPECT_NEAR(moveBack(way), way, 1);
    EXPECT_NEAR(machine.Value("winder.dancer"), 242, 10);
  }
  EXPECT_TRUE(FeedsAMetre(machine, {"unwinder", "winder"}, 100));

  ASSERT_TRUE(machine.Restart());  // somebody may have turned the roll round
  Plotter.winder.rollDirection = -Plotter.winder.rollDirection;
  std::ignore = machine.TakePanelCommands();
  // With the wrong direction the winder tightens the web when it should give some. The belt must
  // stop within 5 mm of the 600, in a job and outside one, and each of the two moves yields one
  // stop command.
  for (const bool byJob : {true, false}) {
    CurrentJob.isAtWork = byJob;
    EXPECT_LT(moveBack(600), 5);
    EXPECT_TRUE(HasMachineWarning(warningWinderNotReady));
  }
  EXPECT_GT(machine.Value("winder.dancer"), 50);
  EXPECT_THAT(machine.TakePanelCommands(), ElementsAre(keyMediaStop, keyMediaStop));
}

TEST(Vx3, AFeedThatIsTakenBackAtOnceLeavesNoSlackAtTheWinder) {
  TestMachine machine(vx3);
  ASSERT_TRUE(machine.StartAndHome());
  for (const RollMode mode : {rollsAutomatic, rollsManual}) {
    // The mode is written straight into the unit and taken back after 500 ms, without any belt
    // motion between.
    machine.plotter.winder.EnableAutoMode = static_cast<std::uint8_t>(mode);
    machine.RunFor(500);  // the winder has just given web to prove its direction
  }
  // The winder's warning comes between 11 s and 15.5 s after its dancer goes slack, as the test of
  // slack rolls shows. A wait shorter than these 16 s could miss it.
  machine.RunFor(16'000);
  EXPECT_FALSE(HasMachineWarning(warningWinderNotReady));
}

TEST(Vx3, AKeyThatIsHeldThroughAFeedKeepsNobodyFromTakingUpTheSlack) {
  TestMachine machine(vx3);
  Parm("Motion.Belt.JogSpeed").SetInt(40);
  ASSERT_TRUE(machine.StartAndHome());
  // Both keys stay down to the end of the test. The rolls still have to take up the slack after
  // the feed, and then stand although the keys are held.
  machine.Do("set key.unwinder_forward 1");
  machine.Do("set key.winder_forward 1");
  machine.RunFor(300);
  ASSERT_TRUE(FeedsAMetre(machine));
  machine.RunFor(4000);
  EXPECT_LT(machine.Value("unwinder.dancer"), 250);
  const double winder = machine.Value("winder"), unwinder = machine.Value("unwinder");
  machine.RunFor(2000);
  // Exact equality over 2 s: a key that was held through the feed counts for nothing until it is
  // released.
  EXPECT_EQ(machine.Value("winder"), winder);
  EXPECT_EQ(machine.Value("unwinder"), unwinder);
  EXPECT_FALSE(HasMachineWarning(warningUnwinderNotReady | warningWinderNotReady));
}

TEST(Vx3, NobodyElseTeachesAWrongDirectionThatTearsTheWeb) {
  TestMachine machine(vx3);
  Parm("Motion.Belt.JogSpeed").SetInt(40);
  ASSERT_TRUE(machine.StartAndHome());
  machine.Do("set unwinder.dancer 300");
  // The reverse key begins to tighten the web, and 50 ms later the forward key is pressed too. The
  // machine must not credit the tightening to the wrong key, so the direction stays 1.
  machine.Do("set key.unwinder_reverse 1");
  machine.RunFor(50);
  machine.Do("set key.unwinder_forward 1");  // somebody else presses the other key before the web is tight
  machine.RunFor(1500);
  machine.Do("set key.unwinder_reverse 0");
  machine.Do("set key.unwinder_forward 0");
  EXPECT_EQ(Plotter.unwinder.rollDirection, 1);

  machine.Do("set unwinder.dancer 400");
  machine.Do("set key.unwinder_forward 1");
  machine.RunFor(300);
  // The dancer goes from 400 to 200 while the forward key is down, which looks as if that key had
  // tightened the web. The machine learns -1, the opposite of the true 1.
  machine.Do("set unwinder.dancer 200");  // somebody pulls the web through
  machine.RunFor(300);
  machine.Do("set key.unwinder_forward 0");
  EXPECT_EQ(Plotter.unwinder.rollDirection, -1);
  // A wrongly learned direction can't be prevented here, so the feed has to notice it and end with
  // one stop and a warning.
  Feed(feedingForward);
  machine.RunFor(5000);
  EXPECT_THAT(machine.TakePanelCommands(), ElementsAre(keyMediaStop));
  EXPECT_TRUE(HasMachineWarning(warningUnwinderNotReady));
  Feed(feedingStopped);

  // The same trick at the winder makes it learn 1, where tightening by its reverse key teaches -1.
  Plotter.winder.rollDirection = 0;
  machine.Do("set winder.dancer 400");
  machine.Do("set key.winder_forward 1");
  machine.RunFor(300);
  machine.Do("set winder.dancer 200");
  machine.RunFor(300);
  machine.Do("set key.winder_forward 0");
  EXPECT_EQ(Plotter.winder.rollDirection, 1);
  machine.Do("set winder.dancer 300");
  // With the wrong direction the winder gives web when it tries to tighten. It has to give up
  // within 4 s and then stand, or it would go on unrolling.
  SetRolls(rollsAutomatic);
  machine.RunFor(4000);
  const double turned = machine.Value("winder");
  machine.RunFor(1000);
  EXPECT_EQ(machine.Value("winder"), turned) << "web runs onto the floor";
}

TEST(Vx3, AJobEndsWhenTheBeltMovesOnWithoutPullingAtTheUnwinder) {
  TestMachine machine(vx3);
  ASSERT_TRUE(machine.StartAndHome());
  JobState = JobStateCode::printing;
  CTRL_EnterRemoteMode();
  // SetRolls is called only if the winder is not in automatic mode already.
  if (!machine.plotter.winder.EnableAutoMode) {
    ASSERT_TRUE(SetRolls(rollsAutomatic));
  }
  // Feeds like a print, in steps of 30 mm with a pause after each. It breaks off as soon as the
  // job no longer prints, so steps is an upper limit.
  const auto advance = [&](int steps) {
    for (int step = 0; step < steps && JobIsPrinting(); ++step) {
      CTRL_Execute(CMD_Y_POSITION | commandWait, YCounts(30), moveRelative, YSpeed(50));
      machine.RunFor(600);
    }
  };
  // Twelve steps make 360 mm with media in place, which must not be mistaken for its end.
  advance(12);
  EXPECT_TRUE(JobIsPrinting());

  machine.Do("set media 0");
  advance(1);
  // Leaves automatic mode with the media gone. After 6 s the unwinder has to have ended its search
  // and stand.
  SetRolls(rollsManual);
  machine.RunFor(6000);
  const double turned = machine.Value("unwinder");
  machine.RunFor(1000);
  EXPECT_EQ(machine.Value("unwinder"), turned) << "it looks for a web that is not there";

  // Gives the unwinder a known direction again, so that the job is ended by the missing pull at
  // the roll and not by an unknown direction.
  Plotter.unwinder.rollDirection = 1;
  ASSERT_TRUE(SetRolls(rollsAutomatic));
  // The end has to be found within four steps, 120 mm of belt. The job is then aborting, the
  // machine local again and the media end reported.
  advance(4);
  EXPECT_EQ(JobState, JobStateCode::aborting);
  EXPECT_FALSE(CTRL_IsRemoteMode());
  EXPECT_TRUE(HasMachineWarning(warningMediaEnd));
  JobState = JobStateCode::idle;
}

TEST(Vx3, TheWiperMakesOneTurnAndGivesUpWhenItDoesNotComeDown) {
  TestMachine machine(vx3);
  ASSERT_TRUE(machine.Start());
  // Runs one wiper request and tells whether it was answered within 13 s. The event is reset
  // before the request: an old signal would end the wait at once, and a reset made afterwards
  // could wipe out the answer.
  const auto turn = [&](const TWFmandate& mandate) {
    WiperMandate.set(mandate);
    WiperEvent()->reset();
    Plotter.wiper.moveRequest = 1;
    return machine.RunUntil([] { return WiperEvent()->is_set(); }, 13'000);
  };
  // This mandate is made before EndAll and so has lapsed when it is used. The event still has to
  // be set, or the caller would wait in vain, but the wiper must not move.
  const TWFmandate beforeAStop;
  TWFmandate::EndAll();
  ASSERT_TRUE(turn(beforeAStop));
  EXPECT_EQ(machine.Value("wiper"), 0);
  // The empty braces make a new mandate after EndAll, which is valid, so this time the wiper
  // turns.
  ASSERT_TRUE(turn({}));
  // The sign depends on the sense of rotation, so only the size is checked: one turn, give or take
  // 0.15.
  EXPECT_NEAR(std::abs(machine.Value("wiper")), 1, 0.15);
  EXPECT_TRUE(machine.IsOn("wiper.down"));
  EXPECT_THAT(machine.Logged("Wiper out of position!"), IsEmpty());

  WiperEvent()->reset();
  Plotter.wiper.moveRequest = 1;
  machine.RunFor(1000);
  // The jog is taken away one second into the turn, so the wiper can't come down again. The event
  // must be set all the same, with one entry in the log.
  Plotter.wiper.jog = 0;  // as if its motor stood
  EXPECT_TRUE(machine.RunUntil([] { return WiperEvent()->is_set(); }, 10'500));
  EXPECT_THAT(machine.Logged("Wiper out of position!"), SizeIs(1));
}

TEST(Vx3, TheDryerHoldsItsTemperatureAndStaysOffWhileItMustNotHeat) {
  TestMachine machine(vx3);
  ASSERT_TRUE(machine.Start());
  const auto heats = [&] { return machine.IsOn("dryer.on"); };
  // The first 100 ms let the machine act on the latest change. Only then are the 3 s watched in
  // which the dryer may not come on.
  const auto staysOff = [&] {
    machine.RunFor(100);
    return !machine.RunUntil(heats, 3000);
  };
  machine.plotter.dryer.setPoint = 40;
  Plotter.dryer.stopDelay = 0;
  Plotter.dryer.request = 1;
  machine.RunFor(9000);
  // The search is for a deviation, so a false result is the good one: for 5 s the temperature
  // stays between 38 and 42.
  EXPECT_FALSE(machine.RunUntil([&] { return std::abs(machine.Value("dryer") - 40) > 2; }, 5000));

  SetThermalSwitch(machine, true);
  EXPECT_TRUE(machine.AwaitError(errorDryer, dryerThermalProtection, 200));
  // A new request doesn't help while the thermal switch is on.
  Plotter.dryer.request = 1;
  EXPECT_TRUE(staysOff());
  SetThermalSwitch(machine, false);
  // After the fault the request is taken back for 200 ms and made anew, so the machine sees a
  // fresh one with the protection gone.
  Plotter.dryer.request = 0;
  machine.RunFor(200);
  Plotter.dryer.request = 1;
  EXPECT_TRUE(machine.RunUntil(heats, 200));

  machine.CloseErrorBox();
  ASSERT_TRUE(Feed(feedingForward));
  machine.RunFor(500);
  ASSERT_TRUE(Feed(feedingStopped));
  Plotter.dryer.request = 1;
  Plotter.dryer.stopDelay = 1;
  // With a delay of 1 the dryer has to be off 1.1 s later, because the media stands. The next feed
  // brings it back without another request.
  machine.RunFor(1100);
  EXPECT_TRUE(staysOff());
  ASSERT_TRUE(Feed(feedingForward));
  EXPECT_TRUE(machine.RunUntil(heats, 500));

  // A reading of 0 is taken as a broken sensor and not as a cold dryer, which would be heated on
  // and on.
  machine.Do("set dryer 0");
  EXPECT_TRUE(machine.AwaitError(errorDryer, dryerTemperatureSensor, 500));
}

TEST(Vx3, APlainDryerHangsOnTheRelay) {
  TestMachine machine(vx3);
  Parm("Options.EnableDryer").SetInt(1);
  ASSERT_TRUE(machine.Start());
  Plotter.dryer.power = 95;
  Plotter.dryer.stopDelay = 0;
  Plotter.dryer.request = 1;
  // The output of the inverter is read directly, since in this fitting the dryer is switched by
  // that relay.
  EXPECT_TRUE(machine.RunUntil([&] { return machine.plant.device<sim::Inverter>("14").output(1); }, 1700));
}

}  // namespace
