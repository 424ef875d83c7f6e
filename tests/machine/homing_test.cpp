/*
 * Homes whole simulated machines of several models and checks how the homing ends when an axis is
 * jammed, switched off, broken or interrupted. A test usually starts the machine, brings in one
 * fault and calls Home(). Where it must act in the middle, it starts the homing thread itself and
 * waits for an output such as the X power. Then it compares the machine state, carriage position,
 * capping or reported errors, and often homes again to show that the machine recovers. The last
 * test calibrates the carriage speed on a homed machine.
 */
#include <gmock/gmock.h>

#include <algorithm>

#include "feeding.h"
#include "frameworklib/automation/driver/driver_errors.h"
#include "machine/commands/commands.h"
#include "machine/commands/measuring/speed_calibration.h"
#include "machine/commands/modes.h"
#include "machine/commands/startup.h"
#include "machine/measures.h"
#include "model/codes/machine_errors.h"
#include "model/parameters.h"
#include "model/words/machine_state.h"
#include "model/words/plotter_words.h"
#include "simulation/devices/legacy/motion_unit.h"
#include "support/test_machine.h"

using testing::IsEmpty;
using testing::SizeIs;

namespace {

TEST(Homing, AJammedZAxisKeepsTheCarriageWhereItIs) {
  TestMachine machine(11);
  ASSERT_TRUE(machine.Start());
  const double x = machine.Value("x");
  machine.Do("jam 0:10");
  EXPECT_FALSE(machine.Home());
  EXPECT_EQ(MachineState, MachineStateCode::initializationRequired);
  // Exactly equal: with Z stuck, the carriage may not move even a little.
  EXPECT_EQ(machine.Value("x"), x);
  EXPECT_THAT(machine.TakeErrors(), SizeIs(1));

  machine.Do("unjam 0:10");
  machine.CloseErrorBox();
  EXPECT_TRUE(machine.Home());
}

class HomingWithoutZ : public testing::TestWithParam<std::pair<int, SwitchedOffZ>> {};
INSTANTIATE_TEST_SUITE_P(, HomingWithoutZ,
                         testing::Values(std::pair(11, xWithoutCarriageBoard), std::pair(12, xWithoutZDrive),
                                         std::pair(13, xWithoutZDrive)));

TEST_P(HomingWithoutZ, LeavesTheCarriageInItsCappingAndTellsWhatIsOff) {
  const auto& [model, device] = GetParam();
  TestMachine machine(model);
  Parm(device == xWithoutZDrive ? ParmHandle("Devices.Enable.Zaxis") : "Devices.Enable.Carriage_IOB183")
      .SetInt(0);
  ASSERT_TRUE(machine.Start());
  const double x = machine.Value("x");
  EXPECT_FALSE(machine.Home());
  EXPECT_TRUE(machine.AwaitError(errorXBlockedByZNotReady, device, 0));
  machine.CloseErrorBox();
  CTRL_Execute(CMD_X_JOG, true, 1);
  // The jog is refused with the same error, but with 0 as its detail and not the device that the
  // homing named.
  EXPECT_TRUE(machine.AwaitError(errorXBlockedByZNotReady, 0, 0));
  machine.RunFor(1000);
  EXPECT_EQ(machine.Value("x"), x);
}

TEST(Homing, WorksAtTheLowestJogSpeeds) {
  TestMachine machine(3);
  Parm("Motion.Carriage.JogSpeed").SetInt(1);
  Parm("Motion.Belt.JogSpeed").SetInt(0);
  EXPECT_TRUE(machine.StartAndHome());
}

TEST(Homing, AFoldAbortsIt) {
  TestMachine machine(3);
  ASSERT_TRUE(machine.Start());
  machine.Do("set fold 1");
  EXPECT_FALSE(machine.Home());
  EXPECT_TRUE(machine.AwaitError(errorHomingAbortedByFold, 0, 0));
  // The abort comes before the first command to the carriage, not during a move.
  EXPECT_THAT(machine.Logged("Executing CMD_X"), IsEmpty());
}

TEST(Homing, AnEmergencyEndsItForGoodAndKeepsTheState) {
  TestMachine machine(11);
  ASSERT_TRUE(machine.Start());
  CTRL_StartHomingThread();
  ASSERT_TRUE(machine.RunUntil([] { return Plotter.x.power != 0; }));
  // As the panel does for a button that is released before the homing gives its next command.
  CTRL_HandleError(nullptr);
  SetMachineState(MachineStateCode::emergency);
  // The error event is reset before the homing gives its next command. It must have noticed the
  // stop all the same, and neither move X nor replace the emergency with a state of its own.
  CTRL_ResetErrorEvent();
  ASSERT_TRUE(machine.RunUntil([&] { return !machine.plotter.MotionBusy; }));
  EXPECT_EQ(MachineState, MachineStateCode::emergency);
  EXPECT_THAT(machine.Logged("Executing CMD_X"), IsEmpty());

  SetMachineState(MachineStateCode::initializationRequired);
  EXPECT_TRUE(machine.Home());
}

/// Its pauses have the X motor under power or the brake of the heads released.
class HomingStoppedInAPause : public testing::TestWithParam<int> {};
INSTANTIATE_TEST_SUITE_P(, HomingStoppedInAPause, testing::Values(7, 11, 13));

TEST_P(HomingStoppedInAPause, EndsAtOnce) {
  const int model = GetParam();
  // The output that is on during the pause: the brake on model 11, the X power on 7 and 13. As a
  // reference it lets the lambdas below see the change.
  const TWFflag& output = model == 11 ? Plotter.z.brakeRelease : Plotter.x.power;
  const bool byCover = model == 7;  // which raises no error there
  TestMachine machine(model);
  ASSERT_TRUE(machine.Start());
  CTRL_StartHomingThread();
  ASSERT_TRUE(machine.RunUntil([&] { return output != 0; }));
  const TWFerrorEvent error;
  byCover ? machine.Do("set cover 1") : CTRL_HandleError(&error);
  // Both must hold within 300 ms: a homing that ended but left its output on would fail as well.
  EXPECT_TRUE(machine.RunUntil([&] { return output == 0 && !machine.plotter.MotionBusy; }, 300));
  EXPECT_EQ(MachineState, MachineStateCode::initializationRequired);

  if (byCover) machine.Do("set cover 0");
  machine.CloseErrorBox();
  EXPECT_TRUE(machine.Home());
}

TEST(Homing, TakesAwayAFaultThatTheReferenceOutlasts) {
  TestMachine machine(11);
  ASSERT_TRUE(machine.StartAndHome());
  machine.Do("fail 0:11 1300");
  ASSERT_TRUE(machine.AwaitError(errorStoWhilePowered));
  machine.CloseErrorBox();
  ASSERT_TRUE(machine.Home());
  // A successful homing alone would not show that the drive is usable again, so the carriage also
  // has to make a move, for which the capping is opened first.
  ASSERT_TRUE(CTRL_SetCapping(cappingOpen));
  EXPECT_TRUE(CTRL_Execute(CMD_X_POSITION | commandWait, 100'000, moveAbsolute, XJogSpeed()));
}

class HomingWithBrokenBelt : public testing::TestWithParam<std::pair<int, const char*>> {};
INSTANTIATE_TEST_SUITE_P(, HomingWithBrokenBelt,
                         testing::Values(std::pair(8, "12"), std::pair(11, "0:12"), std::pair(12, "0:12")));

TEST_P(HomingWithBrokenBelt, CapsTheHeadsAndTellsOfItAtItsEnd) {
  const auto& [model, belt] = GetParam();
  TestMachine machine(model);
  ASSERT_TRUE(machine.Start());
  Break(machine, belt);
  // A broken belt does not fail the homing: the machine becomes ready and the error is reported
  // beside that. What fails is the feed at the end of this test.
  EXPECT_TRUE(machine.Home());
  EXPECT_EQ(MachineState, MachineStateCode::ready);
  EXPECT_TRUE(machine.IsOn("capped"));
  EXPECT_TRUE(machine.AwaitError(errorDriverFault));
  machine.CloseErrorBox();
  EXPECT_TRUE(machine.Home()) << "with all references";
  EXPECT_TRUE(machine.AwaitError(errorDriverFault));
  machine.CloseErrorBox();
  EXPECT_FALSE(Feed(feedingForward));
  EXPECT_TRUE(machine.AwaitError(errorDriverFault));
}

TEST(Homing, ABrokenCarriageDriveIsNamed) {
  TestMachine machine(11);
  ASSERT_TRUE(machine.Start());
  Break(machine, "0:11");
  EXPECT_FALSE(machine.Home());
  EXPECT_TRUE(machine.AwaitError(errorDriverFault));
  EXPECT_THAT(machine.TakeErrors(), IsEmpty());
}

TEST(Homing, ABrokenMovingRollIsToldOfOnceTheHeadsAreCapped) {
  TestMachine machine(12);
  ASSERT_TRUE(machine.Start());
  Break(machine, "1:12");
  // Unlike a broken belt, a broken moving roll fails the homing, though the heads still have to
  // reach their capping.
  EXPECT_FALSE(machine.Home());
  EXPECT_TRUE(machine.IsOn("capped"));
  EXPECT_TRUE(machine.AwaitError(errorDriverFault));
  machine.CloseErrorBox();
  // From here the drive accepts a reset again, so the next homing must succeed without a restart
  // of the machine.
  machine.plant.device<sim::Drive>("1:12").ignore(sim::Drive::Demand::fault_reset, false);
  EXPECT_TRUE(machine.Home());
}

/// They may print onto thick media. `losesWiper`: in a homing before.
struct RaisedHeads {
  int model;
  bool losesWiper = false;
};
// GoogleTest builds the test names from this, so it may print only letters, digits and
// underscores: RaisedHeads{5, true} becomes 5LostWiper.
void PrintTo(const RaisedHeads& row, std::ostream* out) {
  *out << row.model << (row.losesWiper ? "LostWiper" : "");
}
class HomingOfRaisedHeads : public testing::TestWithParam<RaisedHeads> {};
INSTANTIATE_TEST_SUITE_P(, HomingOfRaisedHeads,
                         testing::Values(RaisedHeads{3}, RaisedHeads{5, true}, RaisedHeads{8},
                                         RaisedHeads{11}, RaisedHeads{12}, RaisedHeads{13}),
                         testing::PrintToStringParamName());

TEST_P(HomingOfRaisedHeads, LowersThemOnlyIntoTheCapping) {
  TestMachine machine(GetParam().model);
  ASSERT_TRUE(machine.StartAndHome());
  const double capping = machine.Value("x");
  ASSERT_TRUE(CTRL_SetCapping(cappingOpen));
  ASSERT_TRUE(CTRL_Execute(CMD_X_POSITION | commandWait, 100'000, moveAbsolute, XJogSpeed()));
  Parm("HeadGap").SetDouble(9, true);
  ASSERT_TRUE(CTRL_MoveToHeadGap());
  const double height = machine.Value("z");
  double lowest = height;
  // Used instead of Home(), because the height has to be sampled while the homing runs.
  const auto runUntilHomed = [&] {
    SetMachineState(MachineStateCode::initializing);
    CTRL_StartHomingThread();
    return machine.RunUntil([&] {
      // In the capping the heads may go down, so a height counts only while the carriage is more
      // than 1 beyond it. `lowest` starts at the raised height and can only fall, so the check at
      // the end finds a dip of more than 0.01.
      if (machine.Value("x") > capping + 1) lowest = std::min(lowest, machine.Value("z"));
      return !machine.plotter.MotionBusy;
    });
  };

  if (GetParam().losesWiper) {
    machine.Do("jam 103 wiper");
    machine.Do("fail 103 92");
    EXPECT_TRUE(machine.AwaitError(errorDriver));
    machine.RunFor(5000);
    machine.CloseErrorBox();
    EXPECT_TRUE(CTRL_HasLostWiper());
    // Only the loss is to remain: the wiper can move again when the homing begins.
    machine.Do("unjam 103 wiper");
  }
  ASSERT_TRUE(runUntilHomed());
  EXPECT_EQ(MachineState, MachineStateCode::ready);
  EXPECT_TRUE(machine.IsOn("capped"));
  EXPECT_NEAR(lowest, height, 0.01);
}

TEST(Homing, LeavesWhoeverHasGoneToMaintenanceThere) {
  TestMachine machine(11);
  ASSERT_TRUE(machine.Start());
  CTRL_StartHomingThread();
  ASSERT_TRUE(machine.RunUntil([] { return Plotter.x.power != 0; }));
  SetMachineState(MachineStateCode::maintenance);
  // The homing still ends with the heads capped, but it may not write its own state over the
  // maintenance.
  ASSERT_TRUE(machine.RunUntil([&] { return !machine.plotter.MotionBusy; }));
  EXPECT_TRUE(machine.IsOn("capped"));
  EXPECT_EQ(MachineState, MachineStateCode::maintenance);
}

/// The X motor of a legacy machine fails the first `faults` times that it gets power.
class WakeAndShake : public testing::TestWithParam<int> {};
INSTANTIATE_TEST_SUITE_P(Homing, WakeAndShake, testing::Values(1, 5));

TEST_P(WakeAndShake, HasFiveTries) {
  using Unit = sim::MotionUnit;
  TestMachine machine(7);
  Unit& unit = machine.plant.device<Unit>("103");
  ASSERT_TRUE(machine.Start());
  CTRL_StartHomingThread();
  // Each pass spoils one try as soon as X gets power. After one fault the next try succeeds, after
  // five the homing gives up with the calibration error. The log has one line for each failed try.
  for (int fault = 0; fault < GetParam(); ++fault) {
    ASSERT_TRUE(machine.RunUntil([&] { return unit.output(Unit::Output::x_enable); }));
    unit.set_input(Unit::Input::drives_fault, true);
    ASSERT_TRUE(machine.RunUntil([&] { return !unit.output(Unit::Output::x_enable); }));
  }
  const bool givesUp = GetParam() == 5;
  EXPECT_EQ(static_cast<bool>(machine.Home()), !givesUp);
  EXPECT_EQ(static_cast<bool>(machine.AwaitError(errorXMotorCalibration, 0, 0)), givesUp);
  EXPECT_THAT(machine.Logged("Wake and Shake failed"), SizeIs(GetParam()));
}

TEST(CarriageSpeed, IsCalibratedToTheLevelsOfThePlant) {
  TestMachine machine(0);
  Parm("Motion.Carriage.MaintenancePosition").SetInt(150'000);  // just long enough for the full speed
  ASSERT_TRUE(machine.StartAndHome());
  ASSERT_TRUE(CTRL_CalibrateCarriageSpeed());

  // A level is 500 counts per second.
  const double levelsPerDot = Parm("Motion.Carriage.EncoderResolution").GetDouble() / 600 / 500;
  // With an encoder resolution of 600, for example, `levelsPerDot` is 600 / 600 / 500 = 0.002, and
  // the speeds 20000, 30000 and 40000 give 40, 60 and 80 levels. The tolerance of 1.5 leaves room
  // for rounding to whole levels.
  EXPECT_NEAR(Parm("Motion.Carriage.CalibratedSpeed1Forward").GetInt(), 20000 * levelsPerDot, 1.5);
  EXPECT_NEAR(Parm("Motion.Carriage.CalibratedSpeed2Reverse").GetInt(), 30000 * levelsPerDot, 1.5);
  EXPECT_NEAR(Parm("Motion.Carriage.CalibratedSpeed3Forward").GetInt(), 40000 * levelsPerDot, 1.5);
  // Covers also the speeds and directions that are not compared above.
  for (const auto& state : CarriageSpeedCalibration) EXPECT_EQ(state, CalibrationState::done);
  EXPECT_TRUE(machine.IsOn("capped"));
}

}  // namespace
