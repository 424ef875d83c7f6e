/*
 * Drives a simulated machine straight from a test, with no bus and no control program between
 * them. The bench starts each station, then a test types lines, puts process data and objects into
 * a device, and reads back answers and the machine's values. Changes take effect as simulated time
 * passes: typed lines, orders and motions pass it themselves, while plain sends and writes leave
 * that to the test. The servo helpers all begin with enable, and those with an end to reach go on
 * to start, which waits for it.
 */
#pragma once

#include <gtest/gtest.h>

#include <cstdint>
#include <initializer_list>
#include <string>
#include <string_view>

#include "simulation/machines/stepper.h"

// Numbers must lie in 0 to 63; bits({3, 10}) is 0x408.
[[nodiscard]] constexpr std::uint64_t bits(std::initializer_list<int> numbers) {
  std::uint64_t word = 0;
  for (const int number : numbers) word |= std::uint64_t{1} << number;
  return word;
}

/// A machine without buses on the test's clock, and the little of a master that its devices need: their
/// process data and objects, by number.
struct MachineBench {
  explicit MachineBench(int model, sim::Variant variant = sim::Variant::none) : machine({model, variant}) {
    time.pass(5);
    for (const sim::Station& station : machine.stations()) station.node->command(sim::NodeCommand::start);
    time.pass(50);
  }

  void type(std::string_view line) {
    const sim::Machine::Reply reply = machine.command(line);
    EXPECT_TRUE(reply.done) << line << ": " << reply.text;
    time.pass(50);
  }
  [[nodiscard]] double operator[](std::string_view name) const { return machine.value(name); }

  void send(std::string_view place, int number, std::uint64_t data) {
    machine.device(place).receive(number, sim::to_bytes(data));
  }
  /// Of what the device sends.
  template <class T = std::uint64_t>
  [[nodiscard]] T heard(std::string_view place, int number, int first_bit = 0) {
    return static_cast<T>(sim::to_number<std::uint64_t>(machine.device(place).process_data(number).bytes) >>
                          first_bit);
  }
  // The type of value goes on to to_bytes, hence the explicit types of the callers, such as
  // uint16_t for 0x6040.
  template <class T>
  void write(std::string_view place, std::uint16_t index, std::uint8_t sub_index, T value) {
    EXPECT_EQ(machine.device(place).write(index, sub_index, sim::to_bytes(value)), sim::Abort::none)
        << place << ' ' << std::hex << index;
  }
  [[nodiscard]] std::int32_t read(std::string_view place, std::uint16_t index, std::uint8_t sub_index = 0) {
    return sim::to_number<std::int32_t>(machine.device(place).read(index, sub_index).value);
  }

  // Servo drives.

  void enable(std::string_view place, std::int8_t mode) {
    write(place, 0x6083, 0, 24'000);
    write(place, 0x6084, 0, 24'000);
    write(place, 0x6060, 0, mode);
    write(place, 0x6040, 0, std::uint16_t{0x0f});
  }
  // Passes no time: the drive has its speed but has not turned yet when this returns.
  void spin(std::string_view place, std::int32_t speed) {
    enable(place, 3);
    write(place, 0x60ff, 0, speed);
  }
  void move(std::string_view place, std::int32_t position, std::int32_t speed) {
    enable(place, 1);
    write(place, 0x607a, 0, position);
    write(place, 0x6081, 0, speed);
    start(place);
  }
  void home(std::string_view place, std::int32_t search_speed, std::int32_t leave_speed) {
    enable(place, 6);
    write(place, 0x6099, 1, search_speed);
    write(place, 0x6099, 2, leave_speed);
    start(place);
  }
  void scale(std::string_view place, std::int32_t turns, std::int32_t units) {
    write(place, 0x3006, 7, units);
    write(place, 0x3006, 8, turns);
  }

  /// Gives a motor board the command bit, with "Run", and waits for the end of the motion.
  void order(std::string_view place, int command_bit, std::uint64_t speed = 0, std::int32_t target = 0) {
    send(place, 1, bits({6}));
    time.pass(10);  // the board has to see that the last command is gone
    // Speed has bits 16 to 31 and must stay below 65536, or it runs into the target above it.
    send(place, 1,
         bits({6, command_bit}) | speed << 16 | std::uint64_t{static_cast<std::uint32_t>(target)} << 32);
    time.pass(20);
    EXPECT_TRUE(time.pass_until([&] { return (heard(place, 1) & 1) == 0; }));
  }

  // The stepper is built from the clock and the machine, so it has to be declared after them.
  plat::TestClock clock;
  sim::Machine machine;
  sim::Stepper time{clock, machine};

 private:
  void start(std::string_view place) {
    // enable has just written 0x0f, so 0x1f raises bit 4, the edge on which a drive takes a new
    // order.
    write(place, 0x6040, 0, std::uint16_t{0x1f});
    time.pass(20);
    // Bit 10 reports the target reached, bit 3 a fault. A failed motion ends the wait too, so a
    // test has to check the result itself.
    EXPECT_TRUE(time.pass_until([&] { return (read(place, 0x6041) & (bits({3, 10}))) != 0; })) << place;
  }
};
