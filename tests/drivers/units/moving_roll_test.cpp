/*
 * Checks a motor-driven roll that a lift lowers onto the belt: its lift, its pendulum and follow
 * modes, its buttons, its heater and the edge unit beside it. Requests and selections go in
 * through global state, namely Plotter, its introduction words, CurrentJob, MachineState and the
 * parameters, and the tests read back the mode, the lift, the motors and the list of errors. One
 * fixture steps the drivers in a rig; the other runs the same devices behind a simulated gateway.
 * A mode needs a lowered roll, and following also needs a homed one, so the helpers are called in
 * that order.
 */
#include <gmock/gmock.h>

#include <thread>

#include "drivers/motions.h"
#include "drivers/units/unit_devices.h"
#include "frameworklib/automation/control/state_list.h"
#include "frameworklib/core/mandate.h"
#include "model/words/job_state.h"
#include "model/words/machine_state.h"
#include "simulation/bus/gateway.h"
#include "support/machine_network.h"
#include "support/while_time_passes.h"

using testing::Contains;
using testing::Each;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::StartsWith;

namespace {

auto& words = Plotter.introduction;

// Finds the first state list whose title begins with the given text. An index may yield no list,
// hence the check, and without a match the answer is empty, which equals none of the modes asked
// for here.
std::string StateOf(std::string_view title) {
  for (int i = 0; i < TWFstateList::Count(); ++i) {
    const auto list = TWFstateList::CopyAt(i);
    if (list && list->title.starts_with(title)) return list->current;
  }
  return {};
}
std::string Mode() {
  return StateOf("M.Roll Mode");
}

/// Without a belt, so that it takes jogs from others than the keypad.
struct RollAxis : MotionAdapter, RollDevices {
  static constexpr TWFmotion motions[] = {TWFmotion::home, TWFmotion::move, TWFmotion::jog};

  explicit RollAxis(Rig& rig) : RollDevices(rig, false) {
    driver = roll;
    // The halt is a global level that Halt() sets, so it is cleared before a case begins.
    Plotter.media.halt = 0;
    roll->axes[0].timeout = 3000;
    coastTime = 200;
    results = {
        {TWFmotion::home, Trouble::fault, errorDriver},
        {TWFmotion::home, Trouble::blocked, errorDriver},
        {TWFmotion::move, Trouble::fault, errorDriver},
        {TWFmotion::move, Trouble::blocked, errorDriver},
        {TWFmotion::home, Trouble::halt, errorDriverHalted},
        {TWFmotion::move, Trouble::halt, errorDriverHalted},
        {TWFmotion::jog, Trouble::halt, errorDriverHalted},
        {TWFmotion::jog, Trouble::fault, errorDriver},
        {TWFmotion::jog, Trouble::cable, errorJogTimeout},
    };
  }

  double Speed() const override { return motor->rpm(); }
  double Place() const override { return motor->position(); }
  void Fault() override { motor->fail(0x2300); }
  void Block(bool blocked) override { motor->jam(blocked); }
  void PullCable() override { Rig::PullCable(*motor); }
  // Unlike the reset request of the beam, this halt lasts until it is switched off again.
  void Halt(bool on) override { Plotter.media.halt = on; }
};

/// In a rig no function block runs: the motor takes the speeds that its driver sends.
struct Roll : testing::Test, Rig, RollDevices {
  Roll() : RollDevices(static_cast<Rig&>(*this)) {}

  void SetUp() override {
    // The period has to be set before Start(), and the homing comes last because it needs running
    // drivers. Without it, the follow mode would remain at STOPPED.
    periodMs = wiringMs;
    MachineState = MachineStateCode::ready;
    ASSERT_TRUE(Start()) << testing::PrintToString(Errors());
    RunFor(100);
    ASSERT_EQ(TWFauto_Home(60'000, roll, 0, keepValue, keepValue), axisDone);
  }

  void Lower() {
    words.pressureRoll = words.lowerRequest = 1;
    // The driver takes the request back when it has finished with it, which also happens when it
    // gives up on a stuck lift. So tests that rely on the roll being down look at the lift
    // themselves. A failed assertion leaves just this helper, not the test.
    ASSERT_TRUE(RunUntil([&] { return words.lowerRequest == 0; }, 1000));
  }
  void Select(bool pendulum, bool automatic) {
    Plotter.buttons.rollPendulum = pendulum;
    Plotter.buttons.rollAuto = automatic;
    RunFor(50);
  }
  [[nodiscard]] bool Reaches(std::string_view mode, int limitMs = 3000) {
    return RunUntil([&] { return Mode() == mode; }, limitMs);
  }
  // The mode waits in FM_BEGIN until the belt has made an advance, so the first Advance() is what
  // brings it to FOLLOW_MODE.
  void Follow() {
    Select(false, true);
    Lower();
    ASSERT_TRUE(Reaches("FM_BEGIN"));
    Advance();
    ASSERT_TRUE(Reaches("FOLLOW_MODE"));
  }
  void Advance() {
    belt->Move(moveRelative, 5 * beltCounts, 1000, 20'000, 20'000, 0);
    // The wait ends with the belt's motion; the 50 ms after it give the roll's driver time to
    // notice the end.
    ASSERT_TRUE(TWFauto_WaitDone(belt));
    RunFor(50);
  }
  /// As the gateway would have moved it.
  void PutAt(int position) {
    // The driver distrusts the first position that follows a change of the status.
    for (const int place : {position - 1, position}) {
      // One revolution is 2000 counts. From 10'000 to 30'000 the first pass adds 9.9995
      // revolutions and the second the last count. Working with the difference keeps whatever
      // offset lies between revolutions and position.
      motor->put_at(motor->revolutions() + (place - motor->position()) / 2000.0);
      RunFor(50);
    }
  }
  // The roll returns with a negative speed; turned round, a larger number means a faster return.
  int ReturnSpeed() const { return -roll->Readings().compensationSpeed; }
};

}  // namespace

INSTANTIATE_TEST_SUITE_P(MovingRoll, Motions, MotionCasesOf<RollAxis>(), MotionCaseName);

TEST_F(Roll, GoesDownAndUpAndHasAModeOnlyWhileItIsDown) {
  Select(true, true);
  EXPECT_EQ(Plotter.leds.movingRoll, 2);
  Lower();
  RunFor(1000);
  EXPECT_TRUE(lift.IsOut());
  EXPECT_EQ(Plotter.leds.movingRoll, 3);
  EXPECT_EQ(Plotter.leds.pressureRoll, 3);
  EXPECT_EQ(Mode(), "STOPPED") << "both selectors are no mode";

  // Withdrawing the selection is enough to raise the roll, and the active mode goes with it.
  words.pressureRoll = 0;
  RunFor(500);
  EXPECT_TRUE(lift.IsIn());
  EXPECT_EQ(words.activeMode, 0);
  EXPECT_THAT(Errors(), IsEmpty());
}

TEST_F(Roll, IsHeldUpAfterTheBeltStoodOrAHaltUnlessItHasNoTimeOut) {
  Parm("Settings.Belt.PressureRollTimeout").SetInt(5);
  Lower();
  RunFor(3000);
  // The advance starts the 5 seconds anew: 4.5 s later the roll is still down, though it was
  // lowered more than 7.5 s ago, and another 2 s bring it up.
  Advance();
  RunFor(4500);
  EXPECT_TRUE(lift.IsOut());
  RunFor(2000);
  EXPECT_TRUE(lift.IsIn());
  EXPECT_EQ(Plotter.leds.pressureRoll, 1);

  Lower();
  Plotter.carriageHalt = 1;
  RunFor(1000);
  EXPECT_TRUE(lift.IsIn() && words.holdUp);

  // A timeout of 0 means no limit, so 10 s at a standing belt do not lift the roll.
  Parm("Settings.Belt.PressureRollTimeout").SetInt(0);
  Lower();
  RunFor(10'000);
  EXPECT_TRUE(lift.IsOut());
}

TEST_F(Roll, AHaltTurnsItBackOnItsWayDownUntilItIsAskedFor) {
  for (const int timeout : {0, 60}) {
    Parm("Settings.Belt.PressureRollTimeout").SetInt(timeout);
    words.pressureRoll = 1;
    words.holdUp = 0;
    // The halt has to come when the lift has left its upper end. It lasts just 20 ms, so the roll
    // must remember it: neither the end of the halt nor the selection that is still set may send
    // it down again.
    ASSERT_TRUE(RunUntil([&] { return lift.place > 0; }, 1000));
    Plotter.media.halt = 1;
    RunFor(20);
    Plotter.media.halt = 0;
    EXPECT_FALSE(RunUntil([&] { return lift.IsOut(); }, 2000)) << timeout;
    EXPECT_TRUE(lift.IsIn());
    Lower();
    EXPECT_TRUE(lift.IsOut());
    words.pressureRoll = 0;
    RunFor(1000);
  }
}

TEST_F(Roll, AHaltKeepsItUpWhenItHasYetToTurnDown) {
  // Selects the roll, lets the given number of cycles pass, halts for 20 ms and tells whether the
  // roll still comes down. It then takes the selection back and waits, so that the next call
  // begins with the roll up.
  const auto comesDownAfterAHaltAt = [&](int cycle) {
    words.pressureRoll = 1;
    Step(cycle);
    Plotter.media.halt = 1;
    RunFor(20);
    Plotter.media.halt = 0;
    const bool comesDown = RunUntil([&] { return lift.IsOut(); }, 3000);
    words.pressureRoll = 0;
    RunFor(1000);
    return comesDown;
  };
  for (int cycle = 0; cycle < 4; ++cycle) EXPECT_FALSE(comesDownAfterAHaltAt(cycle)) << cycle;
  Lower();
  words.pressureRoll = 0;
  // Here the selection returns while the lift is still between its ends, a start that the loop
  // above does not cover.
  ASSERT_TRUE(RunUntil([&] { return !lift.IsOut(); }, 1000));
  EXPECT_FALSE(comesDownAfterAHaltAt(2)) << "selected again while it still rises";
  Lower();
  EXPECT_TRUE(lift.IsOut());
}

TEST_F(Roll, AHaltEndsTheRequestThatSendsItDown) {
  // The different delays place the emergency at different stages of the request, from just after
  // it was made to well into the way down.
  for (const int ms : {5, 20, 60, 200, 600}) {
    words.pressureRoll = words.holdUp = 1;  // it went up by itself, and a key asks for it
    words.lowerRequest = 1;
    RunFor(ms);
    Plotter.emergencyHalt = 1;
    RunFor(20);
    Plotter.emergencyHalt = 0;
    EXPECT_FALSE(RunUntil([&] { return lift.IsOut(); }, 3000)) << ms;
    words.pressureRoll = words.lowerRequest = 0;
    RunFor(1000);
  }
  Lower();
  EXPECT_TRUE(lift.IsOut());
}

TEST_F(Roll, NothingLowersItInAnEmergency) {
  Plotter.emergencyHalt = 1;
  RunFor(100);
  for (const int request : {0, 1}) {
    words.pressureRoll = 1;
    words.lowerRequest = request;
    EXPECT_FALSE(RunUntil([&] { return lift.place > 0; }, 3000));
  }
  Plotter.emergencyHalt = 0;
  // The last round left a request from the time of the emergency. It must not be carried out when
  // the emergency ends; a new one has to be made.
  EXPECT_FALSE(RunUntil([&] { return lift.place > 0; }, 3000));
  Lower();
  EXPECT_TRUE(lift.IsOut());
  EXPECT_THAT(Errors(), IsEmpty());
}

TEST_F(Roll, StaysUpWhenAnEmergencyHasCutItsAir) {
  Parm("Settings.Belt.PressureRollTimeout").SetInt(0);
  for (const bool isCut : {false, true}) {
    Lower();
    RunFor(1000);
    Plotter.emergencyHalt = 1;
    // Without a cut, a timeout of 0 keeps the roll down through the emergency. With it the lift
    // goes up for want of air, and the return of the air must not bring it down again.
    hasAir = !isCut;
    RunFor(50);
    Plotter.emergencyHalt = 0;
    hasAir = true;
    RunFor(3000);
    EXPECT_EQ(lift.IsOut(), !isCut);
  }
  Lower();
  EXPECT_TRUE(lift.IsOut());
}

TEST_F(Roll, StaysUpWhenAnEmergencyCutsItsAirJustAfterTheKeyHasSentItUp) {
  Parm("Settings.Belt.PressureRollTimeout").SetInt(0);
  words.pressureRoll = words.lowerRequest = 1;
  ASSERT_TRUE(RunUntil([&] { return words.rollDown != 0; }, 2000));
  RunFor(50);
  words.pressureRoll = 0;
  RunFor(50);
  Plotter.emergencyHalt = 1;
  hasAir = false;
  RunFor(100);
  // Makes sure that the lift has left its lower end before the air returns. Otherwise the wait
  // below would say nothing about a roll coming down again.
  ASSERT_FALSE(lift.IsOut());
  Plotter.emergencyHalt = 0;
  hasAir = true;
  EXPECT_FALSE(RunUntil([&] { return lift.IsOut(); }, 3000));
  Lower();
  EXPECT_TRUE(lift.IsOut());
}

TEST_F(Roll, FollowsAgainWhenAFaultOfItsMotorIsOver) {
  Parm("Settings.Belt.PressureRollTimeout").SetInt(0);
  Follow();
  motor->fail(0x2300);
  RunFor(50);
  TWFmandate::EndAll();
  RunFor(5000);
  // A single error after 5 s shows that the mode does not keep asking a faulty motor to turn.
  // Following resumes once the fault is reset, without a new selection.
  EXPECT_THAT(Errors(), testing::SizeIs(1));
  EXPECT_FALSE(roll->IsJogging(0));
  roll->ResetFault();
  ASSERT_TRUE(Reaches("FM_BEGIN"));
  EXPECT_TRUE(roll->IsJogging(0));
}

TEST_F(Roll, FollowsAgainAfterALimitSwitchHasStoppedIt) {
  Follow();
  motor->stop_itself(0xA302);  // no fault, so nobody else resets the drive
  RunFor(5000);
  EXPECT_THAT(Errors(), testing::SizeIs(1));
  ASSERT_TRUE(Reaches("FM_BEGIN"));
  EXPECT_TRUE(roll->IsJogging(0));
}

TEST_F(Roll, AButtonAsksOnlyItsOwnMotor) {
  auto& buttons = Plotter.buttons;
  // Holds a button for 2 s and answers just the errors that came in that time. The list keeps
  // growing, so its length before the press marks where the new ones begin: with 2 before and 4
  // after, the last two are returned.
  const auto errorsOf = [&](TWFflag& button) {
    const std::size_t before = Errors().size();
    button = 1;
    RunFor(2000);
    button = 0;
    RunFor(50);
    const std::vector<std::string> all = Errors();
    return std::vector(all.begin() + static_cast<std::ptrdiff_t>(before), all.end());
  };
  for (const auto& broken : {edgeMotor, motor}) {
    // The drive refuses the reset, so its fault outlasts the press of the button. The other
    // motor's button is tried first and must add nothing; the button of the faulty motor must add
    // at least one 513 and nothing else.
    broken->ignore(Drive::Demand::fault_reset);
    broken->fail(0x2300);
    RunFor(50);
    const bool isRoll = broken == motor;
    EXPECT_THAT(errorsOf(isRoll ? buttons.widenerForward : buttons.rollForward), IsEmpty());
    EXPECT_THAT(errorsOf(isRoll ? buttons.rollForward : buttons.widenerForward),
                testing::AllOf(testing::SizeIs(testing::Gt(0)), Each("513")));
    broken->ignore(Drive::Demand::fault_reset, false);
  }
}

TEST_F(Roll, AStuckLiftIsReported) {
  lift.isStuck = true;
  words.pressureRoll = 1;
  RunFor(5000);
  EXPECT_THAT(Errors(), IsEmpty()) << "nobody waits for it";
  // The request is what makes someone wait: after about 3 s it is withdrawn and the error is
  // reported.
  words.lowerRequest = 1;
  RunFor(3100);
  EXPECT_EQ(words.lowerRequest, 0);
  EXPECT_THAT(Errors(), ElementsAre("500/3"));

  lift.isStuck = false;
  ASSERT_TRUE(RunUntil([&] { return words.rollDown != 0; }));
  // Stuck half-way, the lift is at neither of its ends. This adds two errors to the first one,
  // which stays in the list.
  lift = {.place = Piston::stroke / 2, .isStuck = true};
  RunFor(1000);
  words.pressureRoll = 0;
  RunFor(10'000);
  EXPECT_THAT(Errors(), ElementsAre("500/3", "500/9", "500/4"));
}

TEST_F(Roll, WhileAJobPrintsItsModeIsNotChangedForTheOther) {
  Select(false, true);
  Lower();
  // From here to the end of the job the roll may be switched off and back to following, but a
  // change to the pendulum has no effect, not even by way of off. Once the job is over, the same
  // selection is taken at once.
  CurrentJob.isAtWork = true;
  Select(true, false);
  EXPECT_EQ(words.activeMode, rollFollows);
  Select(false, false);
  Select(true, false);
  EXPECT_EQ(words.activeMode, rollOff);
  Select(false, true);
  EXPECT_EQ(words.activeMode, rollFollows);
  CurrentJob.isAtWork = false;
  Select(true, false);
  EXPECT_EQ(words.activeMode, rollPendulum);
}

TEST_F(Roll, IsJoggedByTheKeypadWithinItsRange) {
  Plotter.buttons.rollForward = 1;
  RunFor(500);
  EXPECT_NEAR(motor->rpm(), 500, 1);
  // The button is still held when the roll comes to the end of its range, so it is the limit that
  // stops it, exactly at maxRange.
  RunFor(4000);
  EXPECT_EQ(Plotter.SEncoderPosition, maxRange);
  Plotter.buttons.rollForward = 0;
  Plotter.buttons.rollReverse = 1;
  RunFor(800);
  EXPECT_NEAR(motor->rpm(), -500, 1);
  Plotter.buttons.rollReverse = 0;
  RunFor(500);
  EXPECT_EQ(motor->rpm(), 0);
  EXPECT_FALSE(roll->IsBusy());
}

TEST_F(Roll, AButtonThatIsHeldOverAStopMovesNothing) {
  Plotter.buttons.rollForward = 1;
  RunFor(500);
  for (const bool isOpen : {true, false}) {
    Plotter.media.halt = isOpen;
    RunFor(1000);
    EXPECT_EQ(motor->rpm(), 0) << isOpen;
  }
  // The release has to last long enough for the driver to see it, because only a new press moves
  // the roll after a stop.
  Plotter.buttons.rollForward = 0;
  RunFor(50);
  Plotter.buttons.rollForward = 1;
  RunFor(500);
  EXPECT_NEAR(motor->rpm(), 500, 1);
  TWFmandate::EndAll();  // as another device's error does
  RunFor(500);
  EXPECT_EQ(motor->rpm(), 0);
  Plotter.buttons.rollForward = 0;
  RunFor(500);
}

TEST_F(Roll, SwingsBetweenItsMargins) {
  Parm("Motion.PressureRoll.PendulumSpeed").SetInt(40);
  Select(true, false);
  Lower();
  // The turning points may lie up to 1000 counts inside the range, so the same checks hold for a
  // margin of 1000 and for one of 1: from maxRange - 1000 to maxRange, and from 0 to 1000.
  for (const int margin : {1000, 1}) {
    Parm("Motion.PressureRoll.StartMargin").SetInt(margin);
    Parm("Motion.PressureRoll.StopMargin").SetInt(margin);
    EXPECT_TRUE(RunUntil([&] { return motor->rpm() > 799; }, 3000));
    EXPECT_TRUE(RunUntil([&] { return motor->rpm() < 0; }, 3000));
    EXPECT_NEAR(motor->position(), maxRange - 500, 500);
    EXPECT_TRUE(RunUntil([&] { return motor->rpm() > 0; }, 3000));
    EXPECT_NEAR(motor->position(), 500, 500);
  }
  EXPECT_THAT(Errors(), IsEmpty());
  words.pressureRoll = 0;
  EXPECT_TRUE(RunUntil([&] { return !lift.IsOut(); }, 2000));
  // RunUntil() ends as soon as the lift leaves its lower end, so the motor has to be at rest by
  // that moment and not just later.
  EXPECT_EQ(motor->rpm(), 0) << "it stands before it is lifted";
}

TEST_F(Roll, SwingsNoMoreAfterAShortStopUntilItIsAskedFor) {
  Parm("Motion.PressureRoll.PendulumSpeed").SetInt(40);
  Select(true, false);
  for (const int timeout : {0, 60}) {
    Parm("Settings.Belt.PressureRollTimeout").SetInt(timeout);
    for (const int haltMs : {0, 20, 200}) {  // an error is no halt
      Lower();
      ASSERT_TRUE(RunUntil([&] { return motor->rpm() > 700; }, 5000)) << timeout << ' ' << haltMs;
      TWFmandate::EndAll();
      // With 0 ms there is no emergency at all, just the ended mandate.
      Plotter.emergencyHalt = haltMs != 0;
      RunFor(haltMs);
      Plotter.emergencyHalt = 0;
      RunFor(500);
      EXPECT_FALSE(RunUntil([&] { return motor->rpm() != 0; }, 2000)) << timeout << ' ' << haltMs;
      // The swinging ends in all six cases, but the roll goes up just when there was a halt and a
      // timeout is set: 60 with 20 ms lifts it, 0 with 200 ms leaves it down.
      EXPECT_EQ(lift.IsIn(), timeout != 0 && haltMs != 0) << timeout << ' ' << haltMs;
    }
  }
}

TEST_F(Roll, GivesWayInEachModeToWhoeverHomesOrMovesIt) {
  Select(true, false);
  Lower();
  ASSERT_TRUE(RunUntil([&] { return motor->position() > 10'000; }, 5000));
  roll->Home(0, keepValue, keepValue);
  EXPECT_TRUE(RunUntil([&] { return roll->Outcome(0) == 0; }, 5000));
  EXPECT_NEAR(motor->position(), 0, 100);

  Select(false, true);
  ASSERT_TRUE(Reaches("FM_BEGIN"));
  // The mode gives the motor up for this move and begins again afterwards, without taking the roll
  // away from 10'000. The next target is one count beyond the range and must leave it there.
  EXPECT_EQ(TWFauto_Move(60'000, roll, 0, moveAbsolute, 10'000, 700, 20'000, 20'000, 0), axisDone);
  EXPECT_TRUE(Reaches("FM_BEGIN"));
  roll->Move(0, moveAbsolute, maxRange + 1, 700, 20'000, 20'000, 0);
  RunFor(3000);
  EXPECT_EQ(motor->position(), 10'000) << "its range also counts in this mode";
}

TEST_F(Roll, LearnsItsReturnSpeedFromEachAdvance) {
  Parm("Motion.PressureRoll.MaxRange").SetInt(180'000);
  PutAt(20'000);
  Follow();
  // Puts the roll at a position, makes an advance and answers by how much the return speed has
  // changed. The result depends on the position of the call before, so the order counts: 20'000 to
  // 30'000 adds 60, 30'000 to 130'000 adds 80, and the same position again adds nothing.
  const auto changeAt = [&](int position) {
    const int before = ReturnSpeed();
    PutAt(position);
    Advance();
    return ReturnSpeed() - before;
  };
  EXPECT_EQ(changeAt(30'000), 60);
  EXPECT_EQ(changeAt(130'000), 80);
  EXPECT_EQ(changeAt(130'000), 0);
  EXPECT_EQ(changeAt(179'500), 80 + 5) << "half within the margin";
  EXPECT_EQ(changeAt(500), -80 - 5 - 5) << "half within the margin, for two rules";
  // The roll is found 49'500 counts farther on, but an advance with slow feed teaches it nothing.
  CurrentJob.slowFeed = true;
  EXPECT_EQ(changeAt(50'000), 0);

  roll->SetConfig("ComputeReturnSpeed", {0.1});
  Step();
  EXPECT_EQ(ReturnSpeed(), 436);
  // A value of 0 is not taken over; the 436 of the command before remain.
  roll->SetConfig("ComputeReturnSpeed", {0.0});
  Step();
  EXPECT_EQ(ReturnSpeed(), 436);
}

TEST_F(Roll, GivesUpWhenItDoesNotComeBackFromItsMaximum) {
  Parm("Settings.Belt.PressureRollTimeout").SetInt(0);
  Follow();
  PutAt(maxRange + 100);
  EXPECT_EQ(Mode(), "FM_LIMIT_REACHED_MAX");
  // No error may come in the first 29 s, and the wait below adds at most 3 s, so the driver has to
  // give up in between.
  RunFor(29'000);
  EXPECT_THAT(Errors(), IsEmpty());
  EXPECT_TRUE(Reaches("STOPPED"));
  EXPECT_THAT(Errors(), ElementsAre("500/7"));
}

TEST_F(Roll, AFaultOfTheHeaterIsRaisedAfterItsDelay) {
  board->set_input(ssrReady, false);
  RunFor(4500);
  EXPECT_THAT(Errors(), ElementsAre("500/1", "500/1"));
  board->set_input(ssrReady, true);

  board->set_input(ssrSwitch, false);
  RunFor(5000);
  EXPECT_THAT(Errors(), ElementsAre("500/1", "500/1", "500/2"));
  EXPECT_FALSE(TWFauto_AxisReady(roll, 0));
  EXPECT_EQ(TWFdrv_ErrorText(roll.get()), "Thermal switch off");
  // The readiness comes back with the input, without a reset by anybody.
  board->set_input(ssrSwitch, true);
  RunFor(200);
  EXPECT_TRUE(TWFauto_AxisReady(roll, 0));
}

TEST_F(Roll, AnImplausibleTemperatureSwitchesTheHeaterOff) {
  TWFparm& setPoint = Parm("Status.PressureRollTemperatureSetpoint");
  // Each pair holds a reading and the time for which it is tolerated. The heater is still on 100
  // ms before that time is over and has to be off within the 3 s that follow.
  for (const auto& [temperature, delayMs] : {std::pair(49, 5000), std::pair(701, 1000)}) {
    setPoint.SetInt(40);
    roll->SetConfig("SetPoint", {400});
    roll->SetConfig("Run", {1});
    board->set_input("T.IN:1", temperature);
    RunFor(delayMs - 100);
    EXPECT_EQ(board->output("T.SETP:"), 400);
    RunFor(3000);
    EXPECT_EQ(setPoint.GetInt(), 0);
    // The sum lets one check cover the set point and the run output of the heater.
    EXPECT_EQ(board->output("T.SETP:") + board->output("PID.RUN:1"), 0);
  }
  EXPECT_THAT(Errors(), ElementsAre("500/11", "500/12"));
}

TEST_F(Roll, WatchesTheEdgeUnitAndTheSelvedgeOpenerWhileMediaRuns) {
  for (const ParmHandle on : {ParmHandle("Status.Widener"), ParmHandle("Status.WidenerELCentering"),
                              ParmHandle("Status.WidenerSelvedgesPresent")}) {
    Parm(on).SetInt(1);
  }
  Plotter.buttons.centering = 1;
  board->set_input(selvedgeSwitch, false);
  edgeBoard->set_input("A.IN:1", 2626);
  // The selvedge switch is already off, but nothing is reported as long as the belt stands. The
  // centering output is on during that time and goes off when the belt runs.
  RunFor(2000);
  EXPECT_THAT(Errors(), IsEmpty());
  EXPECT_TRUE(edgeBoard->output(1));
  EXPECT_EQ(roll->Readings().tensionNewtons, 128);

  belt->Jog(true, directionForward, 100, 20'000, 20'000);
  RunFor(900);
  EXPECT_TRUE(board->output(3));
  EXPECT_FALSE(edgeBoard->output(1));
  edgeBoard->set_input("A.IN:1", 2625);
  edgeBoard->set_input(1, false);
  RunFor(5000);
  EXPECT_THAT(Errors(), ElementsAre("500/10", "500/5", "500/6"));
  EXPECT_EQ(TWFdrv_ErrorText(roll.get()), "E+L failure");
}

namespace {

/// Over real sockets, with the function blocks running.
struct RollBehindGateway : testing::Test {
  void SetUp() override {
    MachineState = MachineStateCode::ready;
    Parm("Status.Widener").SetInt(1);
    // The nodes are attached before the gateway gets power, and the drivers are added when it is
    // on. Start and Stop need WhileTimePasses, since the test clock does not go on by itself.
    devices.ForEachNode([&](int line, const auto& node) { gateway.attach(line, node); });
    ASSERT_TRUE(gateway.power_on());
    devices.AddDrivers(true);
    ASSERT_TRUE(WhileTimePasses(clock, [&] { return automation.Start(TWFauto::Pace::stepped); }))
        << testing::PrintToString(app.errors());
  }
  void TearDown() override {
    WhileTimePasses(clock, [&] { automation.Stop(); });
  }

  // The condition is looked at before each cycle, so one that already holds costs no time. A cycle
  // moves the clock, the valve, the gateway and then the drivers, which therefore work on fresh
  // values. The limit is in simulated time, while each cycle also takes at least half a
  // millisecond of real time.
  [[nodiscard]] bool RunUntil(const std::function<bool()>& done, int limitMs = 10'000) {
    for (int ms = 0; ms < limitMs && !done(); ms += UnitDevices::wiringMs) {
      clock.advance_ms(UnitDevices::wiringMs);
      devices.FollowValve();
      gateway.turn();
      std::this_thread::sleep_for(std::chrono::microseconds(500));  // for the threads between
      automation.Step();
    }
    return done();
  }
  [[nodiscard]] bool Reaches(std::string_view mode) {
    return RunUntil([&] { return Mode() == mode; });
  }
  // One moment within 1.5 rpm is enough, also while the motor is still speeding up or slowing
  // down: -598.6 counts as -600.
  [[nodiscard]] bool TurnsAt(const sim::Drive& drive, double rpm) {
    return RunUntil([&] { return std::abs(drive.rpm() - rpm) < 1.5; });
  }

  // The members depend on this order: the devices use the folder, and the automation, which is
  // built last, is destroyed first, while the devices and the gateway still exist.
  const TemporaryFolder folder;
  plat::TestClock clock;
  const MachineNetwork network;
  TestApp app;
  RollDevices devices{folder};
  sim::Gateway gateway{1};
  TWFauto automation;
};

}  // namespace

TEST_F(RollBehindGateway, FollowsTheBeltAndReturnsWhileItStands) {
  const sim::Drive& motor = *devices.motor;
  const auto advance = [&](int revolutions) {
    devices.belt->Move(moveRelative, revolutions * RollDevices::beltCounts, 1000, 20'000, 20'000, 0);
  };
  ASSERT_TRUE(RunUntil([&] { return TWFauto_AxisReady(devices.roll, 0); }));
  // The roll needs some way before it, or the jog in reverse would have nowhere to go before the
  // home switch.
  devices.motor->put_at(5);
  // A key that is pressed sooner counts as held since before the start.
  std::ignore = RunUntil([] { return false; }, 300);
  Plotter.buttons.rollReverse = 1;
  EXPECT_TRUE(TurnsAt(motor, -500)) << "not homed yet";
  EXPECT_TRUE(TurnsAt(motor, 0)) << "at its home switch";
  EXPECT_THAT(app.errors(), IsEmpty());
  Plotter.buttons.rollReverse = 0;
  devices.roll->Home(0, keepValue, keepValue);
  ASSERT_TRUE(RunUntil([&] { return devices.roll->Outcome(0) == 0; }));
  Plotter.buttons.widenerReverse = 1;
  EXPECT_TRUE(TurnsAt(*devices.edgeMotor, -350));
  Plotter.buttons.widenerReverse = 0;
  devices.roll->Move(moveAbsolute, 25'000, 700, 20'000, 20'000, 0);
  ASSERT_TRUE(RunUntil([&] { return devices.roll->Outcome(0) == 0; }));

  // Switches the mode off and on again, so that it begins anew, and then asks for the way to its
  // start. It returns without a further cycle, so a stop given right after it comes before the
  // roll has set off.
  const auto isSentToItsStart = [&] {
    Plotter.buttons.rollAuto = 0;
    if (!RunUntil([] { return words.activeMode == rollOff; })) return false;
    Plotter.buttons.rollAuto = 1;
    if (!RunUntil([] { return words.activeMode == rollFollows; })) return false;
    words.followStartRequest = 1;
    return true;
  };
  words.pressureRoll = 1;
  ASSERT_TRUE(isSentToItsStart());
  // The request is dropped with the stop and does not send the roll off later, so the sequence has
  // to be repeated below.
  TWFmandate::EndAll();
  EXPECT_FALSE(RunUntil([&] { return motor.rpm() != 0; }, 1000)) << "it had not set off when the stop came";
  ASSERT_TRUE(isSentToItsStart());
  EXPECT_TRUE(TurnsAt(motor, -700));
  ASSERT_TRUE(Reaches("FM_BEGIN"));
  EXPECT_LT(motor.position(), 122 * words.unitsPerMm);

  MachineState = MachineStateCode::maintenance;  // test prints are made there too
  advance(25);
  // The roll is carried along by the belt at 1000 and returns at 600 at the same time, which
  // leaves 400 rpm.
  EXPECT_TRUE(TurnsAt(motor, 1000 - 600));
  // What passes the roll: the belt's mm less the roll's.
  EXPECT_TRUE(TurnsAt(*devices.edgeMotor, (1000 * 32'768 * 25.4 / 32'570 - 400 * 13.74687) / 22.567));
  EXPECT_TRUE(TurnsAt(motor, -600));
  EXPECT_TRUE(TurnsAt(motor, 0));
  EXPECT_EQ(Mode(), "FOLLOW_MODE");
  EXPECT_LT(motor.position(), 0);

  // The start is stored when the lambda is made, before the advance, so that both calls measure
  // from the same place.
  const auto hasLeft = [&, start = motor.position()](int mm) {
    return motor.position() > start + mm * words.unitsPerMm;
  };
  advance(10);
  EXPECT_TRUE(RunUntil([&] { return hasLeft(10); }));
  TWFmandate::EndAll();
  // The roll may not stop at once, because the belt goes on with its advance: it was 10 mm on its
  // way at the stop and has to be more than 40 mm away when it stands.
  EXPECT_TRUE(RunUntil([&] { return motor.rpm() == 0; }));
  EXPECT_TRUE(hasLeft(40)) << "a cover leaves the belt its advance";
  ASSERT_TRUE(Reaches("FM_BEGIN"));

  Parm("Settings.Belt.PressureRollTimeout").SetInt(0);  // else an emergency lifts it
  for (const bool isEmergency : {false, true}) {
    advance(25);
    EXPECT_TRUE(RunUntil([&] { return motor.rpm() > 300; }));
    // The stop is to meet the roll on its way back, after it has followed the belt.
    EXPECT_TRUE(RunUntil([&] { return motor.rpm() < -300; }));
    constexpr int stoppingWay = 2000;
    const int position = motor.position();
    TWFmandate::EndAll();
    Plotter.emergencyHalt = isEmergency;
    // The roll may go on for 2000 counts, which is one revolution, and no farther. The second wait
    // measures from the same position, so it also catches a return that starts again when the
    // emergency is over.
    EXPECT_FALSE(RunUntil([&] { return motor.position() < position - stoppingWay; }, 1000)) << isEmergency;
    Plotter.emergencyHalt = 0;
    EXPECT_FALSE(RunUntil([&] { return motor.position() < position - stoppingWay; }, 1000)) << isEmergency;
  }

  // It goes back so slowly that it would not stand for long with the ramp for that.
  devices.roll->SetConfig("ComputeReturnSpeed", {0.025});
  advance(100);
  EXPECT_TRUE(RunUntil([&] { return motor.rpm() > 800; }));
  const int position = motor.position();
  // This also ends the belt's own motion. There is no advance left to follow, so the roll has to
  // stand within 2000 counts, unlike above, where the belt went on.
  devices.belt->RequestAxisReset(0);
  TWFmandate::EndAll();
  EXPECT_TRUE(RunUntil([&] { return motor.rpm() == 0; }));
  EXPECT_LT(motor.position() - position, 2000);
  ASSERT_TRUE(Reaches("FM_BEGIN"));

  // An advance of 1000 revolutions is longer than the range, so it takes the roll to its maximum.
  // The mode then has to bring it back and return to following by itself.
  advance(1000);
  ASSERT_TRUE(Reaches("FM_LIMIT_REACHED_MAX"));
  EXPECT_TRUE(TurnsAt(motor, -600));
  ASSERT_TRUE(Reaches("FM_EXITING_LIMITS"));
  ASSERT_TRUE(Reaches("FOLLOW_MODE"));

  Plotter.buttons.rollAuto = 0;
  ASSERT_TRUE(Reaches("STOPPED"));
  EXPECT_TRUE(RunUntil([&] { return !devices.roll->IsBusy() && motor.rpm() == 0; }));
  EXPECT_THAT(app.errors(), Each(StartsWith("512,"))) << "of the halted motors";
}

TEST_F(RollBehindGateway, ButtonsAndModesShareNoJog) {
  const sim::Drive &motor = *devices.motor, &edgeMotor = *devices.edgeMotor;
  auto& buttons = Plotter.buttons;
  const auto run = [&](int ms) { std::ignore = RunUntil([] { return false; }, ms); };
  const auto home = [&] {
    devices.roll->Home(0, keepValue, keepValue);
    return RunUntil([&] { return devices.roll->Outcome(0) == 0; });
  };
  ASSERT_TRUE(RunUntil([&] { return TWFauto_AxisReady(devices.roll, 0); }));
  run(300);  // a key that is pressed sooner counts as held since before the start

  // The roll is not homed, so its jog has no limits.
  buttons.rollForward = 1;
  ASSERT_TRUE(TurnsAt(motor, 500));
  devices.motor->fail(0x2300);
  run(100);
  // The button is released while the motor has its fault, so the jog has to be forgotten by the
  // time the reset and the job give the motor power again.
  buttons.rollForward = 0;
  devices.roll->ResetFault();
  CurrentJob.isAtWork = true;  // gives the motor power
  EXPECT_FALSE(RunUntil([&] { return motor.rpm() > 0; }, 1000)) << "nobody asks for it any more";
  CurrentJob.isAtWork = false;

  words.pressureRoll = buttons.rollAuto = 1;
  ASSERT_TRUE(RunUntil([] { return words.activeMode == rollFollows; }));
  EXPECT_FALSE(RunUntil([&] { return Mode() != "STOPPED"; }, 1000)) << "its place is not known";
  ASSERT_TRUE(home());
  // A button may also jog the roll while it follows. After the release, and likewise after a
  // homing, the mode begins again by itself.
  buttons.rollForward = 1;
  ASSERT_TRUE(TurnsAt(motor, 500));
  run(500);
  buttons.rollForward = 0;
  EXPECT_TRUE(TurnsAt(motor, 0));
  ASSERT_TRUE(Reaches("FM_BEGIN"));
  ASSERT_TRUE(home());
  ASSERT_TRUE(Reaches("FM_BEGIN"));
  devices.belt->Move(moveRelative, 25 * RollDevices::beltCounts, 1000, 20'000, 20'000, 0);
  EXPECT_TRUE(RunUntil([&] { return motor.rpm() > 300; })) << "it follows after a homing";
  EXPECT_TRUE(RunUntil([&] { return devices.belt->Outcome(0) == 0; }));

  // A button that is held as the mode ends moves the roll within its range.
  buttons.rollReverse = 1;
  buttons.rollAuto = 0;
  EXPECT_TRUE(TurnsAt(motor, -500));
  // The button stays held for the whole 5 s, so it is the lower limit that has to stop the roll;
  // 100 counts are allowed beyond 0.
  EXPECT_FALSE(RunUntil([&] { return motor.position() < -100; }, 5000));
  buttons.rollReverse = 0;

  Parm("Status.Widener").SetInt(0);
  buttons.widenerForward = 1;
  EXPECT_TRUE(TurnsAt(edgeMotor, 350));
  // The pendulum begins while the button of the edge motor is still held. The release has to stop
  // that motor all the same, so the mode may not have taken its jog over.
  buttons.rollPendulum = 1;
  ASSERT_TRUE(Reaches("PENDULUM_MODE"));
  buttons.widenerForward = 0;
  EXPECT_TRUE(TurnsAt(edgeMotor, 0));
}
