/*
 * Runs simulated boards directly, without a gateway, and checks their motion, errors, settings and
 * signals. Bench holds a board and a test clock, and acts as the board's master: send hands
 * process data to the board, pass moves the clock and runs the board millisecond by millisecond,
 * and what the board sends back lands in heard, by number. Motor adds the packing of orders and
 * the reading of status for the motor board. Time passes only through pass, so durations and
 * places can be worked out in advance, and a change made on the board shows in heard only after
 * the next pass.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <array>
#include <stdexcept>

#include "platform/clock.h"
#include "simulation/bus/pace.h"
#include "simulation/devices/boards/io_board.h"
#include "simulation/devices/boards/motor_board.h"
#include "simulation/devices/boards/plain_tables.h"
#include "simulation/devices/boards/pressure_board.h"

using sim::Abort;
using sim::MotorBoard;
using sim::to_bytes;

namespace {

/// A started board on the test's clock, and the little of a master that it needs.
template <class Model>
struct Bench : sim::NodeListener {
  // The clock is declared before the board and so exists when the board is built. One millisecond
  // goes by before the start command and one after it, so a test begins with a running board.
  template <class... Arguments>
  explicit Bench(const Arguments&... arguments) : board(9, arguments...) {
    pass(1);
    board.command(sim::NodeCommand::start);
    pass(1);
  }

  void on_boot_up() override {}
  void on_emergency(const sim::Emergency&) override {}
  void on_process_data(int number, const sim::ProcessData& data) override {
    // Only the last value of each number is kept; a number above 8 throws.
    heard.at(static_cast<std::size_t>(number)) = sim::to_number<std::uint64_t>(data.bytes);
    ++messages;
  }

  void pass(int ms) {
    for (; ms > 0; --ms) {
      clock.advance_ms(1);
      board.run(*this);
    }
  }
  void send(int number, std::uint64_t value) {
    board.receive(number, to_bytes(value));
    pass(1);
  }
  // The type of the value sets the length that is written, so callers have to name it: a uint8_t
  // and a uint16_t of the same value can end differently.
  Abort write(std::uint16_t index, std::uint8_t sub_index, auto value) {
    return board.write(index, sub_index, to_bytes(value));
  }
  // The abort code is dropped here; a test that expects a refusal asks the board itself.
  std::uint32_t read(std::uint16_t index, std::uint8_t sub_index) {
    return sim::to_number<std::uint32_t>(board.read(index, sub_index).value);
  }

  plat::TestClock clock;
  Model board;
  std::array<std::uint64_t, 9> heard{};
  int messages = 0;
};

// All but reverse are bits of the command word; reverse is the top bit of the speed word and is
// passed along with the speed.
constexpr std::uint16_t relative = 0x01, absolute = 0x02, start_jog = 0x04, stop_jog = 0x08, home = 0x10,
                        run = 0x40, reset_error = 0x80, set_encoder = 0x400, reverse = 0x8000;
constexpr std::uint64_t execute = 0x01, error_bit = 0x04, referenced = 0x1000;
// These two lie in the second process data, heard[2], not in the status of heard[1].
constexpr std::uint64_t home_input = 1 << 17, high_limit = 1 << 18;

struct Motor : Bench<MotorBoard> {
  explicit Motor(MotorBoard::Kind kind = MotorBoard::Kind::iob183) : Bench(kind) {}

  // Commands in bits 0 to 15, speed in 16 to 31, target above. The 64-bit shift matters: reverse |
  // 500 moved up by 16 no longer fits an int. A negative target leaves the lower bits alone, as
  // the shift fills them with zeros.
  void order(int commands, int speed = 1000, std::int32_t target = 0) {
    send(1, static_cast<std::uint64_t>(commands | std::int64_t{speed} << 16 | std::int64_t{target} << 32));
  }
  [[nodiscard]] bool shows(std::uint64_t status) const { return (heard[1] & status) != 0; }
  // The error number is in bits 16 to 23 and counts only while the error bit is on.
  [[nodiscard]] int error() const { return shows(error_bit) ? static_cast<std::uint8_t>(heard[1] >> 16) : 0; }
  [[nodiscard]] std::int32_t encoder() const { return static_cast<std::int32_t>(heard[1] >> 32); }
  /// Milliseconds until "Execute" is off.
  int finish() {
    // The bound ends the wait for a motor that hangs, so a result of 10'000 means that it never
    // finished.
    int ms = 0;
    for (; shows(execute) && ms < 10'000; ++ms) pass(1);
    return ms;
  }
};

}  // namespace

TEST(MotorBoard, MovesAtItsSpeedAndSendsTheEncoderSparingly) {
  Motor motor;
  motor.board.set_referenced(true);
  motor.order(run | absolute, 500, -4000);
  // Taking the command bit away does not end the motion, and the other speed in this order does
  // not change it.
  motor.order(run);
  EXPECT_EQ(motor.board.speed(), -5000);
  motor.messages = 0;
  // From 1000, where the encoder starts, to -4000 are 5000 steps; speed 500 makes 5000 a second,
  // so it takes one second. The 40 messages in that time are one each 25 ms.
  EXPECT_NEAR(motor.finish(), 1000, 2);
  EXPECT_EQ(motor.encoder(), -4000);
  EXPECT_NEAR(motor.messages, 40, 3);

  motor.order(run | relative, 500, 3);
  // Three steps take less than a millisecond, but "Execute" stays on for 100.
  EXPECT_EQ(motor.finish(), 100);
  EXPECT_EQ(motor.encoder(), -3997);
}

TEST(MotorBoard, AJogRunsOutByItsRampAndDeafToOtherOrders) {
  Motor motor;
  motor.write(0x2071, 8, std::uint16_t{1000});
  motor.order(run | start_jog, reverse | 500);
  motor.order(run);
  motor.pass(500);
  const double stopped_at = motor.board.place();
  motor.order(run | stop_jog);
  motor.pass(100);
  // The ramp takes 20 off the speed each millisecond: from 5000 to 3000 in 100 ms, to rest in 150
  // more. The way is 5000 * 0.25 s / 2 = 1250 / 2 = 625.
  EXPECT_NEAR(motor.board.speed(), -3000, 50);
  motor.order(run | home);
  EXPECT_NEAR(motor.finish(), 150, 3);
  EXPECT_NEAR(motor.board.place(), stopped_at - 625, 30);
  EXPECT_EQ(motor.board.speed(), 0);

  // The home command given during the ramp is still on but is not made up for. It has to go off
  // and come on again, which the next two orders do.
  motor.pass(500);
  EXPECT_FALSE(motor.shows(referenced));
  motor.order(run);
  motor.order(run | home);
  EXPECT_GE(motor.finish(), 100);
  EXPECT_TRUE(motor.shows(referenced));
  EXPECT_EQ(motor.encoder(), 0);
  EXPECT_EQ(motor.board.place(), 0);
}

TEST(MotorBoard, OfSeveralMessagesBetweenTwoLooksTheLastCounts) {
  const sim::PaceOverride pace(sim::slow);
  Motor motor;
  motor.pass(20);
  motor.order(run | relative, 1000, 500);
  // Both orders fall between two looks. Only the second is carried out, 1000 - 3000 = -2000, and
  // the last lines find the motor there.
  motor.order(run | relative, 1000, -3000);
  motor.pass(21);
  EXPECT_TRUE(motor.shows(execute));
  // A command that is back before the next look was never away.
  motor.order(0);
  motor.order(run | relative, 1000, 9000);
  EXPECT_GT(motor.finish(), 200);
  EXPECT_EQ(motor.encoder(), -2000);
}

TEST(MotorBoard, ARotatingAxisHomesTheShortWayAndTakesANewEncoderValue) {
  Motor motor(MotorBoard::Kind::iob196);
  motor.board.set_way({.home_from = -4000, .home_to = 1000, .turn = 40'000});
  // Home lies at 0 and again at each full turn. From -31'000 it is 9000 to -40'000 but 31'000 to
  // 0, so the axis goes on backwards; the encoder reads 0 at either.
  motor.board.put_at(-31'000);
  motor.order(run | home);
  EXPECT_EQ(motor.heard[2] & home_input, 0u);
  motor.finish();
  EXPECT_EQ(motor.board.place(), -40'000);
  EXPECT_EQ(motor.encoder(), 0);
  EXPECT_NE(motor.heard[2] & home_input, 0u);

  // The new value travels as the target. "Execute" stays on as long as the command does, not for a
  // fixed time.
  motor.order(set_encoder, 0, 77);
  motor.pass(500);
  EXPECT_TRUE(motor.shows(execute));
  motor.order(0);
  EXPECT_FALSE(motor.shows(execute));
  EXPECT_EQ(motor.encoder(), 77);

  motor.board.hang(MotorBoard::Hang::set_encoder);
  motor.order(set_encoder, 0, 5);
  EXPECT_FALSE(motor.shows(execute));
  EXPECT_EQ(motor.encoder(), 77);
}

TEST(MotorBoard, ShowsEachErrorUntilItIsReset) {
  const auto nothing = [](Motor&) {};
  // Limits at -500 and 2000, switched on by the 0x80. The motor is referenced too, since an
  // absolute move is refused with error 21 without that, as the first case shows.
  const auto limit = [](Motor& motor) {
    motor.board.set_referenced(true);
    motor.board.set(0x2071, 3, std::uint16_t{0x80});
    motor.board.set(0x2071, 17, std::int32_t{-500});
    motor.board.set(0x2071, 18, std::int32_t{2000});
  };
  const struct {
    // The last two fields are what is expected: the error, 0 for none, and the final encoder
    // value, where 1000 means that the motor never moved. A move to the limit itself, -500, is
    // allowed; 2001 is refused before it starts. A jog has no target to check and stops one step
    // beyond, at -501.
    void (*prepare)(Motor&);
    int commands, speed, target, error, encoder;
  } cases[] = {
      {nothing, run | absolute, 1000, 0, 21, 1000},
      {nothing, start_jog, 1000, 0, 15, 1000},
      {nothing, run | start_jog, 1000, 0, 1, 3000},
      {nothing, run | relative, 1000, -9000, 2, -3000},
      {limit, run | absolute, 1000, 2001, 11, 1000},
      {limit, run | absolute, 1000, -500, 0, -500},
      {limit, run | start_jog, reverse | 1000, 0, 18, -501},
      {[](Motor& motor) { motor.board.set_ready(false); }, run | home, 0, 0, 15, 1000},
      {[](Motor& motor) { motor.board.set_flag(MotorBoard::Flag::emergency, true); }, run | home, 0, 0, 5,
       1000},
      {[](Motor& motor) { motor.board.fail(72); }, run | home, 0, 0, 72, 1000},
  };
  for (const auto& test : cases) {
    SCOPED_TRACE(&test - cases);
    Motor motor;
    // The mechanical ends: a jog stops at 3000 with error 1, and a move towards 1000 - 9000 =
    // -8000 stops at -3000 with error 2.
    motor.board.set_way({.from = -3000, .to = 3000});
    test.prepare(motor);
    motor.order(test.commands, test.speed, test.target);
    motor.pass(1000);
    EXPECT_FALSE(motor.shows(execute));
    EXPECT_EQ(motor.error(), test.error);
    EXPECT_EQ(motor.encoder(), test.encoder);
    EXPECT_EQ((motor.heard[2] & high_limit) != 0, test.error == 1);
    motor.order(reset_error);
    EXPECT_EQ(motor.error(), 0);

    // The next one is not lost while "Reset Error" is still on.
    motor.board.fail(10);
    motor.pass(1);
    EXPECT_EQ(motor.error(), 10);
  }
}

TEST(MotorBoard, HangsAndJamsOnDemandAndStopsWithoutAMaster) {
  Motor motor;
  motor.board.hang(MotorBoard::Hang::begin);
  motor.order(run | home);
  EXPECT_FALSE(motor.shows(execute));

  motor.board.hang(MotorBoard::Hang::end);
  motor.order(run | relative, 1000, 10);
  EXPECT_EQ(motor.finish(), 10'000);
  // The motion itself was completed; only its end is not reported, until the hang is lifted.
  EXPECT_EQ(motor.encoder(), 1010);
  motor.board.hang(MotorBoard::Hang::none);
  EXPECT_EQ(motor.finish(), 1);

  motor.board.jam(true);
  motor.order(run | start_jog);
  EXPECT_EQ(motor.finish(), 10'000);
  EXPECT_EQ(motor.encoder(), 1010);
  motor.board.jam(false);
  motor.send(2, 0x8000);
  // The jog order still stands, so the motor moves as soon as it is no longer jammed.
  EXPECT_GT(motor.board.speed(), 0);
  EXPECT_TRUE(motor.board.output(16));

  motor.board.go_silent(true);
  // The silent board goes on for more than 2000 ms, then stops its motor and drops its outputs
  // within the next 200.
  motor.pass(2000);
  EXPECT_GT(motor.board.speed(), 0);
  EXPECT_TRUE(motor.board.output(16)) << "before its master can know of it";
  motor.pass(200);
  EXPECT_EQ(motor.board.speed(), 0);
  EXPECT_FALSE(motor.board.output(16));
}

TEST(MotorBoard, OldFirmwareHasItsReadyInputElsewhere) {
  Motor motor;
  for (const auto& [version, bit] : {std::pair{"0103", 16}, {"0104", 21}, {"9999", 16}}) {
    motor.board.set_version(version);
    motor.pass(1);
    // The whole value is compared, so no other input may be on.
    EXPECT_EQ(motor.heard[2], std::uint64_t{1} << bit) << version;
  }
}

TEST(PressureBoard, KeepsOnlyWhatWasBurnt) {
  Bench<sim::PressureBoard> bench;
  EXPECT_EQ(bench.write(0x2076, 10, std::uint32_t{5}), Abort::none);
  // A write alone leaves the EEPROM untouched, here still blank. Writing 2 to sub-index 11 burns
  // the values, writing 1 brings the burnt ones back: 6 is lost and 5 returns.
  EXPECT_EQ(bench.board.eeprom(1, 10), 0xffff'ffffu);
  EXPECT_EQ(bench.write(0x2076, 11, std::uint8_t{2}), Abort::none);
  EXPECT_EQ(bench.board.eeprom(1, 10), 5u);

  EXPECT_EQ(bench.write(0x2076, 10, std::uint32_t{6}), Abort::none);
  EXPECT_EQ(bench.read(0x2076, 10), 6u);
  EXPECT_EQ(bench.write(0x2076, 11, std::uint8_t{1}), Abort::none);
  EXPECT_EQ(bench.read(0x2076, 10), 5u);

  bench.board.set_version("0106");
  EXPECT_EQ(bench.board.read(0x2076, 10).abort, Abort::no_object);
}

TEST(IoBoard, HasTheSettingsOfItsModulesOnlyAndRecordsEachWrite) {
  using Module = sim::IoBoard::Module;
  Bench<sim::IoBoard> bench(std::vector{Module::digital_inputs, Module::analog});
  bench.board.set_ready(2, false);
  EXPECT_EQ(bench.read(0x2000, 2), 0xfeu);
  bench.board.set_ready(2, true);
  EXPECT_EQ(bench.read(0x2000, 2), 4u);

  // The last digit of the index is the module: 0x2042 belongs to the analog module 2, while the
  // digital module 1 has no 0x2041.
  EXPECT_EQ(bench.write(0x2042, 13, std::uint8_t{7}), Abort::none);
  EXPECT_EQ(bench.write(0x2042, 13, std::uint16_t{8}), Abort::wrong_length);
  EXPECT_EQ(bench.write(0x2041, 13, std::uint8_t{9}), Abort::no_object);
  bench.board.refuse(0x2021, 3);
  EXPECT_EQ(bench.write(0x2021, 3, std::uint8_t{10}), Abort::no_object);
  using Write = sim::Board::Write;
  // Refused writes are recorded as well, each with its length in bytes before the value. Taking
  // the list empties it.
  EXPECT_THAT(bench.board.take_writes(),
              testing::ElementsAre(Write{0x2042, 13, 1, 7}, Write{0x2042, 13, 2, 8}, Write{0x2041, 13, 1, 9},
                                   Write{0x2021, 3, 1, 10}));
  EXPECT_TRUE(bench.board.take_writes().empty());
}

TEST(Boards, TakeADictionaryOfTheParametersThatTheyHave) {
  {
    Motor motor;
    // 42 is the last sub-index there is; the scope ends this motor and its clock before the
    // heater's are made.
    EXPECT_EQ(motor.write(0x2071, 42, std::uint8_t{1}), Abort::none);
    EXPECT_EQ(motor.write(0x2071, 43, std::uint8_t{1}), Abort::no_object);
  }
  Bench<sim::PlainNode> heater(sim::iob231());
  EXPECT_EQ(heater.write(0x2012, 33, std::uint16_t{1}), Abort::none);
  EXPECT_EQ(heater.write(0x2012, 38, std::uint16_t{1}), Abort::no_object);
  EXPECT_EQ(heater.write(0x2011, 65, std::uint8_t{1}), Abort::no_object);
}

TEST(PlainNode, EachSignalLiesInProcessDataThatItsNodeHas) {
  for (const auto& table : {sim::iob224(), sim::iob231(), sim::iob238(), sim::iob243(), sim::gfx4(),
                            sim::flexi(), sim::impact67(), sim::msa501()}) {
    const auto check = [&](const auto& signals, const std::vector<int>& numbers) {
      for (const auto& [name, field, count] : signals) {
        EXPECT_THAT(numbers, testing::Contains(field.number)) << table.name << ' ' << name;
        // A group may end exactly at bit 64: eight signals of 2 bits can begin at 48 but not at
        // 49.
        EXPECT_LE(field.first_bit + count * field.bits, 64) << table.name << ' ' << name;
      }
    };
    check(table.inputs, table.sent);
    check(table.outputs, table.received);
  }
}

TEST(PlainNode, TheKeypadTellsItsContactsBothWays) {
  Bench<sim::PlainNode> keypad(sim::iob243());
  // Two contacts a button: 12.2 is contact (12 - 1) * 2 + 2 = 24, bit 23, and contact 3 is bit 2,
  // together 0x80'0004. The lamps have two bits each as well, so 0b10'00 sets the second to 2.
  keypad.board.set_input("Button:12.2", 1);
  keypad.board.set_input(3, true);
  keypad.send(1, 0b10'00);
  EXPECT_EQ(keypad.heard[1], 0x80'0004u);
  EXPECT_EQ(keypad.read(0x2011, 1), 0x80'0004u);
  EXPECT_EQ(keypad.board.output("Led:2"), 2);
  EXPECT_THROW(keypad.board.set_input("Button:13.1", 1), std::out_of_range);
}

TEST(PlainNode, ThePositionSensorCountsOnFromItsPreset) {
  Bench<sim::PlainNode> sensor(sim::msa501());
  sensor.board.set_input("Position:", 700);
  // The offset comes from the raw position each time and does not build on the earlier preset: 100
  // - 700 = -600, then -20 - 700 = -720. So the raw 705 reads as -15.
  for (const std::int32_t preset : {100, -20}) {
    EXPECT_EQ(sensor.write(0x6003, 0, preset), Abort::none);
    // The preset takes effect with this second write, not when it is stored in 0x6003.
    EXPECT_EQ(sensor.write(0x5115, 0, std::uint8_t{1}), Abort::none);
  }
  sensor.board.set_input("Position:", 705);
  EXPECT_EQ(sensor.board.input("Position:"), -15);
  EXPECT_EQ(sensor.board.get<std::int32_t>(0x6509), -720);
}
