/*
 * Drives the washer unit through its moves and the machine's words while simulated time advances,
 * and checks valves, brush speed, piston places and the list of errors. Two adapters put the
 * raising and the brushes through the shared Motions cases. The Washer fixture is the rig and its
 * devices in one object, so a test can pull the drawer or cut the air between two steps. Several
 * of its helpers advance the clock themselves, so the order of calls in a test is part of its
 * timing.
 */
#include <gmock/gmock.h>

#include "drivers/motions.h"
#include "drivers/units/unit_devices.h"
#include "frameworklib/core/mandate.h"
#include "model/words/machine_state.h"

using testing::ElementsAre;
using testing::IsEmpty;

namespace {

struct WasherLift : MotionAdapter, WasherDevices {
  static constexpr TWFmotion motions[] = {TWFmotion::move};

  explicit WasherLift(Rig& rig) : WasherDevices(rig) {
    driver = washer;
    axis = WasherUnit::raise;
    Plotter.washer.brushStop = 1;  // else the brushes never come to rest
    start = secondTarget = 0;
    target = Piston::stroke;
    // A piston needs 1 ms for each unit, so this is 400 ms, twice the time of a full stroke.
    coastTime = 2 * Piston::stroke;
    results = {{TWFmotion::move, Trouble::fault, errorDriver},
               {TWFmotion::move, Trouble::blocked, errorMoveTimeout}};
  }

  double Speed() const override { return drawer.speed; }
  double Place() const override { return drawer.place; }
  void Fault() override { isDrawerIn = false; }
  void Block(bool blocked) override { drawer.isStuck = blocked; }
  void PullCable() override { Rig::PullCable(*module); }
};

struct WasherBrushes : MotionAdapter, WasherDevices {
  static constexpr TWFmotion motions[] = {TWFmotion::jog};

  explicit WasherBrushes(Rig& rig) : WasherDevices(rig) {
    driver = washer;
    axis = WasherUnit::brushes;
    coastTime = 500;
    results = {{TWFmotion::jog, Trouble::fault, errorDriver}};
  }

  double Speed() const override { return inverter->rpm(); }
  void Fault() override { inverter->set_input(rear, false); }
  void Block(bool blocked) override { inverter->jam(blocked); }
  void PullCable() override { Rig::PullCable(*inverter); }
};

/// A belt that is busy for as long as it is asked to be.
struct Belt : TWFdrv {
  Belt() : TWFdrv("Belt", 1) {}
  // Answers the same for any axis. An empty `busyWith` equals no motion, so the belt is then idle.
  bool IsRequested(int, TWFmotion motion) const override { return motion == busyWith; }
  std::optional<TWFmotion> busyWith;
};

// A base of its own, because bases are built in order: the belt has to exist before WasherDevices
// hands it to the driver.
struct WithBelt {
  const std::shared_ptr<Belt> belt = std::make_shared<Belt>();
};

struct Washer : testing::Test, Rig, WithBelt, WasherDevices {
  Washer() : WasherDevices(*this, belt) {}

  void SetUp() override {
    periodMs = wiringMs;
    ASSERT_TRUE(Start()) << testing::PrintToString(Errors());
    RunFor(100);
  }

  /// Waits, and answers the axis's error code.
  int MoveTo(int target, int axis = WasherUnit::whole) {
    // 0 stands for done; running into a timeout fails the test as well.
    const TWFaxisResult result = TWFauto_Move(60'000, washer, axis, moveAbsolute, target, 0, 0, 0, 0);
    EXPECT_NE(result, axisTimeout);
    return result == axisDone ? 0 : washer->axes[axis].errorCode.load();
  }
  int CleanBlade() { return MoveTo(0, WasherUnit::blade); }
  // No move is asked for: the blade rises once the option is set and the machine becomes ready. A
  // failed ASSERT leaves only this helper, and the test goes on.
  void BringBladeUp() {
    Parm("Options.WasherMovingBlade").SetInt(1);
    MachineState = MachineStateCode::ready;
    RunFor(3000);
    ASSERT_TRUE(blade.IsOut() && turn.IsOut());
  }
  // A piston moves about 20 of its 200 in this time, so the stop is over long before anything
  // could sink to its end.
  void PressEmergencyShortly() {
    Plotter.emergencyHalt = 1;
    RunFor(20);
    Plotter.emergencyHalt = 0;
  }
  std::int64_t TimeOf(auto action) {
    const std::int64_t begin = Now();
    action();
    return Now() - begin;
  }
  // Lets a second pass first, so two calls in a row also catch a start that comes late.
  int SettledRpm() {
    RunFor(1000);
    return static_cast<int>(std::lround(inverter->rpm()));
  }

  decltype(Plotter.washer)& words = Plotter.washer;
};

}  // namespace

INSTANTIATE_TEST_SUITE_P(WasherLift, Motions, MotionCasesOf<WasherLift>(), MotionCaseName);
INSTANTIATE_TEST_SUITE_P(WasherBrushes, Motions, MotionCasesOf<WasherBrushes>(), MotionCaseName);

TEST_F(Washer, WashesWhileItIsUpAndDrainsBeforeItGoesDown) {
  EXPECT_TRUE(TWFauto_AxisReady(washer, 0));
  EXPECT_EQ(MoveTo(1), 0);
  EXPECT_TRUE(drawer.IsOut());
  // The sign is the direction. A brushSpeed of 100 gives about twice this, and is taken over while
  // the brushes turn.
  EXPECT_NEAR(SettledRpm(), -1407, 1);
  EXPECT_TRUE(module->output(water1));
  words.brushSpeed = 100;
  EXPECT_NEAR(SettledRpm(), -2815, 1);

  EXPECT_TRUE(washer->Move(moveAbsolute, 0, 0, 0, 0, 0));
  EXPECT_FALSE(washer->Move(moveAbsolute, 1, 0, 0, 0, 0)) << "one is under way";
  // Just short of the end of draining: water and brushes are already off, yet the drawer is still
  // held up.
  RunFor(2900);
  EXPECT_TRUE(drawer.IsOut());
  EXPECT_FALSE(module->output(water1));
  EXPECT_EQ(inverter->rpm(), 0);
  EXPECT_TRUE(TWFauto_WaitDone(washer));
  EXPECT_TRUE(drawer.IsIn());

  words.brushStop = 1;
  EXPECT_EQ(MoveTo(1), 0);
  EXPECT_EQ(SettledRpm(), 0);
  EXPECT_LT(TimeOf([&] { MoveTo(0); }), 500) << "there is nothing to drain";
  EXPECT_THAT(Errors(), IsEmpty());
}

TEST_F(Washer, LeavesABeltThatRunsBackAndDoesNotRiseAgainstIt) {
  // Finish takes the ticket of the request that is running, so it is looked up at the moment of
  // stopping.
  const auto stopBelt = [&](TWFmotion motion) { belt->Finish(0, belt->CurrentRequest(0, motion).ticket); };
  ASSERT_EQ(MoveTo(1), 0);
  belt->Jog(true, directionForward, 0, 0, 0);
  RunFor(1000);
  EXPECT_TRUE(drawer.IsOut());
  belt->Jog(true, directionReverse, 0, 0, 0);
  // Far too short for draining, which takes more than 2.9 s after a wash: the drawer must leave
  // the belt at once.
  RunFor(50);
  EXPECT_FALSE(drawer.IsOut());
  RunFor(1000);
  EXPECT_TRUE(drawer.IsIn());
  EXPECT_EQ(inverter->rpm(), 0);
  EXPECT_NE(MoveTo(1), 0);
  EXPECT_TRUE(drawer.IsIn());

  stopBelt(TWFmotion::jog);
  ASSERT_TRUE(washer->Move(moveAbsolute, 1, 0, 0, 0, 0));
  RunFor(Piston::stroke / 2);
  belt->Move(moveRelative, -100, 0, 0, 0, 0);
  RunFor(Piston::stroke / 2);
  EXPECT_FALSE(drawer.IsOut());
  RunFor(3000);
  EXPECT_TRUE(drawer.IsIn());
  stopBelt(TWFmotion::move);
  EXPECT_EQ(MoveTo(1), 0);
  EXPECT_THAT(Errors(), IsEmpty());
}

TEST_F(Washer, OpensEachValveForItsPartOfAMinute) {
  periodMs = 50;
  // A unit of flow is worth 1.2 s in each minute, and the second valve takes what the first
  // cannot: 70 gives 84 s, so 60 and 24. At 55 the 6 s left over are not given to the second
  // valve, which stays shut.
  constexpr struct {
    int flow, firstSeconds, secondSeconds;
  } rows[] = {{10, 12, 0}, {30, 36, 0}, {55, 60, 0}, {70, 60, 24}, {100, 60, 60}};
  for (const auto& [flow, firstSeconds, secondSeconds] : rows) {
    words.waterFlow = flow;
    ASSERT_EQ(MoveTo(1), 0);
    std::array<int, 2> openMs{};
    // Two whole minutes are counted, so wherever in its minute a valve opens, the sum is twice the
    // time in the table: 36 s become 72,000 ms.
    for (int ms = 0; ms < 120'000; ms += periodMs) {
      Step();
      openMs[0] += module->output(water1) * periodMs;
      openMs[1] += module->output(water2) * periodMs;
    }
    EXPECT_NEAR(openMs[0], 2000 * firstSeconds, 400) << flow;
    EXPECT_NEAR(openMs[1], 2000 * secondSeconds, secondSeconds != 0 ? 400 : 0) << flow;
    ASSERT_EQ(MoveTo(0), 0);
  }
}

TEST_F(Washer, InAPauseBrushesTurnOnlyWithTheBelt) {
  ASSERT_EQ(MoveTo(1), 0);
  belt->busyWith = TWFmotion::move;
  words.brushStop = 1;
  EXPECT_NE(SettledRpm(), 0) << "until the advance is over";
  EXPECT_FALSE(module->output(water1));
  belt->busyWith.reset();
  EXPECT_EQ(SettledRpm(), 0);
  belt->busyWith = TWFmotion::jog;
  EXPECT_NE(SettledRpm(), 0);
  belt->busyWith.reset();
  EXPECT_EQ(SettledRpm(), 0);

  words.brushStop = 0;
  EXPECT_NE(SettledRpm(), 0);
  EXPECT_TRUE(module->output(water1));
  // One for the pause and one for its end; the belt's starts and stops in between do not count.
  EXPECT_EQ(app.logged("pause status changed").size(), 2u);
}

TEST_F(Washer, IsSwitchedByHandWhileItIsDown) {
  words.water2 = words.brushes = 1;
  EXPECT_NE(SettledRpm(), 0);
  EXPECT_FALSE(module->output(water1));
  EXPECT_TRUE(module->output(water2));
  words.brushes = 0;
  EXPECT_EQ(SettledRpm(), 0);
  words.brushes = 1;
  inverter->set_input(front, false);
  EXPECT_EQ(SettledRpm(), 0);
  inverter->set_input(front, true);

  ASSERT_EQ(MoveTo(1), 0);
  words.brushes = 0;
  EXPECT_NE(SettledRpm(), 0) << "it washes";
}

TEST_F(Washer, AShortEmergencyEndsTheBrushesUntilTheyAreStartedAnew) {
  words.brushes = 1;
  ASSERT_NE(SettledRpm(), 0);
  PressEmergencyShortly();
  EXPECT_EQ(SettledRpm(), 0);
  // Cleared by the driver, not by the test, so the brushes stay off when the stop is over.
  EXPECT_EQ(words.brushes, 0);

  words.brushStop = 0;
  ASSERT_EQ(MoveTo(1), 0);
  belt->busyWith = TWFmotion::jog;
  ASSERT_NE(SettledRpm(), 0);
  PressEmergencyShortly();
  EXPECT_EQ(SettledRpm(), 0) << "the belt runs out";
  belt->busyWith.reset();
  EXPECT_EQ(SettledRpm(), 0);
  EXPECT_FALSE(module->output(water1));
  // The word was set to 0 before the emergency too; it takes this new write to bring brushes and
  // water back.
  words.brushStop = 0;
  EXPECT_NE(SettledRpm(), 0);
  EXPECT_TRUE(module->output(water1));
}

TEST_F(Washer, BrushesThatWaitForTheirStartDoNotTurnBelow) {
  ASSERT_EQ(MoveTo(1), 0);
  belt->busyWith = TWFmotion::move;
  words.brushStop = 1;
  RunFor(50);
  // The belt is still busy, which would keep the brushes turning while the washer is up; below
  // they must stand.
  ASSERT_EQ(MoveTo(0), 0);
  EXPECT_EQ(SettledRpm(), 0);
}

TEST_F(Washer, AStartThatIsStillWantedDoesNotTurnTheBrushesAgainBelow) {
  // A feed wants the brushes, which turn already with the belt's jog.
  const auto raiseWithAStartWanted = [&] {
    ASSERT_EQ(MoveTo(1), 0);
    // In a pause the jog alone turns the brushes. Ending the pause then adds a start of their own,
    // which has to outlast the jog but not the way down.
    belt->busyWith = TWFmotion::jog;
    words.brushStop = 1;
    ASSERT_NE(SettledRpm(), 0);
    words.brushStop = 0;
    RunFor(50);
    belt->busyWith.reset();
    ASSERT_NE(SettledRpm(), 0);
  };
  raiseWithAStartWanted();
  isDrawerIn = false;
  EXPECT_EQ(SettledRpm(), 0) << "somebody has the drawer in his hands";
  EXPECT_EQ(SettledRpm(), 0);

  isDrawerIn = true;
  RunFor(50);
  raiseWithAStartWanted();
  // Switched on by hand they may turn below, so clearing the word must be the end of them, with no
  // older start left to take over.
  words.brushes = 1;
  ASSERT_EQ(MoveTo(0), 0);
  words.brushes = 0;
  EXPECT_EQ(SettledRpm(), 0) << "switched off by hand";
  EXPECT_EQ(SettledRpm(), 0);
}

TEST_F(Washer, APulledDrawerStopsBrushesThatTurnBelow) {
  ASSERT_EQ(MoveTo(1), 0);
  words.WasherRaiseOutput = 0;  // lowered on the page for diagnostics
  ASSERT_NE(SettledRpm(), 0);
  isDrawerIn = false;
  EXPECT_EQ(SettledRpm(), 0);
  words.brushes = 1;
  EXPECT_NE(SettledRpm(), 0) << "the service tries them";
}

TEST_F(Washer, AFailedMoveTellsBothAxes) {
  isDrawerIn = false;
  RunFor(50);
  EXPECT_EQ(words.enable, 0);
  EXPECT_EQ(TWFdrv_WarningText(washer.get()), "drawer out of position!");
  EXPECT_EQ(MoveTo(1), errorDriver);
  EXPECT_EQ(washer->Outcome(WasherUnit::raise), errorDriver);
  EXPECT_TRUE(drawer.IsIn());

  // Back in place but stuck: the driver finds nothing wrong beforehand, so only its 10 s limit
  // ends the move.
  isDrawerIn = drawer.isStuck = true;
  RunFor(50);
  EXPECT_EQ(words.enable, 1);
  EXPECT_NEAR(TimeOf([&] { EXPECT_EQ(MoveTo(1), errorMoveTimeout); }), 10'000, 50);
  drawer.isStuck = false;
  EXPECT_EQ(MoveTo(1), 0);
  EXPECT_THAT(Errors(), ElementsAre("500/1", "507"));
}

TEST_F(Washer, DropsWhenItsDrawerIsPulled) {
  ASSERT_EQ(MoveTo(1), 0);
  isDrawerIn = false;
  EXPECT_EQ(SettledRpm(), 0);
  EXPECT_TRUE(drawer.IsIn());
  EXPECT_FALSE(module->output(water1));
  EXPECT_EQ(app.logged("drawer out of position!").size(), 1u);
}

TEST_F(Washer, AHotBrushStopsTheMotorWithOneError) {
  ASSERT_EQ(MoveTo(1), 0);
  RunFor(500);
  inverter->set_input(front, false);
  EXPECT_EQ(SettledRpm(), 0);
  EXPECT_THAT(Errors(), ElementsAre("500/1"));
  EXPECT_FALSE(TWFauto_AxisReady(washer, 0));
  EXPECT_EQ(TWFdrv_ErrorText(washer.get()), "front brush thermal switch off");

  inverter->set_input(rear, false);
  RunFor(50);
  EXPECT_EQ(TWFdrv_ErrorText(washer.get()), "brushes thermal switch off");
  washer->Jog(WasherUnit::brushes, true, directionReverse, 100, keepValue, keepValue);
  EXPECT_EQ(SettledRpm(), 0);
  EXPECT_THAT(Errors(), ElementsAre("500/1", "500/1", "500/2"));
}

TEST_F(Washer, CleansItsBladeWhenItHasAMovingOne) {
  MachineState = MachineStateCode::ready;
  // The option is not set yet, so there is no blade to move and the request is done at once.
  EXPECT_LT(TimeOf([&] { EXPECT_EQ(CleanBlade(), 0); }), 20);
  EXPECT_TRUE(blade.IsIn());

  BringBladeUp();
  washer->Move(WasherUnit::blade, moveAbsolute, 0, 0, 0, 0, 0);
  EXPECT_TRUE(RunUntil([&] { return blade.IsIn() && turn.IsIn(); }, 1000));
  EXPECT_TRUE(module->output(bladeUnlock));
  EXPECT_TRUE(TWFauto_WaitAxisDone(washer, WasherUnit::blade));
  RunFor(20);
  EXPECT_TRUE(blade.IsOut() && turn.IsOut());
  EXPECT_FALSE(module->output(bladeUnlock));
  EXPECT_GT(TimeOf([&] { EXPECT_EQ(CleanBlade(), 0); }), 2000) << "asked for before the last has quite ended";
  EXPECT_THAT(Errors(), IsEmpty());
}

TEST_F(Washer, AShortEmergencyEndsTheBladesCleaningUntilTheMachineIsReadyAgain) {
  BringBladeUp();
  washer->Move(WasherUnit::blade, moveAbsolute, 0, 0, 0, 0, 0);
  ASSERT_TRUE(RunUntil([&] { return blade.IsIn() && turn.IsIn(); }, 1000));
  PressEmergencyShortly();
  EXPECT_EQ(washer->Outcome(WasherUnit::blade), errorDriverHalted);
  RunFor(5000);
  EXPECT_TRUE(blade.IsIn() && turn.IsIn());

  // The blade rises when the machine becomes ready, so the state has to leave ready for long
  // enough to be seen.
  MachineState = MachineStateCode::initializationRequired;
  RunFor(50);
  BringBladeUp();
  EXPECT_EQ(CleanBlade(), 0);
  EXPECT_THAT(Errors(), IsEmpty());
}

TEST_F(Washer, AnErrorOfAnotherDeviceEndsWhatItBeganToMove) {
  words.brushes = 1;
  ASSERT_NE(SettledRpm(), 0);
  TWFmandate::EndAll();
  EXPECT_EQ(SettledRpm(), 0);

  BringBladeUp();
  washer->Move(moveAbsolute, 1, 0, 0, 0, 0);
  ASSERT_TRUE(RunUntil([&] { return drawer.place > Piston::stroke / 2; }, 1000));
  TWFmandate::EndAll();
  EXPECT_FALSE(TWFauto_WaitDone(washer));
  RunFor(1000);
  EXPECT_TRUE(drawer.IsIn());
  EXPECT_EQ(MoveTo(1), 0);
  washer->Move(moveAbsolute, 0, 0, 0, 0, 0);
  RunFor(50);
  TWFmandate::EndAll();
  EXPECT_TRUE(TWFauto_WaitDone(washer));
  EXPECT_TRUE(drawer.IsIn()) << "nothing keeps it from going down";

  washer->Move(WasherUnit::blade, moveAbsolute, 0, 0, 0, 0, 0);
  ASSERT_TRUE(RunUntil([&] { return blade.IsIn() && turn.IsIn(); }, 1000));
  TWFmandate::EndAll();
  RunFor(5000);
  EXPECT_TRUE(blade.IsIn() && turn.IsIn());
  // The state has stayed ready all along; here it is the belt's move that brings the blade back.
  belt->busyWith = TWFmotion::move;
  RunFor(3000);
  EXPECT_TRUE(blade.IsOut() && turn.IsOut()) << "the belt is washed again";
  EXPECT_EQ(CleanBlade(), 0);
  EXPECT_THAT(Errors(), IsEmpty());
}

TEST_F(Washer, OneThatIsGivenUpOnItsWayUpSinksBeforeTheNextMoveIsDone) {
  // The next move comes either at once or 50 ms later, when the drawer is already well on its way
  // down.
  constexpr struct { int target, afterMs; } rows[] = {{0, 0}, {1, 0}, {0, 50}, {1, 50}};
  for (const auto& [target, afterMs] : rows) {
    SCOPED_TRACE(testing::Message() << "to " << target << " after " << afterMs << " ms");
    words.brushStop = 1;
    washer->Move(moveAbsolute, 1, 0, 0, 0, 0);
    ASSERT_TRUE(RunUntil([&] { return drawer.place > Piston::stroke * 3 / 4; }, 1000));
    washer->Abandon(WasherUnit::whole);
    RunFor(afterMs);
    ASSERT_TRUE(washer->Move(moveAbsolute, target, 0, 0, 0, 0));
    // Holds for target 1 as well: the new move up is accepted, but the drawer sinks first.
    EXPECT_TRUE(RunUntil([&] { return drawer.speed < 0; }, 50));
    EXPECT_TRUE(TWFauto_WaitDone(washer));
    EXPECT_TRUE(target != 0 ? drawer.IsOut() : drawer.IsIn());
    EXPECT_EQ(MoveTo(0), 0);
  }

  washer->Move(moveAbsolute, 1, 0, 0, 0, 0);
  ASSERT_TRUE(RunUntil([&] { return drawer.place > Piston::stroke / 2; }, 1000));
  washer->Abandon(WasherUnit::whole);
  // The drawer is still sinking, so the new move only waits and has not set its output yet.
  RunFor(10);
  ASSERT_TRUE(washer->Move(moveAbsolute, 1, 0, 0, 0, 0));
  TWFmandate::EndAll();
  EXPECT_FALSE(RunUntil([&] { return words.WasherRaiseOutput != 0; }, 4000)) << "a stop came while it waited";
  EXPECT_FALSE(TWFauto_WaitDone(washer));
  EXPECT_EQ(MoveTo(1), 0);
  EXPECT_THAT(Errors(), IsEmpty());
}

TEST_F(Washer, WhatSinksInAnEmergencyDoesNotRiseByItself) {
  BringBladeUp();
  ASSERT_EQ(MoveTo(1), 0);
  PressEmergencyShortly();
  RunFor(500);
  EXPECT_TRUE(drawer.IsOut() && blade.IsOut());

  // Air is off for 500 ms and the pistons need 200 to sink. At 520 the stop outlasts the air's
  // return by 20 ms; at 50 it is over before they are down. The last row adds a move down that is
  // still draining.
  constexpr struct {
    int emergencyMs;
    bool drains;
  } rows[] = {{520, false}, {50, false}, {50, true}};
  for (const auto& [emergencyMs, drains] : rows) {
    SCOPED_TRACE(testing::Message() << emergencyMs << " ms" << (drains ? ", drains" : ""));
    if (drains) washer->Move(moveAbsolute, 0, 0, 0, 0, 0);
    RunFor(50);
    Plotter.emergencyHalt = 1;
    hasAir = false;
    After(emergencyMs, [] { Plotter.emergencyHalt = 0; });
    RunFor(500);
    EXPECT_TRUE(drawer.IsIn() && blade.IsIn());
    hasAir = true;
    EXPECT_FALSE(RunUntil([&] { return drawer.speed > 0 || blade.speed > 0; }, 5000));

    MachineState = MachineStateCode::initializationRequired;
    words.brushStop = 0;
    RunFor(50);
    BringBladeUp();
    EXPECT_EQ(MoveTo(1), 0);
  }
  EXPECT_EQ(CleanBlade(), 0);
  EXPECT_TRUE(drawer.IsOut());
  EXPECT_THAT(Errors(), IsEmpty());

  washer->Move(WasherUnit::blade, moveAbsolute, 0, 0, 0, 0, 0);
  ASSERT_TRUE(RunUntil([&] { return blade.IsIn(); }));
  // The output is set but the blade has hardly left its end, so the stop meets it at the very
  // start of the rise.
  ASSERT_TRUE(RunUntil([&] { return Plotter.washer.BladeRaiseOutput != 0; }));
  Plotter.emergencyHalt = 1;
  RunFor(500);
  Plotter.emergencyHalt = 0;
  RunFor(5000);
  EXPECT_TRUE(blade.IsIn()) << "on its way up";
}

namespace {

struct Jam {
  // A pointer to a member, so the table can name a piston of a fixture that is not built yet.
  Piston WasherDevices::*piston;
  int afterMs;
  const char* error;
};
struct StuckBlade : Washer, testing::WithParamInterface<Jam> {};

}  // namespace

TEST_P(StuckBlade, FailsOnceAndRefusesFromThenOn) {
  BringBladeUp();
  After(GetParam().afterMs, [&] { (this->*GetParam().piston).isStuck = true; });
  EXPECT_EQ(CleanBlade(), errorDriver);
  // Both are free again, and still the next cleaning is refused within 20 ms and adds no second
  // error.
  blade.isStuck = turn.isStuck = false;
  EXPECT_LT(TimeOf([&] { EXPECT_EQ(CleanBlade(), errorDriver); }), 20);
  EXPECT_THAT(Errors(), ElementsAre(GetParam().error));
}

// The code depends on when the piston sticks: the turning one gives 500/5 at 0 and 100 ms, and
// 500/6 at 800 ms.
INSTANTIATE_TEST_SUITE_P(Washer, StuckBlade,
                         testing::Values(Jam{&WasherDevices::blade, 0, "500/3"},
                                         Jam{&WasherDevices::blade, 800, "500/4"},
                                         Jam{&WasherDevices::turn, 0, "500/5"},
                                         Jam{&WasherDevices::turn, 100, "500/5"},
                                         Jam{&WasherDevices::turn, 800, "500/6"}),
                         [](const auto& info) { return std::to_string(info.index); });
