/*
 * Runs external rolls against a simulated machine: driven rolls that the program turns by their
 * dancers, linked rolls whose PLCs are told how the belt moves, and watched rolls that merely
 * report a status. Apart from a plain calculation of speeds, a test builds a TestMachine, sets
 * parameters, starts it, and then provokes a situation by a simulator command, a key or a reported
 * status. What counts is what the simulated belt, dancers and outputs do next, along with errors
 * and warnings. Job state and roll directions are globals shared with the program, so the
 * DrivenRolls fixture puts the job's part of them back.
 */
#include "machine/units/rolls/external_rolls.h"

#include <gmock/gmock.h>

#include <thread>

#include "../feeding.h"
#include "frameworklib/automation/bus/bus_errors.h"
#include "machine/commands/modes.h"
#include "machine/measures.h"
#include "model/codes/machine_errors.h"
#include "model/codes/machine_keys.h"
#include "model/parameters.h"
#include "model/words/job_state.h"
#include "model/words/warnings.h"
#include "simulation/bus/pace.h"
#include "simulation/devices/boards/plain_node.h"

namespace {

using testing::Contains;

// The dancers to watch when the external rolls are driven. With linked rolls, only the machine's
// own unwinder is passed to FeedsAMetre.
const std::vector<std::string> dancers = {"unwinder", "external_unwinder", "external_winder"};
// All three values have 0x80 set; ready adds 0x20, and inEmergency adds 0x40 to ready. An alarm
// therefore still carries the bit that tells ready from notReady.
constexpr int ready = 0xa0, notReady = 0x80, inEmergency = 0xe0;

// Sets a status input of the node at 0:16 and lets the machine run on, so that the program can
// read it before the caller checks anything. Dev4 carries the unwinder's status and Dev5 the
// winder's.
void Report(TestMachine& machine, const char* unit, int status) {
  machine.plant.device<sim::PlainNode>("0:16").set_input(unit, status);
  machine.RunFor(100);
}

TEST(ExternalRollSpeed, FollowsTheDiameter) {
  RollUnit roll;
  roll.gearRatio = 28;
  roll.diameter.Calibrate(100, 0, 200, 100);
  // At 300 mm and 150 mm/s the roll makes 150 / (300 * pi) * 60 = 9.55 turns a minute, times the
  // gear of 28 about 267, with the sign of the speed. A diameter of zero or less has to give a
  // standing roll with a finite acceleration, not a division by zero.
  for (const auto& [diameter, rpm, acceleration] :
       {std::array{300, -267, 891}, {0, 0, 3613}, {-50, 0, 3613}}) {
    roll.diameter.SetValue(diameter);
    EXPECT_EQ(EXTROLL_SpeedToRpm(-150, roll).rpm, rpm);
    EXPECT_EQ(EXTROLL_SpeedToRpm(-150, roll).acceleration, acceleration);
  }
}

/// Both links are told that the media moves forward.
bool FollowsAFeedByLinks(TestMachine& machine) {
  Parm("Options.EnableDryer").SetInt(0);  // its link has the same outputs
  if (!machine.StartAndHome() || !Feed(feedingForward)) return false;
  machine.RunFor(3000);
  return machine.IsOn("winder_link.forward") && machine.IsOn("unwinder_link.forward");
}

// The parameter is the number of the machine's model; each test adds the variant of rolls that it
// needs.
class ExternalRollsOf : public testing::TestWithParam<int> {};
INSTANTIATE_TEST_SUITE_P(, ExternalRollsOf, testing::Values(12, 13));

TEST_P(ExternalRollsOf, DrivenOnesFollowEachFeed) {
  TestMachine machine({GetParam(), sim::Variant::external_rolls});
  ASSERT_TRUE(machine.StartAndHome());
  EXPECT_FALSE(HasMachineWarning(warningUnwinderNotReady | warningWinderNotReady));
  // The second feed starts from whatever the first has left behind: dancer positions, measured
  // diameters and the mode of the rolls.
  for (int feed = 0; feed < 2; ++feed) {
    ASSERT_TRUE(FeedsAMetre(machine, dancers));
    machine.RunFor(6000);
  }
}

TEST_P(ExternalRollsOf, LinkedOnesAreToldHowTheMediaMoves) {
  TestMachine machine({GetParam(), sim::Variant::roll_links});
  Parm("Options.EnableDryer").SetInt(0);  // its link has the same outputs
  ASSERT_TRUE(machine.StartAndHome());
  ASSERT_TRUE(FeedsAMetre(machine, {"unwinder"}));
  ASSERT_TRUE(Feed(feedingForward));
  machine.RunFor(3000);
  for (const std::string link : {"unwinder_link", "winder_link"}) {
    // The links get the belt's actual speed, within 2, and exactly one of the two direction
    // outputs may be on.
    EXPECT_NEAR(machine.Value(link + ".speed"), machine.Value("belt.speed"), 2);
    EXPECT_TRUE(machine.IsOn(link + ".forward") && !machine.IsOn(link + ".backward"));
  }
}

// The PLCs refuse requests while the media moves, so the outputs have to drop without a stop order
// being accepted. The belt must stop too, or it would pull at rolls that nobody controls.
TEST(LinkedRolls, DoNotRunOnWhenTheirPlcsRefuseEverything) {
  const std::string links[] = {"unwinder_link", "winder_link"};
  TestMachine machine({13, sim::Variant::roll_links});
  ASSERT_TRUE(FollowsAFeedByLinks(machine));

  for (const char* line : {"fail 54 4", "fail 55 4"}) machine.Do(line);
  for (const int plc : {54, 55}) EXPECT_TRUE(machine.AwaitError(accModbusUnknown, plc, 5000));
  EXPECT_TRUE(machine.RunUntil([&] { return machine.Value("belt.speed") == 0; }, 3000));
  for (const std::string& link : links) {
    EXPECT_TRUE(machine.RunUntil([&] { return !machine.IsOn(link + ".forward"); }, 3000)) << link;
  }

  // Takes the failure back. The rolls must not start again by an order from before the failure, so
  // outputs and speeds are checked once more after a while.
  for (const char* line : {"fail 54 0", "fail 55 0"}) machine.Do(line);
  machine.RunFor(3000);
  for (const std::string& link : links) {
    EXPECT_FALSE(machine.IsOn(link + ".forward")) << link;
    EXPECT_EQ(machine.Value(link + ".speed"), 0) << link;
  }
}

TEST(LinkedRolls, StopWithTheWebAlthoughTheirPlcLeavesARequestUnanswered) {
  TestMachine machine({13, sim::Variant::roll_links});
  ASSERT_TRUE(FollowsAFeedByLinks(machine));
  // Shared, because the simulated PLC's handler changes it while the test polls it.
  plat::Shared<bool> isToDrop = true;
  machine.plant.plc("55").on_request([&](const sim::Bytes&, sim::Bytes& answer) {
    // The exchange lets just the first request go unanswered; later ones find false and keep their
    // answers.
    if (isToDrop.exchange(false)) answer.clear();
  });
  // The stop is sent only after a request has really been dropped, otherwise the test could pass
  // without the situation it is about.
  ASSERT_TRUE(machine.RunUntil([&] { return !isToDrop; }, 1500));
  Feed(feedingStopped);
  EXPECT_TRUE(machine.RunUntil([&] { return !machine.IsOn("winder_link.forward"); }, 2000));
  machine.RunFor(8000);  // without an error
  // The handler refers to isToDrop, which is destroyed before the machine because it was declared
  // after it. Without this line the PLC could call into a dead variable while the machine shuts
  // down.
  machine.plant.plc("55").on_request({});
}

TEST(LinkedRolls, AreToldToStandWhenTheMachineEndsAlthoughTheirPlcsAreSlow) {
  // Declared before the machine, so that the slow scan is in force when the machine is built and
  // lasts until it is gone.
  const sim::PaceOverride pace({.scan = 300});
  TestMachine machine({13, sim::Variant::roll_links});
  ASSERT_TRUE(FollowsAFeedByLinks(machine));
  machine.Stop();
  // Checked straight after Stop, without running on: the order to stand must have arrived by the
  // time Stop returns.
  EXPECT_FALSE(machine.IsOn("winder_link.forward") || machine.IsOn("unwinder_link.forward"));
}

TEST(LinkedRolls, AreToldToStandWhenAGatewayIsLost) {
  TestMachine machine({13, sim::Variant::roll_links});
  ASSERT_TRUE(FollowsAFeedByLinks(machine));
  machine.Do("unplug gateway1");
  EXPECT_TRUE(machine.AwaitError(accGatewayLost));
  // The outputs get a little time after the error is known, since the error and the fall of the
  // outputs need not coincide.
  machine.RunFor(300);
  EXPECT_FALSE(machine.IsOn("winder_link.forward") || machine.IsOn("unwinder_link.forward"));
}

TEST(WatchedRolls, WarnAndStopTheCarriage) {
  TestMachine machine(13);
  // The types are set before the start, and the machine has no variant with external rolls: what
  // the program knows of them comes from the status inputs alone.
  Parm("Options.ExternalUnwinderType").SetInt(externalRollWatched);
  Parm("Options.ExternalWinderType").SetInt(externalRollWatched);
  ASSERT_TRUE(machine.StartAndHome());
  EXPECT_FALSE(HasMachineWarning(warningUnwinderNotReady | warningWinderNotReady)) << "they do not report";
  // A speed step for a winder that is only watched must raise no warning, as the masked comparison
  // below shows.
  EXTWINDER_SpeedControl(machine.plotter, ExtRollStep::searchSetPoint);
  Report(machine, "Dev4", notReady);
  // Comparing the masked word checks both flags at once: the unwinder's is set and the winder's is
  // not.
  EXPECT_EQ(MachineWarnings & (warningUnwinderNotReady | warningWinderNotReady), warningUnwinderNotReady);

  ASSERT_TRUE(CTRL_Execute(CMD_SET_CAPPING | commandWait, cappingOpen));
  // Sent without commandWait, so that the carriage is still on its way when the winder reports its
  // emergency.
  CTRL_Execute(CMD_X_POSITION, 400'000, moveAbsolute, 300);
  machine.RunFor(1500);
  Report(machine, "Dev5", inEmergency);
  EXPECT_TRUE(machine.RunUntil([&] { return machine.Value("x.speed") == 0; }, 2000));
  machine.RunFor(500);  // until the program has noticed that the carriage was stopped
  // The stop may or may not have produced an error, but one of another code fails the test.
  for (const TWFerrorEvent& error : machine.TakeErrors()) EXPECT_EQ(error.code, errorSafetyController);
  Report(machine, "Dev5", ready);
  // The failure warning outlasts the return to ready for a while: it is still set after the time
  // that Report runs, and gone 1000 later.
  EXPECT_TRUE(HasMachineWarning(warningWinderFailure));
  machine.RunFor(1000);
  EXPECT_FALSE(HasMachineWarning(warningWinderFailure));
}

// Driven external rolls on model 13. The fixture builds the machine but leaves starting it to each
// test, so that parameters and roll directions can be set before.
class DrivenRolls : public testing::Test {
 protected:
  // The job's state is global and would leak into the next test. The body runs before the machine
  // is destroyed, so the shutdown already finds no job.
  ~DrivenRolls() override {
    JobState = JobStateCode::idle;
    CurrentJob.isAtWork = false;
  }
  /// In %, as the program counts.
  double Dancer(const std::string& roll) const {
    // The dancer's way of 500 mm becomes 100 to 0 %, so a low reading in mm is a tight web: 200 mm
    // gives 60 %, 350 mm gives 30 %, and 495 mm gives 1 %.
    return 100 - machine.Value("external_" + roll + ".dancer") / 5;
  }

  // Gives both rolls the same step, the unwinder first, in place of the job that would do so while
  // printing.
  void Step(ExtRollStep step) {
    EXTUNWINDER_SpeedControl(machine.plotter, step);
    EXTWINDER_SpeedControl(machine.plotter, step);
  }
  // Puts the machine in the state of a running job before it asks for the rolls, so that the
  // request counts as the job's. Returns whether the rolls have reached automatic mode.
  [[nodiscard]] static bool TakenByJob() {
    CTRL_EnterRemoteMode();
    JobState = JobStateCode::printing;
    CurrentJob.isAtWork = true;
    return SetRolls(rollsAutomatic);
  }

  TestMachine machine{{13, sim::Variant::external_rolls}};
};

TEST_F(DrivenRolls, AKeyTeachesTheDirectionAndDoesNotOverstretch) {
  // Zero stands for an unknown direction. The winder is not ready until a key has taught it.
  Plotter.extWinder.rollDirection = 0;
  Parm("Motion.Carriage.PrintingWidth").SetInt(2301);  // takes rolls of up to 700 mm
  ASSERT_TRUE(machine.Start());
  EXPECT_TRUE(HasMachineWarning(warningWinderNotReady));
  machine.Do("set key.external_winder_reverse 1");
  machine.RunFor(5000);
  EXPECT_EQ(Plotter.extWinder.rollDirection, 1);
  EXPECT_FALSE(HasMachineWarning(warningWinderNotReady));
  // The key is still held here. The winder has stopped pulling at 69 %, which is about 155 mm,
  // instead of following the key to the dancer's limit.
  EXPECT_NEAR(Dancer("winder"), 69, 3);

  machine.Do("set key.external_winder_reverse 0");
  machine.RunFor(6000);
  // The direction is logged once, however long the key was held.
  EXPECT_THAT(machine.Logged("TW Ex WinderRollDirection=1"), testing::SizeIs(1));

  // 720 is just above the 700 mm that the printing width allows.
  machine.Do("set external_winder.diameter 720");
  EXPECT_TRUE(machine.RunUntil([] { return HasMachineWarning(warningWinderMaxDiameter); }, 500));
}

TEST_F(DrivenRolls, AHeldKeyTurnsNothingOnceAnotherDriveHasFailed) {
  const auto turns = [&] {
    const double before = machine.Value("external_winder");
    machine.RunFor(500);
    return machine.Value("external_winder") != before;
  };
  ASSERT_TRUE(machine.Start());
  machine.RunFor(300);
  machine.Do("set key.external_winder_forward 1");
  machine.RunFor(300);
  // Shows first that the held key does turn the roll; otherwise the standstill below would prove
  // nothing.
  EXPECT_TRUE(turns());
  machine.Do("fail 0:11 A320");  // the cycle notices this before it comes to the roll
  machine.RunFor(1500);
  EXPECT_FALSE(turns());
  machine.TakeErrors();
}

TEST_F(DrivenRolls, AChangeOfModeEndsWhenBothHaveMadeIt) {
  ASSERT_TRUE(machine.StartAndHome());
  for (int round = 0; round < 2; ++round) {
    // 200 mm is 60 %, twice the unwinder's set point of 30 %, which gives the search real work to
    // do.
    machine.Do("set external_unwinder.dancer 200");
    machine.RunFor(200);  // until its drive has told
    ASSERT_TRUE(SetRolls(rollsAutomatic));
    // Nothing runs between the switch and these checks, so SetRolls may return only when both
    // dancers are at their set points.
    EXPECT_NEAR(Dancer("unwinder"), 30, 4);
    EXPECT_NEAR(Dancer("winder"), 65, 4);
    // The winder has lost its media, and is idle when the mode ends.
    if (round == 1) machine.Do("set external_winder.dancer 499");
    machine.RunFor(6000);
    ASSERT_TRUE(SetRolls(rollsManual));
  }
}

TEST_F(DrivenRolls, ASearchThatTakesTooLongIsGivenUp) {
  ASSERT_TRUE(machine.StartAndHome());
  machine.plotter.extUnwinder.gearRatio = 1;  // far too slow
  BreakSearchOff(machine, {&machine.plotter.extUnwinder, &machine.plotter.extWinder});
  EXPECT_FALSE(SetRolls(rollsAutomatic));
  // The search is over when SetRolls returns, so its error must be there almost at once.
  EXPECT_TRUE(machine.AwaitError(errorUnwinder, rollSetpointSearchTimeout, 100));
  EXPECT_THAT(machine.TakePanelCommands(), Contains(keyMediaStop));
  // A search that was given up must not leave the roll in automatic mode, where it would go on
  // turning.
  EXPECT_FALSE(machine.plotter.extUnwinder.EnableAutoMode);
}

TEST_F(DrivenRolls, AKeyLeavesTheRollToAFeedWhoseBeltStillStands) {
  // The washer is up from the start, which puts a span between the feed's order and the belt's
  // first movement. The presses below fall into that span.
  Parm("Status.Washer").SetInt(1);
  ASSERT_TRUE(machine.StartAndHome());
  const double before = machine.Value("external_winder");
  CurrentJob.isAtWork = true;
  machine.RunFor(100);
  Press(machine, "external_winder_forward", 300);
  EXPECT_EQ(machine.Value("external_winder"), before) << "the job has not asked for the rolls yet";
  CurrentJob.isAtWork = false;

  plat::Shared<bool> hasBegun = false;
  std::jthread feed([&] {
    // The feed runs on its own thread, so it gets a mandate of its own for as long as it lasts.
    const TWFmandate::Scope scope{TWFmandate()};
    hasBegun = Feed(feedingForward);
  });
  // From here on the media counts as fed although the belt still stands; the key must already
  // leave the winder alone.
  ASSERT_TRUE(machine.RunUntil([] { return MediaIsFed(); }));
  Press(machine, "external_winder_forward", 300);
  EXPECT_EQ(machine.Value("external_winder"), before) << "the washer still rises";
  ASSERT_TRUE(machine.RunUntil([&] {
    return machine.plotter.extWinderManager.state.GetState<ExtRollManager::State>() ==
           ExtRollManager::State::automatic;
  }));
  // Proves that the next press comes between the rolls' switch to automatic and the belt's start.
  // It must not throw the winder out of the mode that the feed relies on.
  EXPECT_FALSE(machine.plotter.YAxis.Axis().IsJogging());
  Press(machine, "external_winder_forward", 300);
  EXPECT_TRUE(machine.RunUntil([&] { return hasBegun.load(); }));
  EXPECT_TRUE(machine.plotter.extWinder.EnableAutoMode);
}

TEST_F(DrivenRolls, AWrongDirectionIsForgottenBeforeTheSearchTearsTheWeb) {
  ASSERT_TRUE(machine.StartAndHome());
  Plotter.extUnwinder.rollDirection = -1;
  EXPECT_FALSE(SetRolls(rollsAutomatic));
  EXPECT_TRUE(machine.AwaitError(errorUnwinder, rollSetpointSearchTimeout, 100));
  // Zero again, not turned round: the direction counts as unknown until it is taught anew. The
  // dancer, still above 20 mm, shows that the search gave up in time.
  EXPECT_EQ(Plotter.extUnwinder.rollDirection, 0);
  machine.RunFor(1000);
  EXPECT_GT(machine.Value("external_unwinder.dancer"), 20);
}

TEST_F(DrivenRolls, FollowTheBeltThatGoesBackForTheWasher) {
  ASSERT_TRUE(machine.StartAndHome());
  Parm("Settings.Belt.WasherOverrun").SetInt(600);
  const double start = machine.Value("belt");
  // The command waits for the washer. When it returns, the belt must be back within 1 mm of its
  // start, in spite of the overrun of 600.
  EXPECT_TRUE(CTRL_Execute(CMD_WASHER | commandWait, 1));
  EXPECT_TRUE(machine.IsOn("washer.up"));
  EXPECT_NEAR(machine.Value("belt"), start, 1);
}

TEST_F(DrivenRolls, ATightDancerStopsTheBelt) {
  ASSERT_TRUE(machine.StartAndHome());
  ASSERT_TRUE(Feed(feedingForward));
  machine.RunFor(2000);
  // 40 mm is 92 %, a web far too tight.
  machine.Do("set external_unwinder.dancer 40");
  EXPECT_TRUE(machine.AwaitError(errorUnwinder, rollUpperLimit, 500));
  EXPECT_TRUE(machine.RunUntil([&] { return machine.Value("belt.speed") == 0; }, 1000));
  EXPECT_THAT(machine.TakePanelCommands(), Contains(keyMediaStop));
}

TEST_F(DrivenRolls, AnAlarmOfTheUnwinderStopsTheBeltWhileItsKeyMakesTheBeltFaster) {
  ASSERT_TRUE(machine.StartAndHome());
  ASSERT_TRUE(Feed(feedingForward));
  machine.Do("set key.external_unwinder_forward 1");
  machine.RunFor(1000);
  // The belt has to be running with the key held, so that the stop below is the alarm's doing. The
  // key stays down: the alarm has to win over it.
  EXPECT_GT(machine.Value("belt.speed"), 0);
  Report(machine, "Dev4", inEmergency);
  EXPECT_TRUE(machine.RunUntil([&] { return machine.Value("belt.speed") == 0; }, 2000));
}

TEST_P(ExternalRollsOf, NoFeedTearsTheWebOfARollThatDoesNotFollow) {
  TestMachine machine({GetParam(), sim::Variant::external_rolls});
  Plotter.extUnwinder.rollDirection = Plotter.extWinder.rollDirection = 0;
  ASSERT_TRUE(machine.StartAndHome());
  // Feeds until the belt has gone 900 mm or the time is up, then stops, and returns the distance
  // without its sign. The results are ignored because a feed against a tight web may be refused or
  // broken off, and the distance tells enough.
  const auto feed = [&](FeedDirection direction) {
    const double start = machine.Value("belt");
    std::ignore = Feed(direction);
    std::ignore = machine.RunUntil([&] { return std::abs(machine.Value("belt") - start) > 900; }, 30'000);
    std::ignore = Feed(feedingStopped);
    return std::abs(machine.Value("belt") - start);
  };
  // The order matters: each direction is fed twice, so the first feed tightens one web and the
  // second finds it tight. Going forward also leaves the slack that the reverse feed then uses up.
  for (const FeedDirection direction : {feedingForward, feedingReverse}) {
    EXPECT_GT(feed(direction), 300) << "the web of the other roll is tight, and gets slack";
    EXPECT_LT(feed(direction), 1) << "the web is still tight";
  }
}

TEST_F(DrivenRolls, TheyStopBeforeTheirDancersLimitsInEachPrint) {
  ASSERT_TRUE(machine.StartAndHome());
  AverageProductionSpeed.Set(0.1F);
  for (int print = 0; print < 2; ++print) {
    ASSERT_TRUE(TakenByJob());
    Step(ExtRollStep::prepare);
    for (int advance = 0; advance < 2; ++advance) {
      // Repeated updates without any movement of the belt must not add up. The dancers go a little
      // beyond the set points of 30 and 65 %, to 25 and 75 %, and stay there.
      Step(ExtRollStep::update);
      machine.RunFor(5000);  // the belt stands
      EXPECT_NEAR(Dancer("unwinder"), 25, 5);
      EXPECT_NEAR(Dancer("winder"), 75, 5);
    }
    // The rolls are told to stand before the mode is given back, and the next print has to start
    // from there in the same way.
    Step(ExtRollStep::zeroSpeed);
    ASSERT_TRUE(SetRolls(rollsManual));
  }
}

TEST_F(DrivenRolls, TheyFollowAJobUntilTheMediaEnds) {
  ASSERT_TRUE(machine.StartAndHome());
  ASSERT_TRUE(TakenByJob());
  Step(ExtRollStep::searchSetPoint);
  Step(ExtRollStep::prepare);
  AverageProductionSpeed.Set(0.04F);
  for (int pass = 0; pass < 12; ++pass) {
    // The update comes before each move, so that the rolls are prepared when the belt begins to
    // pull. Twelve passes of 80 mm make 960 mm.
    Step(ExtRollStep::update);
    ASSERT_TRUE(CTRL_Execute(CMD_Y_POSITION | commandWait, YCounts(80), moveRelative, 1000));
    machine.RunFor(1400);
    EXPECT_NEAR(Dancer("unwinder"), 30, 12);
    EXPECT_NEAR(Dancer("winder"), 65, 14);
  }

  // 495 mm is 1 %, a dancer without any tension, which is taken for the end of the media and ends
  // remote mode.
  machine.Do("set external_unwinder.dancer 495");
  machine.RunFor(500);
  EXPECT_FALSE(CTRL_IsRemoteMode());
  EXPECT_TRUE(HasMachineWarning(warningMediaEnd) && HasMachineWarning(warningUnwinderNotReady));
}

}  // namespace
