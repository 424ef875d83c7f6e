// What both servo drives do alike.

#include <gmock/gmock.h>

#include "drivers/drives/servo_axes.h"
#include "drivers/objects.h"

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using Demand = sim::Drive::Demand;

namespace {

/// Its jogs are moves to a limit.
template <class Axis>
struct Limited : Axis {
  explicit Limited(Rig& rig) : Axis(rig) {
    TWFaxis& words = this->driver->axes[0];
    words.minPosition = -100;
    words.maxPosition = 100'000;
    words.power = 1;
    // Goes in front of the row for the same motion and trouble that Lxm32Axis has added with
    // errorJogTimeout.
    this->results.insert(this->results.begin(), {TWFmotion::jog, Trouble::cable, MotionAdapter::letGo});
  }
};

template <class Axis>
struct Servo : ServoTest<Axis> {
  // Chooses the expected value where the two makes differ in objects, times or codes.
  static constexpr bool isMkt = std::is_same_v<Axis, MktAxis>;

  /// Without power, which takes a second where there is no brake.
  bool RunsOut() {
    // The 1500 ms leave half a second beyond the second that the motor may take to run out.
    return this->RunUntil([&] { return this->drive->rpm() == 0 && !this->drive->is_enabled(); }, 1500);
  }
};
using Axes = testing::Types<Lxm32Axis, MktAxis>;
TYPED_TEST_SUITE(Servo, Axes);

/// Its drive turns the motor long before it shows that it has taken the set-point.
struct LatePace {
  const sim::PaceOverride pace{
      {.look = 4, .tell = 5, .tell_mode = 10, .power = 150, .settle = 20, .take = 17}};
};
// The pace is the first base, so it is in force before the drive is built and until after it is
// gone.
template <class Axis>
struct LateServo : LatePace, Servo<Axis> {};
TYPED_TEST_SUITE(LateServo, Axes);

/// Its drive has its power at once, but shows that late.
struct EagerPace {
  // Between 8 and 40 ms the drive is enabled while its status still denies it; a request in that
  // gap must not be lost.
  const sim::PaceOverride pace{{.look = 4, .tell = 40, .tell_mode = 45, .power = 8, .settle = 20}};
};
template <class Axis>
struct EagerServo : EagerPace, Servo<Axis> {};
TYPED_TEST_SUITE(EagerServo, Axes);

}  // namespace

// The shared motion cases run for each make twice: with jogs that turn freely, and with jogs that
// are moves to a limit.
INSTANTIATE_TEST_SUITE_P(LXM32, Motions, MotionCasesOf<Lxm32Axis>(), MotionCaseName);
INSTANTIATE_TEST_SUITE_P(LXM32Limited, Motions, MotionCasesOf<Limited<Lxm32Axis>>(), MotionCaseName);
INSTANTIATE_TEST_SUITE_P(MKT, Motions, MotionCasesOf<MktAxis>(), MotionCaseName);
INSTANTIATE_TEST_SUITE_P(MKTLimited, Motions, MotionCasesOf<Limited<MktAxis>>(), MotionCaseName);

TYPED_TEST(Servo, TakesADictionaryOnlyWhenItsNameHasChanged) {
  // A line holds index, subindex, length and the bytes, lowest first: 07,00 with length 2 is
  // written as 7.
  const char* const line = this->isMkt ? "0x3017,  0, 2,07,00\n" : "0x3012,  1, 2,07,00\n";
  this->folder.write("DeviceConfigs/A-rather-long-name-01.ccr", line);
  this->driver->SetConfig("ConfigFile", {"DeviceConfigs/A-rather-long-name-01.ccr"});
  this->drive->dictionary_name().set("Old");
  ASSERT_TRUE(this->Start());
  EXPECT_THAT(Written(*this->drive), HasSubstr(this->isMkt ? "3017:0/2=7" : "3012:1/2=7"));

  this->drive->power_cycle();
  this->RunFor(500);
  // The drive keeps 15 characters of the name. The driver has to compare with the name cut in the
  // same way, or it would send the dictionary at each start.
  EXPECT_EQ(this->drive->dictionary_name().text(), "A-rather-long-n") << "it was saved";
  // A second initialisation with the same name must add no further message to the log.
  this->driver->InitDevice();
  EXPECT_THAT(this->app.logged("send dict"), ElementsAre(HasSubstr("(A-rather-long-n!=Old)")));
}

TYPED_TEST(Servo, DoesNotNoteADictionaryThatFailed) {
  // The drive takes the first entry and refuses the second, so the dictionary is there only in
  // part.
  this->folder.write("Configs/X.ccr", "0x6067,  0, 4,07,00,00,00\n0x605D,  0, 2,01,00\n");
  this->driver->SetConfig("ConfigFile", {"Configs/X.ccr"});
  this->drive->refuse(0x605D, 0);
  EXPECT_FALSE(this->Start());
  EXPECT_THAT(this->app.errors(), ElementsAre(HasSubstr("Halt option code"), HasSubstr("433")));
  // Were the name stored, the next start would take the dictionary for complete and not send it
  // again.
  EXPECT_EQ(this->drive->dictionary_name().text(), "");
}

TYPED_TEST(Servo, KeepsItsPowerForTheTimeoutAfterTheCommand) {
  // The waits add up: 490 ms and then 20 more place the loss of power between 490 and 510 ms after
  // the command went.
  const auto isEnabledAfter = [&](int ms) {
    this->RunFor(ms);
    return this->drive->is_enabled();
  };
  this->Words().power = 1;
  ASSERT_TRUE(this->Start());
  this->RunFor(2000);
  this->Words().power = 0;
  EXPECT_TRUE(isEnabledAfter(490));
  EXPECT_FALSE(isEnabledAfter(this->noticeMs));

  this->Words().power = 1;
  EXPECT_TRUE(isEnabledAfter(this->powerUpMs));
  this->driver->ResetFault();
  EXPECT_TRUE(isEnabledAfter(this->noticeMs)) << "there was nothing to reset";
  this->Words().halt = 1;
  EXPECT_FALSE(isEnabledAfter(this->noticeMs));

  this->Words().halt = 0;
  ASSERT_TRUE(isEnabledAfter(this->powerUpMs));
  this->Words().power = 0;
  // About 400 ms of the hold are left when the halt comes, so a loss of power within 20 ms is the
  // halt's doing.
  this->RunFor(100);
  this->Words().halt = 1;
  EXPECT_FALSE(isEnabledAfter(this->noticeMs)) << "a halt does not wait for the timeout";
}

TYPED_TEST(Servo, TakesAMoveAtAnyMomentOfItsPowerUp) {
  this->StartHomed();
  // Moves the request through the whole power-up in steps of 4 ms, from the moment of the command
  // to 248 ms after it.
  for (int ms = 0; ms < this->powerUpMs; ms += 4) {
    this->Words().power = 0;
    ASSERT_EQ(this->MoveTo(100), 0) << ms;
    // Longer than the 500 ms for which the power is held, so each pass begins with a drive that is
    // off.
    this->RunFor(600);
    this->Words().power = 1;
    this->RunFor(ms);
    ASSERT_EQ(this->MoveTo(200), 0) << ms;
  }
}

TYPED_TEST(EagerServo, MissesNothingThatIsAskedWhileItGetsItsPower) {
  this->StartHomed();
  // The 3 ms steps reach from before the drive has its power to well after it shows it, at 40 ms.
  for (int ms = 0; ms < 80; ms += 3) {
    SCOPED_TRACE(ms);
    const auto getPower = [&] {
      this->Words().power = 0;
      this->RunFor(700);
      this->Words().power = 1;
      this->RunFor(ms);
    };
    getPower();
    // The target changes with each pass, so the axis can't be there already from the pass before.
    ASSERT_EQ(this->MoveTo(ms + 100), 0);
    getPower();
    this->Jog(directionForward, 300);
    ASSERT_EQ(this->SettledRpm(), 300);
    ASSERT_EQ(this->Release(), 0);
    getPower();
    ASSERT_EQ(this->Home(), 0);
  }
  EXPECT_THAT(this->Errors(), IsEmpty());
}

TYPED_TEST(Servo, GoesOnWhenTheDriveDoesNotSwitchOff) {
  this->StartHomed();
  ASSERT_EQ(this->MoveTo(100), 0);
  this->drive->ignore(Demand::disable);
  // The hold ends within this time, so the driver has asked for the switch-off and waits for it
  // when the move comes.
  this->RunFor(600);
  const std::int64_t asked = this->Now();
  EXPECT_EQ(this->MoveTo(200), 0);
  // The move is held up for 2 s by a switch-off that does not show, and is then carried out all
  // the same.
  EXPECT_NEAR(this->Now() - asked, 2000, 100);
  EXPECT_EQ(this->app.logged("disable power timeout").size(), 1u);
}

TYPED_TEST(Servo, RefusesMovesWithoutReferenceOrBeyondItsLimits) {
  ASSERT_TRUE(this->Start());
  this->RunFor(10);
  // Without a homing an absolute target has no meaning, but a distance has: 300 from the first
  // 1200 gives 1500.
  EXPECT_EQ(this->MoveTo(100), errorHomeNotExecuted);
  EXPECT_EQ(this->MoveTo(0, moveRelative), 0);
  EXPECT_EQ(this->MoveTo(300, moveRelative), 0);
  EXPECT_EQ(this->drive->position(), 1500);

  ASSERT_EQ(this->Home(), 0);
  this->SetLimits(0, 5000);
  EXPECT_EQ(this->MoveTo(5001), errorPositionOutOfRange);
  this->StartMove(4000);
  this->RunFor(100);
  // The refused target must leave the move under way alone, which goes on to its 4000.
  EXPECT_EQ(this->MoveTo(9000), errorPositionOutOfRange) << "also as a new target";
  EXPECT_EQ(this->drive->position(), 4000);
}

TYPED_TEST(Servo, FailsAMoveThatEndsFarFromItsTarget) {
  this->StartHomed();
  // 120 units, a tenth of a revolution: the motor stands still, but not where it was sent.
  this->drive->miss_targets_by(this->unitsPerRevolution / 10);
  EXPECT_EQ(this->MoveTo(5000), errorMoveTimeout);
  EXPECT_EQ(this->MoveTo(-100, moveRelative), errorMoveTimeout);
}

TYPED_TEST(LateServo, KnowsWhereARelativeMoveHasBegun) {
  // Three times the usual ramp, so the motor is well on its way before the drive shows that it has
  // taken the set-point.
  this->acceleration = this->deceleration = 60'000;
  this->StartHomed();
  for (const int way : {5000, -3000, 300}) {
    // Reckoned before the move. A driver that noted the start too late would look for the end too
    // far on by the distance already covered.
    const int target = this->drive->position() + way;
    EXPECT_EQ(this->MoveTo(way, moveRelative), 0) << way;
    EXPECT_EQ(this->drive->position(), target);
  }
}

TYPED_TEST(Servo, GoesOnWithAMoveThatIsOnlySlow) {
  this->StartHomed();
  this->speed = 30;
  // The axis's time-out is 3 s, so it must not be counted from the start of a move that still gets
  // on.
  EXPECT_EQ(this->MoveTo(4 * this->unitsPerRevolution), 0) << "it takes 8 s";

  constexpr int blockedMs = 5000;
  // After 5 s at 30 rpm the motor has done 2.5 of its 4 revolutions, so it is stopped short of the
  // target.
  this->After(blockedMs, [this] { this->Words().moveSpeed = 0; });
  const std::int64_t asked = this->Now();
  EXPECT_EQ(this->MoveTo(0), errorMoveTimeout);
  // The failure may come neither before the motor stands nor later than one time-out after that.
  EXPECT_GE(this->Now() - asked, blockedMs);
  EXPECT_LE(this->Now() - asked, blockedMs + this->Words().timeout);
}

TYPED_TEST(Servo, TakesNewTargetsOfEitherKindUnderWay) {
  this->StartHomed();
  this->StartMove(50'000, moveRelative);
  this->RunFor(100);
  // An absolute target replaces the relative move and is not added to it.
  EXPECT_EQ(this->MoveTo(3000), 0);
  EXPECT_EQ(this->drive->position(), 3000);

  this->StartMove(50'000);
  this->RunFor(100);
  this->speed = 300;
  // The target is the same as before; the new speed alone must be enough for the drive to take the
  // order.
  this->StartMove(50'000);
  EXPECT_EQ(this->SettledRpm(), 300);
}

TYPED_TEST(Servo, TakesANewOrderHoweverSoonItComes) {
  this->Words().power = 1;
  this->StartHomed();
  // With these limits a jog is a move to 60'000, which a release must end early.
  this->SetLimits(-6000, 60'000);
  const auto release = [this](int afterMs) {
    this->RunFor(afterMs);
    // An ASSERT in a lambda leaves only the lambda, so a failure here does not end the loop.
    ASSERT_EQ(this->Release(), 0);
    ASSERT_LT(std::abs(this->SettledRpm()), 1);
    ASSERT_LT(this->drive->position(), 10'000) << "not on to the limit";
  };
  // The times are 0, 7 and so on to 63, then 94 to 249: closer together at the beginning of the
  // power-up.
  for (int ms = 0; ms < 250; ms += ms < 60 ? 7 : 31) {
    SCOPED_TRACE(ms);
    this->StartMove(50'000);
    this->RunFor(ms);
    ASSERT_EQ(this->MoveTo(1000), 0);
    ASSERT_EQ(this->drive->position(), 1000);

    this->Jog(directionForward, 600);
    release(ms);

    // Without limits it turns in another mode.
    this->SetLimits(0, 0);
    this->Jog(directionForward, 600);
    release(ms);
    // An absolute target right after the jog shows that the driver finds its way back to the
    // positioning mode.
    ASSERT_EQ(this->MoveTo(2000), 0);
    ASSERT_EQ(this->drive->position(), 2000);
    this->SetLimits(-6000, 60'000);
  }
  EXPECT_THAT(this->Errors(), IsEmpty());
}

// Each pass halts first a move and then a jog without limits, since the two turn the motor in
// different modes.
TYPED_TEST(Servo, StaysHaltedWithItsPowerHeld) {
  this->Words().power = 1;
  this->StartHomed();
  // Shifts the halt by 1 ms each time, so that it meets the exchange with the drive at different
  // moments.
  for (int ms = 0; ms < 12; ++ms) {
    // Counted from where the motor stands, so each pass has the same long way before it.
    this->StartMove(this->drive->position() + 50'000);
    ASSERT_TRUE(this->RunUntil([&] { return this->drive->rpm() > 100; }));
    this->RunFor(ms);
    this->driver->RequestAxisReset(0);
    ASSERT_EQ(this->Outcome(), errorDriverHalted);
    ASSERT_EQ(this->SettledRpm(), 0);
    // A halt stops the motor, but as the program still commands the power, the drive must stay
    // enabled.
    ASSERT_TRUE(this->drive->is_enabled());

    this->SetLimits(0, 0);
    this->Jog(directionForward, 600);
    ASSERT_EQ(this->SettledRpm(), 600);
    this->driver->RequestAxisReset(0);
    ASSERT_EQ(this->SettledRpm(), 0);
  }
  EXPECT_EQ(this->drive->times_let_go(), 0) << "the power stays until the motor stands";
}

TYPED_TEST(Servo, TellsHowFastTheMotorWasThatAHaltHasFound) {
  // Such an axis's speed is mostly from before the motion.
  this->Words().encoderRefresh = 250;
  this->StartHomed();
  const auto stopSpeedAfter = [this](int ms) {
    this->RunFor(ms);
    this->driver->RequestAxisReset(0);
    int highest = 0;
    // The value goes back to 0 when the motion has ended, so the highest is gathered at each look
    // while the driver is busy.
    const auto hasEnded = [&] {
      highest = std::max(highest, std::abs(this->Words().stopSpeed));
      return !this->driver->IsBusy();
    };
    EXPECT_TRUE(this->RunUntil(hasEnded, 3000));
    EXPECT_EQ(this->Words().stopSpeed, 0);
    this->RunFor(1000);
    return highest;
  };
  // With no power the motor stands, and a speed other than 0 could only be made up.
  this->drive->ignore(Demand::enable);
  this->StartMove(50'000);
  EXPECT_EQ(stopSpeedAfter(20), 0) << "the drive has no power yet";
  this->drive->ignore(Demand::enable, false);

  this->Words().power = 1;
  // Up to 200 ms the halt comes before the 250 ms of the encoder's refresh have passed, so a
  // driver that trusted the last reading would tell the speed from before the motion.
  for (const int ms : {25, 50, 100, 200, 400}) {
    SCOPED_TRACE(ms);
    this->RunFor(1000);
    this->StartMove(50'000);
    EXPECT_GT(stopSpeedAfter(ms), 500);
    // The way back has a negative speed, hence the absolute value above.
    this->StartMove(0);
    EXPECT_GT(stopSpeedAfter(ms), 500);
  }

  // This jog is a move to its limit, where it stands.
  ASSERT_EQ(this->MoveTo(0), 0);
  this->SetLimits(0, 100);
  this->RunFor(1000);
  // The 100 units are covered long before the halt comes at 150 ms; the jog is still on, but the
  // motor stands.
  this->Jog(directionForward, 600);
  EXPECT_EQ(stopSpeedAfter(150), 0);
}

TYPED_TEST(Servo, GetsNoPowerWhileItIsHalted) {
  this->StartHomed();
  this->Words().halt = 1;
  this->RunFor(this->powerUpMs);
  this->Jog(directionForward, 600);
  // Scheduled before the wait below, so the move is asked for halfway through the time in which
  // the drive must stay off.
  this->After(this->powerUpMs, [&] { EXPECT_EQ(this->MoveTo(100), errorDriverHalted); });
  EXPECT_FALSE(this->RunUntil([&] { return this->drive->is_enabled(); }, 2 * this->powerUpMs));
  EXPECT_EQ(this->Words().errorCode, errorDriverHalted);
  EXPECT_THAT(this->Errors(), ElementsAre("512")) << "of the move; tasks repeat their jogs";
}

TYPED_TEST(Servo, JogsToItsLimitsUntilAMoveTakesOver) {
  this->StartHomed();
  this->SetLimits(0, 6000);
  ASSERT_EQ(this->MoveTo(500, moveRelative), 0);
  this->Jog(directionForward, 600);
  // At 600 rpm the 5500 units take little more than half a second, so the jog has reached its
  // limit and stays there.
  this->RunFor(1000);
  EXPECT_EQ(this->drive->position(), 6000);

  this->Jog(directionReverse, 300);
  EXPECT_EQ(this->SettledRpm(), -300);
  // Both checks run while MoveTo waits: after 1 ms the jog has given way, and after 10 ms the
  // motor already gains speed towards the move's 600 rpm.
  this->After(1, [&] { EXPECT_FALSE(this->driver->IsJogging()); });
  this->After(10, [&] { EXPECT_LT(this->drive->rpm(), -300) << "it does not stop in between"; });
  EXPECT_EQ(this->MoveTo(2000), 0);
  EXPECT_EQ(this->drive->position(), 2000);
}

TYPED_TEST(Servo, StopsAReleasedJogBeforeItsPowerGoes) {
  this->StartHomed();
  this->SetLimits(0, 100'000);
  // In the first pass the release also takes away the reason for the power, in the second the
  // command keeps it.
  for (const bool keepsPower : {false, true}) {
    this->Words().power = keepsPower;
    this->Jog(directionForward, 600);
    ASSERT_EQ(this->SettledRpm(), 600);
    ASSERT_EQ(this->Release(), 0);
    // Comes in the same moment as the end of the release, while the stop or the power's hold may
    // still be under way.
    this->Jog(directionForward, 600);
    ASSERT_EQ(this->SettledRpm(), 600) << "taken up again at once";
    ASSERT_EQ(this->Release(), 0);
    EXPECT_EQ(this->SettledRpm(), 0);
    // Outlasts the 500 ms hold, so that in the first pass the power goes within this time.
    this->RunFor(1000);
    EXPECT_EQ(this->SettledRpm(), 0);
  }
  // The drive counts here when its power went while the motor still turned.
  EXPECT_EQ(this->drive->times_let_go(), 0);
}

TYPED_TEST(Servo, FollowsASignedJogSpeedThatATaskRepeats) {
  this->Words().minJogSpeed = -900;
  this->Words().maxJogSpeed = 900;
  ASSERT_TRUE(this->Start());
  this->drive->set_way(sim::Drive::endless);
  struct Row {
    int direction, speed, rpm;
  };
  // The sign of the speed and the direction are combined, then the limits apply: 2000 forward
  // gives 900, -300 in reverse turns forward at 300, and -2000 forward gives -900.
  for (const Row& row :
       {Row{1, 2000, 900}, {1, -300, -300}, {0, -300, 300}, {0, 300, -300}, {1, -2000, -900}}) {
    // Repeats the request at each step for 400 steps, as a cyclic task does.
    for (int cycle = 0; cycle < 400; ++cycle, this->Step()) this->Jog(row.direction, row.speed);
    EXPECT_NEAR(this->drive->rpm(), row.rpm, 0.01);
    EXPECT_EQ(this->driver->Outcome(0), 0);
  }
  this->driver->Stop(0);
  this->RunFor(5);
  this->Jog(directionForward, 2000);
  EXPECT_EQ(this->SettledRpm(), 900) << "taken up again while it slows down";
  // All those repeats, changes of speed included, count as one request in the log.
  EXPECT_EQ(this->app.logged("Jog Request").size(), 1u);
}

TYPED_TEST(Servo, AdjustsOnlyARunningJogAndKeepsItsDirection) {
  this->Words().minJogSpeed = 100;
  this->Words().maxJogSpeed = 1024;  // steps of 10
  this->Words().power = 1;
  ASSERT_TRUE(this->Start());
  this->drive->set_way(sim::Drive::endless);
  this->Jog(directionReverse, 300);
  ASSERT_EQ(this->SettledRpm(), -300);
  // Three steps of 10 make 30, which is added to the amount of the speed whatever the direction.
  this->driver->SetConfig("AdjustJogSpeed", {0, 3});
  this->RunFor(120);
  this->driver->SetConfig("AdjustJogSpeed", {0, 0});
  // One adjustment gives 300 + 30 = 330. Repeated at 50 and 100 ms within the 120 ms it gives 300
  // + 3 * 30 = 390.
  const int adjusted = this->isMkt ? 330 : 390;  // once, or also every 50 ms
  EXPECT_EQ(this->SettledRpm(), -adjusted);
  ASSERT_EQ(this->Release(), 0);

  // No jog is running, so this must neither start one nor change the speed kept for the next.
  this->driver->SetConfig("AdjustJogSpeed", {0, 1});
  this->driver->SetConfig("AdjustJogSpeed", {0, 0});
  EXPECT_EQ(this->SettledRpm(), 0);
  // keepValue takes the speed from the last jog, so the adjusted one must have been stored.
  this->Jog(directionForward, keepValue);
  EXPECT_EQ(this->SettledRpm(), adjusted);
}

TYPED_TEST(Servo, HomesOnTheSpotAndKeepsItsOwnMethod) {
  this->StartHomed();
  // Homing on the spot needs another method for a while; this is the one that must be back
  // afterwards.
  const auto method = this->drive->template get<std::uint8_t>(0x6098);
  const double place = this->drive->revolutions();
  // The MKT tries again.
  this->drive->ignore(Demand::ready);
  // 600 ms pass before the first request, so the drive stays unready for some 900 ms of it.
  this->After(1500, [&] { this->drive->ignore(Demand::ready, false); });
  this->RunFor(600);
  for (const int position : {500, -777}) {
    this->driver->SetConfig("HomePosition", {position});
    EXPECT_EQ(this->Outcome(), 0);
    EXPECT_EQ(this->drive->position(), position);
  }
  // Setting a position must change the count and not turn the motor.
  EXPECT_EQ(this->drive->revolutions(), place);
  EXPECT_EQ(this->drive->template get<std::uint8_t>(0x6098), method);

  // One that it did not get back would make the next search a homing on the spot.
  this->After(50, [&] { this->drive->refuse(0x6098, 0); });
  this->driver->SetConfig("HomePosition", {500});
  EXPECT_EQ(this->Outcome(), 0);
  this->drive->refuse(0x6098, 0, false);
  this->RunFor(600);
  // Away from the place found before: a homing on the spot would succeed here too, but leave the
  // motor at 5 revolutions.
  this->drive->put_at(5);
  EXPECT_EQ(this->Home(), 0);
  EXPECT_NEAR(this->drive->revolutions(), place, 0.01);
  EXPECT_NEAR(this->drive->position(), 0, 1);
}

TYPED_TEST(Servo, AHomingThatTheDriveBreaksOffHasFailed) {
  // 20 revolutions take 2 s at 600 rpm, so the drive breaks off in the middle of the search.
  this->drive->put_at(20);
  ASSERT_TRUE(this->Start());
  this->After(400, [&] { this->drive->stop_itself(0xA302); });
  EXPECT_NE(this->Home(), 0);
  EXPECT_EQ(this->Words().refDone, 0);
}

TYPED_TEST(Servo, FailsQuietlyWhileItHasAFaultAndDoesNotRunOnAfterIt) {
  this->Words().power = 1;
  this->StartHomed();
  this->Jog(directionForward, 300);
  ASSERT_EQ(this->SettledRpm(), 300);
  this->Fault();
  this->RunFor(10);
  EXPECT_EQ(TWFauto_Jog(plat::forever, this->driver, 0, true, 1, 300, keepValue, keepValue), axisFailed);
  EXPECT_EQ(this->MoveTo(100), errorDriverFault);
  EXPECT_EQ(this->Home(), errorDriverFault);
  // One entry for the fault itself: the three requests refused after it add none.
  EXPECT_THAT(this->Errors(), ElementsAre("500/8960"));
  const std::string fault = TWFdrv_ErrorText(this->driver.get());
  EXPECT_THAT(fault, testing::Not(IsEmpty()));

  // The drive keeps its fault, so the text must stay, although a reset was asked for.
  this->drive->ignore(Demand::fault_reset);
  this->driver->ResetFault();
  this->RunFor(1000);
  EXPECT_EQ(TWFdrv_ErrorText(this->driver.get()), fault) << "the drive has kept it";
  this->driver->SetAxisError(0, errorDriverFault);
  EXPECT_THAT(this->app.events().back().text, testing::EndsWith('|' + fault));
  this->drive->ignore(Demand::fault_reset, false);

  this->driver->ResetFault();
  // The jog from before the fault must not go on when the power returns.
  EXPECT_EQ(this->SettledRpm(), 0);
  EXPECT_TRUE(this->drive->is_enabled());
  EXPECT_EQ(TWFdrv::GetStatusText(this->driver.get(), 0).text, "Ready");

  this->Fault();
  // One step is too short for the fault to be sure to show in the status, so the reset may be
  // asked for first.
  this->Step();
  this->driver->ResetFault();
  this->RunFor(this->powerUpMs);
  EXPECT_FALSE(this->drive->has_fault()) << "also when the status shows it after the reset was asked for";
}

TYPED_TEST(Servo, StoresAFailureForAnErrorBitWithoutACode) {
  this->StartHomed();
  // The status shows an error, but no code comes with it. The move must fail all the same, with
  // nothing to enter in the list.
  this->After(100, [&] { this->drive->show_error(true); });
  EXPECT_EQ(this->MoveTo(50'000), errorDriverFault);
  EXPECT_THAT(this->Errors(), IsEmpty());
  EXPECT_TRUE(this->RunsOut());
}

TYPED_TEST(Servo, GivesUpOnADriveThatDoesNotFollow) {
  this->StartHomed();
  ASSERT_EQ(this->MoveTo(3000), 0);
  struct Row {
    // The step that the drive leaves out, the motion asked of it, and for each make the expected
    // code and the time until it comes.
    Demand ignored;
    TWFmotion motion;
    int lxm32Code, lxm32Ms, mktCode, mktMs;
  };
  const Row rows[] = {
      {Demand::enable, TWFmotion::home, errorHomeNotStarted, 10'000, errorDriverFault, 250},
      {Demand::enable, TWFmotion::move, errorMoveNotStarted, 10'000, errorDriverFault, 500},
      {Demand::ready, TWFmotion::home, errorHomeNotStarted, 10'000, errorHomeNotStarted, 4000},
      {Demand::mode, TWFmotion::home, errorHomeNotStarted, 10'000, errorHomeNotStarted, 10'000},
      {Demand::start, TWFmotion::move, errorMoveNotStarted, 1600, errorMoveNotStarted, 1600},
      {Demand::start, TWFmotion::home, errorHomeNotStarted, 1600, errorHomeNotStarted, 1600},
      {Demand::mode, TWFmotion::move, errorMoveNotStarted, 1600, errorMoveNotStarted, 10'000},
  };
  for (const Row& row : rows) {
    SCOPED_TRACE(&row - rows);
    // The move before has left the drive in its positioning mode, where a move needs no change. A
    // jog at speed 0 brings it into another, so that the ignored change matters.
    if (row.ignored == Demand::mode && row.motion == TWFmotion::move) {
      this->Jog(directionForward, 0);
      this->RunFor(50);
      ASSERT_EQ(this->Release(), 0);
    }
    this->drive->ignore(row.ignored);
    // Longer than the power's hold, so that each row begins with a drive that is off.
    this->RunFor(600);
    const std::int64_t asked = this->Now();
    const int code = row.motion == TWFmotion::home ? this->Home() : this->MoveTo(100, moveRelative);
    EXPECT_EQ(code, this->isMkt ? row.mktCode : row.lxm32Code);
    const std::int64_t took = this->Now() - asked;
    EXPECT_NEAR(took, this->isMkt ? row.mktMs : row.lxm32Ms, this->powerUpMs);
    if (took > 9000) {
      // After the long wait the driver must have taken back its whole control word, or the drive
      // could still follow later.
      EXPECT_EQ(this->drive->template get<std::uint16_t>(0x6040), 0);
    }
    this->drive->ignore(row.ignored, false);
    // The motion was given up, so it must not begin now that the drive follows again.
    EXPECT_EQ(this->SettledRpm(), 0);
  }
}

TYPED_TEST(Servo, EndsAJogThatWaitsForItsModeWhenItIsReleasedOrInVain) {
  this->StartHomed();
  this->drive->ignore(Demand::mode);
  this->Jog(directionForward, 300);
  // Below the 10 s after which the driver gives up, so the jog still waits and a release ends it
  // without an error.
  this->RunFor(9000);
  EXPECT_TRUE(this->driver->IsJogging());
  EXPECT_EQ(this->Release(), 0);

  this->Jog(directionForward, 300);
  // Past the 10 s: now the jog fails by itself and the power is taken away.
  this->RunFor(11'000);
  EXPECT_EQ(this->Words().errorCode, errorJogNotStarted);
  EXPECT_FALSE(this->drive->is_enabled());
  this->drive->ignore(Demand::mode, false);
  EXPECT_EQ(this->SettledRpm(), 0);
}

TYPED_TEST(Servo, CutsThePowerOfADriveThatDoesNotHalt) {
  this->StartHomed();
  this->drive->ignore(Demand::halt);
  this->StartMove(100'000);
  // The halt has to meet a turning motor, otherwise there would be nothing for the drive to
  // ignore.
  ASSERT_TRUE(this->RunUntil([&] { return this->drive->rpm() > 100; }));
  const std::int64_t asked = this->Now();
  this->driver->RequestAxisReset(0);
  EXPECT_EQ(this->Outcome(), errorDriverHalted);
  // The 3000 ms are the time-out that ServoAxis sets; then the power is cut and the motor runs
  // out.
  EXPECT_NEAR(this->Now() - asked, 3000, 30);
  EXPECT_TRUE(this->RunsOut());
  EXPECT_EQ(this->MoveTo(-100, moveRelative), 0) << "the reset is forgotten";

  // So is one that comes while the power goes off after a homing.
  this->drive->put_at(1);
  EXPECT_EQ(this->Home(), 0);
  // No motion is left for this reset to end; kept, it would halt the next move.
  this->driver->RequestAxisReset(0);
  this->Step(2);
  EXPECT_EQ(this->MoveTo(-100, moveRelative), 0);
}

TYPED_TEST(Servo, NamesTheBitsOfItsWordsInTheLog) {
  this->StartHomed();
  // Set before the move, because the words are logged as they change and the test looks for those
  // of this move.
  this->driver->debugLevel = logRegisters;
  ASSERT_EQ(this->MoveTo(100), 0);
  this->Words().encoderRefresh = 25;
  this->RunFor(10);
  for (const char* line : {"OPMODE: PROFILE_POSITION", "CONTROL: ON POWER QSTOP ENABLE SETPOINT IMMEDIATE",
                           "STATUS: READY ON ENABLE VSET QSTOP", "T.ACK", "refresh changed to 25 ms"}) {
    EXPECT_THAT(this->app.logged(line), testing::Not(IsEmpty())) << line;
  }
  EXPECT_THAT(Written(*this->drive), testing::EndsWith(this->isMkt ? "1801:5/2=250" : "1802:5/2=250"));
}

// Here the drives share a bus, so the loss of one ends the exchange for the other two as well.
TEST(ServoBus, DrivesBrakeWhenAnotherNodeEndsTheCycle) {
  Rig rig;
  const auto belt = rig.Attach("tarn_iob:1->can0:1", std::make_shared<sim::Lxm32Drive>(1));
  const auto beam = rig.Attach("tarn_iob:1->can0:2", std::make_shared<sim::MktDrive>(2));
  const auto lost = rig.Attach("tarn_iob:1->can0:3", std::make_shared<sim::MktDrive>(3));
  const TWFdrvPtr drivers[] = {rig.Add(LXM32::CreateLXM32i("Belt", 1, "tarn_iob:1->can0:1")),
                               rig.Add(MKT::Create("Beam", 2, "tarn_iob:1->can0:2")),
                               rig.Add(MKT::Create("Lost", 3, "tarn_iob:1->can0:3"))};
  ASSERT_TRUE(rig.Start());
  // No limits are set, so the motors would turn on for ever unless they are told to stop.
  for (const TWFdrvPtr& driver : drivers) driver->Jog(true, directionForward, 600, 20'000, 20'000);
  rig.RunFor(500);
  EXPECT_NEAR(belt->rpm(), 600, 1);
  EXPECT_NEAR(beam->rpm(), 600, 1);
  rig.PullCable(*lost);
  // The cycle may end only when the two remaining drives have been braked; their speeds are looked
  // at right after it.
  ASSERT_TRUE(rig.RunUntil([&] { return !rig.IsRunning(); }));
  EXPECT_EQ(belt->rpm(), 0);
  EXPECT_EQ(beam->rpm(), 0);
  // A drive that merely lost its power would also come to a stand in time, but it would be counted
  // here.
  EXPECT_EQ(belt->times_let_go() + beam->times_let_go(), 0);
}
