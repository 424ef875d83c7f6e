/*
 * Runs simulated machines of several models and checks how pumps refill the carriage tanks and how
 * ink is purged on request. A test reaches a steady state with StartInkSupply, disturbs the plant
 * through Do or writes the controller's words directly, lets machine time pass, and compares
 * levels with those words. Setting a fillUp request starts a purge, and fillUpMask back at zero
 * marks its end. An untouched tank stands at 60 and the meniscus rests near 35, so the limits in
 * the waits tell how far a purge has got. Requests count inks from 0, tanks from 1: fillUp[2]
 * belongs to tank.3.
 */
#include <algorithm>

#include "frameworklib/core/app.h"
#include "machine/commands/status.h"
#include "model/codes/machine_errors.h"
#include "model/parameters.h"
#include "support/test_machine.h"

namespace {

constexpr int legacyWithOwnValves = 0, legacy = 3, vx3 = 8, vx4 = 11, corvina = 12;

// Vacuum and pressure are set before the start so that no time goes into pumping them up. A failed
// start is handed back as it is, so the caller's assertion shows why. Success means that
// meniscus.1 has passed 34, just under its resting value.
testing::AssertionResult StartInkSupply(TestMachine& machine) {
  machine.Do("set vacuum 900");
  machine.Do("set pressure 6000");
  const testing::AssertionResult started = machine.Start();
  return started ? machine.RunUntil([&] { return machine.Value("meniscus.1") > 34; }) : started;
}

testing::AssertionResult TankFalls(TestMachine& machine, const std::string& tank) {
  return machine.RunUntil([&] { return machine.Value(tank) < 35; });
}

// The limit lies above the 35 of TankFalls, so calling the two in turn proves a real rise and a
// real fall; a tank at 37 satisfies neither.
testing::AssertionResult TankRises(TestMachine& machine, const std::string& tank) {
  return machine.RunUntil([&] { return machine.Value(tank) > 39.5; });
}

/// The operator takes all requests back.
testing::AssertionResult EndLoading(TestMachine& machine) {
  for (InkFillUp& ink : machine.plotter.ink.fillUp) ink.request = 0;
  return machine.RunUntil([&] { return machine.plotter.ink.fillUpMask == 0; }, 15'000);
}

TEST(InkPumps, EachTankIsRefilledByItsOwnPump) {
  TestMachine machine(corvina);
  ASSERT_TRUE(StartInkSupply(machine));
  machine.Do("set tank.2 30");
  machine.Do("set tank.11 30");
  machine.RunFor(500);
  EXPECT_TRUE(Plotter.inkSupply.pumpActive[1] && Plotter.inkSupply.pumpActive[2]);
  // Refilling has to stop by itself, with both tanks brought from 30 to about 45. On this model
  // tank.11 goes with pump index 2, while tank.3 must keep its level.
  machine.RunFor(4000);
  EXPECT_NEAR(machine.Value("tank.2"), 45, 1);
  EXPECT_NEAR(machine.Value("tank.11"), 45, 1);
  EXPECT_EQ(machine.Value("tank.3"), 60);
  EXPECT_FALSE(Plotter.inkSupply.pumpActive[1] || Plotter.inkSupply.pumpActive[2]);
}

TEST(InkPumps, FullTankStopsEvenAForcedPump) {
  TestMachine machine(vx4);
  machine.AllowDamage();
  ASSERT_TRUE(StartInkSupply(machine));
  machine.Do("set tank.4 85");
  // Index 3 asks for ink in tank.4 although that already stands at 85. The overfull error has to
  // come exactly once and name the tank by its number 4, and the level may rise by less than 6.
  machine.plotter.ink.forceLoading[3] = 1;
  machine.RunFor(3000);
  const std::vector<TWFerrorEvent> errors = machine.TakeErrors();
  ASSERT_EQ(errors.size(), 1U);
  EXPECT_EQ(std::tie(errors[0].code, errors[0].sub1, errors[0].sub2),
            std::tuple(errorCarriageUnit, carriageTankOverfull, 4));
  EXPECT_LT(machine.Value("tank.4"), 91);
}

TEST(InkPumps, PumpThatGetsNoInkGivesUp) {
  TestMachine machine(vx4);
  // One main tank is empty before the start, the other runs dry after it. The first pump must not
  // be running at all, whereas the second one tries until the loading failure is reported.
  machine.Do("set main_tank.1 0");
  ASSERT_TRUE(StartInkSupply(machine));
  machine.Do("set main_tank.2 0");
  machine.Do("set tank.1 30");
  machine.Do("set tank.2 30");
  machine.RunFor(500);
  EXPECT_FALSE(machine.plotter.ink.pumpRunning[0]) << "on reserve at the start counts as empty";
  EXPECT_TRUE(machine.plotter.ink.pumpRunning[1]);

  ASSERT_TRUE(machine.AwaitError(errorIss, issInkLoadingFailure, 101'000));
  machine.RunFor(500);
  EXPECT_EQ(machine.plotter.ink.pumpSpeed[1], 0);
}

TEST(InkPumps, AnOpenCoverOfTheVx3OnlyStopsTheRefill) {
  TestMachine machine(vx3);
  machine.Do("set main_tank.2 0");
  ASSERT_TRUE(StartInkSupply(machine));
  machine.Do("set cover 1");
  // The cover is opened before the level drops, so the refill cannot begin. The main tank is
  // replaced with the cover still open, which shows that its state is followed while the pump is
  // held back.
  machine.Do("set tank.1 30");
  machine.Do("set main_tank.2 1");
  machine.RunFor(1000);
  EXPECT_EQ(machine.Value("tank.1"), 30);
  EXPECT_FALSE(Plotter.inkSupply.mainTankEmpty[1]) << "the new tank is not seen";
  machine.Do("set cover 0");
  EXPECT_TRUE(TankRises(machine, "tank.1"));
}

class InkLoadingOf : public testing::TestWithParam<int> {};

TEST_P(InkLoadingOf, PurgesAndRefillsUntilItIsEnded) {
  TestMachine machine(GetParam());
  ASSERT_TRUE(StartInkSupply(machine));
  machine.Do("set tank.3 30");
  machine.plotter.ink.fillUp[2].request = 1;
  // A round needs a refill past 39.5 and a purge below 35, so two rounds show that the cycle
  // repeats while the request stands.
  for (int round = 0; round < 2; ++round) {
    ASSERT_TRUE(TankRises(machine, "tank.3"));
    ASSERT_TRUE(TankFalls(machine, "tank.3"));
  }
  ASSERT_TRUE(EndLoading(machine));

  EXPECT_TRUE(TankRises(machine, "tank.3"));
  EXPECT_TRUE(machine.RunUntil([&] { return std::abs(machine.Value("meniscus.3") - 35) < 1; }, 5000));
  EXPECT_EQ(machine.Value("tank.1"), 60) << "another ink was purged";
  EXPECT_TRUE(std::ranges::all_of(Plotter.inkSupply.valveA, [](const TWFflag& valve) { return valve != 0; }));
  EXPECT_EQ(machine.plotter.ink.fillUp[2].mode, InkFillUp::done);
}

TEST_P(InkLoadingOf, AnEmergencyEndsItAndTheNextOneWorks) {
  TestMachine machine(GetParam());
  ASSERT_TRUE(StartInkSupply(machine));
  machine.plotter.ink.fillUp[0].request = 1;
  ASSERT_TRUE(machine.RunUntil([&] { return machine.Value("tank.1") < 55; }));
  machine.Do("set emergency 1");
  // The valves get 100 ms to react before the level is read. After that it has to stay exactly the
  // same, which excludes further purging as well as a refill.
  machine.RunFor(100);
  const double left = machine.Value("tank.1");
  EXPECT_TRUE(machine.RunUntil([&] { return machine.plotter.ink.fillUpMask == 0; }, 15'000));
  EXPECT_NEAR(machine.Value("meniscus.1"), 35, 1);
  EXPECT_TRUE(Plotter.inkSupply.valveA[0]);
  EXPECT_EQ(machine.Value("tank.1"), left);

  machine.Do("set emergency 0");
  machine.RunFor(100);
  machine.plotter.ink.fillUp[0].request = 1;
  EXPECT_TRUE(machine.RunUntil([&] { return machine.Value("tank.1") < left - 2; }));
  EXPECT_TRUE(EndLoading(machine));
}

TEST_P(InkLoadingOf, AnEmergencyEndsWhatAnEngineerPressesOutByHand) {
  TestMachine machine(GetParam());
  ASSERT_TRUE(StartInkSupply(machine));
  // The output is switched directly and no request is set, so fillUpMask says nothing here. The
  // end is read from the meniscus and from valveA[0] instead.
  CTRL_SetOutput(OutputCode::positivePressureValve, 1);
  ASSERT_TRUE(machine.RunUntil([&] { return machine.Value("tank.1") < 58; }));
  machine.Do("set emergency 1");
  machine.RunFor(100);
  const double left = machine.Value("tank.1");
  EXPECT_TRUE(machine.RunUntil([&] { return machine.Value("meniscus.1") > 33; }, 15'000));
  EXPECT_TRUE(machine.RunUntil([&] { return Plotter.inkSupply.valveA[0] != 0; }, 5000));
  EXPECT_EQ(machine.Value("tank.1"), left);
}

TEST_P(InkLoadingOf, AnErrorThatTakesTheInksOutOfServiceEndsItWithTheValvesShut) {
  TestMachine machine(GetParam());
  ASSERT_TRUE(StartInkSupply(machine));
  machine.plotter.ink.fillUp[0].request = 1;
  ASSERT_TRUE(machine.RunUntil([&] { return machine.Value("tank.1") < 55; }));
  // The test raises the error itself while the purge runs. After an emergency valveA opens again;
  // here it has to stay shut, together with the negative and atmospheric valves.
  TheApp->RaiseErrorArgs(errorCarriageUnit, carriageTankOverfull, 1, {});
  ASSERT_TRUE(machine.AwaitError(errorCarriageUnit));
  EXPECT_TRUE(machine.RunUntil([&] { return machine.plotter.ink.fillUpMask == 0; }, 15'000));
  machine.RunFor(100);
  const auto& supply = Plotter.inkSupply;
  EXPECT_FALSE(supply.valveA[0] || supply.negativeValve[0] || supply.atmosphericValve[0]);
}
// GoogleTest expands this list when it is initialised, so it also covers the TEST_P of the suite
// that follows below.
INSTANTIATE_TEST_SUITE_P(Models, InkLoadingOf,
                         testing::Values(legacyWithOwnValves, legacy, vx3, vx4, corvina));

TEST_P(InkLoadingOf, AStopOfTheMachineEndsItAtOnce) {
  TestMachine machine(GetParam());
  ASSERT_TRUE(StartInkSupply(machine));
  machine.plotter.ink.fillUp[0].request = 1;
  ASSERT_TRUE(machine.RunUntil([&] { return machine.Value("tank.1") < 58; }));
  const double left = machine.Value("tank.1");
  machine.Stop();
  machine.RunFor(4000);
  EXPECT_NEAR(machine.Value("tank.1"), left, 1);
}

TEST(InkLoading, InksThatAreRequestedLaterJoinTheNextRound) {
  TestMachine machine(vx4);
  auto& fillUp = machine.plotter.ink.fillUp;
  ASSERT_TRUE(StartInkSupply(machine));
  fillUp[4].request = 1;
  ASSERT_TRUE(machine.RunUntil([&] { return machine.Value("tank.5") < 55; }));
  machine.Do("set tank.7 35");  // its pump was switched off for the purge
  // Both requests come while tank.5 is being purged and have to wait for that round to end, so
  // tank.2 still stands at 60 when tank.5 falls below 35. Then tank.7 is filled past 40 and tank.2
  // is purged.
  fillUp[1].request = fillUp[6].request = 1;
  ASSERT_TRUE(TankFalls(machine, "tank.5"));
  EXPECT_EQ(fillUp[1].mode, InkFillUp::waiting);
  EXPECT_EQ(machine.Value("tank.2"), 60);

  EXPECT_TRUE(machine.RunUntil([&] { return machine.Value("tank.7") > 40; }));
  EXPECT_TRUE(TankFalls(machine, "tank.2"));
  EXPECT_TRUE(EndLoading(machine));
}

TEST(InkLoading, FullWasteTankEndsIt) {
  TestMachine machine(vx4);
  ASSERT_TRUE(StartInkSupply(machine));
  machine.plotter.ink.fillUp[0].request = 1;
  ASSERT_TRUE(machine.RunUntil([&] { return machine.Value("tank.1") < 55; }));
  machine.Do("set waste_full 1");
  EXPECT_TRUE(machine.RunUntil([&] { return machine.plotter.ink.fillUpMask == 0; }, 6000));
  // The purge had just passed 55, so less than 2 may be lost after the waste tank reports full.
  EXPECT_GT(machine.Value("tank.1"), 53);
  EXPECT_NEAR(machine.Value("meniscus.1"), 35, 1);
}

TEST(InkLoading, AFaultOfThePressureUnitEndsItWithAllValvesShut) {
  TestMachine machine(vx4);
  ASSERT_TRUE(StartInkSupply(machine));
  machine.plotter.ink.fillUp[0].request = 1;
  ASSERT_TRUE(machine.RunUntil([&] { return machine.Value("tank.1") < 55; }));
  machine.Do("set air 0");
  machine.Do("set vacuum 700");
  ASSERT_TRUE(machine.AwaitError(errorPmu, pmuTankNotLoaded, 22'000));
  machine.RunFor(100);
  const double left = machine.Value("tank.1");
  machine.RunFor(10'000);
  EXPECT_GE(machine.Value("tank.1"), left) << "a low tank is refilled";
  const auto& supply = Plotter.inkSupply;
  EXPECT_FALSE(supply.valveA[0] || supply.valveA[1] || supply.positiveValve[0] || supply.negativeValve[0]);

  machine.Do("set air 1");
  machine.CloseErrorBox();
  machine.plotter.pmu.fault = 0;
  EXPECT_TRUE(machine.RunUntil([&] { return supply.valveA[0] && supply.valveA[1]; }));
  EXPECT_GT(machine.Value("meniscus.1"), 20);
}

TEST(InkLoading, DoesNotGoOnForAMomentWhenAPulledCableIsBack) {
  TestMachine machine(vx4);
  ASSERT_TRUE(StartInkSupply(machine));
  machine.plotter.ink.fillUp[0].request = 1;
  ASSERT_TRUE(machine.RunUntil([&] { return machine.Value("tank.1") < 58; }));
  machine.Do("unplug 0:11");
  ASSERT_TRUE(machine.RunInRealTimeUntil([&] { return !machine.plotter.IsRunning(); }));
  // A precondition: the words must still say that the purge is on. Otherwise the restart would
  // have nothing to carry over and the test would prove nothing.
  ASSERT_TRUE(Plotter.inkSupply.valveA[0] && Plotter.inkSupply.positiveValve[0]) << "the purge is over";
  machine.TakeErrors();
  machine.CloseErrorBox();
  machine.RunFor(3000);  // the boards go on for 2.1 s with what they were told last
  const double left = machine.Value("tank.1");
  machine.Do("plug 0:11");
  double lowest = left;
  // The lowest level is followed through the whole restart, because a short spurt could be hidden
  // by a refill before the end.
  machine.Watch([&] { lowest = std::min(lowest, machine.Value("tank.1")); });
  ASSERT_TRUE(machine.Restart());
  EXPECT_EQ(lowest, left);
}

TEST(InkLoading, IsEndedProperlyAfterARestart) {
  TestMachine machine(vx4);
  ASSERT_TRUE(StartInkSupply(machine));
  machine.plotter.ink.fillUp[0].request = 1;
  ASSERT_TRUE(machine.RunUntil([&] { return machine.Value("tank.1") < 58; }));
  // The request is left standing, so the new start has to finish the purge that the stop broke
  // off.
  machine.Stop();
  ASSERT_TRUE(machine.Start());
  EXPECT_TRUE(machine.RunUntil([&] { return machine.plotter.ink.fillUpMask == 0; }, 15'000));
  EXPECT_TRUE(machine.RunUntil([&] { return std::abs(machine.Value("meniscus.1") - 35) < 1; }, 5000));
}

}  // namespace
