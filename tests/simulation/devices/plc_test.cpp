/*
 * Talks to the simulated controller as a real master would, over Modbus TCP with mbpoll as a
 * process of its own, and compares the printed text with the wires set and read on the object
 * itself. The controller has to be powered on before a request, which the setup sees to. Refusals
 * are recognised by the tool's words, and its exit code is not looked at.
 */
#include "simulation/devices/controllers/plc.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <stdexcept>
#include <string>
#include <vector>

#include "platform/clock.h"
#include "platform/processes/process.h"
#include "support/machine_network.h"

using testing::HasSubstr;

namespace {

struct SimulatedPlc : testing::Test {
  void SetUp() override { ASSERT_TRUE(plc.power_on()); }

  /// What mbpoll prints for one request. It writes when it is given values.
  [[nodiscard]] std::string mbpoll(const std::string& options, const std::string& values = "") {
    std::string printed;
    plat::RunOptions how;
    how.output = [&](char c) { printed += c; };
    // Polls once and counts registers from 0, so the numbers in the tests are those on the wire.
    const std::string line = "mbpoll -1 -0 -a 255 -o 10 -p " + std::to_string(plat::host_port(502)) + " " +
                             options + " " + plc.address() + " " + values;
    EXPECT_EQ(plat::run(plat::split_command_line(line), how).outcome, plat::RunResult::Outcome::exited);
    return printed;
  }

  MachineNetwork network;
  sim::Plc plc{54};
};

TEST_F(SimulatedPlc, ShowsItsWiresToMbpoll) {
  // Input 9 is bit 8 of its word, hence 0x0100. Two analog values follow it, so the digital word
  // of the next unit is register 3.
  plc.set_input(0, 9, true);
  plc.set_input(1, 16, true);
  plc.set_input(1, 1, true);
  plc.set_input(1, 1, false);
  plc.set_analog_input(0, 2, 0x1234);
  plc.set_analog_input(4, 4, -2);
  const std::string printed = mbpoll("-t 4:hex -r 0 -c 12");
  for (const char* line :
       {"[0]: \t0x0100", "[1]: \t0x0000", "[2]: \t0x1234", "[3]: \t0x8000", "[11]: \t0xFFFE"}) {
    EXPECT_THAT(printed, HasSubstr(line));
  }

  // 129 is 0x81, the outputs 1 and 8.
  EXPECT_THAT(mbpoll("-r 100", "129 300 0 2"), HasSubstr("Written 4 references"));
  EXPECT_THAT(mbpoll("-r 111", "65535"), HasSubstr("Written 1 references"));
  EXPECT_TRUE(plc.output(0, 1) && !plc.output(0, 2) && plc.output(0, 8) && plc.output(2, 2));
  EXPECT_EQ(plc.analog_output(0, 1), 300);
  EXPECT_EQ(plc.analog_output(6, 4), -1);
  EXPECT_THROW(plc.set_input(0, 10, true), std::out_of_range);
}

TEST_F(SimulatedPlc, ItsUnitStandsOnceTheFirstOutputIsWrittenNoMore) {
  plat::TestClock clock;
  EXPECT_THAT(mbpoll("-r 100", "129 300"), HasSubstr("Written 2 references"));
  clock.advance_ms(2900);
  // At 2900 ms another register is written, which does not keep the unit alive: 3100 ms after the
  // write to register 100 its outputs are off, though the register still reads 129.
  EXPECT_THAT(mbpoll("-r 104", "1"), HasSubstr("Written 1 references"));
  EXPECT_TRUE(plc.output(0, 1));
  EXPECT_EQ(plc.analog_output(0, 1), 300);
  clock.advance_ms(200);
  EXPECT_FALSE(plc.output(0, 1));
  EXPECT_EQ(plc.analog_output(0, 1), 0);
  EXPECT_THAT(mbpoll("-r 100"), HasSubstr("129"));
}

TEST_F(SimulatedPlc, RefusesInWordsThatMbpollKnows) {
  // Register 111 is the last one, so both requests reach one too far.
  EXPECT_THAT(mbpoll("-r 110 -c 3"), HasSubstr("Illegal data address"));
  EXPECT_THAT(mbpoll("-r 111", "1 2"), HasSubstr("Illegal data address"));
  EXPECT_THAT(mbpoll("-t 0 -r 0"), HasSubstr("Illegal function"));
  plc.fail(4);
  EXPECT_THAT(mbpoll("-r 0"), HasSubstr("Slave device or server failure"));
  plc.power_off();
  EXPECT_THAT(mbpoll("-r 0"), HasSubstr("Connection refused"));
}

}  // namespace
