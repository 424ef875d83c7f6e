/*
 * Runs the MKT driver against a simulated drive and checks what is particular to it: the settings
 * it writes at its start, how long a homing stays valid, its alarm texts, and how it takes a lost
 * torque. The fixture is rig, drive and driver in one object. A test gives its configuration
 * first, then calls Start or StartHomed, and lets time run before it looks at the drive or the
 * axis words. Restart changes the driver but keeps the drive.
 */
#include <gmock/gmock.h>

#include "drivers/drives/servo_axes.h"
#include "drivers/objects.h"

using testing::ElementsAre;
using testing::EndsWith;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::StartsWith;

namespace {

struct Mkt : ServoTest<MktAxis> {
  /// As the program does: with a new driver, and a drive that has kept its mains.
  void Restart() {
    // SetConfig is not called again for the new driver, so a test that restarts goes on without
    // the settings it gave before.
    Stop();
    driver = Add(MKT::Create("Servo", node, address));
    ASSERT_TRUE(Start());
  }

  // Each write reads index:subindex/bytes=value, the index in hex and the value in decimal.
  // 1702257011 is 0x65766173, the letters "save" with the lowest byte first, which CANopen asks
  // for at 0x1010 before it stores parameters.
  static constexpr const char* save = "30B1:0/2=0 3045:0/1=2 1010:1/4=1702257011";
};

}  // namespace

TEST_F(Mkt, WritesItsSettingsAndSwitchesItsTerminationOffOnce) {
  driver->SetConfig("PositionWindow", {3, 10});
  driver->SetConfig("SW Inhibit Time", {2});
  // The drive begins with a 1 here, so the driver has something to switch off; that write must
  // come first and be saved.
  drive->set<std::uint32_t>(0x306D, 0, 1);
  ASSERT_TRUE(Start());
  const std::string written = Written(*drive);
  EXPECT_THAT(written, StartsWith(std::string("306D:0/4=0 ") + save + " 1800:1/4="));
  // CANopen counts the inhibit time in steps of 100 microseconds, so the 2 ms given above arrive
  // as 20.
  EXPECT_THAT(written, HasSubstr("1800:2/1=255 1800:3/2=20"));
  EXPECT_THAT(written, HasSubstr("1803:1/4=2147483659"));
  EXPECT_THAT(written, EndsWith("6085:0/4=100000 6083:0/4=1 6084:0/4=1 6092:1/4=1200 6092:2/4=1 6067:0/4=3 "
                                "6068:0/2=10 3FFF:1/4=1 6007:0/2=3 605E:0/2=2 6040:0/2=128 6040:0/2=0 "
                                "6098:0/1=10"));
  EXPECT_EQ(driver->version.get(), "Axor-MKT Hw:0102 Sw:0304");
  Restart();
  EXPECT_THAT(app.logged("Termination"), ElementsAre(HasSubstr("enabled"), HasSubstr("disabled")));
}

TEST_F(Mkt, SavesANewAddressAtTheNextStart) {
  driver->SetConfig("CAN Address", {5});
  ASSERT_TRUE(Start());
  RunFor(10);
  EXPECT_EQ(Written(*drive), "30B1:0/2=21334 3002:0/4=5");
  Restart();
  EXPECT_THAT(Written(*drive), StartsWith(save));
}

TEST_F(Mkt, IsHomedUntilItsDriveLosesItsMains) {
  StartHomed();
  Restart();
  EXPECT_TRUE(Words().refDone);
  // The loss of the mains is what sets this restart apart from the one above, so it must be what
  // ends the homing.
  drive->power_cycle();
  RunFor(500);
  Restart();
  EXPECT_FALSE(Words().refDone);
}

TEST_F(Mkt, IsNotHomedByAHomingThatAFaultHasEnded) {
  StartHomed();
  // Five revolutions take half a second even at 600 rpm, so the fault after 100 ms falls into the
  // search.
  drive->put_at(5);
  After(100, [&] { Fault(); });
  EXPECT_EQ(Home(), errorDriver);
  EXPECT_FALSE(Words().refDone);
  Restart();
  EXPECT_FALSE(Words().refDone);
}

TEST_F(Mkt, FollowsItsInputsAndHasNoOutputs) {
  TWFflag home, limit, trap, lamp = 1;
  driver->BindAxisInput("Home", home);
  driver->BindAxisInput("PosLimit", limit);
  driver->BindDigitalIn(2, trap);
  driver->BindDigitalOut(1, lamp);
  // Places are in revolutions: -1 is read back as -1200 units.
  drive->put_at(-1);
  drive->set_input(2, true);
  ASSERT_TRUE(Start());
  RunFor(10);
  EXPECT_TRUE(home && !limit && trap);
  EXPECT_EQ(Words().position, -1200);
  EXPECT_EQ(IoValue(*driver, "Home"), 1);
  EXPECT_THAT(app.logged("no place"), ElementsAre(HasSubstr("D.OUT:1")));
}

TEST_F(Mkt, TellsItsAlarmsUntilTheyAreCalledOff) {
  ASSERT_TRUE(Start());
  for (const auto& [code, text] : {std::pair{3, "In-rush bus alarm"},
                                   {10, "CanBus alarm"},
                                   {18, "Overcurrent alarm"},
                                   {30, "Following error alarm"},
                                   {0x4201, "Motor temperature"}}) {
    drive->fail(static_cast<std::uint16_t>(code));
    RunFor(10);
    EXPECT_EQ(TWFdrv_ErrorText(driver.get()), text);
    // The code is appended in decimal, so 0x4201 is expected as 500/16897.
    EXPECT_EQ(Errors().back(), "500/" + std::to_string(code));
    drive->call_off_emergency();
    RunFor(10);
    EXPECT_FALSE(drive->has_fault());
    EXPECT_EQ(TWFdrv::GetStatusText(driver.get(), 0).text, "Ready");
  }
}

TEST_F(Mkt, TakesALostTorqueForAnErrorOnlyWhileItIsEnabled) {
  StartHomed();
  drive->cut_torque(true);
  RunFor(10);
  EXPECT_EQ(TWFdrv_WarningText(driver.get()), "Power requested while STO active");
  EXPECT_EQ(MoveTo(100), errorDriverFault);
  EXPECT_THAT(Errors(), IsEmpty());

  drive->cut_torque(false);
  RunFor(10);
  // 50'000 units are nearly 42 revolutions, more than 4 s at 600 rpm, so the torque goes while the
  // motor turns.
  After(100, [&] { drive->cut_torque(true); });
  EXPECT_EQ(MoveTo(50'000), errorStoWhilePowered);
  EXPECT_THAT(Errors(), ElementsAre("517"));
}

TEST_F(Mkt, StopsAMoveAtOnceOrAtAPosition) {
  StartHomed();
  After(100, [&] { driver->StopWith(4000); });
  EXPECT_EQ(MoveTo(50'000, moveRelative), 0);
  EXPECT_EQ(drive->position(), 4000);

  After(100, [&] { driver->Stop(0); });
  EXPECT_EQ(MoveTo(50'000), 0);
  EXPECT_EQ(SettledRpm(), 0);
  // At 600 rpm the 100 ms add at most 1200 units to the 4000, which leaves 800 for braking.
  EXPECT_LT(drive->position(), 6000);
  EXPECT_EQ(MoveTo(1000), 0);
}

TEST_F(Mkt, ReachesTheFirstTargetWithoutImmediateSetPoints) {
  driver->SetConfig("ImmediateSetpoint", {0});
  StartHomed();
  StartMove(6000);
  ASSERT_TRUE(RunUntil([&] { return drive->rpm() > 100; }));
  StartMove(1000);
  // The second target must wait: the motor first comes close to 6000, and then goes back to 1000.
  EXPECT_TRUE(RunUntil([&] { return drive->position() > 5990; }, 1000));
  EXPECT_EQ(Outcome(), 0);
  EXPECT_EQ(drive->position(), 1000);
}
