/*
 * Drives a simulated machine through the command interface and checks how commands behave
 * together: refusals by interlocks, axes that wait for one another, waits that end by time-out,
 * error or stop, and moves that overlap on two threads. A test builds its own TestMachine for a
 * model number, starts it, usually homes it and opens the capping, since the carriage is refused
 * while the heads are down. Commands go in through CTRL_Execute and its wrappers. Results are read
 * back as return values, as errors, and from the plant by name with Value and IsOn.
 */
#include "machine/commands/commands.h"

#include <gmock/gmock.h>

#include <array>
#include <chrono>
#include <future>

#include "../feeding.h"
#include "drivers/units/dual_z_axis.h"
#include "machine/commands/events.h"
#include "machine/commands/long_functions.h"
#include "machine/commands/measuring/wiper_search.h"
#include "machine/commands/parking.h"
#include "machine/commands/right_of_way.h"
#include "machine/commands/service.h"
#include "machine/commands/status.h"
#include "machine/measures.h"
#include "model/codes/machine_errors.h"
#include "model/parameters.h"
#include "model/records/counters.h"
#include "model/words/machine_state.h"
#include "simulation/devices/drives/drive.h"
#include "support/operator.h"
#include "support/test_machine.h"

using testing::SizeIs;

namespace {

// In encoder counts, as the comparisons with Plotter.XEncoderPosition show. Half of it, 50'000,
// serves as the second goal, so that the carriage has a way to go between the two.
constexpr int printingPosition = 100'000;

// The flag makes the call return when the command has ended, with its success as the result. A
// plain CTRL_Execute of a move comes back while the axis is still travelling, and returns false
// although the move was accepted.
template <class... Numbers>
bool Do(MachineCommand code, Numbers... arguments) {
  return CTRL_Execute(code | commandWait, arguments...);
}

// Waits for the arrival. False covers a refusal, a rejection because the same command is still in
// progress, and a wait that was cut off, so tests that need the reason look at the error or the
// log.
bool MoveX(std::int32_t position) {
  return Do(CMD_X_POSITION, position, moveAbsolute, XJogSpeed());
}

// Read from the parameters at the time of the call and not kept in a constant, so the goal follows
// the parameters in force for the model under test.
std::int32_t CappingPosition() {
  return Parm("Motion.Carriage.CappingPosition").GetInt();
}

/// The command has failed with that error, and stays failed when the error's box is closed.
testing::AssertionResult IsRefused(TestMachine& machine, int error, MachineCommand code,
                                   const CommandArguments& arguments) {
  if (CTRL_Execute(code | commandWait, arguments)) return testing::AssertionFailure() << "it succeeded";
  const testing::AssertionResult raised = machine.AwaitError(error, 0, 0);
  // Closed even when the expected error did not come, so that the caller's next command does not
  // start under an open box.
  machine.CloseErrorBox();
  // Asked only after the error was seen; otherwise the failure of AwaitError is what gets
  // reported. A refused command must not turn into a finished one merely because its error is
  // gone.
  if (raised && CTRL_WaitPending(code, 1)) return testing::AssertionFailure() << "its wait succeeded";
  return raised;
}

class CommandsOfModel : public testing::TestWithParam<int> {};
INSTANTIATE_TEST_SUITE_P(Commands, CommandsOfModel, testing::Values(0, 3, 7, 8, 11, 12));

TEST_P(CommandsOfModel, JogWipeAndCap) {
  TestMachine machine(GetParam());
  ASSERT_TRUE(machine.StartAndHome());
  ASSERT_TRUE(Do(CMD_SET_CAPPING, cappingOpen));
  EXPECT_FALSE(machine.IsOn("capped"));
  // The first code of the list lands in bit 0 and the second in bit 1, so 0b10 reads as not
  // closed, but open.
  EXPECT_EQ(CTRL_GetStatusBits({StatusCode::cappingClosedFresh, StatusCode::cappingOpenFresh}), 0b10U);

  // Both directions are chosen so that the plant's value grows, which lets one comparison with the
  // start value serve both axes.
  const struct {
    MachineCommand command;
    int direction;
    std::string axis;
  } jogs[] = {{CMD_Z_JOG, 0, "z"}, {CMD_X_JOG, 1, "x"}};
  for (const auto& [command, direction, axis] : jogs) {
    const double start = machine.Value(axis);
    CTRL_Execute(command, 1, direction);
    EXPECT_TRUE(machine.RunUntil([&] { return machine.Value(axis) > start + 1; }, 5000)) << axis;
    // A first argument of 0 releases the button. The release succeeds before the axis has
    // necessarily come to rest, hence the separate wait for a speed of zero.
    EXPECT_TRUE(Do(command, 0));
    EXPECT_TRUE(machine.RunUntil([&] { return machine.Value(axis + ".speed") == 0; }, 1000)) << axis;
  }

  // This time the release is not awaited, so the positioning that follows may find the carriage
  // still rolling.
  CTRL_Execute(CMD_X_JOG, 1, 1);
  EXPECT_TRUE(machine.RunUntil([&] { return machine.Value("x.speed") != 0; }, 5000));
  CTRL_Execute(CMD_X_JOG, 0);
  ASSERT_TRUE(MoveX(Parm("Motion.Carriage.WipingPosition").GetInt())) << "it waits until the carriage stands";
  // The goal lies 0.2 under the height from which AboveBelt counts, and the carriage stands away
  // from the capping station.
  EXPECT_TRUE(IsRefused(machine, errorLoweringBlockedByBelt, CMD_Z_POSITION, {AboveBelt(-0.2)}));
  EXPECT_TRUE(CTRL_Execute(CMD_WIPING)) << "it waits by itself";
  ASSERT_TRUE(Do(CMD_SET_CAPPING, cappingOpen));
  ASSERT_TRUE(MoveX(CappingPosition()));
  EXPECT_TRUE(Do(CMD_SET_CAPPING, cappingCloseUnchecked));
  EXPECT_TRUE(machine.IsOn("capped"));
}

// Start without homing leaves the machine without a known place for its axes, so the heads have to
// be lifted by hand before the carriage is let go.
TEST(Commands, BeforeAHomingTheCarriageMovesOnlyWithLiftedHeads) {
  TestMachine machine(3);  // its drive counts from where it wakes
  ASSERT_TRUE(machine.Start());
  for (const MachineCommand command : {CMD_X_HOME, CMD_X_JOG}) {
    EXPECT_TRUE(IsRefused(machine, errorCarriageBlockedByBelt, command, {1, 1}));
  }
  const double x = machine.Value("x");
  CTRL_Execute(CMD_Z_JOG, 1, 0);
  // Once the plant shows the heads above 0, the same X jog that was refused at the top is expected
  // to run.
  EXPECT_TRUE(machine.RunUntil([&] { return machine.Value("z") > 0; }, 20'000));
  EXPECT_TRUE(Do(CMD_Z_JOG, 0));
  CTRL_Execute(CMD_X_JOG, 1, 1);
  EXPECT_TRUE(machine.RunUntil([&] { return machine.Value("x") > x + 5; }, 5000));
  EXPECT_TRUE(Do(CMD_X_JOG, 0));
}

// The refusals build on each other: first with the heads still down, then with the wiper out, then
// with the carriage beside the station, then with the carriage moving. Each step sets up the state
// that the next error needs, so the order matters.
TEST(Commands, InterlocksKeepTheHeadsFromBeltAndWiper) {
  TestMachine machine(11);
  ASSERT_TRUE(machine.StartAndHome());
  // The capping has not been opened since the homing, so the heads are too low for homing, jogging
  // and positioning alike.
  EXPECT_TRUE(IsRefused(machine, errorCarriageBlockedByBelt, CMD_X_HOME, {}));
  EXPECT_TRUE(IsRefused(machine, errorCarriageBlockedByBelt, CMD_X_JOG, {1, 1}));
  EXPECT_TRUE(IsRefused(machine, errorCarriageBlockedByBelt, CMD_X_POSITION, {printingPosition}));
  for (const MachineCommand command : {CMD_WIPER_HOME, CMD_WIPER_JOG, CMD_WIPER_MOVETO}) {
    EXPECT_TRUE(IsRefused(machine, errorWiperBlockedByCarriage, command, {1}));
  }

  ASSERT_TRUE(Do(CMD_SET_CAPPING, cappingOpen));
  // From here on the wiper is out of its rest, and the refusals name the wiper instead of the belt
  // or the carriage.
  ASSERT_TRUE(Do(CMD_WIPER_MOVETO, wiperStart));
  EXPECT_TRUE(IsRefused(machine, errorCappingBlockedByWiper, CMD_SET_CAPPING, {cappingClose}));
  EXPECT_TRUE(IsRefused(machine, errorLoweringBlockedByWiper, CMD_Z_POSITION, {AboveWiping(-0.2)}));
  EXPECT_TRUE(IsRefused(machine, errorWiperEngaged, CMD_X_HOME, {}));
  // The limit itself is allowed while 0.2 below it was refused. Being at that height does not free
  // the carriage, though: the wiper is still engaged.
  ASSERT_TRUE(Do(CMD_Z_POSITION, AboveWiping(0)));
  EXPECT_TRUE(IsRefused(machine, errorWiperEngaged, CMD_X_JOG, {1, 1}));
  // Nothing has moved since the last refusal, yet the error changes: a wiper whose position is
  // unknown is reported ahead of one that is engaged.
  WiperLost = 1;
  EXPECT_TRUE(IsRefused(machine, errorWiperPositionUnknown, CMD_X_POSITION, {printingPosition}));
  WiperLost = 0;
  ASSERT_TRUE(Do(CMD_SET_CAPPING, cappingOpen));
  // The heads have gone up first, because the wiper does not turn beneath lowered ones. With the
  // wiper home, the next refusals come from the carriage's place alone.
  ASSERT_TRUE(Do(CMD_WIPER_HOME));

  // 1.3 beside the station is already too far for closing.
  ASSERT_TRUE(MoveX(CappingPosition() + XCounts(1.3)));
  EXPECT_TRUE(IsRefused(machine, errorCappingAtWrongPosition, CMD_SET_CAPPING, {cappingClose}));
  // The unchecked variant skips the test of the position, but not the one that protects the belt:
  // the same place gives a different error instead of a success.
  EXPECT_TRUE(IsRefused(machine, errorLoweringBlockedByBelt, CMD_SET_CAPPING, {cappingCloseUnchecked}));

  // The wiper is at home now, and still the flag bars both axes: what counts is that its position
  // is not known.
  WiperLost = 1;
  EXPECT_TRUE(IsRefused(machine, errorWiperPositionUnknown, CMD_X_POSITION, {printingPosition}));
  EXPECT_TRUE(IsRefused(machine, errorWiperPositionUnknown, CMD_Z_POSITION, {1}));
  WiperLost = 0;

  // Not awaited, so that the carriage is on its way when the capping is asked for; the 500 let it
  // gather speed.
  CTRL_Execute(CMD_X_POSITION, printingPosition, moveAbsolute, XJogSpeed());
  machine.RunFor(500);
  EXPECT_TRUE(IsRefused(machine, errorCappingWhileCarriageMoves, CMD_SET_CAPPING, {cappingClose}));
}

/// On a machine of each kind of height drive. The plant notes a carriage that moves with lowered heads.
class TwoAxes : public testing::TestWithParam<int> {
 protected:
  // A fatal failure here makes googletest skip the test's body, so the tests can rely on a homed
  // machine with an open capping.
  void SetUp() override {
    ASSERT_TRUE(machine.StartAndHome());
    ASSERT_TRUE(Do(CMD_SET_CAPPING, cappingOpen));
  }

  TestMachine machine{GetParam()};
};
INSTANTIATE_TEST_SUITE_P(Commands, TwoAxes, testing::Values(3, 8, 11, 12));

// Three encounters of a vertical and a horizontal move. In each one the later command has to be
// accepted and carried out without an error; giving way means stopping or waiting, not refusing.
TEST_P(TwoAxes, HeadsThatComeDownAndACarriageThatTravelsWaitForEachOther) {
  constexpr int down = 1;
  ASSERT_TRUE(MoveX(printingPosition));

  // Somebody holds the heads' button, and somebody else moves the carriage.
  CTRL_Execute(CMD_Z_JOG, 1, down);
  machine.RunFor(100);
  // The Z button is still held at this point. The heads have to be stopped first, and they stay
  // stopped after the carriage has arrived, as the speed of zero shows.
  EXPECT_TRUE(MoveX(printingPosition / 2));
  EXPECT_EQ(machine.Value("z.speed"), 0);

  // The other way round.
  CTRL_Execute(CMD_X_POSITION, printingPosition, moveAbsolute, XJogSpeed());
  // Taken before the jog, because the jog waits for the carriage inside CTRL_Execute and may
  // already be lowering the heads when it returns.
  const double z = machine.Value("z");
  CTRL_Execute(CMD_Z_JOG, 1, down);
  // No run lies between the jog and this check: if CTRL_Execute had not waited, the carriage would
  // still be far from its goal, having 50'000 counts to go.
  EXPECT_NEAR(Plotter.XEncoderPosition, printingPosition, 10) << "it has arrived";
  EXPECT_TRUE(machine.RunUntil([&] { return machine.Value("z") < z; }, 1000));
  EXPECT_TRUE(Do(CMD_Z_JOG, 0));

  // Somebody caps the heads, and somebody else holds an arrow.
  ASSERT_TRUE(CTRL_SetCapping(cappingOpen));
  ASSERT_TRUE(MoveX(CappingPosition()));
  const double open = machine.Value("z");
  // Runs on a thread of its own, since Do blocks until the heads are capped and the jog has to
  // come in between.
  auto capping = AsOperator([] { return Do(CMD_SET_CAPPING, cappingClose); });
  // The heads must have begun to come down before the arrow is pressed; otherwise the jog could
  // win the race and the test would show the opposite case.
  ASSERT_TRUE(machine.RunUntil([&] { return machine.Value("z") < open; }, 5000));
  CTRL_Execute(CMD_X_JOG, 1, 1);
  // Asking the future with a wait of zero keeps the limit of 60'000 in force, where get() would
  // wait without end for a capping that hangs.
  ASSERT_TRUE(machine.RunUntil(
      [&] { return capping.wait_for(std::chrono::seconds(0)) == std::future_status::ready; }, 60'000));
  EXPECT_TRUE(capping.get());
  CTRL_Execute(CMD_X_JOG, 0);
  EXPECT_TRUE(machine.IsOn("capped"));
  // The held arrow has cost neither side an error.
  EXPECT_TRUE(machine.TakeErrors().empty());
}

TEST(Commands, AnEndOfTheBeamThatIsLoweredAloneCountsLikeTheHeads) {
  TestMachine machine(12);
  ASSERT_TRUE(machine.StartAndHome());
  ASSERT_TRUE(Do(CMD_SET_CAPPING, cappingOpen));
  ASSERT_TRUE(MoveX(printingPosition));
  // Pairs a motor with the plant's name for the end it drives and for the end that must stay put.
  const struct {
    int motor;
    std::string end, otherEnd;
  } motors[] = {{DualZaxis::motor1, "z", "z2"}, {DualZaxis::motor2, "z2", "z"}};
  for (const auto& [motor, end, otherEnd] : motors) {
    const double start = machine.Value(end), other = machine.Value(otherEnd);
    CTRL_JogHeightMotor(motor, true, directionReverse);
    ASSERT_TRUE(machine.RunUntil([&] { return machine.Value(end) < start - 0.3; }, 1000));
    // In the first round the carriage travels from 100'000 to 50'000. In the second it is already
    // there, and the command still has to stop the end that is coming down.
    EXPECT_TRUE(MoveX(printingPosition / 2));
    EXPECT_EQ(machine.Value(end + ".speed"), 0) << "the carriage does not move under a held button";
    // Compared exactly: jogging one motor, and stopping it, must not move the other end at all.
    EXPECT_EQ(machine.Value(otherEnd), other);
    CTRL_JogHeightMotor(motor, false, directionReverse);
  }

  CTRL_JogHeightMotor(DualZaxis::motor2, true, directionReverse);
  // One end below -6 is enough to bar the carriage, although the other end has not followed it
  // down.
  ASSERT_TRUE(machine.RunUntil([&] { return machine.Value("z2") < -6; }, 10'000));
  CTRL_JogHeightMotor(DualZaxis::motor2, false, directionReverse);
  EXPECT_TRUE(IsRefused(machine, errorCarriageBlockedByBelt, CMD_X_POSITION, {printingPosition}));
}

// Both parts deal with two holders on the height axis: what one end does, rising or finishing,
// must not hide from the carriage that the other end is still coming down.
TEST(Commands, WhoeverLowersOneEndOfTheBeamIsSafeFromWhatTheOtherEndDoes) {
  TestMachine machine(12);
  ASSERT_TRUE(machine.StartAndHome());
  ASSERT_TRUE(Do(CMD_SET_CAPPING, cappingOpen));

  // The heads come down at one end and rise at the other.
  CTRL_JogHeightMotor(DualZaxis::motor1, true, directionReverse);
  CTRL_JogHeightMotor(DualZaxis::motor2, true, directionForward);
  machine.RunFor(200);
  // The end that rises must not make the beam count as rising: the carriage may go only after the
  // lowering end has been stopped.
  EXPECT_TRUE(MoveX(printingPosition));
  EXPECT_EQ(machine.Value("z.speed"), 0);

  // One end has only just got the right of way when the other end has finished.
  std::promise<void> isTaken, isToEnd;
  // Takes the lane on a second thread, reports that, and keeps it until it is told to end, which
  // makes the overlap with the block below certain instead of a matter of timing.
  auto other = AsOperator([&] {
    const RightOfWay way("The other end", Lane::z, /*lowersHeads=*/true);
    isTaken.set_value();
    isToEnd.get_future().wait();
  });
  isTaken.get_future().wait();
  // Declared outside the block because the carriage's command outlives the right of way that holds
  // it up.
  std::future<bool> carriage;
  {
    // Granted while the other end still holds the same lane, so two lowering ends share it. The
    // other one gives up its share only after this line.
    const RightOfWay way("One end", Lane::z, /*lowersHeads=*/true);
    isToEnd.set_value();
    other.wait();
    // The first holder is gone by now and this one is left. If the end of one holder freed the
    // whole lane, the carriage would leave 100'000 during the next 500.
    carriage = AsOperator([] { return MoveX(printingPosition / 2); });
    machine.RunFor(500);
    EXPECT_NEAR(Plotter.XEncoderPosition, printingPosition, 10);
  }
  ASSERT_TRUE(machine.RunUntil(
      [&] { return carriage.wait_for(std::chrono::seconds(0)) == std::future_status::ready; }, 60'000));
  EXPECT_TRUE(carriage.get());
}

// The beam is first tilted by raising one end, so that a common goal can lie below that end's
// present place.
TEST(Commands, NoEndOfTheBeamComesDownAfterAnError) {
  TestMachine machine(12);
  ASSERT_TRUE(machine.StartAndHome());
  ASSERT_TRUE(Do(CMD_SET_CAPPING, cappingOpen));
  const double start = machine.Value("z2");
  CTRL_JogHeightMotor(DualZaxis::motor2, true, directionForward);
  ASSERT_TRUE(machine.RunUntil([&] { return machine.Value("z2") > start + 0.4; }, 5000));
  CTRL_JogHeightMotor(DualZaxis::motor2, false, directionForward);
  // Lets the motor run out, so that the height noted next is one at rest.
  machine.RunFor(1000);
  const double higher = machine.Value("z2");
  const TWFmandate::Scope scope{TWFmandate()};
  // Error first, then the end of the mandates: together they leave the next command without the
  // right to wait for its result.
  ErrorEvent().set();
  TWFmandate::EndAll();
  // The goal is just 0.2 above the encoder, less than the 0.4 by which this end was raised, so
  // levelling at the goal could mean lowering it. Under an error it has to stay where it is.
  EXPECT_FALSE(Do(CMD_Z_POSITION, Plotter.ZEncoderPosition + ZCounts(0.2)));
  machine.RunFor(1000);
  EXPECT_NEAR(machine.Value("z2"), higher, 0.01);
  // Not awaited, since a wait fails under an error. A goal 3 higher is a way up for both ends, and
  // lifting remains possible.
  CTRL_Execute(CMD_Z_POSITION, Plotter.ZEncoderPosition + ZCounts(3));
  machine.RunFor(3000);
  EXPECT_GT(machine.Value("z2"), higher + 1) << "both ends rise";
}

/// On machines whose wiper has a board.
class WiperWithBoard : public testing::TestWithParam<int> {};
INSTANTIATE_TEST_SUITE_P(Commands, WiperWithBoard, testing::Values(11, 12));

TEST_P(WiperWithBoard, DoesNotTurnForAnEngineerWhileTheHeadsComeDown) {
  constexpr int down = 1;
  TestMachine machine(GetParam());
  ASSERT_TRUE(machine.StartAndHome());
  ASSERT_TRUE(Do(CMD_SET_CAPPING, cappingOpen));
  const double place = machine.Value("wiper");
  CTRL_Execute(CMD_Z_JOG, 1, down);
  machine.RunFor(100);
  // The step is dropped and not postponed, yet it also stops the heads: the next two checks find
  // the wiper in its place and the heads at rest.
  CTRL_StepWiper(5);
  EXPECT_EQ(machine.Value("wiper"), place);
  EXPECT_EQ(machine.Value("z.speed"), 0);
  CTRL_Execute(CMD_Z_JOG, 0);
  // The same call turns the wiper as soon as the button is released, so it was the descent that
  // barred the first one.
  CTRL_StepWiper(5);
  EXPECT_NE(machine.Value("wiper"), place) << "the heads stand";

  ASSERT_TRUE(CTRL_ParkCarriage());
  ASSERT_TRUE(Do(CMD_SET_CAPPING, cappingOpen));
  auto search = AsOperator(CTRL_FindWiperDownPosition);
  machine.RunFor(100);
  // The temporary ends once it has been converted to bool, so the result says whether the way was
  // granted, and nothing stays occupied afterwards.
  auto heads = AsOperator([] { return bool(RightOfWay("Heads", Lane::z, /*lowersHeads=*/true)); });
  // Long enough to show that the heads are really waiting for the search and are not just slow to
  // start.
  machine.RunFor(20'000);
  EXPECT_NE(heads.wait_for(std::chrono::seconds(0)), std::future_status::ready);
  // Ends the search from outside. That frees the way for the heads, and it is why the search
  // itself returns false below.
  CTRL_CallOffLongFunctions();
  ASSERT_TRUE(machine.RunUntil(
      [&] { return heads.wait_for(std::chrono::seconds(0)) == std::future_status::ready; }, 10'000));
  EXPECT_TRUE(heads.get());
  EXPECT_FALSE(search.get());
}

TEST_P(TwoAxes, WhoeverWaitsToLowerTheHeadsKeepsNobodyFromLiftingThem) {
  // Not awaited, so the wiper is still on its way when the lowering is asked for.
  CTRL_Execute(CMD_WIPER_MOVETO, wiperStart);
  auto lowering = AsOperator([] { return Do(CMD_Z_POSITION, AboveWiping(0)); });
  machine.RunFor(50);
  // A wait to come down must not occupy the height axis: a goal 6 above the wiping height is
  // reached while the other command is pending.
  EXPECT_TRUE(Do(CMD_Z_POSITION, AboveWiping(6)));
  ASSERT_TRUE(machine.RunUntil(
      [&] { return lowering.wait_for(std::chrono::seconds(0)) == std::future_status::ready; }, 60'000));
  // How the lowering ended is left open. It must come to an end, but neither its result nor these
  // errors are checked.
  machine.TakeErrors();
}

TEST(Commands, ABrokenHeightDriveIsToldBeforeWhatTheHeadsWouldRunInto) {
  TestMachine machine(13);
  ASSERT_TRUE(machine.StartAndHome());
  Break(machine, "0:1");
  // The heads are also still down here, so two reasons apply at once, and the broken drive has to
  // be the one that is reported.
  EXPECT_TRUE(IsRefused(machine, errorDriverFault, CMD_X_JOG, {1, 1}));
  // The simulated drive obeys fault resets again, so the fault can be cleared. The same jog is
  // then refused for the second reason.
  machine.plant.device<sim::Drive>("0:1").ignore(sim::Drive::Demand::fault_reset, false);
  EXPECT_TRUE(IsRefused(machine, errorCarriageBlockedByBelt, CMD_X_JOG, {1, 1}));
}

TEST(Commands, OneThatIsUnderWayIsRejectedAndEveryWaitEnds) {
  TestMachine machine(11);
  EXPECT_FALSE(Do(CMD_Y_HOME)) << "before the start";
  ASSERT_TRUE(machine.StartAndHome());
  EXPECT_TRUE(Do(CMD_Y_HOME));
  // None of these values is a command that can be run here. The conversions to int give the list a
  // single element type.
  for (const int code : {int{CMD_U_JOG}, int{CMD_W_MOVE}, commandCount, commandCodeMask}) {
    EXPECT_FALSE(CTRL_Execute(code | commandWait));
    // Has to return at once: a wait for something that will never finish would otherwise hang the
    // test.
    EXPECT_FALSE(CTRL_WaitPending(code, plat::forever));
  }

  ASSERT_TRUE(Do(CMD_SET_CAPPING, cappingOpen));
  constexpr int creepingRpm = 10;  // it gets on by less than a centimetre in a second
  EXPECT_FALSE(CTRL_Execute(CMD_X_POSITION, printingPosition, moveAbsolute, creepingRpm))
      << "it was not awaited";
  // A second order for the same command is turned down at once and not queued, whatever its goal.
  EXPECT_FALSE(MoveX(0));
  EXPECT_THAT(machine.Logged("Rejecting CMD_X_POSITION already in progress!"), SizeIs(1));
  EXPECT_TRUE(Do(CMD_Z_POSITION, AboveWiping(5))) << "another one runs meanwhile";

  // Waiting for somebody else's command gives up after its time without touching the command.
  EXPECT_FALSE(CTRL_WaitForOthers(CMD_X_POSITION, 1));
  EXPECT_NE(machine.Value("x.speed"), 0) << "it is not theirs to stop";
  // This one waits as the owner, so its time-out also gives the command up. Both waits leave the
  // same log line, hence two entries below.
  EXPECT_FALSE(CTRL_WaitPending(CMD_X_POSITION, 1));
  EXPECT_THAT(machine.Logged("Wait pending CMD_X_POSITION = TIMEOUT"), SizeIs(2));
  EXPECT_TRUE(MoveX(printingPosition / 2)) << "it is accepted, and follows the one that was given up";
  EXPECT_NEAR(Plotter.XEncoderPosition, printingPosition / 2, 10);

  // The move is long finished, but an error ends even an endless wait with false. After the reset
  // the same wait succeeds, so the command's own result was not lost.
  ErrorEvent().set();
  EXPECT_FALSE(CTRL_WaitPending(CMD_X_POSITION, plat::forever));
  ErrorEvent().reset();
  EXPECT_TRUE(CTRL_WaitPending(CMD_X_POSITION, plat::forever));

  CTRL_Execute(CMD_X_POSITION, printingPosition, moveAbsolute, XSpeed(5));
  machine.Stop();
  // Stopping the machine has to release waits without a limit, for the move under way as well as
  // for commands given afterwards.
  EXPECT_FALSE(CTRL_WaitPending(CMD_X_POSITION, plat::forever));
  EXPECT_FALSE(MoveX(printingPosition));
  EXPECT_FALSE(Do(CMD_WIPER_MOVETO, wiperStart));
  EXPECT_FALSE(Do(CMD_MEDIA_FEED, 1));
}

TEST(Commands, AnAxisThatFailsFailsItsCommandAlsoAfterTheBoxWasClosed) {
  TestMachine machine(11);
  ASSERT_TRUE(machine.StartAndHome());
  machine.Do("jam 0:10");
  CTRL_Execute(CMD_Z_POSITION, AboveWiping(travelHeight));
  // The condition takes the errors off the machine as it looks, so the failure has been consumed
  // before the box is closed.
  ASSERT_TRUE(machine.RunUntil([&] { return !machine.TakeErrors().empty(); }));
  machine.RunFor(1000);
  machine.CloseErrorBox();
  EXPECT_FALSE(CTRL_WaitPending(CMD_Z_POSITION, 5));
}

/// An axis that somebody frees after its command was given up.
struct Jam {
  int model;
  // Model 12 drives its height with two motors, and both have to be jammed and freed together.
  std::vector<std::string> motors;
  std::string axis;
  MachineCommand command;
};
// Also supplies the tests' names through PrintToStringParamName, for example 8_belt. They must be
// unique and made of letters, digits and underscores, so a pair of model and axis may occur once
// in the table.
void PrintTo(const Jam& jam, std::ostream* out) {
  *out << jam.model << "_" << jam.axis;
}
const Jam jams[] = {
    {8, {"11"}, "x", CMD_X_POSITION},       {8, {"12"}, "belt", CMD_Y_POSITION},
    {8, {"10"}, "z", CMD_Z_POSITION},       {11, {"0:11"}, "x", CMD_X_POSITION},
    {11, {"0:12"}, "belt", CMD_Y_POSITION}, {11, {"0:10"}, "z", CMD_Z_POSITION},
    {13, {"0:11"}, "x", CMD_X_POSITION},    {13, {"0:12"}, "belt", CMD_Y_POSITION},
    {13, {"0:1"}, "z", CMD_Z_POSITION},     {12, {"0:1", "1:1"}, "z", CMD_Z_POSITION},
};

class JammedAxis : public testing::TestWithParam<Jam> {};
INSTANTIATE_TEST_SUITE_P(Commands, JammedAxis, testing::ValuesIn(jams), testing::PrintToStringParamName());

// Gives a command up while its axis is stuck, then frees the axis. The old goal must not come back
// to life and move it.
TEST_P(JammedAxis, StaysWhereItIsWhenItIsFreed) {
  const auto& [model, motors, axis, command] = GetParam();
  TestMachine machine(model);
  ASSERT_TRUE(machine.StartAndHome());
  ASSERT_TRUE(Do(CMD_SET_CAPPING, cappingOpen));
  // The belt's goal is relative and asks for 30 more each time. The others are goals that the
  // jammed axis has not reached, so the same command still has a way to go at the end.
  const CommandArguments goal = command == CMD_X_POSITION ? CommandArguments{printingPosition, 0, XJogSpeed()}
                                : command == CMD_Y_POSITION
                                    ? CommandArguments{YCounts(30), moveRelative, YJogSpeed()}
                                    : CommandArguments{AboveWiping(10)};
  // The order is joined directly to the motor's name, so it needs its trailing blank: "jam " and
  // "0:1" give "jam 0:1".
  const auto tellMotors = [&](const char* order) {
    for (const std::string& motor : motors) machine.Do(order + motor);
  };

  for (const std::string& motor : motors) {
    // The setting belongs to sim::Drive. For another kind of device the cast gives null, and the
    // device is left as it is.
    auto* const drive = dynamic_cast<sim::Drive*>(&machine.plant.device(motor));
    if (drive != nullptr) drive->tolerate_lag(true);
  }

  // The first round gives the command up by time-out, the second by an error that is set before
  // the wait. Both ways have to cancel the goal.
  for (const bool fails : {false, true}) {
    tellMotors("jam ");
    CTRL_Execute(command, goal);
    machine.RunFor(2000);
    if (fails) ErrorEvent().set();
    EXPECT_FALSE(CTRL_WaitPending(command, 5));
    ErrorEvent().reset();
    machine.RunFor(1000);
    // Read while the axis is still jammed, so a movement during the 3000 after the release shows
    // up as a difference.
    const double place = machine.Value(axis);
    tellMotors("unjam ");
    machine.RunFor(3000);
    EXPECT_NEAR(machine.Value(axis), place, 0.01) << (fails ? "after an error" : "after a time-out");
  }
  const double place = machine.Value(axis);
  // Giving up must not leave the axis blocked: the unchanged goal is accepted and reached once the
  // motors are free.
  EXPECT_TRUE(CTRL_Execute(command | commandWait, goal)) << "the next command works";
  EXPECT_GT(machine.Value(axis), place + 1);
}

TEST(Commands, ACarriageThatAnErrorHaltsCanBeParkedAtOnce) {
  TestMachine machine(11);
  ASSERT_TRUE(machine.StartAndHome());
  ASSERT_TRUE(Do(CMD_SET_CAPPING, cappingOpen));
  CTRL_Execute(CMD_X_POSITION, printingPosition, moveAbsolute, XJogSpeed());
  machine.RunFor(1500);
  ErrorEvent().set();
  EXPECT_FALSE(CTRL_WaitPending(CMD_X_POSITION, 5));
  // Kept short on purpose: the parking has to meet a carriage that is still braking, which the
  // next check makes sure of.
  machine.RunFor(10);
  EXPECT_GT(machine.Value("x.speed"), 0) << "it is still slowing down";
  machine.CloseErrorBox();
  // Has to wait for the carriage to stand instead of failing because the halted move is not over
  // yet.
  EXPECT_TRUE(CTRL_ParkCarriage());
  EXPECT_TRUE(machine.IsOn("capped"));
}

TEST(Commands, AtTheProgramsEndHeadsAreCappedUnlessSomethingBarsTheirWay) {
  TestMachine machine(3);
  ASSERT_TRUE(machine.StartAndHome());
  ASSERT_TRUE(Do(CMD_SET_CAPPING, cappingOpen));
  ASSERT_TRUE(Do(CMD_X_POSITION, printingPosition, moveAbsolute, XJogSpeed()));
  const double place = machine.Value("x");
  // Sets up an obstacle, asks for the capping at the end, and checks that the carriage has stayed
  // within 1 of its place. The obstacle is removed afterwards, so that each case is tested alone.
  const auto staysWith = [&](auto bar, auto unbar) {
    bar();
    machine.RunFor(200);
    CTRL_CapHeadsAtEnd();
    EXPECT_NEAR(machine.Value("x"), place, 1);
    unbar();
    machine.RunFor(1000);
  };
  staysWith([&] { machine.Do("set cover 1"); }, [&] { machine.Do("set cover 0"); });
  staysWith([&] { machine.Do("set fold 1"); }, [&] { machine.Do("set fold 0"); });
  staysWith([] { ErrorEvent().set(); }, [&] { machine.CloseErrorBox(); });
  staysWith([] { SetMachineState(MachineStateCode::maintenance); },
            [] { SetMachineState(MachineStateCode::ready); });

  // With nothing in the way the same call does cap the heads, which shows that the obstacles held
  // it back in the cases before.
  CTRL_CapHeadsAtEnd();
  EXPECT_TRUE(machine.IsOn("capped"));
}

/// On a machine of each kind of wiper.
class Parking : public testing::TestWithParam<int> {};
INSTANTIATE_TEST_SUITE_P(Commands, Parking, testing::Values(4, 5, 8, 11));

TEST_P(Parking, TakesAwayAWiperThatACleaningHasLeft) {
  TestMachine machine(GetParam());
  ASSERT_TRUE(machine.StartAndHome());
  ASSERT_TRUE(Do(CMD_SET_CAPPING, cappingOpen));
  // Model 8 gets its wiper out by a held jog and a release, the others by a move to wiperStart.
  const bool movesByWholeTurns = GetParam() == 8;
  movesByWholeTurns ? CTRL_Execute(CMD_WIPER_JOG, 1) : CTRL_Execute(CMD_WIPER_MOVETO, wiperStart);
  // Waits until the wiper is really in the way. Releasing the jog earlier could leave it at rest,
  // with nothing to take away.
  ASSERT_TRUE(machine.RunUntil([] { return !CTRL_GetStatus(StatusCode::pathFreeOfWiper); }, 5000));
  ASSERT_TRUE(movesByWholeTurns ? Do(CMD_WIPER_JOG, 0) : CTRL_WaitPending(CMD_WIPER_MOVETO, 30));
  // Brings the heads to the height of the wiper, so the parking has to lift them before it can
  // take the wiper home.
  ASSERT_TRUE(Do(CMD_Z_POSITION, AboveWiping(0)));
  // The operator and a job that ends meanwhile.
  std::array parkings = {AsOperator(CTRL_ParkCarriage), AsOperator(CTRL_ParkCarriage)};
  // Both calls run at the same time and both must report success: the second may not be rejected
  // because the first is at work.
  for (std::future<bool>& parking : parkings) {
    ASSERT_TRUE(machine.RunUntil(
        [&] { return parking.wait_for(std::chrono::seconds(0)) == std::future_status::ready; }, 60'000));
    EXPECT_TRUE(parking.get());
  }
  EXPECT_TRUE(machine.IsOn("capped"));
}

/// On machines whose wiper leaves its rest when it is jogged.
class HeldWiper : public testing::TestWithParam<int> {};
INSTANTIATE_TEST_SUITE_P(Commands, HeldWiper, testing::Values(8, 11, 12));

TEST_P(HeldWiper, IsTakenOverByAParkingAndNotStoppedWhenItsButtonIsReleased) {
  TestMachine machine(GetParam());
  ASSERT_TRUE(machine.StartAndHome());
  ASSERT_TRUE(Do(CMD_SET_CAPPING, cappingOpen));
  CTRL_Execute(CMD_WIPER_JOG, 1);
  ASSERT_TRUE(machine.RunUntil([] { return !CTRL_GetStatus(StatusCode::pathFreeOfWiper); }, 5000));
  auto parking = AsOperator(CTRL_ParkCarriage);
  // Gives the parking time to take the wiper over before the button is let go.
  machine.RunFor(300);
  // The late release belongs to a jog that no longer exists. If it stopped the wiper, the parking
  // would miss its limit of 60'000.
  CTRL_Execute(CMD_WIPER_JOG, 0);
  ASSERT_TRUE(machine.RunUntil(
      [&] { return parking.wait_for(std::chrono::seconds(0)) == std::future_status::ready; }, 60'000));
  EXPECT_TRUE(parking.get());
  EXPECT_TRUE(machine.IsOn("capped"));
}

/// A job that is aborted just then.
class AbortedOpening : public testing::TestWithParam<int> {};
INSTANTIATE_TEST_SUITE_P(Commands, AbortedOpening, testing::Values(0, 3, 13));

TEST_P(AbortedOpening, EndsWithCappedHeads) {
  // Static, so that the lambda of the mandate can read it without a capture.
  static plat::Shared<std::int64_t> end;
  TestMachine machine(GetParam());
  ASSERT_TRUE(machine.StartAndHome());
  // Moments at which the opening is cut off, set close together from 100 to 150 ms and wider apart
  // outside.
  for (const int ms : {50, 100, 110, 120, 130, 140, 150, 300, 600}) {
    end = plat::ticks_ms() + ms;
    {
      // The mandate holds while the clock is before end: with 100, the opening loses its right to
      // go on 100 ms after this round began.
      const TWFmandate::Scope scope(TWFmandate().While([] { return plat::ticks_ms() < end; }));
      // The result is ignored, because depending on the moment the opening may or may not have
      // finished.
      CTRL_SetCapping(cappingOpen);
    }
    EXPECT_TRUE(CTRL_ParkCarriage());
    // Something left over from the aborted opening could still take effect after the parking, so
    // the heads are checked 2000 later.
    machine.RunFor(2000);
    EXPECT_TRUE(machine.IsOn("capped")) << ms;
  }
}

TEST(Commands, UnderAnErrorTheHeadsAreLiftedButTheCarriageStays) {
  TestMachine machine(11);
  ASSERT_TRUE(machine.StartAndHome());
  ErrorEvent().set();
  EXPECT_FALSE(Do(CMD_Z_POSITION, AboveWiping(travelHeight))) << "no wait lasts";
  // The call has already returned false, yet the order itself goes on: the encoder has to come
  // within one count of the goal.
  EXPECT_TRUE(
      machine.RunUntil([] { return Plotter.ZEncoderPosition >= AboveWiping(travelHeight) - 1; }, 20'000))
      << "the heads are lifted all the same";

  const double x = machine.Value("x");
  EXPECT_FALSE(MoveX(printingPosition));
  machine.RunFor(5000);
  EXPECT_NEAR(machine.Value("x"), x, 5);
  machine.CloseErrorBox();
}

TEST(Commands, OnlyOneOfTwoThreadsGetsACommand) {
  TestMachine machine(11);
  ASSERT_TRUE(machine.StartAndHome());
  ASSERT_TRUE(Do(CMD_SET_CAPPING, cappingOpen));
  // Its event stays set while it watches the carriage.
  auto first = AsOperator([] { return Do(CMD_SET_CAPPING, cappingClose); });
  // The third entry marks the moment for the second thread's attempt. The condition asks for
  // exactly three, so a change in how often this line is logged moves or misses that moment.
  ASSERT_TRUE(machine.RunUntil([&] { return machine.Logged("Encoders:").size() == 3; }));
  // Same command with the opposite argument: it is turned down and must not disturb the closing
  // that is under way.
  EXPECT_FALSE(Do(CMD_SET_CAPPING, cappingOpen));
  ASSERT_TRUE(
      machine.RunUntil([&] { return first.wait_for(std::chrono::seconds(0)) == std::future_status::ready; }));
  EXPECT_TRUE(first.get());
  EXPECT_TRUE(machine.IsOn("capped"));
}

TEST(Commands, AJogAlwaysEndsWithItsRelease) {
  TestMachine machine(11);
  ASSERT_TRUE(machine.StartAndHome());
  ASSERT_TRUE(Do(CMD_SET_CAPPING, cappingOpen));

  // Before the drive has taken it over.
  CTRL_Execute(CMD_X_JOG, 1, 1);
  // Follows the start without a run in between, so the release can overtake the jog on its way to
  // the drive.
  CTRL_Execute(CMD_X_JOG, 0);
  machine.RunFor(2000);
  EXPECT_EQ(machine.Value("x.speed"), 0);

  // Against an interlock that has come meanwhile.
  ASSERT_TRUE(Do(CMD_WIPER_JOG, 1));
  // Makes the heads' present height the wiping height after the wiper has started. A release must
  // get through even where a new start would be refused.
  Parm("Motion.Carriage.WipingPositionZ").SetInt(Plotter.ZEncoderPosition);
  EXPECT_TRUE(Do(CMD_WIPER_JOG, 0));
  const double turns = machine.Value("wiper");
  machine.RunFor(500);
  EXPECT_EQ(machine.Value("wiper"), turns);
}

TEST(Commands, AWiperThatNeverReachesItsSwitchIsStopped) {
  TestMachine machine(11);
  ASSERT_TRUE(machine.StartAndHome());
  ASSERT_TRUE(Do(CMD_SET_CAPPING, cappingOpen));
  ASSERT_TRUE(Do(CMD_WIPER_MOVETO, wiperStart));
  // So slow that the homing gives up before the switch is reached. The command must then also stop
  // the axis, not just return false.
  machine.plotter.wiper.jogSpeed = 1;
  EXPECT_FALSE(Do(CMD_WIPER_HOME));
  EXPECT_FALSE(machine.plotter.WiperDrv.Axis().IsJogging());
}

TEST(Commands, ACappingWhoseCycleHasEndedRaisesNoErrorOfItsOwn) {
  TestMachine machine(0);
  ASSERT_TRUE(machine.StartAndHome());
  Plotter.motionUnit.cappingEnable = 0;
  CTRL_Execute(CMD_SET_CAPPING, cappingOpen);
  // Without this stop the unconfirmed capping would raise errorCappingMotion within the 8000, as
  // the next test shows.
  machine.plotter.Stop();
  EXPECT_FALSE(machine.AwaitError(errorCappingMotion, 0, 8000));
}

TEST(Commands, ACappingThatIsNotConfirmedFailsAndTheNextIsAccepted) {
  TestMachine machine(0);
  ASSERT_TRUE(machine.StartAndHome());
  const int motions = Counters.get().cappingMotions;
  Plotter.motionUnit.cappingEnable = 0;
  CTRL_Execute(CMD_SET_CAPPING, cappingOpen);
  EXPECT_TRUE(machine.AwaitError(errorCappingMotion, 0, 8000));
  machine.CloseErrorBox();
  EXPECT_FALSE(CTRL_WaitPending(CMD_SET_CAPPING, 1));

  Plotter.motionUnit.cappingEnable = 1;
  EXPECT_TRUE(Do(CMD_SET_CAPPING, cappingOpen));
  // The failed motion counts as well as the successful one, which makes two.
  EXPECT_EQ(Counters.get().cappingMotions, motions + 2);

  // The station may rise again once the carriage has left it altogether.
  ASSERT_TRUE(MoveX(CappingPosition() + XCounts(600)));
  // At 600 from the station closing is still refused and at 710 it is accepted, so the limit lies
  // between the two.
  EXPECT_TRUE(IsRefused(machine, errorCappingAtWrongPosition, CMD_SET_CAPPING, {cappingClose}));
  ASSERT_TRUE(MoveX(CappingPosition() + XCounts(710)));
  EXPECT_TRUE(Do(CMD_SET_CAPPING, cappingClose));
}

}  // namespace
