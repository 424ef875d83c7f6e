/*
 * Runs simulated machines of models 12 and 13 through feeds, emergencies, open covers, folds and
 * device faults, and checks how their axes come to rest and which errors they tell. Tests of the
 * VxkModel fixture run on both models, and the others build their own machine. A typical test
 * starts and homes the machine, sets something in motion, disturbs it by a simulator command or a
 * board input, and lets simulated time pass until the effect shows. Inputs of the boards are wired
 * so that false means the fault. Between disturbances the cause is removed, the error box closed
 * and some seconds are allowed before the next motion.
 */
#include <gmock/gmock.h>

#include <chrono>
#include <future>

#include "../feeding.h"
#include "frameworklib/automation/bus/bus_errors.h"
#include "frameworklib/ui/monitors/graph.h"
#include "frameworklib/ui/panel/panel_api.h"
#include "machine/commands/apply.h"
#include "machine/commands/status.h"
#include "machine/families/families.h"
#include "model/codes/machine_errors.h"
#include "model/codes/machine_keys.h"
#include "model/parameters.h"
#include "model/records/counters.h"
#include "model/words/warnings.h"
#include "simulation/devices/boards/motor_board.h"
#include "simulation/devices/boards/plain_node.h"
#include "support/operator.h"

namespace {

using testing::Contains, testing::ElementsAre, testing::IsEmpty, testing::SizeIs;

constexpr int corvina = 12, vxk20 = 13;

// The node at which the tests open single contacts that have no simulator command of their own.
sim::PlainNode& SafetyController(TestMachine& machine) {
  return machine.plant.device<sim::PlainNode>("0:16");
}

/// Until the carriage is fast, on its way out or back.
testing::AssertionResult StartsCarriage(TestMachine& machine, bool back = false) {
  constexpr int farAway = 400'000, speed = 300;
  CTRL_Execute(CMD_SET_CAPPING | commandWait, cappingOpen);
  if (back) CTRL_Execute(CMD_X_POSITION | commandWait, farAway, moveAbsolute, 2000);
  CTRL_Execute(CMD_X_POSITION, back ? 10'000 : farAway, moveAbsolute, speed);
  machine.RunFor(1000);
  return machine.RunUntil([&] { return std::abs(machine.Value("x.speed")) > 100; }, 5000);
}

// Allows a part 2 s to come to a complete standstill, a speed of exactly 0. The part needs a value
// with the ending .speed in the simulation.
testing::AssertionResult Stands(TestMachine& machine, const std::string& part) {
  return machine.RunUntil([&] { return machine.Value(part + ".speed") == 0; }, 2000);
}

// The machine is a member, so each test gets a new one of the model given by its parameter.
class VxkModel : public testing::TestWithParam<int> {
 protected:
  TestMachine machine{GetParam()};
};
INSTANTIATE_TEST_SUITE_P(, VxkModel, testing::Values(corvina, vxk20));

TEST_P(VxkModel, FeedsAMetreAndTellsHowFarAndFast) {
  ASSERT_TRUE(machine.StartAndHome());
  const double start = machine.Value("belt");
  ASSERT_TRUE(FeedsAMetre(machine, {"unwinder"}));
  machine.RunFor(300);  // the counter follows every 100 ms
  // The belt's position is in millimetres and the counter in metres, so the tolerance of 0.005 is
  // 5 mm.
  EXPECT_NEAR(MediaCounter, (machine.Value("belt") - start) / 1000, 0.005);

  ASSERT_TRUE(Feed(feedingForward));
  machine.RunFor(2000);
  // The speed is told in metres per second, the simulated belt's in millimetres per second.
  EXPECT_NEAR(MediaFeedingSpeed.Value() * 1000, machine.Value("belt.speed"), 1);
}

TEST_P(VxkModel, ComesBackFromAnEmergencyWhileFeeding) {
  ASSERT_TRUE(machine.StartAndHome());
  ASSERT_TRUE(Feed(feedingForward));
  machine.RunFor(2000);
  machine.Do("set emergency 1");
  EXPECT_TRUE(Stands(machine, "belt"));
  EXPECT_TRUE(machine.plotter.safety.globalEmergency);
  // One emergency circuit is open and the other closed, so the machine also has to tell which of
  // them it was.
  EXPECT_FALSE(machine.plotter.safety.emergencies[0].closed);
  EXPECT_TRUE(machine.plotter.safety.emergencies[1].closed);
  Feed(feedingStopped);
  machine.RunFor(3000);
  // Z keeps its power for some seconds after a move, and then tells that it has lost it.
  for (const TWFerrorEvent& error : machine.TakeErrors()) EXPECT_EQ(error.code, errorSafetyController);
  const double turns = machine.Value("unwinder");
  // After the emergency the unwinder may not creep on, so its value has to stay the same for a
  // second.
  machine.RunFor(1000);
  EXPECT_EQ(machine.Value("unwinder"), turns);

  machine.Do("set emergency 0");
  machine.CloseErrorBox();
  machine.RunFor(4000);
  // The machine has to home again after the emergency before it can feed.
  ASSERT_TRUE(machine.Home());
  EXPECT_TRUE(FeedsAMetre(machine, {"unwinder"}));
}

// There is no panel here, whose tick would stop the feed, and the drives keep their torque for a second.
TEST_P(VxkModel, AnEmergencyHaltsEveryAxisAtOnce) {
  const std::vector<std::string> parts = {"x", "z", "belt", "moving_roll"};
  // Counts how many of the four axes have a speed at this moment. The test needs all four moving
  // at once before the emergency and none afterwards.
  const auto moving = [&] {
    return std::ranges::count_if(parts, [&](auto& part) { return machine.Value(part + ".speed") != 0; });
  };
  ASSERT_TRUE(machine.StartAndHome());
  ASSERT_TRUE(Feed(feedingForward));
  ASSERT_TRUE(StartsCarriage(machine));
  CTRL_Execute(CMD_Z_POSITION, 4000);
  machine.Do("set key.roll_forward 1");
  ASSERT_TRUE(machine.RunUntil([&] { return moving() == std::ssize(parts); }, 5000));
  machine.Do("set emergency 1");
  EXPECT_TRUE(machine.RunUntil([&] { return moving() == 0; }, 2000));
  // The drives still have their torque at this point, so the axes were halted by orders and have
  // not just run down without power.
  EXPECT_FALSE(machine.IsOn("torque_off"));
  machine.RunFor(500);
  for (const TWFerrorEvent& error : machine.TakeErrors()) EXPECT_EQ(error.code, errorSafetyController);
}

TEST(VxkBus, ALostNodeLeavesNothingRunning) {
  TestMachine machine(vxk20);
  ASSERT_TRUE(machine.StartAndHome());
  Parm("Status.Washer").SetInt(1);
  ASSERT_TRUE(Feed(feedingForward));
  ASSERT_TRUE(CTRL_Execute(CMD_SET_CAPPING | commandWait, cappingOpen));
  CTRL_Execute(CMD_WIPER_JOG, true);
  // The wiper has no speed to read here, so its position is compared over 200 ms.
  const auto wiperTurns = [&] {
    const double before = machine.Value("wiper");
    machine.RunFor(200);
    return machine.Value("wiper") != before;
  };
  machine.Do("unplug 1:2");
  machine.RunFor(500);
  // These two checks show that the wiper and the washer still ran half a second after the node was
  // lost. Without them the standstill below would prove nothing.
  ASSERT_TRUE(wiperTurns());
  ASSERT_NE(machine.Value("washer.brushes"), 0);
  ASSERT_TRUE(machine.AwaitError(accNodeGuardingFailed));
  EXPECT_TRUE(machine.RunUntil([&] { return machine.Value("washer.brushes") == 0; }));
  EXPECT_EQ(machine.Value("belt.speed"), 0);
  machine.RunFor(200);  // its board stops it only when the bus is left, after the drivers' last orders
  EXPECT_FALSE(wiperTurns());
}

TEST_P(VxkModel, ACoverStopsTheCarriageInEitherDirection) {
  ASSERT_TRUE(machine.StartAndHome());
  for (const bool back : {false, true}) {
    ASSERT_TRUE(StartsCarriage(machine, back));
    machine.Do("set cover 1");
    EXPECT_TRUE(Stands(machine, "x"));
    // The stop itself is told by an error, while the text names the window that is open.
    EXPECT_TRUE(machine.AwaitError(errorSafetyController, safetyMotionStopped, 1000));
    EXPECT_STREQ(machine.plotter.safety.carriageCoverText, "<Upper right window open>");
    machine.Do("set cover 0");
    machine.CloseErrorBox();
    // Gives the machine time to recover after the cover is closed, before the second round starts
    // the carriage in the other direction.
    machine.RunFor(4000);
    EXPECT_FALSE(HasMachineWarning(warningCarriageCover));
  }
}

// Its drive tells the speed only every 250 ms.
TEST_P(VxkModel, AStopOfTheCarriageIsToldHoweverSoonItComes) {
  constexpr int leftEnd = 100'000, rightEnd = 300'000, speed = 1000, restMs = 500;
  ASSERT_TRUE(machine.StartAndHome());
  ASSERT_TRUE(CTRL_Execute(CMD_SET_CAPPING | commandWait, cappingOpen));
  // The carriage is stopped in two ways, by an open cover and by a failure of its own drive. Both
  // have to be told as the same error.
  for (const char* const stop : {"set cover 1", "fail 0:11 1300"}) {
    // All these times are shorter than the 250 ms between two speed reports, so the stop can come
    // before the drive has told that the carriage moves at all.
    for (const int ms : {20, 50, 100, 200}) {
      // The brackets make the right side a std::string first. Without them two character pointers
      // would be added, which does not compile.
      SCOPED_TRACE(stop + (" after " + std::to_string(ms)));
      // Each round starts from rest at the same end, so the wait for a speed other than 0 catches
      // the beginning of the new move.
      ASSERT_TRUE(CTRL_Execute(CMD_X_POSITION | commandWait, leftEnd, moveAbsolute, speed));
      machine.RunFor(restMs);
      CTRL_Execute(CMD_X_POSITION, rightEnd, moveAbsolute, speed);
      ASSERT_TRUE(machine.RunUntil([&] { return machine.Value("x.speed") != 0; }, 1000));
      machine.RunFor(ms);
      machine.Do(stop);
      EXPECT_TRUE(machine.AwaitError(errorSafetyController, safetyMotionStopped, 1000));
      EXPECT_TRUE(Stands(machine, "x"));
      machine.Do("set cover 0");
      machine.CloseErrorBox();
      machine.RunFor(4000);
    }
  }
}

TEST_P(VxkModel, InkInATrapIsReportedOnceUntilAllAreDry) {
  constexpr int vacuumInput = 17, degasserInput = 19;
  // The board with the trap inputs has a different address on each of the two models.
  auto& last = machine.plant.device<sim::MotorBoard>(GetParam() == corvina ? "1:10" : "0:10");
  ASSERT_TRUE(machine.Start());
  last.set_input(degasserInput, false);
  EXPECT_TRUE(machine.AwaitError(errorCarriageUnit, carriageInkInDegasserTrap, 1000));
  // The second trap gets wet before the first one dries, so there is no moment at which all are
  // dry. The warning therefore stays and no second error may come.
  last.set_input(vacuumInput, false);
  last.set_input(degasserInput, true);
  machine.RunFor(500);
  EXPECT_TRUE(HasMachineWarning(warningDegasserTrap));
  EXPECT_THAT(machine.TakeErrors(), IsEmpty());

  // Now both traps are dry and the warnings go. Ink that comes after this counts as new and is
  // reported again.
  last.set_input(vacuumInput, true);
  machine.RunFor(500);
  EXPECT_FALSE(HasMachineWarning(warningDegasserTrap | warningVacuumTrap));
  last.set_input(vacuumInput, false);
  EXPECT_TRUE(machine.AwaitError(errorCarriageUnit, carriageInkInVacuumTrap, 1000));
  EXPECT_TRUE(machine.RunUntil([] { return HasMachineWarning(warningVacuumTrap); }));
}

TEST_P(VxkModel, AFoldOnTheCarriageStopsItAndLiftsTheHeads) {
  ASSERT_TRUE(machine.StartAndHome());
  ASSERT_TRUE(StartsCarriage(machine));
  ASSERT_TRUE(CTRL_Execute(CMD_Z_POSITION | commandWait, -200, moveAbsolute, 1));
  // Heights are commanded in hundredths of a millimetre, so -200 is -2 mm.
  EXPECT_NEAR(machine.Value("z"), -2, 0.1);
  EXPECT_NEAR(Plotter.ZEncoderPosition, -200, 10);
  machine.Do("set carriage_fold 1");
  EXPECT_TRUE(machine.AwaitError(errorFold, foldOnCarriage, 500));
  EXPECT_TRUE(Stands(machine, "x"));
  // The fold has to lift the heads from -2 to about 1 mm, well above where they were, and not
  // merely stop them.
  EXPECT_TRUE(machine.RunUntil([&] { return machine.Value("z") > 0.9; }, 5000));
  for (const TWFerrorEvent& error : machine.TakeErrors()) EXPECT_EQ(error.code, errorSafetyController);
}

TEST_P(VxkModel, AFoldLiftsTheHeadsAlsoFromAMoveThatIsWaitedFor) {
  constexpr int lowest = -200, higher = 50;
  ASSERT_TRUE(machine.StartAndHome());
  const auto moveTo = [](int height) {
    return CTRL_Execute(CMD_Z_POSITION | commandWait, height, moveAbsolute, 1);
  };
  // The fold meets a move down, from 50 to -200, and one up, from -200 to 50. The upper target is
  // only 0.5 mm, so even a finished move up does not reach the 0.9 mm asked for below.
  for (const int target : {lowest, higher}) {
    for (const int ms : {0, 10, 100}) {
      SCOPED_TRACE(std::to_string(target) + " after " + std::to_string(ms));
      ASSERT_TRUE(StartsCarriage(machine, true));
      ASSERT_TRUE(moveTo(target == lowest ? higher : lowest));
      // The move is waited for, so it has to run beside the test. Here on the test's own thread it
      // would block, and nobody could raise the fold meanwhile.
      auto move = AsOperator([&] { return moveTo(target); });
      ASSERT_TRUE(machine.RunUntil([&] { return machine.Value("z.speed") != 0; }, 5000));
      machine.RunFor(ms);
      machine.Do("set carriage_fold 1");
      EXPECT_TRUE(machine.AwaitError(errorFold, foldOnCarriage, 500));
      EXPECT_TRUE(machine.RunUntil([&] { return machine.Value("z") > 0.9; }, 5000));
      // A wait of 0 s only asks whether the move has returned. A real wait would hold up the test,
      // which has to keep the simulated time going.
      const auto isOver = [&] { return move.wait_for(std::chrono::seconds(0)) == std::future_status::ready; };
      // The operator's call has to return as well when the fold takes over the axis, and it must
      // be over before the next round begins.
      EXPECT_TRUE(machine.RunUntil(isOver, 5000));
      machine.Do("set carriage_fold 0");
      machine.CloseErrorBox();
      machine.RunFor(4000);
      for (const TWFerrorEvent& error : machine.TakeErrors()) EXPECT_EQ(error.code, errorSafetyController);
    }
  }
}

TEST(VxkFamily, ARearCoverStopsTheBeltWithoutAnError) {
  TestMachine machine(vxk20);
  ASSERT_TRUE(machine.StartAndHome());
  ASSERT_TRUE(Feed(feedingForward));
  machine.RunFor(2000);
  machine.Do("set rear_cover 1");
  // No error is awaited here. The belt stands, and the feed is ended by a stop command as if from
  // the panel.
  EXPECT_TRUE(Stands(machine, "belt"));
  EXPECT_THAT(machine.TakePanelCommands(), Contains(keyMediaStop));
  // Machine control stops the feed as well, and rejects whoever comes second.
  EXPECT_TRUE(Feed(feedingStopped) || CTRL_WaitForOthers(CMD_MEDIA_FEED, 10));
  machine.Do("set rear_cover 0");
  machine.RunFor(5000);
  EXPECT_TRUE(FeedsAMetre(machine, {"unwinder"}));
}

TEST(VxkFamily, ARearCoverExcusesNoFaultOfTheCarriage) {
  TestMachine machine(vxk20);
  ASSERT_TRUE(machine.StartAndHome());
  ASSERT_TRUE(CTRL_SetCapping(cappingOpen));
  // The carriage's drive is broken while a rear cover is open. That cover explains a standing belt
  // but not this fault, so the error must still be shown.
  Break(machine, "0:11");
  machine.Do("set rear_cover 1");
  machine.RunFor(1000);
  CTRL_Execute(CMD_X_JOG, true, 1);
  EXPECT_TRUE(machine.AwaitError(errorDriverFault, TestMachine::any, 2000));
}

TEST(VxkFamily, TheRestoreButtonsAreWatchedFromVersion2On) {
  constexpr int restoreButton = 12, lastCover = 27;
  TestMachine machine(vxk20);
  // With the default version an open restore button counts as an open carriage cover.
  SafetyController(machine).set_input(restoreButton, false);
  ASSERT_TRUE(machine.Start());
  EXPECT_TRUE(HasMachineWarning(warningCarriageCover));

  // Under version 1 the same input, still false, must no longer raise a warning.
  Parm("Options.SafetyPLCvers").SetInt(1);
  ASSERT_TRUE(machine.Restart());
  machine.RunFor(4000);
  EXPECT_FALSE(HasMachineWarning(warningCarriageCover | warningMediaCover));
  // Under version 1 this input belongs to the last cover, number 9 counted from 0, and opening it
  // has to give the media warning.
  SafetyController(machine).set_input(lastCover, false);
  machine.RunFor(100);
  EXPECT_TRUE(HasMachineWarning(warningMediaCover));
  EXPECT_EQ(machine.plotter.safety.covers[9].input, 0);
}

TEST(VxkFamily, FaultsOfTheSupplyAreReportedOnceAfterTwoSeconds) {
  constexpr int phases = 36, headsContactor = 38;
  TestMachine machine(vxk20);
  ASSERT_TRUE(machine.Start());
  // The heads get power first and the contactor is seen on, so that its failure in the second
  // round is a real contradiction.
  Plotter.headsPower = 1;
  machine.RunFor(3000);
  EXPECT_TRUE(machine.IsOn("heads_power"));

  for (const auto& [input, error] : {std::pair{phases, errorPhases}, {headsContactor, errorHeadsPower}}) {
    SafetyController(machine).set_input(input, false);
    // Nothing may be told after 1.9 s, and the error must come within the next 0.3 s, which puts
    // the limit at about 2 s.
    machine.RunFor(1900);
    EXPECT_THAT(machine.TakeErrors(), IsEmpty());
    EXPECT_TRUE(machine.AwaitError(error, 0, 300));
  }
  // Both inputs stay false for another 5 s, long enough for a second report to appear if there
  // were one.
  machine.RunFor(5000);
}

TEST(VxkFamily, TheBeltHeaterRestsWithTheBeltAndEndsWhenItOverheats) {
  constexpr int padContact = 3;
  TestMachine machine(vxk20);
  const auto heats = [&] { return machine.IsOn("belt_heater.on") && machine.IsOn("belt_heater.fans"); };
  Parm("Status.BeltHeater").SetInt(1);
  ASSERT_TRUE(machine.StartAndHome());
  ASSERT_TRUE(FeedsAMetre(machine));
  // The heater outlasts the belt by about 30 s: it is still on after 29 s and off after 31 s, and
  // its fans with it.
  machine.RunFor(29'000);
  EXPECT_TRUE(heats());
  machine.RunFor(2000);
  EXPECT_FALSE(machine.IsOn("belt_heater.on") || machine.IsOn("belt_heater.fans"));

  // While it rests the heater is still wanted, so a new feed switches it on without the parameter
  // being set again.
  ASSERT_TRUE(Feed(feedingForward));
  EXPECT_TRUE(machine.RunUntil(heats, 1000));
  machine.plant.device<sim::PlainNode>("0:15").set_input(padContact, false);
  EXPECT_TRUE(machine.AwaitError(errorBeltHeater, beltHeaterPad, 1500));
  machine.RunFor(200);
  // After overheating the parameter itself is cleared, so unlike after a rest the next feed does
  // not bring the heat back.
  EXPECT_FALSE(machine.IsOn("belt_heater.on") || Parm("Status.BeltHeater").IsOn());
}

TEST(VxkFamily, TheKeypadAndItsSecondSourcesGiveCommands) {
  TestMachine machine(vxk20);
  ASSERT_TRUE(machine.Start());
  // Forgets older commands first and returns those of this press, including what comes up to 200
  // ms after the release.
  const auto press = [&](const std::string& key, int ms) {
    std::ignore = machine.TakePanelCommands();
    machine.Do("set key." + key + " 1");
    machine.RunFor(ms);
    machine.Do("set key." + key + " 0");
    machine.RunFor(200);
    return machine.TakePanelCommands();
  };
  EXPECT_THAT(press("feed", 200), ElementsAre(keyMediaForward));
  EXPECT_THAT(press("feed", 2000), ElementsAre(keyMediaReverse));
  EXPECT_THAT(press("pause", 200), ElementsAre(keyPause));
  EXPECT_THAT(press("pressure_roll", 200), ElementsAre(keyPressureRoll));
  // Some keys give their command twice, once for the press and once for the release, and both have
  // to arrive in order.
  EXPECT_THAT(press("faster", 200), ElementsAre(keyBeltSpeed, keyBeltSpeed));
  EXPECT_THAT(press("roll_auto", 200), ElementsAre(keyIntroductionMode, keyIntroductionMode));

  // The same button can be held on the panel's side. It must reach the machine like the key on the
  // keypad, and without its opposite.
  UI_PressedState(keyMovingRollForward) = 1;
  machine.RunFor(100);
  EXPECT_TRUE(Plotter.buttons.rollForward && !Plotter.buttons.rollReverse);
}

TEST(VxkFamily, AWideMachineHasAnotherGearFromItsFirstStartOn) {
  // The machine is built but not started, so the configuration can be called by hand and its
  // results read before anything has moved.
  TestMachine machine(vxk20, "-simulator -no_auto");
  Parm("Motion.Belt.MaxSpeedRange").SetInt(511);  // as in a new machine
  Parm("Motion.Carriage.PrintingWidth").SetInt(2301);
  machine.plotter.ConfigureVXKFamily();
  EXPECT_EQ(Parm("Motion.Belt.MaxSpeedRange").GetInt(), 2250);
  const MachineAxis belt = machine.plotter.YAxis.Axis();
  // Both limits follow from the new range of 2250: 22 is a hundredth of it without the fraction,
  // and 1125 is half of it.
  EXPECT_EQ(belt->minJogSpeed, 22);
  EXPECT_EQ(belt->maxJogSpeed, 1125);
  EXPECT_NEAR(machine.plotter.belt.maxMediaSpeed, 0.7349, 0.0001);
}

TEST(VxkFamily, TheGraphReadsNoDriverThatIsGone) {
  TestMachine machine(corvina);
  ASSERT_TRUE(machine.Start());
  for (const ParmHandle device : std::initializer_list<ParmHandle>{
           "Devices.Enable.Yaxis", "Devices.Enable.Xaxis", "Devices.Enable.Keypad"}) {
    // With these devices switched off, the restart leaves the machine without their drivers, and
    // whoever still reads one would touch freed memory.
    Parm(device).SetInt(0);
  }
  ASSERT_TRUE(machine.Restart());
  TheGraph.Sample();  // the address sanitizer judges
  // The 7 is a mark. If the jump of the encoder position to 100000 were counted, the counter would
  // no longer show it.
  MediaCounter = 7;
  CTRL_StartBeltTracker();
  Plotter.YEncoderPosition = 100'000;
  CTRL_UpdateEncoders();
  EXPECT_EQ(MediaCounter, 7) << "without a belt drive nothing is counted";
  machine.RunFor(3000);
}

TEST(VxkFamily, RunsWithoutItsSafetyController) {
  TestMachine machine(vxk20);
  Parm("Devices.Enable.SafetyPLC").SetInt(0);
  ASSERT_TRUE(machine.StartAndHome()) << "nobody misses the phases";
}

TEST(VxkFamily, WhatBecomesOfErrors) {
  constexpr int dropped = 0, valveSupply = 0x3320;
  // One error as it comes in, the state of the machine at that moment, and the code that should be
  // shown. The value dropped, 0, stands for an error that is kept from the operator.
  struct Case {
    int unit, code, sub1, xSpeed;
    bool isWasherIn;
    int shown;
    int xStopSpeed = 0;
  };
  // The first rows test the limit of the carriage's speed: at 21 the loss of power is told as a
  // stop by the safety controller, at 20 it is dropped. The speed at the stop counts by its size,
  // so -21 is shown and -20 is not. The last two rows differ only in whether the washer is in.
  constexpr Case cases[] = {
      {111, errorStoWhilePowered, 0, 21, true, errorSafetyController},
      {111, errorStoWhilePowered, 0, 20, true, dropped},
      {111, errorDriverHalted, 0, 0, true, errorSafetyController, -21},
      {111, errorDriverHalted, 0, 0, true, dropped, -20},
      {111, errorDriverFault, 0, 0, true, errorDriverFault},
      {213, errorDriverHalted, 0, 0, true, errorSafetyController},
      {112, errorDriverHalted, 0, 500, true, dropped},
      {214, errorDriverHalted, 0, 0, true, dropped},
      {20012, errorDriverHalted, 0, 0, true, dropped},
      {20016, errorDriverHalted, 0, 0, true, dropped},
      {8, errorDriverHalted, 0, 0, true, errorDriverHalted},
      {107, errorDriver, valveSupply, 0, false, dropped},
      {107, errorDriver, valveSupply, 0, true, errorDriver},
  };
  TestMachine machine(corvina, "-simulator -no_auto");
  machine.plotter.ConfigureVXKFamily();
  for (const Case& one : cases) {
    // Speeds and the washer's input are written directly, as no machine runs here that would
    // overwrite them.
    machine.plotter.XAxis.Axis()->speed = one.xSpeed;
    machine.plotter.XAxis.Axis()->stopSpeed = one.xStopSpeed;
    Plotter.washer.WasherInInput = one.isWasherIn;
    TWFerrorEvent event;
    event.unit = one.unit;
    event.code = one.code;
    event.sub1 = one.sub1;
    // The function may replace the code in the event and returns whether to show it. Both results
    // are folded into one number, so a changed code and a dropped error are checked alike.
    const bool isShown = VXK_OnError(machine.plotter, event);
    EXPECT_EQ(isShown ? event.code : dropped, one.shown) << one.unit << " " << one.code;
  }
}

}  // namespace
