/*
 * Checks how the controller starts, restarts, stops and homes on several models, and what is left
 * of moves, commands and outputs afterwards. A test brings a TestMachine to some state, often in
 * the middle of a move, then interrupts it and reads the simulated axes and switches. The log
 * serves as a second witness, since counting its lines shows whether a command was carried out
 * again. Start has to come before Home, and a restart leaves the machine in initializationRequired
 * until it is homed anew.
 */
#include "machine/commands/startup.h"

#include <gmock/gmock.h>

#include "machine/commands/commands.h"
#include "machine/commands/events.h"
#include "machine/measures.h"
#include "model/parameters.h"
#include "model/words/head_state.h"
#include "model/words/machine_state.h"
#include "support/test_machine.h"

using testing::IsEmpty;
using testing::SizeIs;
using State = MachineStateCode;

namespace {

constexpr int vx4 = 11, vx3 = 8, corvina = 12, legacy = 3;

class Family : public testing::TestWithParam<int> {};
INSTANTIATE_TEST_SUITE_P(Startup, Family, testing::Values(vx4, vx3, corvina, legacy),
                         testing::PrintToStringParamName());

TEST_P(Family, ARestartMakesAllDriversAnewAndAHomedMachineNeedNotMove) {
  TestMachine machine(GetParam());
  ASSERT_TRUE(machine.StartAndHome());
  // Weak pointers do not keep the old drivers alive, so each expires only when the restart has let
  // go of the last owner.
  std::vector<std::weak_ptr<TWFdrv>> drivers;
  for (const TWFdrvPtr& driver : machine.plotter.Drivers()) drivers.push_back(driver);

  ASSERT_TRUE(machine.Restart());
  EXPECT_EQ(MachineState, State::initializationRequired);
  EXPECT_THAT(machine.plotter.Drivers(), SizeIs(drivers.size()));
  // The message is built only when the check fails, and then the driver still exists, so lock()
  // does not give null.
  for (const auto& driver : drivers) EXPECT_TRUE(driver.expired()) << driver.lock()->Name();

  // The direct CAN bus resets its nodes, so the VX3's carriage board forgets its height and caps anew.
  const char* const command = GetParam() == vx3 ? "Executing CMD_X_HOME" : "Executing CMD_X";
  // The log keeps its lines over a restart, so the count from before the homing is compared with
  // the one after it. "CMD_X" also matches the positioning of the carriage, whereas the VX3 is
  // only held to not homing that axis again.
  const std::size_t moves = machine.Logged(command).size();
  ASSERT_TRUE(machine.Home());
  EXPECT_THAT(machine.Logged(command), SizeIs(moves));
  EXPECT_TRUE(machine.IsOn("capped"));
}

TEST_P(Family, ARestartEndsAHomingThatMovesTheCarriage) {
  TestMachine machine(GetParam());
  ASSERT_TRUE(machine.Start());
  CTRL_StartHomingThread();
  // The restart has to hit the homing while the carriage runs, not the steps before that.
  ASSERT_TRUE(machine.RunUntil([&] { return machine.Value("x.speed") != 0; }));

  ASSERT_TRUE(machine.Restart());
  EXPECT_EQ(MachineState, State::initializationRequired);
  EXPECT_EQ(machine.Value("x.speed"), 0);
  ASSERT_TRUE(machine.Home());
  EXPECT_TRUE(machine.IsOn("capped"));
}

TEST_P(Family, TheStopLeavesNothingMovingAndNoCommandWaiting) {
  TestMachine machine(GetParam());
  ASSERT_TRUE(machine.StartAndHome());
  ASSERT_TRUE(CTRL_Execute(CMD_MEDIA_FEED | commandWait, 1));
  ASSERT_TRUE(CTRL_Execute(CMD_SET_CAPPING | commandWait, cappingOpen));
  // The move is not waited for, so that the stop finds the carriage and the belt running together.
  CTRL_Execute(CMD_X_POSITION, XCounts(2000), moveAbsolute, XJogSpeed());
  ASSERT_TRUE(machine.RunUntil([&] { return machine.Value("x") > 300 && machine.Value("belt.speed") > 0; }));
  // The event and the semaphore are set by hand as a job would leave them, and the stop has to
  // clear both.
  RemoteModeEvent().set();
  ReadySwathes().release();

  machine.Stop();
  EXPECT_EQ(machine.Value("belt.speed"), 0);
  EXPECT_FALSE(machine.IsOn("vacuum_plate"));
  EXPECT_FALSE(RemoteModeEvent().is_set());
  EXPECT_EQ(ReadySwathes().count(), 0);
  // A command that is waited for must come back with false after the stop instead of blocking.
  EXPECT_FALSE(CTRL_Execute(CMD_Y_POSITION | commandWait, 1000, moveRelative, 100));
  machine.RunFor(1000);  // a drive slows down by itself
  EXPECT_EQ(machine.Value("x.speed"), 0);
}

/// The unit would go on with what was given up, and with a target that it could not reach.
class LegacyCarriage : public testing::TestWithParam<bool> {};
INSTANTIATE_TEST_SUITE_P(Startup, LegacyCarriage, testing::Bool(),
                         [](const auto& info) { return info.param ? "Jammed" : "GivenUp"; });

TEST_P(LegacyCarriage, StandsAfterARestartThatAlsoRestartsTheHeads) {
  const bool isJammed = GetParam();
  constexpr int longestMoveMs = 90'000;
  TestMachine machine(legacy);
  ASSERT_TRUE(machine.StartAndHome());
  ASSERT_TRUE(CTRL_Execute(CMD_SET_CAPPING | commandWait, cappingOpen));
  CTRL_Execute(CMD_X_POSITION, XCounts(2500), moveAbsolute, XJogSpeed());
  ASSERT_TRUE(machine.RunUntil([&] { return machine.Value("x") > 300; }));
  // The controller gives the move up at about 300 mm, far from its target of 2500 mm.
  machine.plotter.XAxis.Get()->Abandon(0);
  if (isJammed) {
    machine.Do("jam 103 x");
    // The error is awaited for twice the longest move, 180 s of machine time, as the timeout may
    // only start after a part of the move.
    ASSERT_TRUE(machine.AwaitError(errorMoveTimeout, TestMachine::any, 2 * longestMoveMs));
    machine.CloseErrorBox();
  }

  ASSERT_TRUE(machine.Restart());
  // The carriage is freed only after the restart. Had the unit kept its old target, it would set
  // off now.
  machine.Do("unjam 103 x");
  // Waiting for the heads also gives a carriage with a leftover target the time to run past the
  // 500 mm checked below.
  EXPECT_TRUE(machine.RunUntil([&] { return HeadsAreReady() && machine.IsOn("heads_power"); }));
  EXPECT_LT(machine.Value("x"), 500);
  EXPECT_TRUE(machine.Home());
}

TEST(Startup, ALegacyCarriageStandsAfterABusErrorHasEndedTheCycle) {
  TestMachine machine(legacy);
  ASSERT_TRUE(machine.StartAndHome());
  ASSERT_TRUE(CTRL_Execute(CMD_SET_CAPPING | commandWait, cappingOpen));
  machine.Do("unplug 104");
  bool isOut = false;
  const auto hasLostBus = [&] {
    // To and fro until the master has missed the ink unit.
    const bool isIdle = !machine.plotter.XAxis.Axis().IsMoving();
    // A new move is sent only when the last one has ended. `isOut` flips each time, so the targets
    // are 2500, 500, 2500 mm and so on.
    if (isIdle)
      CTRL_Execute(CMD_X_POSITION, XCounts((isOut = !isOut) ? 2500 : 500), moveAbsolute, XJogSpeed());
    return !machine.plotter.IsRunning();
  };
  ASSERT_TRUE(machine.RunInRealTimeUntil(hasLostBus));
  // Half a second lets the carriage come to rest. After that its place must not change at all for
  // two seconds.
  machine.RunFor(500);
  const double place = machine.Value("x");
  machine.RunFor(2000);
  EXPECT_EQ(machine.Value("x"), place);
  machine.TakeErrors();
}

TEST(Startup, ADeviceThatWasSwitchedOffLeavesItsSlotEmpty) {
  TestMachine machine(corvina);
  ASSERT_TRUE(machine.Start());
  ASSERT_TRUE(machine.plotter.BeltHeaterDrv.IsSet());
  Parm("Options.EnableBeltHeater").SetInt(0);
  // The option is read when the drivers are made, so the heater's slot is empty only after a
  // restart.
  ASSERT_TRUE(machine.Restart());
  EXPECT_FALSE(machine.plotter.BeltHeaterDrv.IsSet());
}

TEST(Startup, TheWashersBladeStaysDownUntilTheMachineIsReadyAgain) {
  TestMachine machine(corvina);
  // Two separate switches tell that the blade is raised and turned, and both have to be on.
  const auto isUp = [&] { return machine.IsOn("blade.up") && machine.IsOn("blade.turned_up"); };
  ASSERT_TRUE(machine.StartAndHome());
  ASSERT_TRUE(machine.RunUntil(isUp, 5000));
  ASSERT_TRUE(machine.Restart());
  machine.RunFor(5000);
  // Neither switch may be on, which is stricter than !isUp(), as that would also accept a blade
  // that is halfway.
  EXPECT_FALSE(machine.IsOn("blade.up") || machine.IsOn("blade.turned_up"));
  ASSERT_TRUE(machine.Home());
  EXPECT_TRUE(machine.RunUntil(isUp, 5000));
}

// A load of one model: the parameter that asks for it and the name of its output in the
// simulation.
struct Load {
  int model;
  const char* parameter;
  const char* name;

  friend void PrintTo(const Load& load, std::ostream* out) { *out << load.name; }
};
class LoadLeftOn : public testing::TestWithParam<Load> {};
INSTANTIATE_TEST_SUITE_P(Startup, LoadLeftOn,
                         testing::Values(Load{corvina, "Status.BeltAirBlade", "air_blade"},
                                         Load{vx4, "Status.FeederVacuum", "dryer.fan"}));

TEST_P(LoadLeftOn, WaitsUntilSomebodySwitchesItOn) {
  const auto& [model, parameter, load] = GetParam();
  TestMachine machine(model);
  Parm("Options.ExternalFeeder").SetInt(1);
  Parm("Options.EnableDryer").SetInt(0);
  TWFparm& status = TWFparm::GetByName(parameter);
  // The status is already 1 before the start, as if the load had been on when the machine was last
  // switched off.
  status.SetInt(1);
  bool wasOn = false;
  // Watching all along also catches an output that is on for a moment only, which a single look
  // after the start would miss.
  machine.Watch([&] { wasOn = wasOn || machine.IsOn(load); });
  ASSERT_TRUE(machine.Start());
  machine.RunFor(1000);
  EXPECT_FALSE(wasOn);
  // Writing the status while the machine runs counts as a request, even though the test writes the
  // same value as before.
  status.SetInt(1);
  EXPECT_TRUE(machine.RunUntil([&] { return wasOn; }, 1000));
}

TEST(Startup, RequestsDuringARestartOrAHomingDoNothing) {
  TestMachine machine(vx4);
  ASSERT_TRUE(machine.Start());
  CTRL_Startup(startupRestart);
  EXPECT_EQ(MachineState, State::booting);
  machine.RunFor(1000);
  CTRL_StartHomingThread();
  ASSERT_TRUE(machine.Restart());
  // One line comes from the first start and one from the restart, so the second request for a
  // restart began no other.
  EXPECT_THAT(machine.Logged("startup..."), SizeIs(2));
  EXPECT_THAT(machine.Logged("Executing CMD_Z_HOME"), IsEmpty());

  CTRL_StartHomingThread();
  machine.RunFor(100);
  ASSERT_TRUE(machine.Home());
  // Home() was called while the homing thread was at work, and the two together homed the height
  // once.
  EXPECT_THAT(machine.Logged("Executing CMD_Z_HOME"), SizeIs(1));
}

TEST(Startup, AStopCallsARestartOffAndAnUnknownKindDoesNothing) {
  TestMachine machine(vx4);
  ASSERT_TRUE(machine.Start());
  // An unknown kind is refused and the running machine is left as it is.
  EXPECT_FALSE(CTRL_Startup(8));
  EXPECT_TRUE(machine.plotter.IsRunning());

  CTRL_Startup(startupRestart);
  machine.Stop();
  EXPECT_FALSE(CTRL_IsRestarting());
  // Four seconds give a restart that was not called off the time to show itself in the log.
  machine.RunFor(4000);
  EXPECT_FALSE(machine.plotter.IsRunning());
  EXPECT_THAT(machine.Logged("startup..."), SizeIs(1));
}

// A model and the place on its bus where the test pulls out a device.
struct Cable {
  int model;
  const char* place;

  friend void PrintTo(const Cable& cable, std::ostream* out) { *out << "model" << cable.model; }
};
class FailedStart : public testing::TestWithParam<Cable> {};
INSTANTIATE_TEST_SUITE_P(Startup, FailedStart, testing::Values(Cable{vx4, "0:9"}, Cable{vx3, "11"}),
                         testing::PrintToStringParamName());

TEST_P(FailedStart, TellsWhyTakesNoCommandAndIsMendedByARestart) {
  TestMachine machine(GetParam().model);
  machine.Do(std::string("unplug ") + GetParam().place);
  EXPECT_FALSE(machine.Start());
  EXPECT_THAT(machine.TakeErrors(), SizeIs(1));
  // A failed start has to take back its busy state and its progress text, or the machine would
  // look as if it were still starting.
  EXPECT_FALSE(machine.plotter.MotionStarted);
  EXPECT_FALSE(machine.plotter.MotionBusy);
  EXPECT_EQ(machine.plotter.MotionStatusText.get(), "");
  machine.CloseErrorBox();
  EXPECT_FALSE(CTRL_Execute(CMD_Z_HOME | commandWait, 1));

  machine.Do(std::string("plug ") + GetParam().place);
  ASSERT_TRUE(machine.Restart());
  EXPECT_TRUE(machine.Home());
}

// A switch of the command line for a model, with what is expected of it: whether drivers are made,
// whether the control cycle runs and whether a homing reports success.
struct Switch {
  const char* name;
  int model;
  bool hasDrivers, cycles, homes;

  friend void PrintTo(const Switch& given, std::ostream* out) { *out << given.name << given.model; }
};
class StartSwitch : public testing::TestWithParam<Switch> {};
// Success does not mean motion: with no_ctrl there are no drivers and a homing still succeeds,
// while with debug_auto the cycle runs and the homing fails.
INSTANTIATE_TEST_SUITE_P(Startup, StartSwitch,
                         testing::Values(Switch{"no_ctrl", vx4, false, false, true},
                                         Switch{"no_ctrl", 0, false, false, true},
                                         Switch{"no_auto", vx4, true, false, false},
                                         Switch{"no_auto", legacy, true, false, false},
                                         Switch{"debug_auto", vx4, true, true, false},
                                         Switch{"debug_auto", corvina, true, true, false},
                                         Switch{"debug_auto", legacy, true, true, false},
                                         Switch{"no_motion", legacy, true, true, true}),
                         testing::PrintToStringParamName());

TEST_P(StartSwitch, StartsAndEndsAHomingWithoutMovingTheMachine) {
  const Switch& given = GetParam();
  TestMachine machine(given.model, std::string("-") + given.name);
  const double z = machine.Value("z");
  ASSERT_TRUE(machine.Start());
  EXPECT_EQ(MachineState, State::initializationRequired);
  EXPECT_EQ(!machine.plotter.Drivers().empty(), given.hasDrivers);
  EXPECT_EQ(machine.plotter.IsRunning(), given.cycles);

  const testing::AssertionResult homed = machine.Home();
  EXPECT_EQ(static_cast<bool>(homed), given.homes) << homed.message();
  EXPECT_FALSE(machine.plotter.MotionBusy);
  // The height is compared exactly, since even a short move would show here.
  EXPECT_EQ(machine.Value("z"), z);
  // A homing that fails leaves errors behind, and they are expected in these rows.
  if (!given.homes) machine.TakeErrors();
}

TEST(Startup, ALegacyMachineHomesWithoutItsInkUnit) {
  constexpr int oneTargetForAllInks = 7;
  TestMachine machine(oneTargetForAllInks, "-no_inksupply");
  machine.Do("unplug 104");
  // A value set before the start shows whether homing without the ink unit overwrites the
  // parameter.
  Parm("InkSupply.Color%d.TargetMeniscus", 7).SetInt(41);
  ASSERT_TRUE(machine.StartAndHome());
  EXPECT_TRUE(machine.IsOn("capped"));
  EXPECT_EQ(Parm("InkSupply.Color%d.TargetMeniscus", 7).GetInt(), 41) << "the unit comes back one day";
}

TEST(Startup, TheLegacyInkUnitSaysWhichInksShareTheirPressure) {
  TestMachine machine(0);
  ASSERT_TRUE(machine.Start());
  EXPECT_STREQ(machine.plotter.ink.hardwareText, "(WACx4,CAPv1,VALx8)");
  EXPECT_EQ(machine.plotter.ink.channelMode, InkChannelMode::single);
  EXPECT_TRUE(machine.IsOn("capped"));  // as it was found
}

TEST(Startup, ProgressTexts) {
  const PLOTTER plotter;
  const auto shown = [&](std::string_view text, bool dots, int percent) {
    CTRL_ShowProgress(text, dots, percent);
    return plotter.MotionStatusText.get();
  };
  EXPECT_EQ(shown("Updating", true, 40), "Updating... 40%");
  // An empty text clears the display, so neither the dots nor the percentage are added.
  EXPECT_EQ(shown("", true, 40), "");
  EXPECT_FALSE(plotter.MotionStatusWithoutPercent);
  // The text contains a format specifier and has to be shown as it stands, not used as a format.
  TWFauto_SetProgressText("100%s");
  EXPECT_EQ(plotter.MotionStatusText.get(), "100%s");
  EXPECT_TRUE(plotter.MotionStatusWithoutPercent);
}

}  // namespace
