/*
 * Checks the unit that keeps vacuum and pressure in its tanks and holds the meniscus at its
 * target, on a simulated pressure board. Tests change tank levels, the air supply or parameters,
 * let the controller react, and read the board's outputs and set point beside the words in
 * plotter.pmu. Parameters and calibration are set before the start that is to use them. A fault
 * stays in pmu.fault until a test clears it, as the operator's reset would.
 */
#include <gmock/gmock.h>

#include "machine/commands/apply.h"
#include "model/codes/machine_errors.h"
#include "model/parameters.h"
#include "model/words/job_state.h"
#include "simulation/devices/boards/pressure_board.h"
#include "support/test_machine.h"

namespace {

using testing::IsEmpty;

constexpr int vx3 = 8, vx4 = 11, corvina = 12;
constexpr double target = 35;

// The address holds for the vx4; the corvina has its board at 1:9.
sim::PressureBoard& BoardOfVx4(TestMachine& machine) {
  return machine.plant.device<sim::PressureBoard>("0:9");
}

/// Spares a test the pump's first twenty seconds.
void FillTanks(TestMachine& machine) {
  machine.Do("set vacuum 900");
  machine.Do("set pressure 6000");
}

testing::AssertionResult HeadsAreOpened(TestMachine& machine) {
  return machine.RunUntil([] { return Plotter.inkSupply.valveA[0] != 0; });
}

testing::AssertionResult MeniscusComesTo(TestMachine& machine, double mbar, double within) {
  return machine.RunUntil([&] { return std::abs(machine.Value("meniscus.1") - mbar) < within; });
}

class PressureUnitOf : public testing::TestWithParam<int> {};

TEST_P(PressureUnitOf, FillsItsTanksAndHoldsTheMeniscus) {
  TestMachine machine(GetParam());
  ASSERT_TRUE(machine.Start());
  ASSERT_TRUE(HeadsAreOpened(machine));
  EXPECT_GT(machine.Value("meniscus.1"), 31.9) << "the heads drip";
  EXPECT_GT(machine.Value("vacuum"), 780);
  EXPECT_GT(machine.Value("pressure"), 5400);
  EXPECT_TRUE(Plotter.inkSupply.ready);

  machine.RunFor(2000);
  // From 770 the vacuum has to be brought up again, and during 20 s the meniscus may not stray by
  // 1. The final tolerance of 0.4 is tighter than the regulator's own error, so it takes a
  // correction on top of the regulator to pass.
  machine.Do("set vacuum 770");
  const auto leaves = [&] { return std::abs(machine.Value("meniscus.1") - target) >= 1; };
  EXPECT_FALSE(machine.time.pass_until(leaves, 20'000));
  EXPECT_NEAR(machine.Value("meniscus.1"), target, 0.4) << "the regulator's own error is 0.7";
  EXPECT_GT(machine.Value("vacuum"), 800);
  EXPECT_STREQ(machine.plotter.pmu.statusText, "Idle");
}
INSTANTIATE_TEST_SUITE_P(Models, PressureUnitOf, testing::Values(vx3, vx4, corvina));

TEST(PressureUnit, VacuumGoesBeforePressure) {
  TestMachine machine(vx4);
  const sim::PressureBoard& board = BoardOfVx4(machine);
  machine.Do("set vacuum 900");
  ASSERT_TRUE(machine.Start());
  ASSERT_TRUE(machine.RunUntil([&] { return machine.Value("pressure") > 5500; }));

  // The pressure is above its lower limit by now, and is still completed afterwards.
  machine.Do("set vacuum 700");
  // The vacuum dropped while the pressure was still being built up. Output 5 has to be off when
  // the vacuum is back above 800, and the pump, output 7, may not stop before the pressure is
  // above 5790.
  ASSERT_TRUE(machine.RunUntil([&] { return machine.Value("vacuum") > 800; }));
  EXPECT_FALSE(board.output(5));
  ASSERT_TRUE(machine.RunUntil([&] { return !board.output(7); }));
  EXPECT_GT(machine.Value("pressure"), 5790);
}

TEST(PressureUnit, PumpStopsWhenNoTankNeedsItAfterAll) {
  TestMachine machine(vx4);
  FillTanks(machine);
  ASSERT_TRUE(machine.Start());
  ASSERT_TRUE(HeadsAreOpened(machine));

  PmuWords& pmu = machine.plotter.pmu;
  // A limit of 940 lies above the 900 in the tank and so calls the pump. Putting the old limit
  // back takes the reason away again, and the pump's output must not be left on.
  const int limit = pmu.negativeLow.exchange(940);
  ASSERT_TRUE(machine.RunUntil([&] { return pmu.pump != 0; }));
  pmu.negativeLow = limit;
  machine.RunFor(400);
  EXPECT_FALSE(BoardOfVx4(machine).output(7));
}

TEST(PressureUnit, LeakShutsEverythingUntilTheOperatorResets) {
  TestMachine machine(vx4);
  const sim::PressureBoard& board = BoardOfVx4(machine);
  FillTanks(machine);
  ASSERT_TRUE(machine.Start());
  ASSERT_TRUE(HeadsAreOpened(machine));
  machine.Do("set air 0");
  machine.Do("set vacuum 700");
  ASSERT_TRUE(machine.AwaitError(errorPmu, pmuTankNotLoaded, 22'000));
  // Air alone must not end the fault: the outputs and the set point stay off until the fault word
  // is cleared.
  machine.Do("set air 1");
  machine.RunFor(1000);
  for (int output = 2; output <= 7; ++output) EXPECT_FALSE(board.output(output)) << output;
  EXPECT_EQ(board.set_point(), 0);
  CTRL_OpenInkValves();  // as at the end of a cleaning
  EXPECT_FALSE(Plotter.inkSupply.valveA[0]);
  EXPECT_STREQ(machine.plotter.pmu.statusText, "Fault!");

  machine.CloseErrorBox();
  machine.plotter.pmu.fault = 0;
  JobState = JobStateCode::printing;  // the operator does not wait until the tanks are full
  EXPECT_TRUE(machine.RunUntil([&] { return board.set_point() != 0 && board.output(4); }));
  EXPECT_TRUE(MeniscusComesTo(machine, target, 1));
  EXPECT_TRUE(HeadsAreOpened(machine));
  // JobState is not a member of the machine, so it is put back rather than left at printing for
  // later tests.
  JobState = JobStateCode::idle;
}

TEST(PressureUnit, MeniscusThatCannotBeHeldIsAFault) {
  TestMachine machine(vx4);
  FillTanks(machine);
  Parm("InkSupply.Color%d.TargetMeniscus", 0).SetInt(400);  // the output ends at 150
  ASSERT_TRUE(machine.Start());
  ASSERT_TRUE(machine.AwaitError(errorPmu, pmuNegativePressureLost));
  EXPECT_EQ(machine.Logged("Fb: ").size(), 10U);
  EXPECT_TRUE(machine.RunUntil([&] { return machine.plotter.pmu.fault != 0; }, 100));
}

TEST(PressureUnit, RestartInATankCycleLeavesNothingOnAndReadsTheNewBoard) {
  TestMachine machine(vx4);
  const sim::PressureBoard& board = BoardOfVx4(machine);
  ASSERT_TRUE(machine.Start());
  ASSERT_TRUE(machine.RunUntil([&] { return board.output(6); }));
  machine.Stop();
  FillTanks(machine);
  // The target changes while the machine is stopped in the middle of a cycle. Reaching 50 shows
  // that the new start reads it, and outputs 5 to 7 being off shows that nothing of the old cycle
  // lives on.
  Parm("InkSupply.Color%d.TargetMeniscus", 0).SetInt(50);
  ASSERT_TRUE(machine.Start());
  EXPECT_TRUE(MeniscusComesTo(machine, 50, 0.7));
  for (int output = 5; output <= 7; ++output) EXPECT_FALSE(board.output(output)) << output;
}

TEST(PressureUnit, MissingExternalAirIsToldAndStartsNoPump) {
  TestMachine machine(corvina);
  const auto& board = machine.plant.device<sim::PressureBoard>("1:9");
  ASSERT_TRUE(machine.Start());
  ASSERT_TRUE(machine.RunUntil([&] { return board.output(6); }));
  machine.Do("set air 0");
  machine.Do("set vacuum 900");  // ends that cycle with the pressure low
  ASSERT_TRUE(machine.AwaitError(errorPmu, pmuExternalAirMissing, 14'000));
  EXPECT_FALSE(board.output(5));
  EXPECT_FALSE(board.output(7));
  EXPECT_FALSE(machine.plotter.pmu.fault);
}

TEST(PressureUnit, OlderSensorIsCalibratedAtItsZero) {
  TestMachine machine(vx4);
  BoardOfVx4(machine).set_hardware("01");
  BoardOfVx4(machine).set_calibration(1400, 80);  // the sensor was found to read a quarter too much
  FillTanks(machine);
  ASSERT_TRUE(machine.Start());
  // With the zero at 992 the calibration gives (1400 - 992) / 80 = 5.1 raw steps per mbar, a
  // quarter more than 408 / 100 = 4.08. A true 43.75 therefore reads as 35, and the meniscus
  // passes 39, which it would not do with the target taken as 35 uncorrected.
  EXPECT_TRUE(MeniscusComesTo(machine, 39, 0.5)) << "on its way to 35 / 0.8";
  EXPECT_THAT(machine.Logged("DataSource=EEPROM InputMbarValue=80, ReadRawValue=1400"), Not(IsEmpty()));
}

TEST(PressureUnit, AFillUpThatARestartCutsShortDoesNotSpoilTheZero) {
  TestMachine machine(vx4);
  BoardOfVx4(machine).set_hardware("01");
  BoardOfVx4(machine).set_calibration(1400, 100);
  FillTanks(machine);
  ASSERT_TRUE(machine.Start());
  ASSERT_TRUE(HeadsAreOpened(machine));
  machine.plotter.ink.fillUp[0].request = 1;
  ASSERT_TRUE(machine.RunUntil([&] { return machine.Value("tank.1") < 58; }));
  // Clearing the word lets the wait below recognise a newly measured zero. It has to come out near
  // 992 although a purge was running right up to the restart.
  machine.plotter.pmu.zeroRaw = 0;
  ASSERT_TRUE(machine.Restart());
  ASSERT_TRUE(machine.RunUntil([&] { return machine.plotter.pmu.zeroRaw != 0; }));
  EXPECT_NEAR(machine.plotter.pmu.zeroRaw, 992, 1);
  EXPECT_TRUE(HeadsAreOpened(machine));
}

TEST(PressureUnit, CalibrationWithoutASlopeIsASensorFailure) {
  TestMachine machine(vx4);
  BoardOfVx4(machine).set_hardware("01");
  // The calibration point lies at the raw zero itself, so the slope is (992 - 992) / 70 = 0 and no
  // raw value can be turned into mbar. The meniscus has to read 0 rather than the result of a
  // division by zero.
  Parm("InkSupply.PMU.Calib_ReadRawValue").SetInt(992);
  Parm("InkSupply.PMU.Calib_InputMbarValue").SetInt(70);
  ASSERT_TRUE(machine.Start());
  ASSERT_TRUE(machine.AwaitError(errorPmu, pmuFeedbackSensor, 6000));
  EXPECT_NEAR(machine.plotter.pmu.MeniscusMbar(), 0, 0.01);
  EXPECT_TRUE(machine.RunUntil([&] { return machine.plotter.pmu.fault != 0; }, 100));
}

}  // namespace
