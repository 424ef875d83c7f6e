/*
 * Interrupts motions and long sequences with covers, emergencies, errors and the halt state, then
 * checks which orders still take effect and where the axes come to rest. Sequences run through
 * AsOperator while the test body advances the simulation and triggers the stop. A
 * TWFmandate::Scope opened before a stop makes later orders in its block count as begun before it,
 * so they are refused. After an emergency the order of recovery matters: the error box is closed
 * first, then the machine is homed, and only then does the carriage move again outside
 * maintenance.
 */
#include "machine/commands/stops.h"

#include <gmock/gmock.h>

#include <array>
#include <atomic>
#include <future>

#include "frameworklib/core/mandate.h"
#include "machine/commands/apply.h"
#include "machine/commands/commands.h"
#include "machine/commands/events.h"
#include "machine/commands/measuring/speed_calibration.h"
#include "machine/commands/measuring/wiper_search.h"
#include "machine/commands/modes.h"
#include "machine/commands/parking.h"
#include "machine/commands/status.h"
#include "machine/measures.h"
#include "model/codes/capping_type.h"
#include "model/parameters.h"
#include "model/words/machine_state.h"
#include "model/words/shared_variables.h"
#include "support/operator.h"
#include "support/test_machine.h"

namespace {

constexpr int printingPosition = 100'000;

// The callers take the result as the outcome of the order, so the wait flag is added here for each
// of them. Where a test must act while the motion is still under way, it calls CTRL_Execute
// without the flag or runs this through AsOperator.
template <class... Numbers>
bool Do(MachineCommand code, Numbers... arguments) {
  return CTRL_Execute(code | commandWait, arguments...);
}

// Each test starts homed and with the capping open, so a refused move can be put down to the stop.
// If an assertion in SetUp fails, the test body is not run.
class Stopped : public testing::Test {
 protected:
  void SetUp() override {
    ASSERT_TRUE(machine.StartAndHome());
    ASSERT_TRUE(Do(CMD_SET_CAPPING, cappingOpen));
  }

  // The input lasts 20 ms and is over before the checks begin. What is refused afterwards is
  // therefore refused because of the stop that took place, not because a cover is still open.
  void StopBriefly(std::string_view input) {
    machine.StopFor(20, input);
    machine.RunFor(500);
  }
  [[nodiscard]] static bool MovesX() {
    return Do(CMD_X_POSITION, printingPosition, moveAbsolute, XJogSpeed());
  }

  TestMachine machine{11};
};

TEST_F(Stopped, WhatBeganBeforeACoverOnlyEnds) {
  CTRL_Execute(CMD_MEDIA_FEED, feedingForward);
  ASSERT_TRUE(machine.RunUntil([&] { return machine.Value("belt.speed") != 0; }, 20'000));
  {
    // The scope must be opened before the cover: the same MovesX fails inside this block and
    // succeeds right after it.
    const TWFmandate::Scope before;
    StopBriefly("cover");
    const double x = machine.Value("x"), z = machine.Value("z");
    EXPECT_FALSE(MovesX());
    EXPECT_FALSE(CTRL_WaitPending(CMD_X_POSITION, 1)) << "the last one of its kind had succeeded";
    EXPECT_FALSE(CTRL_ParkCarriage());
    EXPECT_FALSE(Do(CMD_WIPER_HOME));
    EXPECT_TRUE(Do(CMD_MEDIA_FEED, feedingStopped));
    EXPECT_FALSE(Do(CMD_MEDIA_FEED, feedingForward));
    // A refused order that moved something with a delay would show within this second.
    machine.RunFor(1000);
    EXPECT_EQ(machine.Value("x"), x);
    EXPECT_EQ(machine.Value("z"), z);
    EXPECT_EQ(machine.Value("belt.speed"), 0);

    // With the error event set, the lift goes through although the scope is still the old one that
    // had its moves refused above.
    ErrorEvent().set();
    CTRL_Execute(CMD_Z_POSITION, AboveWiping(10));
    machine.CloseErrorBox();
    EXPECT_TRUE(machine.RunUntil([&] { return machine.Value("z") > z + 5; }, 20'000))
        << "an error has the heads lifted, whoever gives the order";
  }
  EXPECT_TRUE(MovesX());
}

TEST_F(Stopped, HeadsAreLiftedHoweverSoonAfterTheError) {
  ASSERT_TRUE(Do(CMD_Z_POSITION, AboveWiping(0)));
  // The flag makes the error wait until the thread holds its mandate. A mandate taken after the
  // error could go on holding, and the thread would spin without end.
  std::atomic<bool> isReady = false;
  const auto lifting = std::async(std::launch::async, [&] {
    const TWFmandate mandate;
    const TWFmandate::Scope before(mandate);
    isReady = true;
    while (mandate.Holds()) continue;
    // The order is given as soon as the mandate has lapsed, possibly while CTRL_HandleError is
    // still at work, and under that lapsed mandate. The future is destroyed before the flag, and
    // its destructor waits for the thread, so the captured reference stays valid.
    CTRL_Execute(CMD_Z_POSITION, AboveWiping(10));
  });
  while (!isReady) continue;
  const TWFerrorEvent error;
  CTRL_HandleError(&error);
  EXPECT_TRUE(machine.RunUntil([] { return Plotter.ZEncoderPosition >= AboveWiping(9); }, 20'000));
  machine.CloseErrorBox();
}

TEST_F(Stopped, AfterAnEmergencyTheCarriageWaitsForAHoming) {
  StopBriefly("emergency");
  EXPECT_EQ(CTRL_EmergencyCount(), 1U);
  EXPECT_TRUE(ErrorEvent().is_set());
  machine.CloseErrorBox();
  const double x = machine.Value("x");
  EXPECT_FALSE(MovesX());
  EXPECT_FALSE(Do(CMD_Z_POSITION, AboveWiping(10)));
  EXPECT_EQ(machine.Value("x"), x);
  EXPECT_TRUE(Do(CMD_MEDIA_FEED, feedingForward)) << "the belt has keys of its own";
  EXPECT_TRUE(Do(CMD_MEDIA_FEED, feedingStopped));

  ASSERT_TRUE(machine.Home());
  ASSERT_TRUE(Do(CMD_SET_CAPPING, cappingOpen));
  EXPECT_TRUE(MovesX());

  // The same emergency again, but in maintenance: here parking needs no new homing, only that the
  // error box has been closed.
  SetMachineState(MachineStateCode::maintenance);
  StopBriefly("emergency");
  EXPECT_FALSE(CTRL_ParkCarriage()) << "nobody has seen it yet";
  machine.CloseErrorBox();
  machine.RunFor(100);
  EXPECT_TRUE(CTRL_ParkCarriage()) << "there whoever touches a button knows what he does";
}

TEST_F(Stopped, TheHaltKeyEndsAllButTheLiftOfTheHeads) {
  // True once the heads are down at the wiping height and the wiper is on its way, so the halt
  // meets the wiping in the middle.
  const auto isWiping = [&] {
    return Plotter.ZEncoderPosition < AboveWiping(0.1) && machine.Value("wiper") < -0.4;
  };
  // In the first round the halt alone lifts the heads more than 3 above wiping. In the second an
  // emergency has come before it, the carriage lacks its homing, and the heads stay down. That
  // round has to be the last, because it leaves the machine unhomed.
  for (const bool needsHoming : {false, true}) {
    SCOPED_TRACE(needsHoming);
    SetMachineState(MachineStateCode::ready);
    // The move in x is there to show that the halt ends the whole sequence: x must not change
    // after the wiping has been cut short.
    const auto work = AsOperator([] { return Do(CMD_WIPING) && MovesX(); });
    ASSERT_TRUE(machine.RunUntil(isWiping));
    if (needsHoming) StopBriefly("emergency");
    SetMachineState(MachineStateCode::halt);
    machine.RunFor(100);
    machine.CloseErrorBox();
    const double wiper = machine.Value("wiper"), x = machine.Value("x");
    machine.RunFor(5000);
    EXPECT_NEAR(machine.Value("wiper"), wiper, 0.05);
    EXPECT_EQ(machine.Value("x"), x);
    EXPECT_EQ(Plotter.ZEncoderPosition > AboveWiping(3), !needsHoming);
    EXPECT_FALSE(Do(CMD_Z_POSITION, AboveWiping(0))) << "nothing begins before it is restored";
    if (needsHoming) break;
    SetMachineState(MachineStateCode::ready);
    EXPECT_TRUE(Do(CMD_WIPER_HOME));
  }
}

TEST_F(Stopped, TheHaltKeyEndsALongSequence) {
  const auto calibration = AsOperator(CTRL_CalibrateCarriageSpeed);
  ASSERT_TRUE(machine.RunUntil([&] { return machine.Value("x.speed") > 50; }));
  SetMachineState(MachineStateCode::halt);
  EXPECT_TRUE(machine.RunUntil([&] { return machine.Value("x.speed") == 0; }, 500));
  const double x = machine.Value("x");
  // Ten seconds leave room for a further leg of the calibration, which would show as a change of
  // x.
  machine.RunFor(10'000);
  EXPECT_NEAR(machine.Value("x"), x, 0.1);
}

TEST_F(Stopped, AHomingThatAnEmergencyCutsShortHasNotSucceeded) {
  StopBriefly("emergency");
  // The permit is taken after the first emergency, so it is the second one, during the homing,
  // that keeps Complete from succeeding.
  const HomingPermit homing;
  EXPECT_TRUE(HomingPermit::IsHeldByThisThread());
  StopBriefly("emergency");
  EXPECT_FALSE(homing.Complete());
  EXPECT_TRUE(CTRL_NeedsHoming());
  machine.CloseErrorBox();
}

TEST_F(Stopped, AHomingFromBeforeAnEmergencyDoesNotCount) {
  ASSERT_TRUE(machine.Home());
  {
    const TWFmandate::Scope before;
    StopBriefly("emergency");
    // Closing the box inside the block leaves the old scope as the only ground for the refusal.
    // The event set after the block then tests the other ground by itself, with no old scope in
    // force.
    machine.CloseErrorBox();
    EXPECT_FALSE(machine.Home());
  }
  ErrorEvent().set();
  EXPECT_FALSE(machine.Home()) << "nobody has seen the emergency yet";
  EXPECT_TRUE(CTRL_NeedsHoming());
  machine.CloseErrorBox();
  EXPECT_TRUE(machine.Home());
  EXPECT_FALSE(CTRL_NeedsHoming());
}

TEST_F(Stopped, AnErrorEndsTheHomingOfTheWiper) {
  const auto homing = AsOperator([] { return Do(CMD_WIPER_HOME); });
  const double before = machine.Value("wiper");
  // A change of more than 0.01 proves that the homing has really begun before the error comes.
  ASSERT_TRUE(machine.RunUntil([&] { return std::abs(machine.Value("wiper") - before) > 0.01; }, 20'000));
  CTRL_HandleError(nullptr);
  machine.RunFor(300);
  const double wiper = machine.Value("wiper");
  machine.RunFor(5000);
  EXPECT_NEAR(machine.Value("wiper"), wiper, 0.001);
  machine.CloseErrorBox();
}

/// A motor board begins half a second later, and its power comes back with the cover or the button.
class StoppedBoard : public testing::TestWithParam<int> {};
INSTANTIATE_TEST_SUITE_P(, StoppedBoard, testing::Values(8, 11));

TEST_P(StoppedBoard, HomesNoHeadsAfterAStopThatIsOverBeforeTheyMove) {
  TestMachine machine(GetParam());
  ASSERT_TRUE(machine.StartAndHome());
  for (const std::string stop : {"cover", "emergency"}) {
    // The order does not wait. The stop begins 100 ms after it and is over at 300 ms, before the
    // board starts to move at about 500 ms, so the homing must be dropped although nothing was
    // moving when the stop came.
    CTRL_Execute(CMD_Z_HOME, 1);
    machine.RunFor(100);
    machine.StopFor(200, stop);
    EXPECT_FALSE(machine.RunUntil([&] { return machine.Value("z.speed") != 0; }, 3000)) << stop;
    machine.TakeErrors();
    machine.CloseErrorBox();
  }
  EXPECT_TRUE(machine.Home());
}

/// Where the unit is asked for the encoders first, which takes its time.
TEST(StoppedLegacy, ASecondErrorDoesNotKeepTheHeadsDown) {
  TestMachine machine(4);
  ASSERT_TRUE(machine.StartAndHome());
  ASSERT_TRUE(Do(CMD_SET_CAPPING, cappingOpen));
  // The second error falls 1 to 40 ms after the lift is ordered, to meet it at different points of
  // its start.
  for (const int moment : {1, 10, 20, 40}) {
    ASSERT_TRUE(Do(CMD_Z_POSITION, AboveWiping(0)));
    const TWFerrorEvent error;
    CTRL_HandleError(&error);
    const auto lifting = AsOperator([] { CTRL_Execute(CMD_Z_POSITION, AboveWiping(10)); });
    machine.RunFor(moment);
    CTRL_HandleError(&error);
    machine.RunFor(3000);
    // The encoders are read anew so that the comparison sees the height after the lift.
    CTRL_UpdateEncoders();
    EXPECT_GT(Plotter.ZEncoderPosition, AboveWiping(9)) << moment;
    machine.CloseErrorBox();
  }
}

/// The station carries the wiper up to the heads.
TEST(StoppedStation, TakesTheWiperOffTheHeadsAfterAnErrorOnly) {
  TestMachine machine(0);
  ASSERT_TRUE(machine.StartAndHome());
  Parm("InkSupply.Cleaning.CappingType").SetInt(cappingRevision20);
  // Starts a wiping, stops it once the station is up and the wiper is heading for its end, and
  // returns whether the station is still up 3 s after the wiping has ended. It uses EXPECT because
  // the fatal ASSERT macros cannot be used in a function that returns a value.
  const auto isUpAfter = [&](void (*stop)(TestMachine&)) {
    const auto wiping = AsOperator([] { return Do(CMD_WIPING); });
    EXPECT_TRUE(machine.RunUntil(
        [] { return Plotter.wiper.moveRequest != 0 && Plotter.wiper.moveTarget == wiperEnd; }, 60'000));
    EXPECT_TRUE(machine.IsOn("capping.up"));
    stop(machine);
    EXPECT_TRUE(machine.RunUntil(
        [&] { return wiping.wait_for(std::chrono::seconds(0)) == std::future_status::ready; }, 10'000));
    machine.RunFor(3000);
    machine.TakeErrors();
    machine.CloseErrorBox();
    return machine.IsOn("capping.up");
  };
  EXPECT_FALSE(isUpAfter([](TestMachine&) { CTRL_HandleError(nullptr); }));
  // The emergency case comes second because it leaves the station up and the machine in need of
  // the homing below.
  EXPECT_TRUE(isUpAfter([](TestMachine& stopped) { stopped.StopFor(20, "emergency"); }))
      << "the homing lowers it";
  EXPECT_TRUE(machine.Home());
}

TEST(StoppedStation, GoesBackDownWhenAnEmergencyMeetsItOnItsWayUp) {
  // Between 900 and 1100 ms lies the point from which the closing counts as done: an emergency
  // before it sends the station back, one after it leaves the station up.
  constexpr std::pair<int, bool> moments[] = {{100, false}, {900, false}, {1100, true}};
  TestMachine machine(0);
  ASSERT_TRUE(machine.Start());
  for (const auto& [moment, staysUp] : moments) {
    SCOPED_TRACE(moment);
    // Each round ends with an emergency, so each begins with a homing of its own.
    ASSERT_TRUE(machine.Home());
    ASSERT_TRUE(Do(CMD_SET_CAPPING, cappingOpen));
    const auto closing = AsOperator([] { return Do(CMD_SET_CAPPING, cappingClose); });
    // The moments count from when the open output drops, not from the order, which may take a
    // while to get there.
    ASSERT_TRUE(machine.RunUntil([] { return Plotter.motionUnit.cappingOpen == 0; }, 5000));
    machine.RunFor(moment);
    machine.StopFor(20, "emergency");
    machine.RunFor(3000);
    EXPECT_EQ(closing.wait_for(std::chrono::seconds(0)), std::future_status::ready);
    EXPECT_EQ(machine.IsOn("capping.up"), staysUp);
    machine.TakeErrors();
    machine.CloseErrorBox();
    // The pending result has to agree with the station: the closing succeeded only in the round
    // where it stayed up.
    EXPECT_EQ(CTRL_WaitPending(CMD_SET_CAPPING, 1), staysUp);
  }
}

TEST(StoppedStation, DoesNotCapHeadsAgainstWhichItHoldsTheWiper) {
  TestMachine machine(0);
  ASSERT_TRUE(machine.StartAndHome());
  Parm("InkSupply.Cleaning.CappingType").SetInt(cappingRevision20);
  ASSERT_TRUE(Do(CMD_SET_CAPPING, cappingOpen));
  ASSERT_TRUE(Do(CMD_X_POSITION, Parm("Motion.Carriage.WipingPosition").GetInt(), moveAbsolute, XJogSpeed()));
  const auto wiping = AsOperator([] { return Do(CMD_WIPING); });
  ASSERT_TRUE(machine.RunUntil([&] { return machine.IsOn("capping.up"); }, 60'000));
  // The cover stays open until the wiping has returned, which leaves the station up with the wiper
  // still on it.
  machine.Do("set cover 1");
  ASSERT_TRUE(machine.RunUntil(
      [&] { return wiping.wait_for(std::chrono::seconds(0)) == std::future_status::ready; }, 60'000));
  machine.Do("set cover 0");
  machine.RunFor(1000);
  machine.TakeErrors();
  ASSERT_TRUE(machine.IsOn("capping.up"));
  // The station is up, yet this must not read as capped, or parking could take the heads for
  // covered and do nothing.
  EXPECT_EQ(CTRL_GetStatus(StatusCode::cappingClosedFresh), 0);
  EXPECT_TRUE(CTRL_ParkCarriage());
  EXPECT_TRUE(machine.IsOn("capped"));
  EXPECT_EQ(CTRL_GetStatus(StatusCode::cappingClosedFresh), 1);
}

/// Of a model of each family.
struct Cover {
  // The name is also the input that StopFor switches, so it has to match one that the simulated
  // model has.
  const char* name;
  bool stopsCarriage, stopsMedia;
};
struct CoversOf {
  int model;
  std::vector<Cover> covers;
};
// GoogleTest finds this by argument-dependent lookup, and PrintToStringParamName makes the test's
// name from it. The bare model number is a valid name, unlike a dump of the struct's bytes.
void PrintTo(const CoversOf& covers, std::ostream* out) {
  *out << covers.model;
}
class Covers : public testing::TestWithParam<CoversOf> {};
INSTANTIATE_TEST_SUITE_P(Stops, Covers,
                         testing::Values(CoversOf{3, {{"cover", true, false}, {"rear_cover", false, true}}},
                                         CoversOf{8, {{"cover", true, true}}},
                                         CoversOf{11, {{"cover", true, false}}},
                                         CoversOf{12, {{"cover", true, false}, {"rear_cover", false, true}}}),
                         testing::PrintToStringParamName());

TEST_P(Covers, EndOnlyWhatTheyStop) {
  TestMachine machine(GetParam().model);
  ASSERT_TRUE(machine.StartAndHome());
  CTRL_SetOutput(OutputCode::yKeepPosition, 1);
  for (const auto& [name, stopsCarriage, stopsMedia] : GetParam().covers) {
    SCOPED_TRACE(name);
    ASSERT_TRUE(Do(CMD_SET_CAPPING, cappingOpen));
    // Each cover gets a fresh scope, opened before its own stop. On model 3, for example, the
    // front cover refuses the parking but lets the media move, and the rear cover does the
    // reverse.
    const TWFmandate::Scope before;
    machine.StopFor(50, name);
    machine.RunFor(1000);
    EXPECT_EQ(CTRL_ParkCarriage(), !stopsCarriage);
    EXPECT_EQ(Do(CMD_Y_POSITION, 1000, moveRelative, YJogSpeed()), !stopsMedia);
  }
}

/// What takes minutes and is begun in maintenance.
struct Measuring {
  const char* name;
  void (*run)();
  // How long the work runs before the emergency cuts in.
  int moment;  ///< ms
};
const Measuring measurings[] = {
    {"the search for the wiper's place", [] { std::ignore = CTRL_FindWiperDownPosition(); }, 5000},
    {"the check of the carriage's encoders", [] { CTRL_CheckDualXEncoders(); }, 9000},
    {"the search for the rolls' diameters", [] { Do(CMD_UW_FIND_DIAMETERS); }, 4000},
    {"the test of the heads' height", [] { ThePlotter->ZDurabilityRun = 1; }, 2000},
};

// The test of the heads' height only sets a request and returns, so its future says nothing about
// the work. What proves the end there is that the four places stay within 0.05 for ten seconds.
TEST_F(Stopped, NoMeasuringGoesOn) {
  for (const auto& [name, run, moment] : measurings) {
    SCOPED_TRACE(name);
    // In maintenance the parking at the end of each round works without a homing after the
    // emergency.
    SetMachineState(MachineStateCode::maintenance);
    const auto work = AsOperator(run);
    machine.RunFor(moment);
    StopBriefly("emergency");
    EXPECT_TRUE(machine.RunUntil(
        [&] { return work.wait_for(std::chrono::seconds(0)) == std::future_status::ready; }, 2000));
    machine.TakeErrors();
    machine.CloseErrorBox();
    const auto places = [&] {
      return std::array{machine.Value("x"), machine.Value("z"), machine.Value("belt"),
                        machine.Value("wiper")};
    };
    machine.RunFor(1000);
    const auto before = places();
    machine.RunFor(10'000);
    EXPECT_THAT(places(), testing::Pointwise(testing::DoubleNear(0.05), before));
    ASSERT_TRUE(CTRL_ParkCarriage());
  }
}

}  // namespace
