/*
 * Tests the LXM32 driver against a simulated servo drive, from the settings and dictionaries of
 * the start through wires and messages to motions. Most tests use the servo fixture, whose
 * StartHomed, MoveTo, Jog and Outcome run the simulated time until a result is there; the
 * anticipating variant passes an option to the driver. The dictionary tests and the one for model
 * M set up their own drive instead. The axis words are shared with the driver, so a value set
 * there is picked up by the running cycle, while wires and dictionaries must be in place before
 * Start.
 */
#include <gmock/gmock.h>

#include "drivers/drives/servo_axes.h"
#include "drivers/objects.h"
#include "platform/settings.h"

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;
using testing::SizeIs;
using Demand = sim::Drive::Demand;

namespace {

struct Lxm32 : ServoTest<Lxm32Axis> {
  std::int64_t Number(std::string_view key) {
    TWFanswer answer;
    EXPECT_TRUE(driver->GetInfo(key, {}, answer));
    // -1 marks an answer without a number, which none of the expected values can be mistaken for.
    return answer.Integer(0).value_or(-1);
  }
};

struct Lxm32Anticipating : ServoTest<Lxm32Axis> {
  Lxm32Anticipating() : ServoTest("EnableAnticipation") {}
};

/// A model M with both dictionaries to take.
struct Lxm32Dictionaries : testing::Test, Rig {
  // The body runs after the members below are initialised, so the driver is there to be configured
  // and the access code is already set.
  Lxm32Dictionaries() {
    folder.write("Configs/X-02.ccr", "0x3012,  1, 2,07,00\n");
    folder.write("Configs/X-01.cfm", "0x305C,  1, 2,09,00\n");
    driver->SetConfig("ConfigFile", {"Configs/X-02.ccr"});
    driver->SetConfig("MotorConfigFile", {"Configs/X-01.cfm"});
  }

  static constexpr const char* address = "tarn_iob:1->can0:11";
  const std::shared_ptr<sim::Lxm32Drive> drive =
      Attach(address, std::make_shared<sim::Lxm32Drive>(11, sim::Lxm32Drive::Model::m));
  const TWFdrvPtr driver = Add(LXM32::CreateLXM32M("Xaxis", 11, address));
  const plat::SettingOverride accessCode{"servo_access_code", "SIMU"};
};

}  // namespace

// The start

TEST_F(Lxm32, WritesItsSettingsAtTheStart) {
  driver->SetConfig("JerkLimitation", {16});
  driver->SetConfig("iom inhibit time", {50});
  Words().currentLimit = 3700;
  Words().encoderRefresh = 25;
  ASSERT_TRUE(Start());
  // Units change on the way: the inhibit time 50 becomes 500, the refresh 25 becomes 250, and the
  // current limit 3700 becomes 370.
  const std::string written = Written(*drive);
  EXPECT_THAT(written, HasSubstr("1802:2/1=255 1802:3/2=250 1802:5/2=0"));
  EXPECT_THAT(written, HasSubstr("1803:3/2=500"));
  EXPECT_THAT(written, testing::EndsWith("300B:21/4=0 6040:0/2=0 6040:0/2=128 6040:0/2=0 3006:7/4=1200 "
                                         "3006:8/4=1 3006:6/2=1 3011:12/2=370 3006:13/2=16"));
  EXPECT_EQ(driver->version.get(), "LXM32i PR912.00 V01.24.01");
  // The counter has 32 bits and 131'072 steps in a revolution, so it reaches 16'384 revolutions to
  // either side. With 1200 units in each that is 19'660'800, less one.
  EXPECT_EQ(Number("EncoderRange"), 19'660'799);

  // 0 means no limit of its own, and the drive gets 1000. It is written before the mode, so the
  // move already runs with it.
  Words().currentLimit = 0;
  EXPECT_EQ(MoveTo(100, moveRelative), 0);
  EXPECT_EQ(Written(*drive), "3011:12/2=1000 6060:0/1=1");
}

TEST_F(Lxm32, ReadsTheScalingThatItIsNotGiven) {
  // Zeros leave the scaling to the drive, whose 5000 units in 2 revolutions make 2500.
  driver->SetConfig("EncoderScaling", {0, 0});
  drive->set<std::int32_t>(0x3006, 7, 5000);
  drive->set<std::int32_t>(0x3006, 8, 2);
  ASSERT_TRUE(Start());
  EXPECT_EQ(Number("EncoderResolution"), 2500);

  driver->SetConfig("EncoderScaling", {0, 0});
  // If the scaling cannot be read, the driver takes 131'072 units in a revolution, and the range
  // then fills a signed 32-bit number.
  drive->refuse(0x3006, 8);
  driver->InitDevice();
  EXPECT_EQ(Number("EncoderResolution"), 131072);
  EXPECT_EQ(Number("EncoderRange"), 2147483647);
}

TEST_F(Lxm32, ChoosesTheFirstDictionaryOfItsMotor) {
  folder.write("Configs/Big.ccr", "0x3012,  1, 2,07,00\n");
  driver->SetConfig("ConfigFile", {"Configs/Plain.ccr"});
  // The key is matched without regard to case. This entry wins over the plain one because it names
  // the motor, and over the next because it comes first.
  driver->SetConfig("configfile:BMI1002P16A", {"Configs/Big.ccr"});
  driver->SetConfig("ConfigFile:BMI1002P16A", {"Configs/Other.ccr"});
  ASSERT_TRUE(Start());
  EXPECT_EQ(drive->dictionary_name().text(), "Big");
  TWFanswer answer;
  ASSERT_TRUE(driver->GetInfo("MotorType", {}, answer));
  EXPECT_EQ(answer.Text(0), "BMI1002P16A");
}

TEST_F(Lxm32, NeedsThePlainDictionaryForAnotherMotor) {
  folder.write("Configs/Big.ccr", "0x3012,  1, 2,07,00\n");
  driver->SetConfig("ConfigFile", {"Configs/Missing.ccr"});
  driver->SetConfig("ConfigFile:BMI1002P16A", {"Configs/Big.ccr"});
  // The entry for the other motor no longer applies, and the plain dictionary that is left does
  // not exist: error 431.
  drive->set_motor_type(1);
  EXPECT_FALSE(Start());
  EXPECT_THAT(Errors(), ElementsAre("431"));
}

TEST_F(Lxm32Dictionaries, AreFollowedByOneWarmStart) {
  ASSERT_TRUE(Start());
  // The motor's dictionary goes first, then the plain one, then the latter's name in four parts:
  // "X-02" is 0x582D3032, or 1479356466. The access code is sent before the first entry and again
  // near the end, its first letter in the lowest byte.
  EXPECT_THAT(Written(*drive),
              HasSubstr("3001:11/4=1431128403 3004:16/4=4 305C:1/2=9 3004:16/4=3 3004:15/4=64 3012:1/2=7 "
                        "3001:39/4=1479356466 3001:40/4=0 3001:41/4=0 3001:42/4=0 3004:1/2=1 "
                        "3001:11/4=1431128403 3001:29/2=42330"));
  EXPECT_EQ(app.logged("send dict").size(), 1u);
  EXPECT_THAT(app.logged("SIMU"), IsEmpty());
  EXPECT_THAT(Errors(), IsEmpty());
}

TEST_F(Lxm32Dictionaries, AreNotSentAgainToADriveThatForgetsTheName) {
  driver->SetConfig("MotorConfigFile", {""});
  drive->ask_for_restart(true);
  // The drive never keeps the name, so after the restart it looks as if it had no dictionary. One
  // warm start and error 433 show that the driver does not try in a circle.
  drive->dictionary_name().drop_writes(true);
  EXPECT_FALSE(Start());
  EXPECT_EQ(app.logged("Execute warmstart").size(), 1u);
  EXPECT_THAT(Errors(), ElementsAre("433"));
}

TEST_F(Lxm32Dictionaries, AreRefusedWithoutTheAccessCode) {
  // Lies over the fixture's setting until the test ends. The driver then sends no code at all and
  // logs the name of the missing setting.
  const plat::SettingOverride unset("servo_access_code", "");
  EXPECT_FALSE(Start());
  EXPECT_THAT(Errors(), testing::Contains("433"));
  EXPECT_THAT(Written(*drive), Not(HasSubstr("3001:11")));
  EXPECT_EQ(app.logged("servo_access_code").size(), 1u);
}

struct Lxm32Order : Lxm32Dictionaries, testing::WithParamInterface<int> {};
// These are the subindexes of 0x3004 that are written while dictionaries are sent; the drive hangs
// in one of them in each round.
INSTANTIATE_TEST_SUITE_P(Each, Lxm32Order, testing::Values(1, 15, 16));

TEST_P(Lxm32Order, IsGivenUpAfter30Seconds) {
  drive->hang_in_order(static_cast<std::uint8_t>(GetParam()));
  EXPECT_FALSE(Start());
  EXPECT_THAT(Errors(), ElementsAre("433"));
  // The 30 seconds of the time-out, and up to two for what the start does before and after.
  EXPECT_NEAR(Now(), 31'000, 1000);
}

// Inputs, outputs and messages

TEST(Lxm32M, FollowsItsWires) {
  Rig rig;
  const auto drive =
      rig.Attach("ixxat_can:1", std::make_shared<sim::Lxm32Drive>(1, sim::Lxm32Drive::Model::m));
  const auto driver = rig.Add(LXM32::CreateLXM32M("Roll", 1, "ixxat_can:1", "EnableIOManalogOUT"));
  TWFflag home, limit, halt, key, lamp = 1, horn = 1;
  plat::Shared<std::int16_t> dancer, brake = -1234, nowhere = 5;
  driver->BindAxisInput("Home", home);
  driver->BindAxisInput("NegLimit", limit);
  driver->BindDigitalInNamed(5, halt, "Stop");
  driver->BindDigitalIn(13, key);
  driver->BindDigitalOut(2, lamp);
  driver->BindDigitalOut(11, horn);
  driver->BindAnalogIn(12, dancer);
  // There is no analog input 1, so the bound variable keeps its 5.
  driver->BindAnalogIn(1, nowhere);
  driver->BindAnalogOut(12, brake);
  // One revolution behind zero, where both the home and the negative limit input are on.
  drive->put_at(-1);
  drive->set_input(5, true);
  drive->set_input(13, true);
  drive->set_analog_input(12, -77);
  ASSERT_TRUE(rig.Start());
  rig.RunFor(30);
  // Without a move there would be no move speed to show below.
  ASSERT_EQ(TWFauto_Move(plat::forever, driver, 0, moveRelative, 10, 100, 1000, 1000, 0), axisDone);

  EXPECT_TRUE(home && limit && halt && key);
  EXPECT_EQ(dancer, -77);
  EXPECT_EQ(nowhere, 5);
  EXPECT_TRUE(drive->output(2) && drive->output(11) && !drive->output(1) && !drive->output(10));
  EXPECT_EQ(drive->analog_output(12), -1234);
  EXPECT_EQ(IoValue(*driver, "Stop") + IoValue(*driver, "D.IN:13") + IoValue(*driver, "D.OUT:11"), 3);
  EXPECT_EQ(IoValue(*driver, "Move speed"), 100);
}

TEST_F(Lxm32, TellsItsWarningsAndFaults) {
  Words().power = 1;
  ASSERT_TRUE(Start());
  const auto status = [&] {
    // Long enough for the drive to take its power again after a reset, without which the status
    // would not return to "Ready".
    RunFor(powerUpMs);
    return TWFdrv::GetStatusText(driver.get(), 0).text;
  };
  EXPECT_EQ(status(), "Ready");
  drive->set_warnings(0x8002'0000);
  EXPECT_EQ(status(), "Warning: High motor temperature");
  drive->set_warnings(0);

  // The last code is not in the driver's list, so its text stays empty after the number.
  for (const auto& [code, text] : {std::pair{0xA320, "Error: EA320 Following error"},
                                   {0x4100, "Error: E4100 Temperature error"},
                                   {0x1234, "Error: E1234 "}}) {
    drive->fail(static_cast<std::uint16_t>(code));
    EXPECT_EQ(status(), text);
    driver->ResetFault();
    EXPECT_EQ(status(), "Ready");
  }
  drive->cut_torque(true);
  RunFor(10);
  // The subcodes are the drive's codes in decimal: 0xA320 is 41760, 0x4100 is 16640 and 0x1234 is
  // 4660. Losing the torque adds an error of its own.
  EXPECT_THAT(Errors(), ElementsAre("500/41760", "500/16640", "500/4660", "517/4864"));
  EXPECT_EQ(app.events()[0].flags, 18 | errorHexSubCodes);
  EXPECT_EQ(app.logged("EMCY _SigLatched").size(), 4u);
}

// Motions

TEST_F(Lxm32, WaitsForAReleasedJogByItsRamp) {
  ASSERT_TRUE(Start());
  drive->set_way(sim::Drive::endless);
  // From 2000 rpm a ramp of 1000 rpm a second needs 2000 ms, and the driver allows 2250. The steep
  // ramp needs 100 ms, but the wait does not go below 1000, which also serves when no ramp is
  // given.
  for (const auto& [ramp, ms] : {std::pair{1000, 2250}, {20'000, 1000}, {0, 1000}}) {
    deceleration = ramp;
    Jog(directionReverse, 2000);
    ASSERT_EQ(SettledRpm(), -2000);
    drive->ignore(Demand::slow_down);
    // Just before the time runs out the axis still counts as jogging, but no longer as busy.
    After(ms - 10, [&] { EXPECT_TRUE(driver->IsJogging() && !driver->IsBusy()); });
    const std::int64_t released = Now();
    EXPECT_EQ(Release(), errorJogTimeout);
    EXPECT_NEAR(Now() - released, ms, 5);
    drive->ignore(Demand::slow_down, false);
  }
}

TEST_F(Lxm32, GivesUpAQuickStopAndAJogAtItsLimit) {
  StartHomed();
  SetLimits(0, 6000);
  Jog(directionForward, 600);
  // The jog runs into the upper limit of 6000 and is stopped there, which raises error 507 for a
  // jog held on too long.
  RunFor(3600 + powerUpMs);
  EXPECT_THAT(Errors(), ElementsAre("507"));

  // The drive no longer obeys the stop at the lower limit, so the release times out, and the
  // driver then takes its power away.
  drive->ignore(Demand::quick_stop);
  Jog(directionReverse, 600);
  RunFor(100 + powerUpMs);
  EXPECT_EQ(Release(), errorJogTimeout);
  RunFor(5);
  EXPECT_FALSE(drive->is_enabled());
}

TEST_F(Lxm32, SlowsDownByItsRampAfterATouchThatItsSpeedHasNotTold) {
  Words().power = 1;
  // The drive tells its speed so rarely that the jog is released before the driver has heard of
  // the 600 rpm.
  Words().encoderRefresh = 250;
  StartHomed();
  SetLimits(0, 100'000);
  RunFor(powerUpMs + 250);
  acceleration = 5000;
  deceleration = 2000;
  Jog(directionForward, 600);
  ASSERT_TRUE(RunUntil([&] { return drive->rpm() == 600; }, 200));
  driver->Jog(false, directionForward, keepValue, keepValue, keepValue);
  RunFor(100);
  // At 2000 rpm a second the motor loses 200 rpm in 100 ms and is near 400. A sudden stop would
  // already have brought it below 300.
  EXPECT_GT(drive->rpm(), 300);
  EXPECT_EQ(Outcome(), 0);
  EXPECT_EQ(SettledRpm(), 0);
}

TEST_F(Lxm32, HomesOnTheSpotAsSoonAsItHasItsTorque) {
  StartHomed();
  RunFor(600);
  drive->cut_torque(true);
  driver->SetConfig("HomePosition", {500});
  // A homing on the spot keeps waiting for the torque for these 11 seconds, and it is done as soon
  // as the torque returns.
  RunFor(11'000);
  EXPECT_TRUE(driver->IsBusy());
  drive->cut_torque(false);
  EXPECT_EQ(Outcome(), 0);
  EXPECT_EQ(drive->position(), 500);
  EXPECT_THAT(Errors(), IsEmpty());

  RunFor(600);
  drive->cut_torque(true);
  driver->SetConfig("HomePosition", {500});
  RunFor(1000);
  Jog(directionForward, 600);
  // Together with the second before it, this is longer than the homing waits. It fails, and the
  // jog behind it has to go with it.
  RunFor(20'000);
  drive->cut_torque(false);
  EXPECT_EQ(SettledRpm(), 0) << "a jog that has waited behind it is not to begin by itself";
  Release();
  EXPECT_THAT(Errors(), testing::Not(IsEmpty()));

  RunFor(600);
  drive->cut_torque(true);
  EXPECT_EQ(Home(), errorHomeNotStarted) << "nor is a search";
}

TEST_F(Lxm32, AHomingThatOnlyPowersUpHasNoSpeedYet) {
  StartHomed();
  std::vector<int> stopSpeeds;
  // The driver reads this object when it looks into a fault, so the callback catches the stop
  // speed at that very moment.
  drive->on_read(0x603F, 0, [&](sim::Bytes code) {
    stopSpeeds.push_back(Words().stopSpeed);
    return code;
  });
  for (const bool hasPower : {false, true}) {
    // After this pause the drive has let go of its power, so each homing has to power it up first.
    RunFor(600);
    drive->put_at(20);
    // In the first round the drive never gets its power and the stop speed stays 0. In the second
    // the search is already turning, and its speed is recorded.
    drive->ignore(Demand::enable, !hasPower);
    driver->Home(0, homeValue1, homeValue2);
    ASSERT_TRUE(!hasPower || RunUntil([&] { return drive->rpm() != 0; }, 1000));
    RunFor(hasPower ? 5 : 30);
    Fault();
    RunFor(noticeMs);
    driver->ResetFault();
  }
  EXPECT_THAT(stopSpeeds, ElementsAre(0, speed));
}

TEST_F(Lxm32, FollowsTheTorqueSetPointAndDropsItAtAHalt) {
  Words().power = 1;
  ASSERT_TRUE(Start());
  Words().torqueSetPoint = 80;
  driver->Torque(true, directionReverse, 0, 10'000);
  RunFor(powerUpMs);
  EXPECT_EQ(drive->torque(), -80);
  EXPECT_EQ(drive->get<std::int32_t>(0x6087), 10'000);
  // Set point and direction are followed from the axis words while the torque is on, without
  // another call of Torque.
  Words().torqueSetPoint = 160;
  Words().torqueDirection = directionForward;
  Step(2);
  EXPECT_EQ(drive->torque(), 160);

  // A halt drops the torque to 0 but leaves the power on, and it raises error 512.
  driver->RequestAxisReset(0);
  RunFor(300);
  EXPECT_THAT(Errors(), ElementsAre("512"));
  EXPECT_TRUE(drive->is_enabled());
  EXPECT_EQ(drive->torque(), 0);
}

TEST_F(Lxm32, OrdersItsModeAgainWhenTheDriveHasRefusedIt) {
  Words().power = 1;
  StartHomed();
  Words().torqueSetPoint = 80;
  driver->Torque(true, directionForward, 0, 10'000);
  RunFor(powerUpMs);
  ASSERT_GT(drive->rpm(), 0);
  // The load runs on for a while.
  isLoadFree = true;
  driver->Torque(false, directionForward, 0, 10'000);
  RunFor(50);
  Jog(directionForward, 300);
  RunFor(1000);
  // The drive refuses another mode while the load still turns the motor, so it stays in 4, the
  // torque mode. The jog waits, and starts once the load stands and the mode has been ordered
  // again.
  EXPECT_EQ(drive->get<std::uint8_t>(0x6061), 4);
  drive->set_load_rpm(0);
  RunFor(1000);
  EXPECT_EQ(SettledRpm(), 300);
  EXPECT_EQ(Release(), 0);
  EXPECT_EQ(Home(), 0);
  EXPECT_EQ(MoveTo(3000), 0);
  EXPECT_THAT(Errors(), IsEmpty());

  drive->refuse(0x6060, 0);
  EXPECT_EQ(Home(), errorHomeNotStarted);
  EXPECT_THAT(Errors(), ElementsAre("502", "414/0/11"));
}

TEST_F(Lxm32, KeepsItsPowerWhenAnErrorThatHasLeftItIsReset) {
  constexpr int limitSwitch = 0xA302;
  Words().power = 1;
  StartHomed();
  RunFor(powerUpMs);
  drive->stop_itself(limitSwitch);
  RunFor(noticeMs);
  driver->ResetFault();
  // Expected to be false: within 200 ms the drive must not lose its power, because the error was
  // over before the reset.
  EXPECT_FALSE(RunUntil([&] { return !drive->is_enabled(); }, 200));
  EXPECT_EQ(MoveTo(3000), 0);

  After(100, [&] { drive->stop_itself(limitSwitch); });
  EXPECT_EQ(MoveTo(50'000), errorDriver);
  driver->ResetFault();
  EXPECT_EQ(MoveTo(3000), 0);
}

TEST_F(Lxm32, EndsAMotionAtALimitSwitchAlsoWhileItSlowsDown) {
  Words().power = 1;
  StartHomed();
  // The limit switch is at 12 revolutions. A stop begun after 9 needs five more and would end at
  // 14, so the drive always reaches the switch while it slows down.
  drive->set_way({.from = -100, .to = 12, .home = 0});
  deceleration = 600;  // over five revolutions
  enum Begin { move, jog, jogPosition };
  enum Stop { none, halt, release };
  for (const auto& [begin, stop] : {std::pair{move, none},
                                    {move, halt},
                                    {jog, halt},
                                    {jog, release},
                                    {jogPosition, halt},
                                    {jogPosition, release}}) {
    SCOPED_TRACE(testing::Message() << begin << stop);
    // Position limits make the jog a different kind of motion, so both kinds are tried. With 0 and
    // 0 there are none.
    SetLimits(0, begin == jogPosition ? 100'000 : 0);
    begin == move ? StartMove(50'000) : Jog(directionForward, 600);
    ASSERT_TRUE(RunUntil([&] { return drive->revolutions() > 9; }));
    const std::int64_t begun = Now();
    if (stop == halt) driver->RequestAxisReset(0);
    if (stop == release) driver->Jog(false, keepValue, keepValue, keepValue, keepValue);
    EXPECT_TRUE(RunUntil([&] { return Words().errorCode != 0; }));
    EXPECT_EQ(Words().errorCode, errorDriver);
    // From 9 to 12 revolutions takes about 300 ms at 600 rpm, so the motion must have ended at the
    // switch and not by a time-out.
    EXPECT_LT(Now() - begun, 1500);

    RunFor(100);
    driver->ResetFault();
    RunFor(100);
    ASSERT_EQ(MoveTo(0), 0);
  }
  EXPECT_THAT(Errors(), testing::AllOf(SizeIs(6), testing::Each("500/41730")));
  EXPECT_EQ(drive->times_let_go(), 0) << "it has its power until it stands";
}

TEST_F(Lxm32, MovesOnWhereItsCounterRunsOver) {
  constexpr int counts = 32'768;  // in a revolution: half of its 32 bits are never used
  driver->SetConfig("EncoderScaling", {1, counts});
  driver->SetConfig("AllowAbsolutePositioningWithoutHome", {});
  drive->set_way(sim::Drive::endless);
  ASSERT_TRUE(Start());
  for (const int direction : {1, -1}) {
    // The counter runs over at 16'384 revolutions, and the move of two goes from 16'383 to 16'385.
    // The position read afterwards has therefore changed its sign, while the motor itself has
    // simply turned on.
    drive->put_at(direction * 16'383.0);
    RunFor(10);
    EXPECT_EQ(MoveTo(2 * direction * counts, moveRelative), 0);
    EXPECT_LT(direction * drive->position(), 0);
    EXPECT_EQ(drive->revolutions(), direction * 16'385.0);

    // What a cover has cut short on either side of that place is made up.
    for (const double short_of : {1.5, 0.5}) {
      // The move is cut once it has passed 16'383.5 or 16'384.5 revolutions, which is before or
      // after the counter runs over.
      SCOPED_TRACE(short_of);
      drive->put_at(direction * 16'383.0);
      RunFor(10);
      StartMove(2 * direction * counts, moveRelative);
      ASSERT_TRUE(RunUntil([&] { return std::abs(drive->revolutions()) > 16'385 - short_of; }));
      driver->SetConfig("CutMoveShort", {});
      EXPECT_EQ(Outcome(), 0);
      driver->SetConfig("MoveToLastRequestedPosition", {3 * counts, 600});
      EXPECT_NEAR(drive->revolutions(), direction * 16'385.0, 0.01);
    }
  }
}

TEST_F(Lxm32, EndsAMoveBesideItsTargetAndDoesNotStopOne) {
  StartHomed();
  drive->miss_targets_by(50);
  // A Stop during the move must not end it: it still arrives, 50 beside its target. That is logged
  // as out of the window but does not fail the move.
  After(50, [&] { driver->Stop(0); });
  EXPECT_EQ(MoveTo(5000), 0);
  EXPECT_EQ(drive->position(), 5050);
  EXPECT_THAT(app.logged("out of window"), ElementsAre(HasSubstr("DIFF:50")));
}

TEST_F(Lxm32, StartsThePositionRegisterOfItsDirection) {
  driver->SetConfig("ForwardPositionRegister", {1, 10, 20});
  driver->SetConfig("ReversePositionRegister", {1, 30, 40});
  StartHomed();
  const auto commands = [&] {
    // Puts both registers into one number, the forward one as the tens. 1 starts a register and 2
    // stops it, so 12 means that the forward one is running alone.
    return 10 * drive->get<std::uint16_t>(0x300B, 12) + drive->get<std::uint16_t>(0x300B, 13);
  };
  // From 0 to 3000 goes forward, to 1000 back and to 2000 forward again. Each move starts the
  // register of its own direction and stops the other.
  for (const auto& [place, started] : {std::pair{3000, 12}, {1000, 21}, {2000, 12}}) {
    StartMove(place);
    RunFor(50);
    EXPECT_EQ(commands(), started);
    ASSERT_EQ(Outcome(), 0);
  }
  Step(2);
  EXPECT_EQ(commands(), 22);
  // The reverse marks 30 and 40 are not written until the first move back needs them.
  EXPECT_EQ(Written(*drive), "300B:18/4=10 300B:19/4=20 6060:0/1=1 300B:20/4=30 300B:21/4=40");
}

TEST_F(Lxm32, MakesUpAMoveThatWasCutShort) {
  StartHomed();
  // The cut comes at different stages of the move, from before its first cycle to half a second
  // into it.
  for (const int ms : {0, 10, 30, 500}) {
    SCOPED_TRACE(ms);
    const int target = drive->position() + 20'000;
    StartMove(20'000, moveRelative);
    RunFor(ms);
    driver->SetConfig("CutMoveShort", {});
    EXPECT_EQ(Outcome(), 0);
    EXPECT_LT(drive->position(), target - 10'000);
    // A second cut without a move must not replace the target remembered from the first.
    driver->SetConfig("CutMoveShort", {});  // there is none
    driver->SetConfig("MoveToLastRequestedPosition", {30'000, 600});
    EXPECT_EQ(drive->position(), target);
  }

  // This one is given up before it has begun.
  StartMove(20'000, moveRelative);
  driver->SetConfig("CutMoveShort", {});
  driver->Abandon(0);
  Step(2);
  const int target = drive->position() + 20'000;
  // The cut belonged to the abandoned move and must not shorten this one, which covers its full
  // 20'000.
  EXPECT_EQ(MoveTo(20'000, moveRelative), 0);
  EXPECT_EQ(drive->position(), target);
}

TEST_F(Lxm32, MovesBackToWhereItWas) {
  driver->SetConfig("AllowAbsolutePositioningWithoutHome", {});
  ASSERT_TRUE(Start());
  RunFor(10);
  const auto positionAfter = [&](const char* key, int range) {
    RunFor(600);
    // Three revolutions of 1200 units put the drive at 3600.
    drive->put_at(3);  // pulled away while it had no power
    Words().power = 1;
    RunFor(20);
    driver->SetConfig(key, {range, 300});
    Words().power = 0;
    return drive->position();
  };
  ASSERT_EQ(MoveTo(3000), 0);
  Words().moveExtra = 77;
  // The drive is 600 away from 3000. The distance has to be smaller than the range, so 600 leaves
  // it where it is and 601 brings it back. The same holds below for 500 and 501 from 3100.
  EXPECT_EQ(positionAfter("MoveToLastPositionIfWithinRange", 600), 3600);
  EXPECT_EQ(positionAfter("MoveToLastPositionIfWithinRange", 601), 3000);
  // The move back must not use up or change the extra that is meant for the next move.
  EXPECT_EQ(Words().moveExtra, 77);

  ASSERT_EQ(MoveTo(3100), 0);
  EXPECT_EQ(positionAfter("MoveToLastRequestedPosition", 500), 3600);
  EXPECT_EQ(positionAfter("MoveToLastRequestedPosition", 501), 3100);
  driver->SetConfig("InvalidateLastRequestedPosition", {});
  EXPECT_EQ(positionAfter("MoveToLastRequestedPosition", 501), 3600);
}

TEST_F(Lxm32Anticipating, LetsItsWaiterGoBeforeTheTarget) {
  StartHomed();
  struct Row {
    int mode, target, anticipation, releasedAt, end;
  };
  // Each row starts where the last one ended. The fourth goes from 7000 to 4000 and lets go at
  // 5000. In the last two the way is shorter than the anticipation, so the waiter is released at
  // the target.
  for (const Row& row : {Row{moveAbsolute, 10'000, 500, 9500, 10'000},
                         {moveAbsolute, 4000, 1000, 5000, 4000},
                         {moveRelative, 3000, 1000, 6000, 7000},
                         {moveRelative, -3000, 1000, 5000, 4000},
                         {moveRelative, 900, 1000, 4900, 4900},
                         {moveAbsolute, 5400, 1000, 5400, 5400}}) {
    EXPECT_EQ(MoveTo(row.target, row.mode, row.anticipation), 0);
    EXPECT_NEAR(drive->position(), row.releasedAt, 100);
    ASSERT_TRUE(RunUntil([&] { return !driver->IsMoving(); }));
    EXPECT_EQ(drive->position(), row.end);
  }
  // The mark of the fourth row, 4000 + 1000; the two short moves after it have set none.
  EXPECT_EQ(IoValue(*driver, "PosReg 2"), 5000);

  acceleration = 9000;
  // Empties the record of writes, so that the next check sees this move alone: of all its values
  // just the changed acceleration is sent.
  std::ignore = drive->take_writes();
  EXPECT_EQ(MoveTo(4000), 0);
  EXPECT_EQ(Written(*drive), "6083:0/4=9000");
}

TEST_F(Lxm32Anticipating, LosesNoStepThatFollowsAtOnce) {
  StartHomed();
  // Each step is ordered while the one before still has up to 1000 to go. It must count from that
  // step's target, or the sum would fall short of 9000.
  for (int step = 0; step < 3; ++step) ASSERT_EQ(MoveTo(3000, moveRelative, 1000), 0);
  ASSERT_TRUE(RunUntil([&] { return !driver->IsMoving(); }));
  EXPECT_EQ(drive->position(), 9000);

  driver->Move(moveAbsolute, 12'000, speed, acceleration, deceleration, 1000);
  // The first move is replaced on its way. Its mark at 11'000 is still passed, but must not
  // release the waiter of the second.
  RunFor(50);
  EXPECT_EQ(MoveTo(20'000), 0);
  EXPECT_EQ(drive->position(), 20'000) << "the mark of the first target does not count";
}
