/*
 * Runs a single device on a clock that the bench advances, and listens to it, so that what the
 * device sends ends up in counters and last values for the test to compare. Reads and writes go
 * straight to the device's dictionary; read and write expect success, while try_write hands back
 * the abort code. Time passes in steps of one millisecond with a run after each, so waits are
 * counted in whole milliseconds.
 */
#pragma once

#include <gtest/gtest.h>

#include <array>
#include <cstdint>
#include <functional>
#include <vector>

#include "platform/clock.h"
#include "simulation/bus/node.h"

/// A started device on the test's clock, and the little of a master that it needs.
template <class Device>
struct DeviceBench : sim::NodeListener {
  DeviceBench() { start(); }

  void start() {
    device.run(*this);
    device.command(sim::NodeCommand::start);
  }

  void on_boot_up() override { ++boot_ups; }
  void on_process_data(int number, const sim::ProcessData& data) override {
    ++messages.at(static_cast<std::size_t>(number));
    received.at(static_cast<std::size_t>(number)) = sim::to_number<std::uint64_t>(data.bytes);
  }
  void on_emergency(const sim::Emergency& emergency) override { emergencies.push_back(emergency); }

  template <class T>
  sim::Abort try_write(std::uint16_t index, std::uint8_t sub_index, T value) {
    return device.write(index, sub_index, sim::to_bytes(value));
  }
  template <class T>
  void write(std::uint16_t index, std::uint8_t sub_index, T value) {
    EXPECT_EQ(try_write(index, sub_index, value), sim::Abort::none) << std::hex << index;
  }
  std::int32_t read(std::uint16_t index, std::uint8_t sub_index = 0) {
    const sim::Node::Reading reading = device.read(index, sub_index);
    EXPECT_EQ(reading.abort, sim::Abort::none) << std::hex << index;
    return sim::to_number<std::int32_t>(reading.value);
  }

  void pass(int ms) {
    for (; ms > 0; --ms) {
      clock.advance_ms(1);
      device.run(*this);
    }
  }
  /// The milliseconds that it took.
  int pass_until(const std::function<bool()>& done) {
    int ms = 0;
    // Gives up after 30 s of simulated time, so a condition that does not come fails below instead
    // of hanging.
    for (; !done() && ms < 30'000; ++ms) pass(1);
    EXPECT_TRUE(done());
    return ms;
  }

  // Declared ahead of the device, so it is in place when the device is constructed and outlives
  // it.
  plat::TestClock clock;
  Device device{11};
  int boot_ups = 0;
  // By the number of the process data.
  std::array<int, 9> messages{};
  std::array<std::uint64_t, 9> received{};
  std::vector<sim::Emergency> emergencies;
};
