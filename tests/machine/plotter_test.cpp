/*
 * Runs the machine's controller against a simulated machine and compares what it does with values
 * read from that simulation. Some cases report a belt fold and follow the height of the heads,
 * some call a single calculation with chosen numbers, and others start with a switch or option
 * that changes what is controlled. TestMachine advances the simulation, so a state is reached with
 * RunUntil or RunFor before it is checked. The cases use the global Plotter and machine.plotter as
 * one shared state.
 */
#include <gmock/gmock.h>

#include <numbers>

#include "frameworklib/core/exchange/share.h"
#include "machine/commands/commands.h"
#include "machine/measures.h"
#include "model/codes/machine_errors.h"
#include "model/parameters.h"
#include "model/words/machine_state.h"
#include "support/eventually.h"
#include "support/test_machine.h"

using testing::HasSubstr;
using testing::SizeIs;

namespace {

/// Where the height is an axis of the motion unit, one of a motor board, and that of two drives.
class FoldOnModel : public testing::TestWithParam<int> {};
INSTANTIATE_TEST_SUITE_P(, FoldOnModel, testing::Values(5, 11, 12));

TEST_P(FoldOnModel, LiftsTheHeadsAndIsPassedOn) {
  TestMachine machine(GetParam());
  ASSERT_TRUE(machine.StartAndHome());
  const double carriage = machine.Value("x");
  TWFauto_ReportBusError(errorFold, foldOnBelt, 0, 0, {});
  const std::vector<TWFerrorEvent> errors = machine.TakeErrors();
  ASSERT_THAT(errors, SizeIs(1));
  EXPECT_THAT(errors[0].text, HasSubstr("<Fold detected on belt>"));
  // Wiping lies at -3 mm.
  EXPECT_TRUE(machine.RunUntil([&] { return std::abs(machine.Value("z") - 1) < 0.1; }, 10'000))
      << machine.Value("z");
  EXPECT_NEAR(machine.Value("x"), carriage, 0.1);
}

TEST_P(FoldOnModel, LowersNoHeadsThatAreHigher) {
  TestMachine machine(GetParam());
  ASSERT_TRUE(machine.StartAndHome());
  ASSERT_TRUE(CTRL_Execute(CMD_SET_CAPPING | commandWait, cappingOpen));
  for (const bool isBeingLowered : {false, true}) {
    // Wiping lies at -3 mm, so this puts the heads at 9 mm, well above the 1 mm to which a fold
    // lifts them.
    ASSERT_TRUE(CTRL_Execute(CMD_Z_POSITION | commandWait, AboveWiping(12)));
    if (isBeingLowered) {
      // Without commandWait the call leaves the move under way, so the fold arrives while the
      // heads pass 8 mm on their way down.
      CTRL_Execute(CMD_Z_POSITION, AboveWiping(travelHeight));
      ASSERT_TRUE(machine.RunUntil([&] { return machine.Value("z") < 8; }, 20'000));
    }
    const double height = machine.Value("z");
    double lowest = height;
    machine.Watch([&] { lowest = std::min(lowest, machine.Value("z")); });
    TWFauto_ReportBusError(errorFold, foldOnBelt, 0, 0, {});
    machine.RunFor(5000);
    // The watcher refers to `lowest`, which ends with this round of the loop, so it has to be
    // removed here.
    machine.Watch({});
    EXPECT_GT(machine.Value("z"), height - 0.5) << isBeingLowered;
    constexpr int motionUnit = 5;  // it ends a move that it has begun
    if (GetParam() != motionUnit) {
      EXPECT_GT(lowest, height - 2) << isBeingLowered;
    }
    machine.TakeErrors();
    machine.CloseErrorBox();
  }
}

TEST(Plotter, FoldThresholdsFollowTheHeight) {
  TestMachine machine(12);
  Parm("Motion.Belt.FoldSensorRes").SetInt(1000);
  Parm("Motion.Belt.FoldSensorAbortOffset").SetInt(30000);
  Parm("Motion.Belt.FoldSensorPauseOffset").SetInt(20000);
  constexpr struct {
    // Both thresholds fall by 1000 per mm, the resolution set above: 28000 - 5 * 1000 = 23000 for
    // the pause at 5 mm. They stop at 0, as for the abort at 20 mm, where 17700 - 20000 would be
    // negative. Below the belt both are 0.
    double height;  ///< mm above the belt
    int pause, abort;
  } cases[] = {{-0.2, 0, 0}, {0, 28000, 17700}, {5, 23000, 12700}, {20, 8000, 0}, {40, 0, 0}};
  for (const auto& [height, pause, abort] : cases) {
    Plotter.ZEncoderPosition = AboveBelt(height);
    machine.plotter.UpdateFoldThresholds();
    EXPECT_NEAR(Plotter.fold.pauseThreshold, pause, 1) << height;
    EXPECT_NEAR(Plotter.fold.abortThreshold, abort, 1) << height;
  }
}

TEST(Plotter, RollDiametersAreTheMeanOfTheLastSixteenSoundEstimates) {
  TestMachine machine(11);
  PLOTTER& plotter = machine.plotter;
  constexpr int countsPerTurn = 1'000'000;
  plotter.belt.motorMaxSpeed = 3000;
  plotter.belt.rollerDiameter = 100;
  plotter.belt.gearRatio = 20;
  for (RollUnit* roll : {&plotter.unwinder, &plotter.winder}) {
    roll->countsPerRevolution = countsPerTurn;
    roll->maxSpeed = 1500;
    roll->gearRatio = 30;
  }
  const auto estimate = [&](double diameter, double length = 50) {
    // The counts that a roll of this diameter turns while `length` mm of media pass: 50 / (300.5 *
    // pi) of a turn is about 52963 counts.
    const auto delta = static_cast<int>(length / (diameter * std::numbers::pi) * countsPerTurn);
    plotter.UpdateRollDiameters(length, delta, delta);
    EXPECT_EQ(plotter.unwinder.diameter.GetValue(), plotter.winder.diameter.GetValue());
    return plotter.winder.diameter.GetValue();
  };
  EXPECT_EQ(estimate(300.5), 300);
  // Belt and roll reach the same surface speed here: 3000 / 20 * 100 equals 1500 / 30 * 300, both
  // times pi. The gain is therefore 1, with the opposite sign for the winder.
  EXPECT_DOUBLE_EQ(plotter.unwinder.feedForwardGain, 1);
  EXPECT_DOUBLE_EQ(plotter.winder.feedForwardGain, -1);
  // A diameter of 69 or 551 and a length of only 4 mm give no sound estimate, so the mean stays as
  // it was.
  EXPECT_EQ(estimate(69), 300);
  EXPECT_EQ(estimate(551), 300);
  EXPECT_EQ(estimate(100, 4), 300);
  // The mean of 300.5 and 100.5 is 200.5, of which the whole part is returned.
  EXPECT_EQ(estimate(100.5), 200);
  for (int i = 0; i < 14; ++i) estimate(100.5);
  // Fifteen estimates of 100.5 have joined the first one, which fills the sixteen places. This one
  // pushes 300.5 out, and the mean drops to 100.5.
  EXPECT_EQ(estimate(100.5), 100);

  // A new roll.
  plotter.unwinder.diameter.SetValue(0);
  plotter.winder.diameter.SetValue(0);
  // A diameter of 0 makes the roll forget its estimates, otherwise the many values of 100.5 would
  // pull this mean far below 400.
  EXPECT_EQ(estimate(400.5), 400);
}

TEST(Plotter, WithoutBusesThePressureTanksAreFull) {
  TestMachine machine(11, "-debug_auto");
  ASSERT_TRUE(machine.Start());
  EXPECT_TRUE(machine.AwaitError(errorPhases)) << "no input is on";
  EXPECT_NEAR(machine.plotter.pmu.positiveTank.GetValue(), 4501, 2);
  EXPECT_NEAR(machine.plotter.pmu.negativeTank.GetValue(), 800, 2);
}

TEST(Plotter, InTheTestOfThePumpsAllRunAsTheFirst) {
  TestMachine machine(11, "-test_pump");
  ASSERT_TRUE(machine.Start());
  machine.Do("set tank.1 30");
  // Only the first tank was lowered, yet the eighth has to fill, because its pump follows the
  // first tank.
  EXPECT_TRUE(machine.RunUntil([&] { return machine.Value("tank.8") > 62; }));
}

TEST(Plotter, EachInkOfAUvMachineHasItsHeater) {
  TestMachine machine({11, sim::Variant::uv_heaters});
  ASSERT_TRUE(machine.Start());
  machine.plotter.ink.heaterSetPoint[5].SetValue(45);
  EXPECT_TRUE(machine.RunUntil([&] { return machine.plotter.ink.heaterTemperature[5].GetValue() > 30; }));
  // The simulation counts the heaters from 1, so index 5 is ink_heater.6.
  EXPECT_GT(machine.Value("ink_heater.6"), 30);
  EXPECT_LT(machine.Value("ink_heater.2"), 30);
}

TEST(Plotter, TheDryerProgramIsRunAtEachStartAndLinkedOnce) {
  const ReservedPort port;
  const plat::SettingOverride dryerPort("port.51668", std::to_string(port.number()));
  static TWFvar<short> temperature;
  TestMachine machine(11, "-no_ctrl");
  TWFshare dryer;
  TWFshare::ExportVariable("Temp3", temperature, false);
  // The server has to listen before the machine starts and links to it.
  ASSERT_TRUE(dryer.StartServer(2));
  Parm("Options.EnableDryer").SetInt(dryerProgram);
  ASSERT_TRUE(machine.Start());
  const TWFsocket* const link = machine.plotter.dryerProgram.link;
  ASSERT_TRUE(machine.Restart());

  // The same pointer after the restart shows that the link was kept, while the program itself was
  // launched a second time.
  EXPECT_EQ(machine.plotter.dryerProgram.link, link);
  EXPECT_THAT(machine.Logged("ShellCommand BRISK-K"), SizeIs(2));
  temperature.Set(1234);
  EXPECT_TRUE(Eventually([&] { return machine.plotter.dryerProgram.Temp[2].Value() == 1234; }));
}

}  // namespace
