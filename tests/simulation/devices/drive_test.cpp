/*
 * Puts two simulated servo drives through the CiA 402 profile: it writes control words and
 * compares status, position, speed and error objects with values worked out by hand. The fixtures
 * stack up: the bench starts the drive and moves time, the next layer adds the profile's objects,
 * and the last sets how many units make a revolution. A typical case enables a mode, writes set
 * points, raises a bit of the control word and waits on the status. Starts and resets are edges,
 * so their bit has to fall before it can order again.
 */
#include <gmock/gmock.h>

#include "device_bench.h"
#include "simulation/devices/drives/lxm32_drive.h"
#include "simulation/devices/drives/mkt_drive.h"

namespace {

using sim::Abort;
using testing::ElementsAre;
using Demand = sim::Drive::Demand;

// Bits of the status word. Bit 12 goes by its number because its meaning depends on the mode: set
// point acknowledged in mode 1, standing still in mode 3, homing attained in mode 6.
constexpr std::uint16_t fault = 0x08, target_reached = 0x400, bit_12 = 0x1000, error = 0x2000,
                        referenced = 0x8000;

template <class Drive>
struct DriveBench : testing::Test, DeviceBench<Drive> {
  // The base depends on the template parameter, so its members are found only through this->.
  void control(std::uint16_t word) { this->write(0x6040, 0, word); }
  std::int32_t status() { return this->read(0x6041); }
  std::int32_t position() { return this->read(0x6064); }
  std::int32_t speed() { return this->read(0x606c); }

  /// Milliseconds until the status has all these bits.
  int wait_for(std::uint16_t bits) {
    return this->pass_until([&] { return (status() & bits) == bits; });
  }
  // Goes from off to operation enabled, 0x27 under the mask 0x6f, with one control word. State and
  // mode are expected at once, with no time passed, so a drive at the slow pace cannot be enabled
  // with it.
  void enable(std::uint8_t mode) {
    this->write(0x6060, 0, mode);
    control(0x000f);
    EXPECT_EQ(status() & 0x6f, 0x27);
    EXPECT_EQ(this->read(0x6061), mode);
  }
};

/// 2000 units are a revolution.
struct DriveTest : DriveBench<sim::Lxm32Drive> {
  DriveTest() { write(0x3006, 7, std::int32_t{2000}); }
};

// A base of its own, listed ahead of DriveTest, so that the slow pace is in force before the drive
// is constructed and started, and lasts until the drive is gone.
struct SlowPace {
  const sim::PaceOverride slow{sim::slow};
};
struct SlowDriveTest : SlowPace, DriveTest {};

/// 125 units are a revolution.
struct MktDriveTest : DriveBench<sim::MktDrive> {
  MktDriveTest() { write(0x6092, 1, std::int32_t{125}); }
};

}  // namespace

TEST_F(DriveTest, MovesToItsTargetAlongTheRamps) {
  enable(1);
  const std::int32_t from = position();
  write(0x607a, 0, from + 20'000);
  write(0x6081, 0, std::uint32_t{600});
  write(0x6083, 0, std::uint32_t{1200});
  write(0x6084, 0, std::uint32_t{600});
  // 0x0f keeps the drive enabled, 0x10 is the edge for a new set point and 0x20 has it taken at
  // once. The drive acknowledges with bit 12 and takes that back when 0x10 falls.
  control(0x003f);
  EXPECT_EQ(status() & (bit_12 | target_reached), bit_12);
  control(0x002f);
  EXPECT_EQ(status() & bit_12, 0);

  // A quarter of a second at 1200 rpm per second gives 300 rpm, half of the profile speed.
  pass(250);
  EXPECT_NEAR(speed(), 300, 2);
  // 0.5 s up, 1 s down, and in between what is left of ten revolutions: 10 = 0.25 * 10 + 0.25 * 20 + rest.
  EXPECT_NEAR(wait_for(target_reached) + 250, 500 + 1000 + 250, 60);
  EXPECT_EQ(position(), from + 20'000);

  write(0x607a, 0, std::int32_t{-3000});
  // 0x40 makes the target relative: 20'000 - 3000 = 17'000.
  control(0x007f);
  control(0x002f);
  wait_for(target_reached);
  EXPECT_EQ(position(), from + 17'000);
}

// With 2000 units a revolution the position wraps at half = 32'768'000. From half - 1000 a
// relative move of 3000 would end at half + 2000, which shows as 2000 - half. The absolute target
// 5000 - half lies 3000 further on, across no seam. Together that is 3 revolutions, so the shaft,
// which is counted without wrapping, ends at 16'383.5 + 3.
TEST_F(DriveTest, ItsPositionRunsOverAfter32768Revolutions) {
  constexpr std::int32_t half = 16'384 * 2000;
  device.set_way(sim::Drive::endless);
  device.put_at(16'383.5);
  enable(1);
  EXPECT_EQ(position(), half - 1000);
  write(0x607a, 0, std::int32_t{3000});
  write(0x6081, 0, std::uint32_t{600});
  control(0x007f);
  control(0x002f);
  wait_for(target_reached);
  EXPECT_EQ(position(), 2000 - half);
  write(0x607a, 0, std::int32_t{5000 - half});
  control(0x003f);
  wait_for(target_reached);
  EXPECT_EQ(device.revolutions(), 16'386.5);
}

TEST_F(DriveTest, HaltStopsAMoveAndQuickStopKeepsTheDriveOn) {
  enable(1);
  write(0x607a, 0, position() + 200'000);
  write(0x6081, 0, std::uint32_t{600});
  control(0x003f);
  pass(500);
  control(0x013f);
  EXPECT_NE(status() & 0x100, 0);
  wait_for(0x4000);
  EXPECT_EQ(speed(), 0);

  // The quick stop bit, 0x04, acts when it is low. The drive stays powered in quick stop active,
  // 0x07, and may return to enabled when the bit is raised again. After a stop of its own, below,
  // 0x0f is not enough: that takes the edge of the reset bit, 0x80.
  control(0x002b);
  EXPECT_EQ(status() & 0x27, 0x07);
  control(0x002f);
  EXPECT_EQ(status() & 0x27, 0x27);

  device.stop_itself(0xa302);
  control(0x000f);
  EXPECT_EQ(status() & (error | 0x2f), error | 0x07);
  control(0x008f);
  EXPECT_EQ(status() & (error | 0x2f), 0x27);
}

TEST_F(DriveTest, TurnsAtTheSpeedThatItIsGivenUntilALimitSwitch) {
  enable(3);
  device.set_way({.from = -5, .to = 20, .home = 0});
  write(0x60ff, 0, std::int32_t{-300});
  // One step lets the drive take up the new speed before the wait looks at target reached. 300 rpm
  // after about 500 ms means a default ramp of some 600 rpm per second.
  pass(1);
  EXPECT_NEAR(wait_for(target_reached), 500, 2);
  EXPECT_EQ(speed(), -300);

  wait_for(error);
  pass(10);
  EXPECT_EQ(status() & 0x6f, 0x07) << "it has stopped quickly, with its power on";
  EXPECT_EQ(device.get<std::uint16_t>(0x603f), 0xa303);
  EXPECT_EQ(device.get<std::uint16_t>(0x3008, 15) & 3, 2) << "that switch is open, the other closed";
  EXPECT_NEAR(device.revolutions(), -5, 0.02);
  // The speed goes to zero before the reset, or the drive would run on into the same switch once
  // it is enabled again.
  write(0x60ff, 0, std::int32_t{0});
  control(0x008f);
  EXPECT_EQ(status() & (error | 0x6f), 0x27);
  pass(1);
  EXPECT_THAT(emergencies, ElementsAre(sim::Emergency{0xa303, 1}, sim::Emergency{}));
}

TEST_F(DriveTest, FindsTheSameReferenceFromEverywhere) {
  device.set_way({.from = -5, .to = 20, .home = 2});
  write(0x6099, 1, std::uint32_t{300});
  write(0x6099, 2, std::uint32_t{60});
  // Methods 1 and 2 end at the limit switches, -5 and 20, while 23 and 27 end at the reference
  // switch at 2. The starts lie on both sides of that switch, one of them close to it.
  for (const int method : {1, 2, 23, 27}) {
    for (const double start : {-4.0, 1.9, 15.0}) {
      SCOPED_TRACE(testing::Message() << "method " << method << " from " << start);
      device.put_at(start);
      write(0x6098, 0, static_cast<std::int8_t>(method));
      enable(6);
      control(0x001f);
      EXPECT_EQ(status() & (target_reached | bit_12 | referenced), 0);
      EXPECT_GT(wait_for(target_reached), 1);
      EXPECT_EQ(status() & (bit_12 | error | referenced), bit_12 | referenced);
      EXPECT_NEAR(device.revolutions(), method == 1 ? -5 : method == 2 ? 20 : 2, 0.01);
      EXPECT_EQ(position(), 0);
      // Takes back the start bit, so that 0x1f is a new edge in the next round.
      control(0);
    }
  }
  // Where it stands, with a position to have there.
  write(0x3028, 11, std::int32_t{5000});
  write(0x6098, 0, std::int8_t{35});
  enable(6);
  control(0x001f);
  EXPECT_NEAR(wait_for(bit_12 | target_reached), 100, 2);
  EXPECT_EQ(position(), 5000);
}

TEST_F(DriveTest, DoesNoMoreThanTheProfileSays) {
  enable(6);
  write(0x6098, 0, std::int8_t{35});
  control(0x001f);
  wait_for(bit_12 | target_reached);
  control(0);
  enable(6);
  EXPECT_NE(status() & bit_12, 0) << "attained until the next homing";
  control(0);

  enable(1);
  write(0x607a, 0, std::int32_t{5000});
  write(0x6081, 0, std::uint32_t{600});
  control(0x003f);
  // Bit 4 stays high from the first start, so the second 0x3f brings no edge and 9000 remains a
  // mere entry in the dictionary until the start further down.
  write(0x607a, 0, std::int32_t{9000});
  control(0x003f);
  pass(100);
  EXPECT_EQ(try_write(0x6060, 0, std::uint8_t{3}), Abort::wrong_state);
  EXPECT_EQ(try_write(0x6098, 0, std::int8_t{1}), Abort::wrong_state);
  EXPECT_EQ(try_write(0x3006, 7, std::int32_t{1000}), Abort::wrong_state);
  wait_for(target_reached);
  EXPECT_EQ(position(), 5000) << "the second target had no edge of its own";

  // The 9000 still waiting gives the jammed motor somewhere to go; the distance that it cannot
  // follow becomes the error.
  device.jam(true);
  control(0x002f);
  control(0x003f);
  wait_for(fault);
  EXPECT_EQ(read(0x603f), 0xa320);
}

TEST_F(SlowDriveTest, SeesTheLastOrderOfEachLookAndShowsItsStateLate) {
  write(0x6060, 0, std::uint8_t{1});
  control(0x000f);
  EXPECT_NEAR(wait_for(0x0027), 150, 15);
  EXPECT_EQ(read(0x6061), 1);

  write(0x607a, 0, position() + 5000);
  write(0x6081, 0, std::uint32_t{600});
  write(0x6083, 0, std::uint32_t{6000});
  write(0x6084, 0, std::uint32_t{6000});
  control(0x003f);
  // At the slow pace the drive looks at its orders from time to time and sees the last one. 0x3f
  // and 0x2f written in a row look like 0x2f alone, so there is no edge and no motion.
  control(0x002f);
  pass(50);
  EXPECT_EQ(device.rpm(), 0) << "the edge lay between two looks";
  control(0x003f);
  EXPECT_NEAR(wait_for(bit_12), 7, 3);
  EXPECT_GT(device.rpm(), 0);
  control(0x002f);
  EXPECT_NE(status() & target_reached, 0) << "still that of the motion before";
  pass(2 * sim::slow.look);

  wait_for(target_reached);
  // The flag comes, goes and comes back within 20 ms, so a master that trusts its first appearance
  // would be too early.
  pass_until([&] { return (status() & target_reached) == 0; });
  EXPECT_LE(wait_for(target_reached), 20) << "it swings around its target";
  pass(50);
  EXPECT_NE(status() & target_reached, 0);

  write(0x6060, 0, std::uint8_t{3});
  const auto shows_mode = [&] { return read(0x6061) == 3; };
  const int standing = wait_for(bit_12);
  EXPECT_GT(pass_until(shows_mode), 0) << "after the status, which took " << standing;
}

TEST_F(DriveTest, StopsWhenItsMasterGoesOrTheMotorJams) {
  enable(3);
  write(0x60ff, 0, std::int32_t{300});
  pass(1000);
  // The position alone is worth the third message, not the first.
  EXPECT_LT(messages[1], 10);
  EXPECT_GT(messages[3], 900);

  device.jam(true);
  pass(10);
  EXPECT_EQ(speed(), 0);
  EXPECT_EQ(status() & target_reached, 0);
  device.jam(false);
  pass(10);
  EXPECT_GT(speed(), 0);

  device.command(sim::NodeCommand::enter_pre_operational);
  pass(10);
  EXPECT_EQ(speed(), 0);
  EXPECT_EQ(status() & 0x4f, 0x01);
}

TEST_F(DriveTest, EveryMoveShowsAsRunningAndEndsExactly) {
  enable(1);
  for (const std::uint32_t ramp : {500u, 48'000u}) {
    for (const std::int32_t way : {0, 1, -7, 30'001}) {
      SCOPED_TRACE(testing::Message() << way << " with ramp " << ramp);
      const std::int32_t target = position() + way;
      write(0x607a, 0, target);
      write(0x6081, 0, std::uint32_t{3000});
      write(0x6083, 0, ramp);
      write(0x6084, 0, ramp);
      // Moves the clock without running the drive, so half a second lies between its last run and
      // the start. That gap must not be taken for part of the motion: even a way of 0 shows as
      // running for 100 ms.
      clock.advance_ms(500);
      control(0x003f);
      control(0x000f);
      EXPECT_GE(wait_for(target_reached), 100);
      EXPECT_EQ(position(), target);
    }
  }
}

TEST_F(DriveTest, LostTorqueOrSupplyFailsOnlyAnEnabledDrive) {
  const struct {
    void (sim::Drive::*cut)(bool);
    int code, warning, after_reset;
  } cases[] = {{&sim::Drive::cut_torque, 0x1300, 0x400, 0x88},
               {&sim::Drive::cut_supply, 0x3202, 0x2000, 0xc0}};
  // Without torque the fault outlasts the reset: 0x88 is fault and warning. Without supply the
  // reset works but the drive will not switch on: 0xc0 is switch on disabled and warning. Once the
  // cause is gone, the same two control words lead back to enabled.
  for (const auto& [cut, code, warning, after_reset] : cases) {
    enable(3);
    (device.*cut)(true);
    wait_for(fault);
    EXPECT_EQ(read(0x603f), code);
    control(0x0080);
    control(0x000f);
    pass(1);
    EXPECT_EQ(status() & 0xcf, after_reset);
    EXPECT_EQ(read(0x301c, 12), warning);
    (device.*cut)(false);
    control(0x0080);
    control(0x000f);
    pass(1);
    EXPECT_EQ(status() & 0xcf, 0x07);
  }
}

TEST_F(DriveTest, LeavesIgnoredDemandsUnanswered) {
  const struct {
    Demand demand;
    std::uint16_t before, control, mask, status;
  } cases[] = {
      {Demand::ready, 0x0000, 0x0006, 0x004f, 0x0040},   {Demand::enable, 0x0000, 0x000f, 0x0007, 0x0001},
      {Demand::disable, 0x000f, 0x0000, 0x0007, 0x0007}, {Demand::start, 0x000f, 0x003f, bit_12, 0},
      {Demand::halt, 0x000f, 0x010f, 0x4100, 0},         {Demand::quick_stop, 0x000f, 0x000b, 0x0020, 0x0020},
  };
  enable(1);
  // The word before brings the drive into the state that the demand starts from, and is given
  // while it still obeys. The expected status is that old state, for instance 0x40 although 0x06
  // asked for ready.
  for (const auto& given : cases) {
    control(given.before);
    device.ignore(given.demand);
    control(given.control);
    pass(10);
    EXPECT_EQ(status() & given.mask, given.status) << static_cast<int>(given.demand);
    device.ignore(given.demand, false);
  }
}

TEST_F(DriveTest, WarmStartWantsTheAccessCodeAndKeepsWhatWasSaved) {
  constexpr std::uint16_t warm_start = 0xa55a;
  device.ask_for_restart(true);
  // Each of these objects holds four characters of the name, last one first: "-3XV" is "VX3-" and
  // "10-X" is "X-01".
  write(0x3001, 39, "-3XV");
  write(0x3004, 1, std::uint16_t{1});
  EXPECT_NEAR(pass_until([&] { return read(0x3004, 1) == 0; }), 150, 1);
  EXPECT_EQ(read(0x301c, 9), 0x110e);
  write(0x3001, 40, "10-X");
  EXPECT_EQ(device.dictionary_name().text(), "VX3-X-01");

  EXPECT_EQ(try_write(0x3001, 11, "OPEN"), Abort::wrong_value);
  EXPECT_EQ(try_write(0x3004, 16, 4), Abort::wrong_state);
  EXPECT_EQ(try_write(0x3001, 29, warm_start), Abort::wrong_state);
  write(0x3001, 11, "SIMU");
  write(0x3001, 29, warm_start);
  // Running the device again completes the restart. The first part of the name had been saved and
  // survives; the second was written after the save and is lost.
  start();
  EXPECT_EQ(boot_ups, 2);
  EXPECT_EQ(read(0x301c, 9), 0);

  device.dictionary_name().drop_writes(true);
  // The write reports success and changes nothing, so a master finds out only by reading back.
  write(0x3001, 39, "-4XV");
  EXPECT_EQ(device.dictionary_name().text(), "VX3-");
  EXPECT_EQ(try_write(0x3006, 13, 1), Abort::wrong_length);
  EXPECT_EQ(try_write(0x304f, 2, 1), Abort::no_object);
}

TEST_F(MktDriveTest, CountsSpeedsInUnitsAndQueuesAPlainSetPoint) {
  EXPECT_EQ(status() & 0x6f, 0x40);
  enable(1);
  write(0x6081, 0, 625);
  write(0x6083, 0, 1250);
  write(0x6084, 0, 1250);
  write(0x607a, 0, 2500);
  control(0x003f);
  control(0x000f);
  pass(1000);
  EXPECT_EQ(speed(), 625);
  EXPECT_NEAR(device.rpm(), 300, 0.01);

  write(0x607a, 0, 2000);
  // Without 0x20 the new target waits its turn. The motor first goes to 2500, where target reached
  // stays off because 2000 is still to come.
  control(0x001f);
  control(0x000f);
  pass_until([&] { return position() == 2500; });
  EXPECT_EQ(status() & target_reached, 0);
  wait_for(target_reached);
  EXPECT_EQ(position(), 2000);

  // Here a quick stop ends with the power off, where the other drive stays in quick stop active.
  control(0x000b);
  EXPECT_EQ(status() & 0x6f, 0x40);
}

TEST_F(MktDriveTest, SendsAlarmsAndLosesItsMarkWithItsPower) {
  device.fail(30);
  control(0x0080);
  device.cut_torque(true);
  control(0x0006);
  device.cut_torque(false);
  pass(1);
  EXPECT_THAT(emergencies, ElementsAre(sim::Emergency{0x1000, 1, {0, 0, 0x20, 0, 0}}, sim::Emergency{},
                                       sim::Emergency{0xff09, 1}, sim::Emergency{}));
  // The last emergency is empty, since the torque is back, yet the fault stays until it is reset.
  EXPECT_TRUE(device.has_fault());

  write(0x306e, 0, "XV");
  EXPECT_EQ(try_write(0x1010, 1, "save"), Abort::wrong_state);
  write(0x3045, 0, std::uint8_t{2});
  write(0x1010, 1, "save");
  // Written after the save, so it does not survive the power cycle, whereas the name does.
  write(0x30b1, 0, std::uint16_t{0x484d});
  device.power_cycle();
  start();
  EXPECT_EQ(read(0x30b1), 0);
  EXPECT_EQ(device.dictionary_name().text(), "VX");
}
