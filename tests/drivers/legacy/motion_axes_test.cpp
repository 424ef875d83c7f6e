/*
 * Checks how the motion driver homes, moves and jogs its axes, and how the washer driver rises and
 * comes down, against a simulated motion unit. Adapters derived from UnitAxis attach a unit to a
 * rig, create a driver and list the error that each trouble must end in; the shared Motions cases
 * run over them. Tests that need more use LegacyAxes, which starts the rig and homes x and z
 * first. Requests go to a driver, the rig's steps carry them to the unit, and the tests compare
 * the unit's parameters, command bits and positions with the result and with Errors().
 */
#include <gmock/gmock.h>

#include "../motions.h"
#include "../objects.h"
#include "drivers/legacy/legacy_washer_unit.h"
#include "frameworklib/core/mandate.h"
#include "units.h"

using testing::ElementsAre;
using testing::IsEmpty;
using Axis = sim::MotionUnit::Axis;
using Demand = sim::MotionUnit::Demand;
using Input = sim::MotionUnit::Input;

namespace {

constexpr int x = 0, y = 1, z = 2;
constexpr int zAbsoluteMove = 63;

void SetSpeeds(TWFdrv& driver) {
  driver.axes[x].homeValue1 = driver.axes[x].homeValue2 = 10;
  driver.axes[x].jogSpeed = driver.axes[y].jogSpeed = 20;
}

// Binds the shared cases to one axis of the unit. The case reads speed and place from the
// simulated unit and not from the driver, so a driver that misreports its own state cannot pass.
// Derived adapters run their constructor body after this one and may replace what it has set.
template <Axis which>
struct UnitAxis : MotionAdapter, FreshWords {
  explicit UnitAxis(Rig& rig) : unit(rig.Attach(motionAddress, std::make_shared<sim::MotionUnit>(103))) {
    rig.periodMs = 5;
    driver = AddMotion(rig.automation);
    axis = static_cast<int>(which);
    SetSpeeds(*driver);
    speed = 20;
    acceleration = deceleration = 1000;
    coastTime = 1000;  // a move or homing outlasts the cycle
    results = {
        {TWFmotion::home, Trouble::fault, errorDriverFault},
        {TWFmotion::move, Trouble::fault, errorDriverFault},
        {TWFmotion::home, Trouble::blocked, errorHomeTimeout},
        {TWFmotion::move, Trouble::blocked, errorMoveTimeout},
        // The unit knows no way to break them off.
        {TWFmotion::home, Trouble::abandoned, impossible},
        {TWFmotion::move, Trouble::abandoned, impossible},
    };
  }

  double Speed() const override { return unit->speed(which); }
  double Place() const override { return unit->position(which); }
  void Fault() override { unit->fail(30); }
  void Block(bool blocked) override { unit->jam(which, blocked); }
  void PullCable() override { Rig::PullCable(*unit); }

  const std::shared_ptr<sim::MotionUnit> unit;
};

struct Carriage : UnitAxis<Axis::x> {
  static constexpr TWFmotion motions[] = {TWFmotion::home, TWFmotion::move, TWFmotion::jog};
  using UnitAxis::UnitAxis;
};

// Homing is not among the motions here, so the place is set by hand before a case begins.
struct Belt : UnitAxis<Axis::y> {
  static constexpr TWFmotion motions[] = {TWFmotion::move, TWFmotion::jog};
  explicit Belt(Rig& rig) : UnitAxis(rig) { unit->put_at(Axis::y, 0); }
};

// The axis begins at 50, which is also the second target, so the cases work between 50 and 200.
struct Height : UnitAxis<Axis::z> {
  static constexpr TWFmotion motions[] = {TWFmotion::home, TWFmotion::move, TWFmotion::jog};
  explicit Height(Rig& rig) : UnitAxis(rig) {
    unit->put_at(Axis::z, 50);
    start = 100;
    target = 200;
    secondTarget = 50;
  }
};

/// Nothing tells where the washer is, so no trouble of its own reaches its driver.
struct TimedWasher : UnitAxis<Axis::x> {
  static constexpr TWFmotion motions[] = {TWFmotion::move};
  explicit TimedWasher(Rig& rig) : UnitAxis(rig) {
    // The base constructor has set the driver to the motion driver. Replacing it here sends the
    // requests of the cases to the washer, while the unit stays the one whose output is read.
    driver = rig.Add(std::make_shared<Legacy_WasherUnit>("Washer", 0));
    start = secondTarget = 0;
    target = 1;
    // The place is an output that is either 0 or 1, so a near miss cannot occur.
    tolerance = 0;
    results = {{TWFmotion::move, Trouble::cable, 0}};  // it is up before the bus misses the unit
  }
  double Speed() const override { return driver->IsMoving(); }
  double Place() const override { return unit->output(sim::MotionUnit::Output::washer); }
};

struct LegacyAxes : LegacyRig {
  // The speeds are set before the start because the start sends the parameter blocks. Taking the
  // writes at the end discards those of start and homing, so a test that counts writes sees only
  // its own.
  void SetUp() override {
    SetSpeeds(*driver);
    unit->put_at(Axis::z, 50);
    StartAndSettle();
    for (const int axis : {x, z}) ASSERT_EQ(Home(axis), axisDone);
    (void)unit->take_writes();
  }

  TWFaxisResult Home(int axis) { return TWFauto_Home(plat::forever, driver, axis, keepValue, keepValue); }
  TWFaxisResult Move(int axis, int target, int speed = 20, int mode = moveAbsolute) {
    return TWFauto_Move(plat::forever, driver, axis, mode, target, speed, keepValue, keepValue, keepValue);
  }
  TWFaxisResult Jog(int axis, bool on, int direction = directionForward) {
    return TWFauto_Jog(plat::forever, driver, axis, on, direction, keepValue, keepValue, keepValue);
  }
  // Reads from the first parameter block; the default size of two bytes fits the speeds and ramps
  // that the tests look at.
  [[nodiscard]] int Parameter(std::size_t offset, std::size_t size = 2) const {
    return unit->parameter(1, offset, size).value();
  }
  // True if one of the listed command bits is on. Bit 23 is left out on purpose of the check: it
  // comes on after a finished move for the encoders, and would make a resting axis look commanded.
  [[nodiscard]] bool HasMotionCommand() const {
    const auto bits = {0, 1, 2, 14, 15, 24, 25, 26, 27, 29, 30, 31, zAbsoluteMove};
    return std::ranges::any_of(bits, [&](int bit) { return unit->command_bit(bit); });
  }

  // Members are initialised in the order of their declaration, so the unit is attached before the
  // motion driver is made, and the washer comes last.
  const std::shared_ptr<sim::MotionUnit> unit = Attach(motionAddress, std::make_shared<sim::MotionUnit>(103));
  const TWFdrvPtr driver = AddMotion(automation);
  const TWFdrvPtr washer = Add(std::make_shared<Legacy_WasherUnit>("Washer", 0));
};

}  // namespace

INSTANTIATE_TEST_SUITE_P(LegacyX, Motions, MotionCasesOf<Carriage>(), MotionCaseName);
INSTANTIATE_TEST_SUITE_P(LegacyY, Motions, MotionCasesOf<Belt>(), MotionCaseName);
INSTANTIATE_TEST_SUITE_P(LegacyZ, Motions, MotionCasesOf<Height>(), MotionCaseName);
INSTANTIATE_TEST_SUITE_P(LegacyWasher, Motions, MotionCasesOf<TimedWasher>(), MotionCaseName);

TEST_F(LegacyAxes, TheCarriageHasASpeedForEachWayAndSendsOnlyWhatChanged) {
  // Ramps are sent as 100'000 divided by the value and held at 65'535: 1666 gives 60, 2000 gives
  // 50, and 1 would give 100'000 and so becomes 65'535, as 0 does.
  EXPECT_EQ(TWFauto_Move(plat::forever, driver, x, moveAbsolute, 3000, 30, 1666, 1, 0), axisDone);
  EXPECT_THAT((std::array{Parameter(48), Parameter(68), Parameter(60), Parameter(44)}),
              ElementsAre(30, 0, 60, 65535));
  // From 3000 to 1000 the carriage runs the other way, so the speed of 10 goes to offset 68 and
  // the 30 at offset 48 stays.
  EXPECT_EQ(TWFauto_Move(plat::forever, driver, x, moveAbsolute, 1000, 10, 0, 2000, 0), axisDone);
  EXPECT_THAT((std::array{Parameter(48), Parameter(68), Parameter(60), Parameter(44)}),
              ElementsAre(30, 10, 65535, 50));
  EXPECT_EQ(IoValue(*driver, "X High Speed"), 1);
  EXPECT_EQ(unit->take_writes().size(), 2);

  // Speed 30 is already held for this way and the ramps are kept, so nothing is left to send. The
  // carriage goes from 1000 by 1500 to 2500.
  EXPECT_EQ(Move(x, 1500, 30, moveRelative), axisDone);
  EXPECT_THAT(unit->take_writes(), IsEmpty());
  EXPECT_TRUE(RunUntil([&] { return unit->command_bit(23); }, 50)) << "the encoders are read after it";
  Settle();
  EXPECT_EQ(Plotter.XEncoderPosition, 2500);
  EXPECT_TRUE(driver->ReadStatus());
  EXPECT_GT(Plotter.motionUnit.measuredXSpeed, 5000);
}

// Each refusal has its own error: speed 0 gives 516/1, a drive fault that is checked gives 513,
// and capping that is not down gives 24. The target of 500 must not reach the outputs in any of
// them.
TEST_F(LegacyAxes, TheCarriageRefusesWhatItCannotStart) {
  EXPECT_EQ(Move(x, 500, 0), axisFailed);
  unit->set_input(Input::drives_fault, true);
  driver->SetConfig("CheckDriverFault", {x, 1});
  Settle();
  EXPECT_EQ(Move(x, 500), axisFailed);
  // The drive fault is still present, so its check is switched off; otherwise it could hide the
  // refusal for the capping.
  driver->SetConfig("CheckDriverFault", {x, 0});
  unit->set_input(Input::capping_down, false);
  Settle();
  EXPECT_EQ(Move(x, 500), axisFailed);

  EXPECT_THAT(Errors(), ElementsAre("516/1", "513", "24"));
  EXPECT_EQ(IoValue(*driver, "X target"), 0);
  EXPECT_NEAR(unit->position(Axis::x), 0, 1);
}

TEST_F(LegacyAxes, TheBeltSendsItsSpeedAndAnticipationWhenTheyChange) {
  for (int i = 0; i < 2; ++i) EXPECT_EQ(Move(y, 500, 15, moveRelative), axisDone);
  EXPECT_EQ(unit->take_writes().size(), 1);
  EXPECT_EQ(Parameter(50), 15);

  // With 2000 to go the move counts as done, so the caller goes on while the belt still runs. The
  // three moves add up to 500 + 500 + 4000 = 5000.
  EXPECT_EQ(TWFauto_Move(plat::forever, driver, y, moveRelative, 4000, 15, 0, 0, 2000), axisDone);
  EXPECT_GT(unit->speed(Axis::y), 0) << "it is done before it is there";
  RunFor(1000);
  EXPECT_EQ(Plotter.YEncoderPosition, 5000);
}

// While the parameters are refused, an axis gives two errors, 414 for the transfer and 503 for the
// move, and shows no motion command. A start without them would run with the values of an earlier
// move.
TEST_F(LegacyAxes, NoMoveStartsWithoutItsParameters) {
  for (const int axis : {x, y, z}) {
    SCOPED_TRACE(axis);
    const auto which = static_cast<Axis>(axis);
    const double before = unit->position(which);
    unit->refuse(parameterObject, 0);
    driver->Move(axis, moveAbsolute, 100, 25, 0, 0, 0);
    EXPECT_FALSE(RunUntil([&] { return HasMotionCommand(); }, 500));
    EXPECT_EQ(driver->Outcome(axis), errorMoveNotStarted);
    EXPECT_EQ(unit->position(which), before);

    unit->refuse(parameterObject, 0, false);
    // Speed 25 was refused a moment ago. If the driver had noted it as sent, this move would find
    // no change and run with the old speed.
    EXPECT_EQ(Move(axis, 100, 25), axisDone) << "the same values count as not sent";
    EXPECT_NEAR(unit->position(which), axis == y ? 1100 : 100, 1);
  }
  EXPECT_THAT(Errors(), ElementsAre("414", "503", "414", "503", "414", "503"));
}

TEST_F(LegacyAxes, TheHeadsWaitForATargetThatComesLate) {
  unit->refuse(parameterObject, 0);
  // The refusal ends after 80 ms, before the driver gives the transfer up, so neither the delay
  // nor the retries may show as an error.
  After(80, [&] { unit->refuse(parameterObject, 0, false); });
  EXPECT_EQ(Move(z, 120), axisDone);
  EXPECT_NEAR(unit->position(Axis::z), 120, 1);
  EXPECT_THAT(Errors(), IsEmpty());

  EXPECT_EQ(Move(z, 50, 20, moveRelative), axisFailed);
  EXPECT_THAT(Errors(), ElementsAre("503"));
}

TEST_F(LegacyAxes, AStopEndsAMoveThatWaitsForItsParameters) {
  for (const int axis : {x, y, z}) {
    // Speeds 26, 27 and 28 differ from those used before, so each move has parameters to wait for
    // when the stop comes one step later.
    driver->Move(axis, moveAbsolute, 200 + axis, 26 + axis, 0, 0, 0);
    Step();
    TWFmandate::EndAll();
    EXPECT_FALSE(RunUntil([&] { return HasMotionCommand(); }, 500)) << axis;
    EXPECT_FALSE(driver->IsBusy(axis));
  }
  EXPECT_THAT(Errors(), IsEmpty());
}

// The errors run by axis: x gives 503, 502 and 501 for move, homing and jog, y gives 503 and 501
// since its homing fails without a report, and z gives 503, 502 and 505.
TEST_F(LegacyAxes, WhatTheUnitDoesNotStartEndsWithItsCommandsOff) {
  unit->ignore(Demand::start);
  for (const int axis : {x, y, z}) {
    const std::int64_t begin = Now();
    EXPECT_EQ(Move(axis, 100), axisFailed);
    EXPECT_NEAR(Now() - begin, 1630, 30);
    EXPECT_EQ(Home(axis), axisFailed);
    // A jog returns as soon as it is requested, so its failure shows only when the axis is no
    // longer busy.
    EXPECT_EQ(Jog(axis, true), axisDone) << "at its start";
    EXPECT_TRUE(RunUntil([&] { return !driver->IsBusy(axis); }, 1700));
    Step();
    EXPECT_FALSE(HasMotionCommand());
  }
  EXPECT_THAT(Errors(), ElementsAre("503", "502", "501", "503", "501", "503", "502", "505"));
  EXPECT_EQ(Move(3, 100), axisFailed) << "S takes no requests";
}

TEST_F(LegacyAxes, AJogThatDoesNotEndTimesOut) {
  unit->ignore(Demand::jog_release);
  periodMs = 50;
  Jog(y, true);
  RunFor(300);
  EXPECT_EQ(Jog(y, false), axisFailed);
  EXPECT_THAT(Errors(), ElementsAre("505"));
}

TEST_F(LegacyAxes, AHeldJogFollowsNewRequestsAndEndsOnAnError) {
  Jog(y, true);
  RunFor(300);
  const double speed = unit->speed(Axis::y);
  EXPECT_EQ(Jog(y, true), axisDone);
  driver->SetConfig("AdjustJogSpeed", {0, 1});
  // The speed must never fall below the old one while it is adjusted, which shows that the jog is
  // not stopped and started again.
  EXPECT_FALSE(RunUntil([&] { return unit->speed(Axis::y) < speed; }, 300));
  EXPECT_GT(unit->speed(Axis::y), speed);
  driver->SetConfig("AdjustJogSpeed", {0, 0});

  EXPECT_EQ(Jog(y, true, directionReverse), axisDone);
  RunFor(300);
  EXPECT_LT(unit->speed(Axis::y), 0);

  // The same warning that a move outlives ends a held jog.
  unit->warn(51);
  RunFor(500);
  EXPECT_FALSE(driver->IsJogging(y));
  EXPECT_EQ(unit->speed(Axis::y), 0);
}

TEST_F(LegacyAxes, AMoveOutlivesAWarningAndKeepsTheCodeOfItsError) {
  After(100, [&] { unit->warn(51); });
  EXPECT_EQ(Move(x, 5000), axisDone);
  RunFor(2000);

  unit->set_way(Axis::x, {.from = -1000, .to = 6000});
  // The way ends at 6000, so the target of 9000 runs the carriage into its switch.
  EXPECT_EQ(Move(x, 9000), axisFailed);
  EXPECT_EQ(driver->Outcome(x), errorLimitSwitch);
  EXPECT_EQ(unit->error(), 0) << "it ends when the unit is ready again";
  // A limit word is true while its switch is free. At the upper end the positive one is therefore
  // false and the negative one still true.
  EXPECT_TRUE(!Plotter.x.posLimit && !driver->axes[x].posLimit && Plotter.x.negLimit) << "the switch opens";
  EXPECT_THAT(Errors(), ElementsAre("500/51", "514/2/102"));
}

TEST_F(LegacyAxes, AMoveThatIsOnlySlowIsNotBrokenOff) {
  periodMs = 50;
  unit->latch_encoders();
  // At speed 1 this takes far longer than an ordinary move, and a fixed time limit would break it
  // off.
  for (const int axis : {x, y}) EXPECT_EQ(Move(axis, 60'000, 1), axisDone) << axis;
  EXPECT_THAT(Errors(), IsEmpty());
}

TEST_F(LegacyAxes, AWasherWhoseWayUpIsEndedComesDown) {
  const auto isRaised = [&] { return unit->output(sim::MotionUnit::Output::washer); };
  // The washer is ended after 1000 ms, before it has arrived, once by abandoning it and once by a
  // stop. The 6000 ms afterwards leave time for the whole way down.
  for (const bool byError : {false, true}) {
    washer->Move(moveAbsolute, 1, 0, 0, 0, 0);
    RunFor(1000);
    EXPECT_TRUE(isRaised());
    byError ? TWFmandate::EndAll() : washer->Abandon(0);
    RunFor(6000);
    EXPECT_FALSE(isRaised() || Plotter.washer.WasherUpInput);
  }
  washer->Move(moveAbsolute, 1, 0, 0, 0, 0);
  RunFor(1000);
  {
    // The request to come down is made under an endless mandate, so the stop does not end it. The
    // rise before it has no such cover and must still be broken off.
    const TWFmandate::Scope scope(TWFmandate::Endless());
    washer->Move(moveAbsolute, 0, 0, 0, 0, 0);
  }
  TWFmandate::EndAll();
  RunFor(100);
  EXPECT_FALSE(isRaised()) << "that it is to come down afterwards changes nothing";

  EXPECT_EQ(TWFauto_Move(plat::forever, washer, 0, moveAbsolute, 1, 0, 0, 0, 0), axisDone);
  EXPECT_TRUE(isRaised() && Plotter.washer.WasherUpInput);
}

TEST_F(LegacyAxes, AnErrorThatStaysDoesNotKeepTheWaiter) {
  periodMs = 20;
  // The unit keeps its error after the failure at 200 ms, so a driver that waited for it to clear
  // would never let the caller go.
  unit->hold_error(true);
  After(200, [&] { unit->fail(45); });
  EXPECT_EQ(Move(y, 90'000), axisFailed);
  EXPECT_EQ(driver->Outcome(y), errorDriverFault);
}
