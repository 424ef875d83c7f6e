/*
 * Runs two inverters from their control words and compares the status, the motor's speed and their
 * inputs and outputs. Both helpers give the motor half a second before they read the status, so
 * the expected values are those of a settled motor. The two differ in objects and status codes,
 * but both must stop on a fault and start only when told to.
 */
#include "device_bench.h"
#include "simulation/devices/drives/atv312_inverter.h"
#include "simulation/devices/drives/m200_inverter.h"

namespace {

struct Atv312InverterTest : testing::Test, DeviceBench<sim::Atv312Inverter> {
  /// The status, once the motor has had time to follow.
  int control(std::uint16_t word) {
    write(0x6040, 0, word);
    pass(500);
    return read(0x6041) & 0x6f;
  }
};

struct M200InverterTest : testing::Test, DeviceBench<sim::M200Inverter> {
  /// The status, once the motor has had time to follow.
  int control(std::uint16_t word) {
    write(0x2006, 42, word);
    pass(500);
    return read(0x200a, 40);
  }
};

}  // namespace

TEST_F(Atv312InverterTest, RunsWhenEnabledOrByItsFirstInput) {
  write(0x6042, 0, std::int16_t{-2000});
  EXPECT_EQ(control(0), 0x40);
  EXPECT_EQ(control(6), 0x21);
  EXPECT_EQ(control(7), 0x23);
  EXPECT_EQ(device.rpm(), 0);
  EXPECT_EQ(control(15), 0x27);
  EXPECT_EQ(device.get<std::int16_t>(0x6044), -2000);

  control(0x0800);
  EXPECT_EQ(device.rpm(), 0);
  device.set_input(1, true);
  write(0x2016, 0x29, std::uint16_t{0x0200});  // the same word holds the relays
  pass(500);
  EXPECT_DOUBLE_EQ(device.rpm(), -2000);
  // Input 1 shows in bit 0 beside the relay bit 0x0200 that was written, so one word carries both
  // directions.
  EXPECT_EQ(read(0x2016, 0x29), 0x0201);
  EXPECT_TRUE(device.output(2));

  device.fail(0x2310);
  EXPECT_EQ(control(0x0800), 0x08);
  EXPECT_EQ(device.rpm(), 0);
  EXPECT_EQ(control(0x0080), 0x40);
}

TEST_F(M200InverterTest, TurnsAFrequencyIntoSpeedWhileItIsHealthy) {
  write(0x2001, 21, std::int16_t{2500});
  EXPECT_EQ(control(0x0081), 0x0005);
  EXPECT_EQ(control(0x00b1), 0x3023);
  // 2500 stands for 25 Hz, half of the mains' 50 Hz, and so gives half of 2815 rpm, negative
  // because 0xb1 asks for reverse.
  EXPECT_NEAR(device.rpm(), -2815 / 2.0, 0.01);
  EXPECT_EQ(device.get<std::int16_t>(0x2002, 1), -2500);

  device.fail(0);
  EXPECT_EQ(control(0x00a1), 0x0004);
  EXPECT_EQ(control(0x20a1), 0x0023);

  control(0x00a1);
  pass(500);
  device.go_silent(true);
  pass(2000);
  EXPECT_GT(device.rpm(), 0) << "before its master can know of it";
  pass(600);
  EXPECT_EQ(device.rpm(), 0);
}
