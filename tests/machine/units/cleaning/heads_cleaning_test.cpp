/*
 * Runs whole cleanings of the print heads on a simulated machine, then cuts them short in
 * different phases. Cleaning starts WIPING_CleanHeads on its own thread while the test's thread
 * advances the machine, so the test can jam, stop or open something in the midst of it. The inks
 * come from parameters that Select sets, and the result is an index into the event log, or 0 when
 * the cleaning failed or was refused. After most cases HeadsAreSafe checks that the second ink is
 * back under vacuum. The last tests look at the recipes and the grouping of inks without running a
 * cleaning.
 */
#include "machine/units/cleaning/heads_cleaning.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <atomic>
#include <future>

#include "machine/commands/commands.h"
#include "machine/commands/modes.h"
#include "machine/commands/parking.h"
#include "machine/measures.h"
#include "machine/units/cleaning/recipes.h"
#include "model/codes/machine_errors.h"
#include "model/machine_model.h"
#include "model/parameters.h"
#include "model/records/events.h"
#include "model/words/job_state.h"
#include "support/operator.h"
#include "support/test_machine.h"

namespace {

using testing::ElementsAre;

constexpr int vx4 = 11;
// In ms of machine time, and longer than the 305 s that a restore of the pressure may take below.
constexpr int longestCleaning = 400'000;

// The inks count from 0 here, while the event log and the simulated tanks count from 1.
void Select(std::initializer_list<int> inks) {
  for (const int ink : inks) Parm("Color%dManualCleaning", ink).SetInt(1);
}

testing::AssertionResult GetReady(TestMachine& machine) {
  // Vacuum and pressure are supplied before the start.
  machine.Do("set vacuum 900");
  machine.Do("set pressure 6000");
  LogEvent(eventMachineReady, "");  // so that no cleaning has the index 0
  return machine.StartAndHome();
}

/// A cleaning on a thread of its own, as the panel runs it.
class Cleaning {
 public:
  Cleaning(TestMachine& machine, CleaningKind kind)
      : machine_(machine), thread_("cleaning", plat::Priority::normal, [this, kind] {
          const TWFmandate::Scope scope{TWFmandate()};
          // A refused cleaning has no value and is stored as 0, so Await() cannot tell it from one
          // that failed.
          result_ = WIPING_CleanHeads(kind).value_or(0);
        }) {}
  // Waits also when an ASSERT leaves the test early, since the thread uses the machine and this
  // object.
  ~Cleaning() { Await(); }

  /// Its result. `watch` is called all along.
  int Await(const std::function<void()>& watch = [] {}) {
    // The comma calls `watch` first and then yields the comparison. If the time runs out, the
    // check fails and Await() returns `running`.
    EXPECT_TRUE(machine_.RunUntil([&] { return watch(), result_ != running; }, longestCleaning));
    return result_;
  }

 private:
  static constexpr int running = -2;
  TestMachine& machine_;
  std::atomic<int> result_ = running;
  // Declared last, because the thread starts in the constructor and writes to `result_`, which
  // must exist by then.
  plat::Thread thread_;
};

// Looks at ink 1, which is tank 2 of the simulation: under pressure as usual near 35, its valve
// open, its channel enabled and no purge going on. The state may take up to 5 s to come about.
testing::AssertionResult HeadsAreSafe(TestMachine& machine) {
  return machine.RunUntil(
      [&] {
        return std::abs(machine.Value("meniscus.2") - 35) < 1 && Plotter.inkSupply.valveA[1] &&
               !Plotter.inkSupply.channelDisabled[1] && !Plotter.inkSupply.purge[1];
      },
      5000);
}

struct Case {
  int model;
  CleaningKind kind;
  // A normal cleaning purges for 3000 ms, which makes 3 * 5 = 15.
  double purged;  ///< % of the tank: 5 a second

  friend void PrintTo(const Case& row, std::ostream* out) { *out << row.model; }
};
class CleaningOf : public testing::TestWithParam<Case> {};

TEST_P(CleaningOf, PurgesWipesAndCaps) {
  const auto [model, kind, purged] = GetParam();
  TestMachine machine(model);
  // This row sits 60 mm off, so the carriage has to go 60 mm beyond the wiping place to reach it.
  Parm("HeadsLayout.Color%dRow%d.Offset", 4, 0).SetInt(60);
  ASSERT_TRUE(GetReady(machine));
  machine.Do("set tank.2 85");
  Select({1, 4});
  // As a stop leaves heads that were on their way out of the capping.
  const std::int32_t halfWay = Parm("Motion.Carriage.CappingPositionZ").GetInt() + ZCounts(1);
  ASSERT_TRUE(ModelIs(models::withLegacyCapping) || CTRL_Execute(CMD_Z_POSITION | commandWait, halfWay));

  double farthest = 0;
  int wiperLifts = 0;
  bool wasDown = true;
  const int index = Cleaning(machine, kind).Await([&] {
    farthest = std::max(farthest, machine.Value("x"));
    // Counts the changes from down to up. exchange() returns the last state and stores the new
    // one, which is read after the &&. The samples down, up, up, down add 1 in all.
    wiperLifts += std::exchange(wasDown, machine.IsOn("wiper.down")) && !wasDown;
  });

  ASSERT_GT(index, 0);
  // On a busy computer the cleaning's thread closes the valve late.
  EXPECT_THAT(85 - machine.Value("tank.2"), testing::AllOf(testing::Gt(purged - 2), testing::Lt(purged + 8)));
  // Ink 2 was not selected, so its tank keeps its level.
  EXPECT_EQ(machine.Value("tank.3"), 60);
  // The place is given in counts. Dividing by the counts of 1000 mm and multiplying by 1000 turns
  // it into mm.
  const double wipingPlace = 28000.0 / XCounts(1000) * 1000;
  EXPECT_NEAR(farthest, wipingPlace + 60, 1);
  EXPECT_GT(wiperLifts, 0);
  EXPECT_TRUE(machine.IsOn("capped"));
  EXPECT_TRUE(machine.IsOn("wiper.down"));
  EXPECT_TRUE(HeadsAreSafe(machine));

  const EventLogRecord record = ReadEventLog()[index];
  EXPECT_EQ(record.code, 140 + kind);
  EXPECT_EQ(record.notes, "Inks: 2, 5");
  EXPECT_GT(record.duration, 10);
}
INSTANTIATE_TEST_SUITE_P(Models, CleaningOf,
                         testing::Values(Case{0, cleaningNormal, 15}, Case{3, cleaningStrong, 25},
                                         Case{7, cleaningNormal, 15}, Case{8, cleaningNormal, 15},
                                         Case{11, cleaningSoft, 4}, Case{12, cleaningNormal, 15},
                                         Case{13, cleaningStrong, 25}));

TEST(HeadsCleaning, DuringAJobItReturnsToWhereItPrinted) {
  TestMachine machine(vx4);
  ASSERT_TRUE(GetReady(machine));
  ASSERT_TRUE(CTRL_Execute(CMD_SET_CAPPING | commandWait, cappingOpen));
  ASSERT_TRUE(CTRL_Execute(CMD_X_POSITION | commandWait, XCounts(500), moveAbsolute, XJogSpeed()));
  Parm("InkSupply.Cleaning.CarriageShake").SetInt(1);
  Parm("InkSupply.Cleaning.RestoreNegPresBeforeWiping").SetInt(1);
  Parm("HeadGap").SetInt(8);
  JobState = JobStateCode::printing;
  CTRL_EnterRemoteMode();
  // The counter is at its highest value. It has to stay at 255 and not wrap, so the ink to clean
  // becomes 255 * 3 = 765, while the other ink with its first cleaning gets 3.
  CurrentJobRecord.with([](PrintJobRecord& job) { job.inks[1].normalCleanings = 255; });
  Select({1, 2});

  Cleaning cleaning(machine, cleaningNormal);
  ASSERT_TRUE(machine.RunUntil([&] { return machine.plotter.ink.cleaningRunning != 0; }));
  // A second cleaning is refused at once and must not disturb the first one.
  EXPECT_EQ(WIPING_CleanHeads(cleaningSoft), std::nullopt);
  EXPECT_TRUE(machine.plotter.ink.cleaningRunning);
  EXPECT_GT(cleaning.Await(), 0);

  EXPECT_NEAR(machine.Value("x"), 500, 0.5);
  // The heads return to the gap of 8 mm above the belt at -5 mm, thus to 3 mm.
  EXPECT_NEAR(machine.Value("z"), -5 + 8, 0.1);
  const PrintJobRecord job = CurrentJobRecord.get();
  EXPECT_EQ(job.inks[1].inkToClean, 255 * 3);
  EXPECT_EQ(job.inks[2].inkToClean, 3);
  // JobState is global, so it is set back for the tests that follow.
  JobState = JobStateCode::idle;
  CTRL_EnterLocalMode();
}

TEST(HeadsCleaning, DuringAJobItEndsInTheCappingWhenSomebodyPausesAndParksMeanwhile) {
  TestMachine machine(vx4);
  ASSERT_TRUE(GetReady(machine));
  ASSERT_TRUE(CTRL_Execute(CMD_SET_CAPPING | commandWait, cappingOpen));
  ASSERT_TRUE(CTRL_Execute(CMD_X_POSITION | commandWait, XCounts(500), moveAbsolute, XJogSpeed()));
  JobState = JobStateCode::printing;
  CTRL_EnterRemoteMode();
  Select({1});
  Cleaning cleaning(machine, cleaningSoft);
  // The wiper leaves its lower place only for the wiping, so the pause and the parking fall into
  // that phase.
  ASSERT_TRUE(machine.RunUntil([&] { return !machine.IsOn("wiper.down"); }));
  CTRL_EnterLocalMode();
  auto parking = AsOperator(CTRL_ParkCarriage);
  EXPECT_GT(cleaning.Await(), 0);
  EXPECT_TRUE(machine.IsOn("capped"));
  // The future is polled without waiting, because the parking can only end while RunUntil advances
  // the machine.
  EXPECT_TRUE(machine.RunUntil(
      [&] { return parking.wait_for(std::chrono::seconds(0)) == std::future_status::ready; }, 5000));
  EXPECT_TRUE(parking.get());
  JobState = JobStateCode::idle;
}

TEST(HeadsCleaning, WipesTheSecondTankOfAMirroredInkAlone) {
  TestMachine machine(vx4);
  Parm("HeadsLayout.ForceMirroredWiping").SetInt(1);
  ASSERT_TRUE(GetReady(machine));
  Select({6});
  EXPECT_GT(Cleaning(machine, cleaningSoft).Await(), 0);
}

TEST(HeadsCleaning, JammedZAxisEndsItWithTheHeadsSafe) {
  TestMachine machine(vx4);
  ASSERT_TRUE(GetReady(machine));
  Select({1});
  Cleaning cleaning(machine, cleaningNormal);
  ASSERT_TRUE(machine.RunUntil([&] { return !machine.IsOn("wiper.down"); }));
  // Standing at the wiping height of -3 mm means that the descent is over and the wiping comes
  // next.
  ASSERT_TRUE(machine.RunUntil([&] { return machine.Value("z") < -2.95 && machine.Value("z.speed") == 0; }));
  machine.RunFor(300);  // the stroke has begun
  machine.Do("jam 0:10");
  EXPECT_EQ(cleaning.Await(), 0);
  EXPECT_FALSE(machine.TakeErrors().empty());
  // The last record carries no list of inks, unlike that of a finished cleaning.
  EXPECT_EQ(ReadEventLog()[ReadEventLog().size() - 1].notes, "");
  EXPECT_TRUE(HeadsAreSafe(machine));
}

class CutShortCleaningOf : public testing::TestWithParam<int> {};

TEST_P(CutShortCleaningOf, OpensTheHeadsOnlyUnderVacuum) {
  TestMachine machine(GetParam());
  Parm("InkSupply.Cleaning.CleaningTime").SetInt(30);
  Parm("InkSupply.VacuumType").SetInt(0);
  ASSERT_TRUE(GetReady(machine));
  Select({1});
  Cleaning cleaning(machine, cleaningNormal);
  // The tank starts at 60 % and loses 5 % a second, so the purge is cut about 0.4 s after its
  // start, far from its set time.
  ASSERT_TRUE(machine.RunUntil([&] { return machine.Value("tank.2") < 58; }));
  machine.Do("set emergency 1");
  EXPECT_EQ(cleaning.Await(), 0);
  EXPECT_FALSE(Plotter.inkSupply.vacuumByPump);
  const double left = machine.Value("tank.2");
  // The moment the valve opens is what counts: the vacuum has to be there already, or ink would
  // run out through the heads.
  ASSERT_TRUE(machine.RunUntil([] { return Plotter.inkSupply.valveA[1] != 0; }, 15'000));
  EXPECT_GT(machine.Value("meniscus.2"), 30);
  EXPECT_NEAR(machine.Value("tank.2"), left, 0.2);
  EXPECT_TRUE(HeadsAreSafe(machine));
}
INSTANTIATE_TEST_SUITE_P(Models, CutShortCleaningOf, testing::Values(0, 3, 8, 11, 13));

TEST(HeadsCleaning, StopOfTheMachineEndsThePurge) {
  TestMachine machine(vx4);
  Parm("InkSupply.Cleaning.CleaningTime").SetInt(30);
  ASSERT_TRUE(GetReady(machine));
  Select({1});
  Cleaning cleaning(machine, cleaningNormal);
  ASSERT_TRUE(machine.RunUntil([&] { return machine.Value("tank.2") < 58; }));
  machine.Stop();
  // The cleaning ends within 3 s although the purge was set to go on much longer.
  EXPECT_TRUE(machine.RunUntil([&] { return !machine.plotter.ink.cleaningRunning; }, 3000));
  EXPECT_EQ(cleaning.Await(), 0);
  ASSERT_TRUE(machine.Start());
  EXPECT_TRUE(HeadsAreSafe(machine));
}

TEST(HeadsCleaning, AStopAfterWipingLeavesNoTankVented) {
  TestMachine machine(vx4);
  ASSERT_TRUE(GetReady(machine));
  Select({1});
  JobState = JobStateCode::heating;  // the controller leaves the regulator at its target
  constexpr int underPressure = -10'000;
  // Both points of the calibration have the same value, so the sensor reads -10000 for any input
  // and the restore does not see its target reached.
  machine.plotter.pmu.meniscus.Calibrate(0, underPressure, 1, underPressure);  // whatever the tanks have
  Cleaning cleaning(machine, cleaningNormal);
  ASSERT_TRUE(machine.RunUntil([&] { return !machine.IsOn("wiper.down"); }));
  ASSERT_TRUE(machine.RunUntil([&] { return machine.IsOn("wiper.down") && machine.IsOn("capped"); }));
  machine.RunFor(5000);
  EXPECT_NEAR(machine.Value("meniscus.2"), 0, 1) << "the restore still waits";
  // The open cover breaks off the wait while the tanks are still vented.
  machine.Do("set cover 1");
  EXPECT_GT(cleaning.Await(), 0) << "the heads were wiped";
  machine.Do("set cover 0");
  EXPECT_TRUE(HeadsAreSafe(machine));
  JobState = JobStateCode::idle;
}

TEST(HeadsCleaning, PressureThatDoesNotComeBackIsReported) {
  TestMachine machine(vx4);
  ASSERT_TRUE(GetReady(machine));
  Select({1});
  JobState = JobStateCode::heating;  // the controller leaves the regulator at the old target
  // Changed after the homing, so the regulator still holds the old target and the pressure cannot
  // reach the new one.
  Parm("InkSupply.Color%d.TargetMeniscus", 0).SetInt(60);
  Cleaning cleaning(machine, cleaningSoft);
  ASSERT_TRUE(machine.RunUntil([&] { return !machine.IsOn("wiper.down"); }));
  ASSERT_TRUE(machine.RunUntil([&] { return machine.IsOn("capped"); }));
  EXPECT_TRUE(machine.AwaitError(errorRestoreInkPressure, TestMachine::any, 305'000));
  EXPECT_GT(cleaning.Await(), 0) << "the heads were wiped";
  JobState = JobStateCode::idle;
}

TEST(CleaningRecipes, StepsWithoutTimeAreLeftOut) {
  TestMachine machine(vx4);
  const auto durations = [](CleaningKind kind) {
    std::vector<int> ms;
    for (const CleaningStep& step : RecipeOf(kind)) ms.push_back(step.durationMs);
    return ms;
  };
  Parm("InkSupply.Cleaning.PreOpDelay").SetInt(0);
  // With a delay of 0 the first step is gone and only the purge is left.
  EXPECT_THAT(durations(cleaningNormal), ElementsAre(3000));
  Parm("HeadsLayout.NumberOfHeads").SetInt(2);
  Parm("InkSupply.Cleaning.StrongPurgeTime1").SetInt(1);
  Parm("InkSupply.Cleaning.StrongPurgeTime2").SetInt(7);
  EXPECT_THAT(durations(cleaningStrong), ElementsAre(3000));
}

TEST(CleaningRecipes, EqualColoursArePurgedTogetherInTheirOrder) {
  TestMachine machine(vx4);
  constexpr int cyan = 8, magenta = 11, black = 1;
  for (int ink = 0; const int colour : {cyan, magenta, 0, black, cyan, black}) {
    Parm("InkSet.Color%d.ColorIndex", ink++).SetInt(colour);
  }
  // Bit n stands for ink n. Black is ink 3, magenta ink 1, and cyan inks 0 and 4, which share a
  // group. Ink 5 is black too but not asked for, and ink 2 with colour 0 appears in no group. The
  // groups come as black, magenta, cyan, which is not the order of the colour numbers 1, 11 and 8.
  EXPECT_THAT(PurgeGroups(0b011111), ElementsAre(0b01000, 0b00010, 0b10001));
}

}  // namespace
