/*
 * Checks a beam that two motors lift together, each side with its own height sensor, against
 * simulated drives in a rig. An adapter hands the joint axis to the shared motion cases, and a
 * fixture carries the tests that are particular to this beam. A test gives the driver a motion or
 * a technician's command, lets simulated time pass, and compares what the driver reports with the
 * height at which each side really stands. Reading the heights through the fixture also moves time
 * on, so the order of such calls matters.
 */
#include <gmock/gmock.h>

#include "drivers/motions.h"
#include "drivers/units/unit_devices.h"

using testing::Contains;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

constexpr int sensorsReadyMs = 1200, overcurrent = 0x2300;

// A fault, a jam or a pulled cable strikes motors[1], while the speed is read from motors[0]. So
// the cases see how the sound side answers to the failure of its partner.
struct JointAxis : MotionAdapter, BeamDevices {
  static constexpr TWFmotion motions[] = {TWFmotion::home, TWFmotion::move, TWFmotion::jog};

  explicit JointAxis(Rig& itsRig) : BeamDevices(itsRig), rig(itsRig) {
    driver = beam;
    rig.periodMs = wiringMs;
    // The second target lies on the other side of the start than the first: 1500 is 400 above
    // 1100, and 1050 is 50 below it.
    start = 1100, target = 1500, secondTarget = 1050;
    holdTime = 400;
    coastTime = 500;
    // A side that is blocked stays behind, and one whose cable was pulled goes on: a mismatch. Only a move
    // still ends at its target then.
    for (const TWFmotion motion : motions) {
      // Twelve results come together: a halt for each of the three motions, a fault and a block
      // for each, a pulled cable for homing and jog, and the abandoned homing below.
      results.push_back({motion, Trouble::halt, errorDriverHalted});
      for (const Trouble trouble : {Trouble::fault, Trouble::blocked, Trouble::cable}) {
        if (motion == TWFmotion::move && trouble == Trouble::cable) continue;
        results.push_back({motion, trouble, errorDriver});
      }
    }
    results.push_back({TWFmotion::home, Trouble::abandoned, errorDriver});
    // Slow motors do not get far in the short jog that ends a homing.
    Parm("Motion.CarriageHeight.MaxEncodersDelta").SetInt(30);
  }

  void Prepare() override { rig.RunFor(sensorsReadyMs); }
  /// Of the side that no trouble strikes.
  double Speed() const override { return motors[0]->rpm(); }
  // The mean of both sides, so a side that stays behind holds the place back by half: 1000 and
  // 1100 give 1050.
  double Place() const override { return (Height(0) + Height(1)) / 2.0; }
  void Fault() override { motors[1]->fail(overcurrent); }
  void Block(bool blocked) override { motors[1]->jam(blocked); }
  void PullCable() override { Rig::PullCable(*motors[1]); }
  // The halt is a reset request to each motor's own axis, not a level that is held, so switching
  // it off has nothing to undo.
  void Halt(bool on) override {
    if (!on) return;
    for (const int side : {DualZaxis::motor1, DualZaxis::motor2}) beam->RequestAxisReset(side);
  }

  Rig& rig;
};

struct DualZ : testing::Test, Rig, BeamDevices {
  // Rig stands before BeamDevices in the list of bases and is therefore complete when its
  // reference is passed on. Swapping the bases would hand over a rig that is not constructed yet.
  DualZ() : BeamDevices(static_cast<Rig&>(*this)) {}

  void SetUp() override {
    ASSERT_TRUE(Start()) << testing::PrintToString(Errors());
    RunFor(sensorsReadyMs);
  }

  // These wait and answer the error code of axis 0.
  int Home() { return CodeOf(TWFauto_Home(60'000, beam, 0, keepValue, keepValue)); }
  int MoveTo(int target) {
    return CodeOf(TWFauto_Move(60'000, beam, 0, moveAbsolute, target, keepValue, keepValue, keepValue, 0));
  }
  int Jog(int axis, int direction, int ms) {
    beam->Jog(axis, true, direction, keepValue, keepValue, keepValue);
    RunFor(ms);
    // Both places are noted before the release, so that a test can tell how far the beam still
    // went after it.
    released = beam->axes[0].position;
    releasedHeight = Height(0);
    beam->Jog(axis, false, direction, keepValue, keepValue, keepValue);
    return CodeOf(TWFauto_WaitAxis(60'000, {beam}));
  }
  // A timeout fails the test here, so callers need to compare just the code: 0 for a motion that
  // was done, else what axis 0 holds.
  int CodeOf(TWFaxisResult result) {
    EXPECT_NE(result, axisTimeout);
    return result == axisDone ? 0 : beam->axes[0].errorCode.load();
  }

  /// Within the time after a joint move was asked for.
  bool Twists(int ms) {
    // Answers true as soon as the sides are more than 20 apart: 1000 and 1021 count, 1000 and 1020
    // do not. A test that expects false runs through the whole time.
    return RunUntil([this] { return std::abs(Height(0) - Height(1)) > 20; }, ms);
  }
  // The second that passes first lets a motion run out, so these are meant as heights at rest.
  std::array<int, 2> Heights() {
    RunFor(1000);
    return {Height(0), Height(1)};
  }
  void Command(const char* key) {
    beam->SetConfig(key, {});
    RunFor(1500);
  }
  // What the driver believes, whereas Height() tells where the simulated side stands.
  int Position(DualZaxis::Axis axis) const { return beam->axes[axis].position; }

  // At the end of the last jog.
  int released = 0;        ///< where motor 1 said that it was
  int releasedHeight = 0;  ///< where it was
};

}  // namespace

INSTANTIATE_TEST_SUITE_P(DualZaxis, Motions, MotionCasesOf<JointAxis>(), MotionCaseName);

TEST_F(DualZ, HomesFromItsSensorsAndLevelsTheBeam) {
  // The sides start 30 apart, so equal heights after the homing show that the beam was levelled
  // and not just numbered anew.
  offsets = {1000, 1030};
  RunFor(50);
  const std::int64_t begin = Now();
  EXPECT_EQ(Home(), 0);
  EXPECT_GE(Now() - begin, 1800);
  EXPECT_TRUE(beam->axes[0].refDone);
  EXPECT_GT(Height(0), 1000) << "the motors were woken";
  EXPECT_EQ(Height(0), Height(1));
  EXPECT_EQ(MoveTo(400), 0);
  EXPECT_THAT(Heights(), ElementsAre(400, 400));
  EXPECT_EQ(Position(DualZaxis::joint), 400);
  EXPECT_EQ(Position(DualZaxis::sensor2), 400);
  EXPECT_THAT(Errors(), IsEmpty());
}

TEST_F(DualZ, HomesFromWhereItStandsAlsoRightAfterAMoveThatWasGivenUp) {
  ASSERT_EQ(Home(), 0);
  for (const int ms : {0, 100, 300}) {
    ASSERT_EQ(MoveTo(1000), 0);
    beam->Move(moveAbsolute, 3000, keepValue, keepValue, keepValue, keepValue);
    ASSERT_TRUE(RunUntil([&] { return Height(0) > 1300; }, 10'000));
    // The beam is on its way to 3000 when it is given up, and the homing follows after 0, 100 or
    // 300 ms. A homing that took its position from a beam still in motion would leave the driver's
    // position away from the real height.
    beam->Abandon(DualZaxis::joint);
    RunFor(ms);
    EXPECT_EQ(Home(), 0);
    RunFor(500);
    EXPECT_NEAR(Position(DualZaxis::joint), Height(0), 2) << ms;
  }
}

TEST_F(DualZ, AStopDuringTheHomingLeavesTheMotorsAsleep) {
  // The stop has to be arranged first, because Home() returns only when the homing is over. At 400
  // ms it falls well within a homing, which takes at least 1800 ms in the test above.
  After(400, TWFmandate::EndAll);
  EXPECT_NE(Home(), 0);
  EXPECT_THAT(Heights(), ElementsAre(1000, 1000));
}

TEST_F(DualZ, NeitherHomesNorMovesWithoutASensor) {
  sensors[1]->raise({.code = 0xFF10});
  RunFor(50);
  EXPECT_EQ(Home(), errorHomeNotStarted);
  EXPECT_EQ(MoveTo(400), errorMoveNotStarted);
  EXPECT_THAT(Heights(), ElementsAre(1000, 1000));
  EXPECT_FALSE(motors[0]->is_referenced() || beam->axes[0].refDone);
  EXPECT_THAT(Errors(), ElementsAre(testing::_, "502"));
  const std::string own = TWFdrv_ErrorText(beam.get(), DualZaxis::sensor2);
  EXPECT_NE(own, "");
  // The driver's text is that of the failed axis with the name of the axis in front.
  EXPECT_EQ(TWFdrv_ErrorText(beam.get()), "Z2 Encoder: " + own);
}

TEST_F(DualZ, AJointJogEndsWithBothSidesAtOneHeight) {
  ASSERT_EQ(Home(), 0);
  for (const int direction : {directionForward, directionReverse}) {
    EXPECT_EQ(Jog(DualZaxis::joint, direction, 600), 0);
    // The beam is to stop 8 beyond the place reported at the release, in the direction of the jog:
    // released at 1200, it ends at 1208 forward and at 1192 in reverse.
    const int expected = released + (direction == directionForward ? 8 : -8);
    EXPECT_THAT(Heights(), ElementsAre(expected, expected)) << "no limits are set";
    const int onward = Height(0) - releasedHeight;
    EXPECT_GE(direction == directionForward ? onward : -onward, 0) << "it never goes back";
    EXPECT_FALSE(beam->IsBusy());
  }

  ASSERT_EQ(MoveTo(1000), 0);
  // The first jog is short and must end 8 after its release although the limit is farther on. The
  // second is held long enough to run into the limit and ends exactly there.
  beam->axes[0].maxPosition = 1200;
  EXPECT_EQ(Jog(DualZaxis::joint, directionForward, 300), 0);
  EXPECT_THAT(Heights(), testing::Each(released + 8)) << "not on to the limit";
  EXPECT_EQ(Jog(DualZaxis::joint, directionForward, 1500), 0);
  EXPECT_THAT(Heights(), ElementsAre(1200, 1200));
}

TEST_F(DualZ, StopsLevelAfterEveryShortTouch) {
  ASSERT_EQ(Home(), 0);
  beam->axes[0].minPosition = 100;
  beam->axes[0].maxPosition = 5000;
  // Steps of 15 alternate odd and even durations from 5 to 245 ms. The remainder also serves as
  // the direction, so the jogs go to and fro and the beam stays clear of both limits.
  for (int ms = 5; ms < 250; ms += 15) {
    EXPECT_EQ(Jog(DualZaxis::joint, ms % 2, ms), 0);
    ASSERT_THAT(Heights(), testing::Each(released + (ms % 2 != 0 ? 8 : -8))) << ms;
  }
}

TEST_F(DualZ, ATouchThatIsOverAtOnceKeepsNobodyWaiting) {
  ASSERT_EQ(Home(), 0);
  for (const int axis : {DualZaxis::motor1, DualZaxis::motor2, DualZaxis::joint}) {
    for (const int ms : {0, 1, 2}) {
      RunFor(1000);
      EXPECT_EQ(Jog(axis, directionForward, ms), 0) << axis << " for " << ms << " ms";
    }
  }
  EXPECT_EQ(MoveTo(1200), 0);
}

TEST_F(DualZ, BothSidesBeginTogetherAlsoWhileTheirPowerGoes) {
  ASSERT_EQ(Home(), 0);
  // The pause is swept in steps of one rig period, so that the joint move also falls close to the
  // moment at which a side loses its power.
  for (int ms = 400; ms < 600; ms += wiringMs) {
    // One side has farther to go, but may not keep its power for longer.
    beam->Move(DualZaxis::motor2, moveRelative, 5, keepValue, keepValue, keepValue, 0);
    RunFor(1000);
    ASSERT_EQ(MoveTo(1000), 0);
    RunFor(ms);
    beam->Move(moveAbsolute, 1500, keepValue, keepValue, keepValue, 0);
    ASSERT_FALSE(Twists(1500)) << ms;
  }
}

TEST_F(DualZ, BothSidesBeginTogetherAlsoWhileOneIsNotReady) {
  ASSERT_EQ(Home(), 0);
  beam->axes[0].maxPosition = 5000;
  const std::function<void()> occupations[] = {
      [this] { beam->SetConfig("M2_Home", {}); },
      [this] { Jog(DualZaxis::motor1, directionForward, 10); },
  };
  for (const auto& occupy : occupations) {
    for (int ms = 0; ms < 400; ms += 9) {
      ASSERT_EQ(MoveTo(1000), 0);
      RunFor(1000);
      occupy();
      RunFor(ms);
      beam->Move(moveAbsolute, 1500, keepValue, keepValue, keepValue, 0);
      // The address tells which occupation ran, which works because the loop takes the elements by
      // reference; a copy would never equal the first element.
      ASSERT_FALSE(Twists(1500)) << (&occupy == occupations ? "homing" : "touched") << ", after " << ms;
    }
  }
}

TEST_F(DualZ, NeitherSideBeginsWhatTheOtherCannot) {
  ASSERT_EQ(Home(), 0);
  beam->axes[0].maxPosition = 5000;
  ASSERT_EQ(MoveTo(1000), 0);
  RunFor(1000);
  for (const int side : {1, 0}) {
    // A drive that ignores this demand does not get ready, and the other must then stay where it
    // is, too. The result of the jog does not matter here, just the heights.
    motors[side]->ignore(sim::Drive::Demand::enable);
    Jog(DualZaxis::joint, directionForward, 2000);
    EXPECT_THAT(Heights(), ElementsAre(1000, 1000)) << side;
    motors[side]->ignore(sim::Drive::Demand::enable, false);
  }
  EXPECT_EQ(MoveTo(1500), 0);
  EXPECT_THAT(Heights(), ElementsAre(1500, 1500));
}

TEST_F(DualZ, ASideUnderWayStopsWithoutWaitingForTheOther) {
  Command("M1_Home");  // the other refuses the move that ends the jog, once it stands
  beam->axes[0].maxPosition = 5000;
  EXPECT_EQ(Jog(DualZaxis::joint, directionForward, 300), errorHomeNotExecuted);
  // Side 0 was moving and still has to end 8 after the release, although the joint jog as a whole
  // ends in an error.
  EXPECT_EQ(Heights()[0], released + 8);
}

TEST_F(DualZ, AMismatchStopsBothMotorsUntilOneIsMovedAlone) {
  ASSERT_EQ(Home(), 0);
  motors[1]->jam(true);
  EXPECT_EQ(MoveTo(5000), errorDriver);
  motors[1]->jam(false);
  EXPECT_LT(Heights()[0], 1500);
  EXPECT_THAT(Errors(), Contains("500/1").Times(1));
  EXPECT_EQ(TWFdrv_ErrorText(beam.get()), "Encoders mismatch");
  EXPECT_EQ(MoveTo(1000), errorMoveNotStarted);

  // Taken before the homing, to show that the refused homing moves neither side. It does add a
  // second report of the mismatch.
  const auto heights = Heights();
  EXPECT_EQ(Home(), errorDriver) << "the beam would stay as it slants";
  EXPECT_EQ(Heights(), heights);
  EXPECT_THAT(Errors(), Contains("500/1").Times(2));

  Command("M1_MoveToM2");
  EXPECT_EQ(Height(0), Height(1));
  EXPECT_EQ(MoveTo(1000), 0);

  // More than 100 apart is allowed when one side is moved alone: the count of reports stays at
  // two.
  EXPECT_EQ(Jog(DualZaxis::motor2, directionForward, 1000), 0);
  EXPECT_THAT(Heights(), ElementsAre(1000, testing::Gt(1100)));
  EXPECT_THAT(Errors(), Contains("500/1").Times(2));
}

TEST_F(DualZ, NewZerosOfBothSensorsAreNoMismatch) {
  Command("Initialize");
  EXPECT_EQ(Position(DualZaxis::sensor1), 0);
  EXPECT_EQ(Position(DualZaxis::sensor2), 0);
  EXPECT_THAT(Errors(), IsEmpty());
}

TEST_F(DualZ, TakesATechniciansCommands) {
  using enum DualZaxis::Axis;
  offsets = {1000, 1030};
  RunFor(50);
  // Each row starts from what the row before has left, so the rows cannot be reordered. The
  // positions are motor 1, motor 2, sensor 1 and sensor 2. For M2_MoveToM1, motor 2 goes from 1000
  // to 1030, and its sensor follows by the same 30 from 1030 to 1060.
  constexpr struct {
    const char* key;
    std::array<int, 4> positions;
  } rows[] = {
      {"HomePosition", {1000, 1030, 1000, 1030}},  {"HomeFromE1", {1000, 1000, 1000, 1030}},
      {"homefrome2", {1030, 1030, 1000, 1030}},    {"M1_Home", {1000, 1030, 1000, 1030}},
      {"M2_HomeFromE1", {1000, 1000, 1000, 1030}}, {"M1_HomeFromE2", {1030, 1000, 1000, 1030}},
      {"M2_MoveToM1", {1030, 1030, 1000, 1060}},   {"M2_Home", {1030, 1060, 1000, 1060}},
      {"E1_Zero", {1030, 1060, 0, 1060}},          {"E1_CopyFromE2", {1030, 1060, 1060, 1060}},
      {"E2_Zero", {1030, 1060, 1060, 0}},          {"E2_CopyFromE1", {1030, 1060, 1060, 1060}},
      {"Initialize", {1030, 1060, 0, 0}},
  };
  for (const auto& [key, positions] : rows) {
    Command(key);
    EXPECT_EQ((std::array{Position(motor1), Position(motor2), Position(sensor1), Position(sensor2)}),
              positions)
        << key;
  }
}
