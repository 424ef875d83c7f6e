// A node serves the same on the computer's own CAN bus as behind a gateway.

#include <gmock/gmock.h>

#include <numeric>
#include <optional>

#include "frameworklib/automation/board.h"
#include "frameworklib/automation/canopen/libraries.h"
#include "frameworklib/automation/gateway/gateway_wire.h"
#include "frameworklib/automation/machine.h"
#include "platform/clock.h"
#include "simulation/bus/can_node.h"
#include "simulation/bus/gateway.h"
#include "support/machine_network.h"

using testing::ElementsAre;

namespace {

/// The way to node 7, and all in which the two differ.
struct Road {
  // The test names come from this text through PrintTo, so the two roads need different names.
  const char* name;
  const char* address;
  // The last length that the test of object lengths tries, and the size of its read buffer.
  std::size_t longestObject;
  // The direct bus reports a lost heartbeat and a reboot with the same text. The gateway tells
  // them apart as 419 and 446 and puts the node last.
  const char *refusedRead, *lostHeartbeat, *rebooted;  ///< as errors
};
constexpr Road roads[] = {
    {"Direct", "ixxat_can:7", 128, "413,4,7,0", "420,0,7,0", "420,0,7,0"},
    {"Gateway", "tarn_iob:1->can0:7", IOB_SDO::longest, "413,0,7,0", "419,1,0,7 (Carriage)",
     "446,1,0,7 (Carriage)"},
};

// gtest makes the suffix of each test's name from this text, so a name may hold only letters,
// digits and underscores.
void PrintTo(const Road& road, std::ostream* stream) {
  *stream << road.name;
}

struct EitherBus : testing::TestWithParam<Road> {
  EitherBus() {
    // The driver is built before this body runs, so its device already knows its bus. The board
    // goes on exactly one of the two simulated networks.
    if (device.busType == busCanopen) {
      nodes.emplace(std::vector<std::shared_ptr<sim::Node>>{board});
    } else {
      gateway.attach(0, board);
      EXPECT_TRUE(gateway.power_on());
    }
  }
  // Runs before the members are destroyed, while the driver and the board still exist.
  ~EitherBus() override { ResetBus(); }

  /// Until the node runs.
  void Connect() {
    // The whole 64-bit input must become 42, so its upper half, subindex 2, has to be zero too.
    // Once the value is there, process data flows.
    board->set(inputObject, 1, std::uint32_t{42});
    ASSERT_TRUE(TheBus.Connect({})) << Error();
    ASSERT_TRUE(CycleUntil([&] { return driver->input.Load() == 42; }));
  }
  [[nodiscard]] static std::string NextError() {
    EXPECT_TRUE(CycleUntil([] { return TheBus.PendingError().code != 0; }));
    return Error();
  }

  TemporaryFolder folder;
  plat::TestClock clock{{}, 500};
  MachineNetwork network;
  CopLibraries libraries;
  TestApp app;
  std::shared_ptr<Board> board = std::make_shared<Board>(7);
  sim::Gateway gateway{1};
  std::optional<sim::CanNodes> nodes;
  std::shared_ptr<BoardDriver> driver = std::make_shared<BoardDriver>("Carriage", GetParam().address);
  // Refers into the driver, so it has to be declared after it.
  ACC_DEV& device = *driver->device;
};
INSTANTIATE_TEST_SUITE_P(Roads, EitherBus, testing::ValuesIn(roads), testing::PrintToStringParamName());

TEST_P(EitherBus, ObjectsOfEveryLength) {
  Connect();
  for (std::size_t length = 1; length <= GetParam().longestObject; ++length) {
    board->define(0x2000, 3, sim::Bytes(length));
    // The buffer has the greatest length and starts as 0xFF, so bytes that a read leaves untouched
    // show up.
    sim::Bytes value(length), read(GetParam().longestObject, 0xFF);
    // Length 3 writes 3, 4, 5 and length 4 begins with 4, so what is left from the round before
    // cannot pass for the new value.
    std::iota(value.begin(), value.end(), static_cast<std::uint8_t>(length));
    ASSERT_TRUE(device.WriteSdo(0x2000, 3, value)) << length;
    ASSERT_EQ(board->value(0x2000, 3), value);
    ASSERT_EQ(device.ReadSdo(0x2000, 3, read), static_cast<int>(length));
    // Adds zeros. For length 3 on the direct bus the read must give 3, 4, 5 and then 125 zeros.
    value.resize(read.size());
    ASSERT_EQ(read, value);
  }
  // A buffer shorter than the object takes its first bytes, and the result is the 3 bytes copied.
  sim::Bytes cut(3);
  EXPECT_EQ(device.ReadSdo(0x1008, 0, cut), 3);
  // A missing object gives 0 either way, but only the reported read leaves an error. Neither
  // touches the buffer, as the last check shows.
  EXPECT_EQ(device.ReadSDO(0x2222, 0, cut, ACC_DEV::Failure::unreported), 0);
  EXPECT_EQ(Error(), "0,0,0,0");
  EXPECT_EQ(device.ReadSdo(0x2222, 0, cut), 0);
  EXPECT_EQ(Error(), GetParam().refusedRead);
  EXPECT_THAT(cut, ElementsAre('I', 'O', '2'));
}

TEST_P(EitherBus, ProcessDataBothWays) {
  // Subindex 2 is the upper half of the output, 0x11223344, and subindex 1 the lower.
  driver->output.Store(0x1122334455667788);
  Connect();
  EXPECT_TRUE(CycleUntil([&] { return board->get<std::uint32_t>(outputObject, 2) == 0x11223344; }));
  for (std::uint32_t value = 1; value <= 20; ++value) {
    board->set(inputObject, 2, value);
    driver->output.Store(value);
    ASSERT_TRUE(CycleUntil([&] {
      return driver->input.Load() >> 32 == value && board->get<std::uint32_t>(outputObject, 1) == value;
    }));
  }
  // One message for the output stored before the connect and 20 for the loop. Cycles that find the
  // output unchanged add none.
  EXPECT_EQ(device.txMessages, 21u);
  EXPECT_EQ(Error(), "0,0,0,0");
}

TEST_P(EitherBus, AnEmergencyComesAndGoes) {
  Connect();
  board->raise({0x8110, 17, {1, 2, 3, 4, 0xA5}});
  ASSERT_TRUE(CycleUntil([&] { return device.emergency.get().code == 0x8110; }));
  EXPECT_EQ(device.emergency.get().errorRegister, 17);
  EXPECT_THAT(device.emergency.get().data, ElementsAre(1, 2, 3, 4, 0xA5));
  EXPECT_THAT(app.logged("EMCY:"), ElementsAre("EMCY: value=0x8110, register=17, err_data=01,02,03,04,A5"));
  // Code 0 ends the emergency without leaving an error.
  board->raise({});
  EXPECT_TRUE(CycleUntil([&] { return device.emergency.get().code == 0; }));
  EXPECT_EQ(Error(), "0,0,0,0");
}

TEST_P(EitherBus, ALostHeartbeatEndsTheCycle) {
  // Set before the connect, because supervision is set up there.
  device.nodeOptions = ACC_DEV::heartbeat;
  Connect();
  board->go_silent(true);
  EXPECT_EQ(NextError(), GetParam().lostHeartbeat);
  EXPECT_FALSE(TheBus.ClearError());
}

TEST_P(EitherBus, ANodeThatBootsAgainIsNoticed) {
  device.nodeOptions = ACC_DEV::heartbeat;
  Connect();
  board->command(sim::NodeCommand::reset_node);
  EXPECT_EQ(NextError(), GetParam().rebooted);
}

TEST_P(EitherBus, ADictionaryIsDownloadedAndDumped) {
  static constexpr TWFsdoName names[] = {{0x6060, 0, "Mode"}, {0x2000, 1, "Serial"}};
  driver->AddSdoTable(names, "ccr");
  board->define(0x6060, 0, {1});
  board->define(0x2000, 1, sim::Bytes(9));
  folder.write("given.ccr", "0x6060,  0, 1,06\n0x2000,  1, 9,01,02,03,04,05,06,07,08,09\n");
  // Runs within the connect, so the objects are in the node before its process data is awaited.
  driver->init = [&] { return driver->DownloadDictionary("given.ccr"); };
  Connect();
  EXPECT_THAT(board->value(0x2000, 1), ElementsAre(1, 2, 3, 4, 5, 6, 7, 8, 9));
  driver->DumpDictionaries();
  EXPECT_EQ(folder.read("Carriage.ccr"),
            "0x6060,  0, 1,06\t\t\t// Mode = 6\n"
            "0x2000,  1, 9,01,02,03,04,05,06,07,08,09// Serial\n");
}

}  // namespace
