/*
 * Works two older units by the bits of 64-bit messages instead of a drive profile: raising a
 * command bit starts a motion, and a status bit shows it until it is over. The fixtures send such
 * words and compare the ones that come back, while the parameters and a longer status block go
 * through the dictionary. In a fresh motion unit a move ends in an error, so the cases that
 * position an axis home it first.
 */
#include "device_bench.h"
#include "simulation/devices/bits.h"
#include "simulation/devices/legacy/ink_unit.h"
#include "simulation/devices/legacy/motion_unit.h"

namespace {

using Axis = sim::MotionUnit::Axis;
using Input = sim::MotionUnit::Input;
using Wiper = sim::MotionUnit::Wiper;

constexpr int reset_error = 16, error_flag = 30;

template <class Unit>
struct UnitBench : testing::Test, DeviceBench<Unit> {
  void send(int number, std::uint64_t bits) { this->device.receive(number, sim::to_bytes(bits)); }
  void command(int bit) { send(1, sim::bit_if(bit, true)); }
  bool status(int bit) { return sim::has_bit(this->received[1], bit); }
  int wait_for(int bit, bool on) {
    return this->pass_until([&] { return status(bit) == on; });
  }
  /// The milliseconds for which the unit shows the motion.
  int shake_hands(int command_bit, int status_bit) {
    command(command_bit);
    wait_for(status_bit, true);
    // The command is withdrawn as soon as the motion shows, so what is measured is how long the
    // motion lasts by itself.
    send(1, 0);
    return wait_for(status_bit, false);
  }
  int status_word(std::size_t offset) {
    const sim::Bytes bytes = this->device.read(0x2510, 0).value;
    // The words of the block have their high byte first, as set_parameter writes them too.
    return bytes.at(offset) << 8 | bytes.at(offset + 1);
  }
};

struct MotionUnitTest : UnitBench<sim::MotionUnit> {
  MotionUnitTest() {
    for (const std::size_t offset : {48u, 50u, 56u, 58u}) set_parameter(offset, 100);
  }
  /// Its last two bytes.
  void set_parameter(std::size_t offset, std::uint16_t value) {
    // The unit takes the block as a whole, so it is kept between calls and earlier parameters are
    // sent again with the new one.
    block[offset] = static_cast<std::uint8_t>(value >> 8);
    block[offset + 1] = static_cast<std::uint8_t>(value);
    EXPECT_EQ(device.write(0x2500, 0, block), sim::Abort::none);
  }
  std::int32_t encoder_x() { return static_cast<std::int32_t>(received[2]); }

  sim::Bytes block = sim::Bytes(100);
};

struct InkUnitTest : UnitBench<sim::InkUnit> {};

}  // namespace

TEST_F(MotionUnitTest, HomesAndMovesWithTheEncodersAheadOfTheStatus) {
  shake_hands(29, 27);
  EXPECT_TRUE(status(9));
  EXPECT_EQ(device.position(Axis::x), 0);

  // The low half is the target of x, the high half that of y: 0xffff'fc18 is -1000 as a signed
  // 32-bit number.
  send(2, 50'000 | std::uint64_t{0xffff'fc18} << 32);
  // Clears the counters, so that the limit of 60 encoder messages below applies to this move
  // alone.
  messages = {};
  EXPECT_NEAR(shake_hands(27, 29), 1050, 5);
  EXPECT_EQ(encoder_x(), 50'000);
  EXPECT_LT(messages[2], 60);
  EXPECT_EQ(status_word(6), 50'000);
  // The axis is already there, but a master must still be able to see the motion, so it shows for
  // at least 100 ms.
  EXPECT_GE(shake_hands(27, 29), 100);

  shake_hands(24, 28);
  EXPECT_EQ(static_cast<std::int32_t>(received[2] >> 32), -1000);

  shake_hands(0, 18);
  set_parameter(18, 200);
  shake_hands(63, 20);
  EXPECT_EQ(received[3] >> 32, 200u);

  set_parameter(26, 5000);  // anticipation
  set_parameter(68, 50);
  send(2, 0);
  send(1, 1 << 27 | 1 << 6);
  wait_for(29, true);
  wait_for(29, false);
  // The status ends 5000 counts before the target 0, while the axis is still moving; it arrives
  // within the next 500 ms.
  EXPECT_NEAR(encoder_x(), 5000, 50);
  pass(500);
  EXPECT_EQ(encoder_x(), 0);
}

TEST_F(MotionUnitTest, JogsUntilReleasedOrAtTheSoftwareLimit) {
  // The 1u matters: a signed 1 << 31 is negative and would set the upper 32 bits as well when it
  // is widened.
  send(1, 1u << 31 | 1 << 18);
  pass(1000);
  EXPECT_NEAR(device.speed(Axis::y), 120 * 500, 100);
  send(1, 0);
  wait_for(23, false);
  EXPECT_EQ(device.speed(Axis::y), 0);

  shake_hands(29, 27);
  set_parameter(30, 20'000);
  command(15);
  wait_for(24, true);
  // Command 15 is still being sent, so it is the limit of 20'000 that ends the motion.
  wait_for(24, false);
  EXPECT_EQ(encoder_x(), 20'000);
}

TEST_F(MotionUnitTest, ErrorsStopItUntilTheyAreAcknowledged) {
  device.set_way(Axis::x, {.from = -500, .to = 2000});
  const struct {
    int command;
    std::function<void(bool)> cause;
    std::uint16_t code;
  } cases[] = {
      {27, [](bool) {}, 3},
      {63, [](bool) {}, 22},
      {15, [](bool) {}, 102},
      {14, [](bool) {}, 101},
      {2, [&](bool on) { device.set_input(Input::front_door_closed, !on); }, 90},
      {31, [&](bool on) { device.set_input(Input::rear_door_open, on); }, 32},
      {31, [&](bool on) { device.set_input(Input::emergency, on); }, 30},
  };
  for (const auto& given : cases) {
    SCOPED_TRACE(given.code);
    command(given.command);
    pass(10);
    given.cause(true);
    wait_for(error_flag, true);
    EXPECT_EQ(received[4], given.code);
    for (const Axis axis : {Axis::x, Axis::y, Axis::z}) EXPECT_EQ(device.speed(axis), 0);
    // The acknowledgement is accepted while the cause still holds. The reset also replaces the
    // motion command, so nothing starts again.
    command(reset_error);
    wait_for(error_flag, false);
    given.cause(false);
  }
}

TEST_F(MotionUnitTest, TheMovingRollSwingsOnlyWhileItIsToldTo) {
  constexpr std::uint64_t move = std::uint64_t{1} << 54, swing = std::uint64_t{1} << 43;
  device.set_way(Axis::s, {.from = 0, .to = 10'000});
  send(1, move | swing);
  for (int i = 0; i < 2; ++i) {
    pass_until([&] { return device.position(Axis::s) >= 10'000; });
    pass_until([&] { return device.position(Axis::s) <= 0; });
  }
  // Without the swing bit the roll comes to rest although it is still told to move.
  send(1, move);
  pass(2000);
  EXPECT_EQ(device.speed(Axis::s), 0);
}

TEST_F(MotionUnitTest, WiperEndsWhereItsMachineHasItEnd) {
  shake_hands(39, 27);
  EXPECT_TRUE(status(56));
  shake_hands(38, 27);
  EXPECT_TRUE(status(59));
  device.let_wiper_end_down(false);
  shake_hands(38, 27);
  EXPECT_TRUE(status(55));
  EXPECT_EQ(shake_hands(61, 27), 2000);
  EXPECT_EQ(device.wiper(), Wiper::down);
}

TEST_F(InkUnitTest, PumpsALowTankThatMayBeLoaded) {
  device.set_carriage_tank(1, true, false);
  device.set_carriage_tank(2, true, false);
  device.set_pressure(1, -35);
  send(2, 0x80 << 16);
  wait_for(0, true);
  EXPECT_EQ(received[1], 0x00c0'0000'01fe'0001u);
  // The pressure of ink 1 is the top byte: 0xdd is -35 as a signed byte.
  EXPECT_EQ(received[2], 0xdd00'0000'0000'0000u);
  device.set_carriage_tank(1, false, false);
  // The pump runs on for a second after the tank is no longer low.
  EXPECT_NEAR(wait_for(0, false), 1000, 2);
}

TEST_F(InkUnitTest, TellsKindErrorAndVersionInItsStatus) {
  device.set_kind(10);
  device.set_version(305);
  device.fail(33);
  device.hold_error(true);
  command(reset_error);
  pass(10);
  EXPECT_TRUE(status(error_flag));
  EXPECT_EQ(status_word(22), 10);
  EXPECT_EQ(status_word(24), 33);
  EXPECT_EQ(status_word(26), 305);
  EXPECT_EQ(device.write(0x2500, 0, sim::Bytes(88)), sim::Abort::wrong_length);
}
