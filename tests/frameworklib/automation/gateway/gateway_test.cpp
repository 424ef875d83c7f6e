/*
 * Connects the bus to a simulated gateway and follows process data, object access, faults and
 * firmware updates through it. The fixture records the commands the gateway receives and can
 * answer, delay or refuse them by a hook. A typical test powers the gateway, connects, changes
 * something on the simulated side and waits until the driver or the pending error of the bus shows
 * it. An error that is pending keeps later ones back, so it has to be cleared before the next can
 * be seen. After a failed or finished connection, most tests disconnect before they connect again.
 */
#include "frameworklib/automation/gateway/gateway.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <chrono>
#include <deque>
#include <functional>
#include <memory>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "frameworklib/automation/board.h"
#include "frameworklib/automation/gateway/function_block.h"
#include "frameworklib/automation/machine.h"
#include "frameworklib/core/parameters/parm.h"
#include "platform/clock.h"
#include "simulation/bus/gateway.h"
#include "simulation/bus/wire.h"
#include "support/machine_network.h"

using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

namespace {

using enum ACC_DEV::Failure;

/// Gateway 1 with nodes 7 and 8 on line 0 and node 9 on line 1. Time runs fast, so that boards restart at
/// once.
struct GatewayLink : testing::Test {
  GatewayLink() {
    gateway.attach(0, board);
    gateway.attach(0, std::make_shared<Board>(8));
    gateway.attach(1, other);
    gateway.on_command([this](const auto& command, auto& reply) {
      // The extra hook runs under this lock, after the command has been recorded. It must
      // therefore not call Sent or OnCommand, which take the same mutex.
      const std::scoped_lock lock(mutex);
      commands.emplace_back(command.begin(), command.end());
      if (onCommand) onCommand(command, reply);
    });
  }
  ~GatewayLink() override {
    // The drivers and the simulated gateway are still alive here, since members are destroyed
    // after this body.
    TheBus.Disconnect();
    TheBus.Free();
  }

  // The text of each step of the start is copied into progress, because the view is not kept
  // beyond the call.
  [[nodiscard]] bool Connect() {
    return TheBus.Connect([this](std::string_view text) { progress.emplace_back(text); });
  }
  /// Once it returns, the former hook runs no more.
  void OnCommand(sim::Gateway::CommandHook hook) {
    // Taking the lock waits for a hook that is running. What a test captured by reference can
    // therefore go away once the hook has been replaced.
    const std::scoped_lock lock(mutex);
    onCommand = std::move(hook);
  }
  [[nodiscard]] std::vector<sim::Bytes> Sent(std::uint8_t code) {
    const std::scoped_lock lock(mutex);
    std::vector<sim::Bytes> found;
    for (const sim::Bytes& command : commands) {
      if (command[0] == code) found.push_back(command);
    }
    return found;
  }

  TemporaryFolder folder;
  plat::TestClock clock{{1'700'000'000, 0}, 500};
  MachineNetwork network;
  TestApp app;
  // Mutex, record and hook are declared before the gateway and so outlive it, as its command
  // handler uses all three.
  std::mutex mutex;
  std::vector<sim::Bytes> commands;
  sim::Gateway::CommandHook onCommand;
  sim::Gateway gateway{1};
  std::shared_ptr<Board> board = std::make_shared<Board>(7), other = std::make_shared<Board>(9);
  std::shared_ptr<BoardDriver> driver = std::make_shared<BoardDriver>("Carriage", "tarn_iob:1->can0:7");
  std::shared_ptr<BoardDriver> second = std::make_shared<BoardDriver>("Keypad", "tarn_iob:1->can1:9");
  std::vector<std::string> progress;
};

/// Records that make up a package: `count` lines, the last of them the end.
std::string Package(int count, const std::string& end = "S705000000FA") {
  std::string lines;
  for (int i = 1; i < count; ++i) lines += "S3090000" + std::to_string(1000 + i) + "\xE9\n";
  return lines + end + "\n";
}

}  // namespace

TEST_F(GatewayLink, CarriesProcessDataBothWays) {
  ASSERT_TRUE(gateway.power_on());
  // The option turns up as the 20 in the mapped input below.
  driver->SetIoOption("A.IN:1", 20);
  second->device->boardCode = {11};
  // The lower 32 bits go to the first output object, so the board must see 0x55667788.
  driver->output.Store(0x1122334455667788);
  ASSERT_TRUE(Connect()) << Error();
  EXPECT_THAT(progress, ElementsAre("<Initializing Carriage>...", "<Initializing Keypad>..."));

  // Only the second object is set. It lies in the upper half of the 64-bit input, and the lower
  // half stays 0.
  board->set(inputObject, 2, std::uint32_t{0xAABBCCDD});
  other->set(inputObject, 1, std::uint32_t{5});
  EXPECT_TRUE(CycleUntil([&] {
    return driver->input.Load() == 0xAABBCCDD00000000 && second->input.Load() == 5 &&
           board->get<std::uint32_t>(outputObject, 1) == 0x55667788;
  }));
  driver->output.Store(1);
  EXPECT_TRUE(CycleUntil([&] { return board->get<std::uint32_t>(outputObject, 1) == 1; }));
  // An emergency message is stored at the device and does not become an error of the bus.
  board->raise({.code = 0x8110, .error_register = 0x11, .data = {1, 2, 3, 4, 5}});
  EXPECT_TRUE(CycleUntil([&] { return driver->device->emergency.get().code == 0x8110; }));
  EXPECT_EQ(driver->device->emergency.get().data[4], 5);
  EXPECT_EQ(Error(), "0,0,0,0");

  // What the gateway was told of the nodes, to the byte.
  const auto nodes = Sent(IOB_LCAN_NODE_CONFIG);
  ASSERT_EQ(nodes.size(), 2u);
  EXPECT_THAT(std::vector(nodes[0].begin() + 4, nodes[0].begin() + 32),
              ElementsAre(0, 7, 1, 14, 0x88, 0x80, 0x80, 0x80, 0x80, 0x80, 0x80, 0x81, 0xF4, 1, 0, 0, 4, 0, 0,
                          0, 0, 0, 0, 0, 0, 0, 0, 0));
  EXPECT_THAT(std::vector(nodes[1].begin() + 4, nodes[1].begin() + 16),
              ElementsAre(1, 9, 1, 11, 0, 0, 0, 0, 0, 0, 0, 0x81));
  const auto inputs = Sent(IOB_CONF_MAPPED_IN);
  EXPECT_THAT(std::vector(inputs.at(0).begin() + 4, inputs.at(0).begin() + 14),
              ElementsAre(1, 1, 0, 7, 1, 0, 14, 0, 20, 0));
  const auto lines = Sent(IOB_LCAN_NET_CONFIG);
  // Two-byte numbers go out low byte first, so 0xF4, 1 is 500.
  EXPECT_THAT(std::vector(lines.at(0).begin() + 4, lines.at(0).begin() + 10),
              ElementsAre(1, 1, 0xF4, 1, 0xF4, 1));
}

TEST_F(GatewayLink, NodesAreWatchedAsTheirDriversAsk) {
  constexpr auto guarding = ACC_DEV::nodeGuarding, heartbeat = ACC_DEV::heartbeat;
  ASSERT_TRUE(gateway.power_on());
  struct Case {
    const char* commandLine;
    int options;
    std::vector<int> supervision;  ///< from byte 15 on
  };
  // The three cases are no supervision, heartbeat alone, and both kinds switched off by the
  // command line. In the second, 0xF4, 1 is 500 and 0xE8, 3 is 1000.
  for (const Case& test :
       {Case{"", 0, {0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0}},
        Case{"", heartbeat, {0x42, 0, 0, 0, 0, 0, 0, 0xF4, 1, 0xE8, 3, 0xF4, 1, 0xE8, 3, 127}},
        Case{"-no_guarding", guarding | heartbeat, {0xC0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0}}}) {
    app.commandLine.Parse({test.commandLine});
    driver->device->nodeOptions = static_cast<std::uint8_t>(test.options);
    // The record is emptied while there is no connection, so the first node command found below
    // belongs to this round.
    commands.clear();
    ASSERT_TRUE(Connect()) << Error();
    TheBus.Disconnect();
    const sim::Bytes node = Sent(IOB_LCAN_NODE_CONFIG).at(0);
    EXPECT_EQ(std::vector<int>(node.begin() + 15, node.begin() + 31), test.supervision);
  }
}

TEST_F(GatewayLink, ObjectsAreReadAndWritten) {
  ASSERT_TRUE(gateway.power_on());
  ACC_DEV& device = *driver->device;
  std::array<std::uint8_t, 6> name{1, 1, 1, 1, 1, 1};
  // Before the start there is no connection to read over, which gives 0 bytes and an error.
  EXPECT_EQ(device.ReadSDO(0x1008, 0, name, reported), 0);
  EXPECT_EQ(Error(), "426,0,7,0");

  device.nodeOptions = 0;
  // During the start, when a slow reply is waited for.
  driver->init = [&] {
    EXPECT_EQ(device.ReadSDO(0x1008, 0, name, reported), 5);
    // The text has five characters and the buffer six. The rest is filled with zeros, so nothing
    // of the former content remains.
    EXPECT_THAT(name, ElementsAre('I', 'O', '2', '2', '4', 0));
    EXPECT_TRUE(device.WriteSdoValue(outputObject, 2, 4, 0xCAFE));
    EXPECT_EQ(board->get<std::uint32_t>(outputObject, 2), 0xCAFEu);

    // A failed read marked unreported returns 0 and leaves the bus without an error. The same read
    // marked reported sets one.
    EXPECT_EQ(device.ReadSDO(0x2222, 0, name, unreported), 0);
    EXPECT_EQ(Error(), "0,0,0,0");
    EXPECT_EQ(device.ReadSDO(0x2222, 0, name, reported), 0);
    EXPECT_EQ(Error(), "413,0,7,0");
    // Without this, the pending 413 would hide the error expected next.
    TheBus.ClearError();
    // 53 bytes are refused before the object changes hands, with an error of their own.
    EXPECT_FALSE(device.SendSDO(outputObject, 1, std::vector<std::uint8_t>(53)));
    EXPECT_EQ(Error(), "414,0,7,0");
    TheBus.ClearError();

    board->go_silent(true);
    EXPECT_EQ(device.ReadSDO(0x1008, 0, name, reported), 0);
    EXPECT_EQ(Error(), "445,1,0,7 (Carriage)");
    // The error of the last read is still pending, but the driver answers that it is ready, and
    // that decides the start.
    return initReady;
  };
  ASSERT_TRUE(Connect());
}

TEST_F(GatewayLink, SendsThePowerDownTimeOut) {
  TWFparm timeout("TWF.IOB204.PowerDownTimeout", 1, 150, 200, TWFunbound<std::int32_t>, 0, "%.0lf");
  // The parameter must exist before it is loaded, since the command takes its value from it.
  TWFparm::Load();
  ASSERT_TRUE(gateway.power_on());
  ASSERT_TRUE(Connect());
  TheBus.Gateway(1)->SetBoardModeTimeout();
  ASSERT_TRUE(Eventually([&] { return !Sent(30).empty(); }));
  const sim::Bytes command = Sent(30).front();
  // The 150 of the parameter is expected in byte 8 of the command, low byte first.
  EXPECT_THAT(std::vector(command.begin() + 4, command.begin() + 13),
              ElementsAre(3, 0, 0, 0, 150, 0, 0, 0, 0));
}

TEST_F(GatewayLink, ALateReplyIsNotTakenForTheNext) {
  ASSERT_TRUE(gateway.power_on());
  ASSERT_TRUE(Connect());
  OnCommand([isSlow = true](const auto& command, auto&) mutable {
    // The exchange is reached only for a read, so the first read is slowed and later ones are not.
    // Other commands do not use up the flag.
    if (command[0] != IOB_READ_SDO || !std::exchange(isSlow, false)) return;
    std::this_thread::sleep_for(std::chrono::milliseconds(600 * plat::real_time_patience()));
  });
  std::array<std::uint8_t, 4> value{};
  // The reply comes after the wait has ended, so this read gives 0. It arrives while a later read
  // is waiting.
  EXPECT_EQ(driver->device->ReadSDO(0x1008, 0, value, unreported), 0);
  EXPECT_TRUE(Eventually([&] { return driver->device->ReadSDO(0x1000, 0, value, unreported) != 0; }));
  // These are the bytes of object 0x1000. Had the late reply been taken, the name from 0x1008
  // would stand here.
  EXPECT_THAT(value, ElementsAre(0x91, 1, 0, 0));
}

TEST_F(GatewayLink, AStartThatFailsTellsWhy) {
  // Nothing is powered yet, and two attempts keep the start from waiting long for a gateway that
  // does not answer.
  TheBus.gatewayAttempts = 2;
  EXPECT_FALSE(Connect());
  EXPECT_EQ(Error(), "441,1,10061,0");
  TheBus.Disconnect();

  ASSERT_TRUE(gateway.power_on());
  for (const std::uint8_t code : {IOB_GET_VERSION, IOB_LCAN_NET_CONFIG, IOB_CONF_MAPPED_IN}) {
    // The first byte of the reply becomes 1 for the chosen command and 0 for the others, so the
    // start fails at exactly that step.
    OnCommand([code](const auto& command, auto& reply) { reply[0] = command[0] == code; });
    EXPECT_FALSE(Connect());
    EXPECT_EQ(Error(), "459,1,0,0") << static_cast<int>(code);
    TheBus.Disconnect();
  }
  OnCommand({});

  board->go_silent(true);
  EXPECT_FALSE(Connect());
  EXPECT_EQ(Error(), "459,1,0,0");
  TheBus.Disconnect();
  board->go_silent(false);

  // The driver reports its own failure.
  driver->init = [] { return initDeviceMismatch; };
  EXPECT_FALSE(Connect());
  // The bus keeps no error here, because the failure has gone to the application with the driver's
  // own text.
  EXPECT_EQ(Error(), "0,0,0,0");
  EXPECT_THAT(app.errors(), ElementsAre(HasSubstr("435,")));
  TheBus.Disconnect();
  driver->init = [] { return initRestartProgram; };
  EXPECT_FALSE(Connect());
  EXPECT_THAT(app.errors().back(), HasSubstr("428,")) << "a result without a text of its own";
  TheBus.Disconnect();
  driver->init = nullptr;
  // After all these failures the same bus and drivers still start.
  EXPECT_TRUE(Connect());
}

TEST_F(GatewayLink, AStartEndsThoughTheGatewayStalls) {
  // Before the many objects of a function block, each of which may fail.
  std::make_shared<IOB_FB_PID>()->Attach(1, "pid");
  ASSERT_TRUE(gateway.power_on());
  // Commands before the first IOB_FB_NEW keep the gateway running, and that one freezes it. The
  // start has to give up there with a single error.
  OnCommand([this](const auto& command, auto&) { gateway.stall(command[0] == IOB_FB_NEW); });
  EXPECT_FALSE(Connect());
  EXPECT_EQ(Error(), "459,1,0,0");
}

TEST_F(GatewayLink, AStopRequestEndsTheWaitForAGateway) {
  // With a million attempts, the stop request is what ends the wait, whether it comes before or
  // during it. A stop is not a failure, so no error is left.
  plat::Thread stopper("stopper", plat::Priority::normal, [] { TheBus.stopRequest.set(); });
  TheBus.gatewayAttempts = 1'000'000;
  EXPECT_FALSE(Connect());
  EXPECT_EQ(Error(), "0,0,0,0");
}

// What goes wrong while the machine runs.

struct Fault {
  // One way for a running connection to break, and the start of the error text that must follow.
  // The text is compared as a prefix, because its last figures can differ.
  const char* name;
  std::function<void(GatewayLink&)> happens;
  std::string error;
};

// The test framework calls this to name the parameter in its messages. Without it, the raw bytes
// of the struct would be printed.
void PrintTo(const Fault& fault, std::ostream* stream) {
  *stream << fault.name;
}

struct GatewayFault : GatewayLink, testing::WithParamInterface<Fault> {};

const Fault faults[] = {
    {"Dies", [](GatewayLink& t) { t.gateway.power_off(); }, "427,1,10"},
    {"Stalls", [](GatewayLink& t) { t.gateway.stall(true); }, "427,1,10"},
    {"SendsAnEndlessPacket",
     [](GatewayLink& t) {
       // The first two bytes give the length, low byte first, so this packet claims 65535 bytes
       // that do not come.
       t.gateway.send(sim::Bytes{0xFF, 0xFF});
     },
     "427,1,102,0"},
    {"TearsAPacket",
     [](GatewayLink& t) {
       // The gateway is stalled first, so that none of its regular packets comes along and
       // completes the torn one.
       t.gateway.stall(true);
       // The length 20 counts the bytes after the first two, so 22 should come, but only 11 do.
       t.gateway.send(sim::Bytes{20, 0, 97, 20, 0, 0, 7, 1, 0, 0, 99});
     },
     "427,1,102,0"},
    {"FallsOutOfStep",
     [](GatewayLink& t) {
       t.gateway.stall(true);
       // The length 6 matches the 8 bytes sent, but byte 3 says 200 where it should repeat the 6.
       for (int i = 0; i < 3; ++i) t.gateway.send(sim::Bytes{6, 0, 97, 200, 0, 0, 7, 1});
     },
     "427,1,102,0"},
    {"ReportsAnException",
     [](GatewayLink& t) {
       sim::Bytes failure(42);
       // Again the vector is two bytes longer than the length it states. The code in byte 2 comes
       // back as the third figure of the error.
       failure[0] = failure[3] = 40;
       failure[2] = 91;
       failure[10] = 1;
       t.gateway.send(failure);
     },
     "427,1,91,0"},
    {"LosesOurHeartbeat",
     [](GatewayLink& t) {
       sim::Bytes state(22);
       state[0] = state[3] = 20;
       state[2] = 95;
       state[10] = 1;
       t.gateway.send(state);
     },
     "427,1,95,0"},
    {"LosesANode", [](GatewayLink& t) { t.other->go_silent(true); }, "419,1,1,9 (Keypad)"},
};

TEST_P(GatewayFault, EndsTheCycleThoughAnotherErrorIsPending) {
  ASSERT_TRUE(gateway.power_on());
  ASSERT_TRUE(Connect());
  board->set(inputObject, 1, std::uint32_t{42});
  ASSERT_TRUE(CycleUntil([&] { return driver->input.Load() == 42; }));

  // An error of no consequence is pending when the fault comes. It must neither be overwritten nor
  // keep the fault from ending the cycle.
  TheBus.SetError(ACC_BUS::kindNone, 413, 0, 5);
  GetParam().happens(*this);
  // Gives the fault time to arrive behind the pending error.
  std::this_thread::sleep_for(std::chrono::milliseconds(20));
  EXPECT_EQ(Error(), "413,0,5,0");
  // The first call clears the 413. Once the fault has come up, ClearError returns false, since
  // this error cannot be cleared away while connected.
  EXPECT_TRUE(CycleUntil([&] { return !TheBus.ClearError(); }));
  EXPECT_THAT(Error(), testing::StartsWith(GetParam().error));
  // The input keeps its last value, and no further process data is accepted.
  EXPECT_EQ(driver->input.Load(), 42u);
  EXPECT_FALSE(TheBus.ReceivePDOs());
  TheBus.Disconnect();

  // And it can be started again.
  gateway.power_off();
  other->go_silent(false);
  ASSERT_TRUE(gateway.power_on());
  ASSERT_TRUE(Connect()) << Error();
  board->set(inputObject, 1, std::uint32_t{43});
  EXPECT_TRUE(CycleUntil([&] { return driver->input.Load() == 43; }));
}

INSTANTIATE_TEST_SUITE_P(Gateway, GatewayFault, testing::ValuesIn(faults),
                         [](const auto& info) { return std::string(info.param.name); });

TEST_F(GatewayLink, ALostNodeIsReportedThoughTheDetailsAreNot) {
  ASSERT_TRUE(gateway.power_on());
  ASSERT_TRUE(Connect());
  // The gateway reports the lost node but refuses to give the details, so a more general error has
  // to stand in for the one that names the node.
  OnCommand([](const auto& command, auto& reply) { reply[0] = command[0] == IOB_LCAN_GET_ERROR_DETAILS; });
  other->go_silent(true);
  EXPECT_TRUE(Eventually([&] { return TheBus.PendingError().code != 0; }));
  EXPECT_EQ(Error(), "443,1,2,0");
}

TEST_F(GatewayLink, TellsTheResetCounterOncePerConnection) {
  ASSERT_TRUE(gateway.power_on());
  for (const std::size_t connection : {1u, 2u}) {
    ASSERT_TRUE(Connect());
    const auto heartbeats = [&] { return TheBus.Gateway(1)->statistics[IOB204_GATEWAY::temperature] != 0; };
    // Zeroing the temperature and waiting for it to return proves that a new heartbeat came. Three
    // are heard, yet the log grows by one line per connection.
    for (int heard = 0; heard < 3; ++heard) {
      TheBus.Gateway(1)->statistics[IOB204_GATEWAY::temperature] = 0;
      EXPECT_TRUE(Eventually(heartbeats));
    }
    EXPECT_EQ(app.logged("ResetCounter=0").size(), connection);
    TheBus.Disconnect();
  }
}

TEST_F(GatewayLink, AMessageThatDoesNotFitIsDropped) {
  ASSERT_TRUE(gateway.power_on());
  ASSERT_TRUE(Connect());
  // A well-formed input of node 7 with the value 77. PDO 0 and PDO 9 do not belong to the driver,
  // so only number(1) can reach it.
  const auto number = [](std::uint8_t pdo) {
    return sim::Bytes{16, 0, 97, 16, 0, 0, 7, pdo, 0, 0, 77, 0, 0, 0, 0, 0, 0, 0};
  };
  gateway.send(number(0));
  gateway.send(number(9));
  gateway.send(sim::Bytes{4, 0, 92, 4, 1, 2, 4, 0, 92, 4, 1, 2, 4, 0, 92, 4, 1, 2});  // unknown
  gateway.send(sim::Bytes{5, 0, 96, 5, 0, 0, 7});  // too short for an emergency
  gateway.send(number(1));
  // The last message arrives, so the unusable ones before it have neither broken the stream nor
  // raised an error.
  EXPECT_TRUE(CycleUntil([&] { return driver->input.Load() == 77; }));
  EXPECT_EQ(Error(), "0,0,0,0");
}

TEST_F(GatewayLink, TooManyInputsLoseNoLastValue) {
  ASSERT_TRUE(gateway.power_on());
  ASSERT_TRUE(Connect());
  board->set(inputObject, 1, std::uint32_t{42});
  ASSERT_TRUE(CycleUntil([&] { return driver->input.Load() == 42; }));
  // No cycle runs in this loop, so nothing fetches the inputs and the queue overflows. Message i
  // carries 0x100 + i.
  for (int i = 0; i < 200; ++i) {
    gateway.send(
        sim::Bytes{16, 0, 97, 16, 0, 0, 7, 1, 0, 0, static_cast<std::uint8_t>(i), 1, 0, 0, 0, 0, 0, 0});
  }
  ASSERT_TRUE(Eventually([&] { return TheBus.PendingError().code != 0; }));
  EXPECT_EQ(Error(), "425," + std::to_string(198 + 7) + ",1,0");
  EXPECT_TRUE(TheBus.ClearError());
  // The newest value, 0x100 + 199 = 455, arrives although messages were lost before it.
  EXPECT_TRUE(CycleUntil([&] { return driver->input.Load() == 0x100 + 199; }));
}

// The whole automation.

TEST(GatewayAutomation, RunsTwoGatewaysAgainAndAgain) {
  const TemporaryFolder folder;
  const plat::TestClock clock({1'700'000'000, 0}, 50);
  const MachineNetwork network;
  TestApp app;
  std::array<std::shared_ptr<Board>, 2> boards;
  // A deque does not move its elements as it grows, so each gateway stays where it was made.
  std::deque<sim::Gateway> gateways;
  for (int i = 0; i < 2; ++i) {
    boards[i] = std::make_shared<Board>(7);
    gateways.emplace_back(i + 1).attach(0, boards[i]);
    ASSERT_TRUE(gateways[i].power_on());
  }

  // The automation is declared after the boards and gateways and is therefore destroyed before
  // them.
  TWFauto automation;
  automation.cyclePeriod = 1;
  for (int start = 0; start < 5; ++start) {
    // Each start gets new drivers under the same names, so Stop must have let go of the former
    // ones.
    std::array<std::shared_ptr<SwitchDriver>, 2> drivers;
    for (int i = 0; i < 2; ++i) {
      drivers[i] = std::make_shared<SwitchDriver>("Board " + std::to_string(i),
                                                  "tarn_iob:" + std::to_string(i + 1) + "->can0:7");
      drivers[i]->Bind();
      automation.AddDriver(drivers[i]);
    }
    ASSERT_TRUE(automation.Start()) << start;
    for (const std::uint8_t on : {1, 0}) {
      for (int i = 0; i < 2; ++i) {
        boards[i]->set(inputObject, 1, std::uint32_t{on});
        drivers[i]->out = on;
        EXPECT_TRUE(Eventually([&] { return drivers[i]->in == on; }));
        EXPECT_TRUE(Eventually([&] { return boards[i]->get<std::uint32_t>(outputObject, 1) == on; }));
      }
    }
    if (start == 3) {
      // Losing the second gateway ends the whole run, and the error names gateway 2. It is
      // switched on again so that the last start can succeed.
      gateways[1].power_off();
      EXPECT_TRUE(Eventually([&] { return !automation.IsRunning(); }));
      EXPECT_THAT(app.errors(), ElementsAre(HasSubstr("427,2,10")));
      ASSERT_TRUE(gateways[1].power_on());
    }
    automation.Stop();
    // The driver outlives the run, and a write after Stop must fail and not reach a closed
    // connection.
    EXPECT_FALSE(drivers[0]->WriteSdo(outputObject, 1, 4, 1));
  }
  EXPECT_EQ(app.errors().size(), 1u);
}

// Firmware

TEST_F(GatewayLink, UpdatesAGatewayWhoseFirmwareDiffers) {
  struct Machine : TWFauto {
    void SetProgressText(std::string_view text) override { texts.emplace_back(text); }
    std::vector<std::string> texts;
  } machine;
  // The CPU has version 130 and the package 120. It is installed all the same, because any
  // difference counts, not just a newer version.
  folder.write("Updates/IOB204M-0120.mhx", Package(20));
  folder.write("Updates/IOB204C-1234.mhx", Package(25));
  gateway.set_versions({.cpu = 130, .can = 11110});
  std::vector<std::string> taken;
  gateway.on_firmware([&](const sim::Firmware& firmware) {
    taken.push_back(firmware.records);
    const bool isCpu = firmware.kind == sim::Firmware::Kind::cpu;
    // Only the part just updated changes its version. The CAN part keeps 11110 after the first
    // transfer and so still needs its own package.
    gateway.set_versions({.cpu = 120, .can = isCpu ? 11110 : 1234567});
    return true;
  });
  ASSERT_TRUE(gateway.power_on());
  ASSERT_TRUE(Connect()) << Error();
  ASSERT_EQ(taken.size(), 2u);
  // Line ends are sent as carriage return and line feed, and the byte 0xE9 stays as it was.
  EXPECT_EQ(taken[0].substr(0, 17), "S30900001001\xE9\r\nS3");
  EXPECT_EQ(std::ranges::count(taken[0], '\n'), 20);
  EXPECT_EQ(std::ranges::count(taken[1], '\n'), 25);
  // Only the texts of the CPU update are compared. Its 20 records go in blocks of 9, 9 and 2,
  // hence 45, 90 and 100 percent.
  machine.texts.resize(5);
  EXPECT_THAT(machine.texts, ElementsAre("Updating IOB204[1] CPU...", "Updating IOB204[1] CPU... 45%",
                                         "Updating IOB204[1] CPU... 90%", "Updating IOB204[1] CPU... 100%",
                                         "IOB204[1] CPU updated. Restarting..."));
  EXPECT_THAT(app.Versions(), Contains("FieldBus: IOB204 V120.1234567"));
}

TEST_F(GatewayLink, AnUpdateThatDoesNotHelpEnds) {
  folder.write("Updates/IOB204M-0120.mhx", Package(20));
  gateway.set_versions({.cpu = 130});
  int transfers = 0;
  // Each transfer is accepted but the version stays at 130. After the third the start gives up, so
  // a package that does not help causes no endless loop.
  gateway.on_firmware([&](const sim::Firmware&) { return ++transfers > 0; });
  ASSERT_TRUE(gateway.power_on());
  EXPECT_FALSE(Connect());
  EXPECT_EQ(transfers, 3);
  EXPECT_EQ(Error(), "459,1,0,0");
}

TEST_F(GatewayLink, APackageThatCannotBeSentResetsNothing) {
  // The end record is an S9 and not an S7, so the package is turned down before the gateway is
  // reset and the start goes on with the old firmware.
  folder.write("Updates/IOB204M-0120.mhx", Package(20, "S9030000FC"));
  gateway.set_versions({.cpu = 130});
  ASSERT_TRUE(gateway.power_on());
  EXPECT_TRUE(Connect()) << Error();
  EXPECT_THAT(Sent(IOB_RESET_BOARD), IsEmpty());
}

TEST_F(GatewayLink, AGatewayThatRefusesAPackageRunsOnWithItsOwn) {
  folder.write("Updates/IOB204M-0120.mhx", Package(20));
  gateway.set_versions({.cpu = 130});
  gateway.refuse_firmware(true);
  ASSERT_TRUE(gateway.power_on());
  // The refusal is remembered beyond the first connection, as the second start logs nothing more.
  for (int start = 0; start < 2; ++start) {
    EXPECT_TRUE(Connect()) << Error();
    TheBus.Disconnect();
  }
  EXPECT_EQ(app.logged("keeps its firmware").size(), 1u);
}

TEST_F(GatewayLink, ABootloaderAloneNeedsAPackage) {
  gateway.erase_firmware();
  ASSERT_TRUE(gateway.power_on());
  EXPECT_FALSE(Connect());
  EXPECT_EQ(Error(), "459,1,0,0");
  TheBus.Disconnect();

  // With a package in the folder, the bootloader can be given a firmware, and the same start that
  // failed before succeeds.
  folder.write("Updates/IOB204M-0120.mhx", Package(3));
  EXPECT_TRUE(Connect()) << Error();
}

TEST_F(GatewayLink, ABoardIsUpdatedOncePerPackage) {
  folder.write("Updates/IOB224-0200.mhx", Package(12));
  sim::Firmware taken;
  bool accepts = false;
  gateway.on_firmware([&](const sim::Firmware& firmware) {
    taken = firmware;
    return accepts;
  });
  // The driver states version 100 at each start, and the package is 200. Its own record of the
  // version would therefore ask for the update again and again.
  driver->init = [&] { return driver->device->UpgradeFirmware(100, ACC_DEV::Packages::newer); };
  ASSERT_TRUE(gateway.power_on());
  EXPECT_FALSE(Connect());
  EXPECT_THAT(app.errors(), ElementsAre(HasSubstr("430,")));

  ASSERT_TRUE(gateway.power_on());
  accepts = true;
  EXPECT_FALSE(Connect());
  // An accepted update also ends the start, this time with an error of the bus and not one of the
  // driver.
  EXPECT_EQ(Error(), "400,0,7,0");
  EXPECT_EQ(taken.kind, sim::Firmware::Kind::node);
  EXPECT_EQ(taken.node, 7);
  // The board reports what it did before; it is not asked again, whatever the operator chose.
  TheBus.recovery = true;
  EXPECT_TRUE(Connect()) << Error();
}

TEST_F(GatewayLink, APackageThatIsRefusedAsAWholeEndsNoStart) {
  folder.write("Updates/IOB224-0200.mhx", Package(12));
  driver->init = [&] { return driver->device->UpgradeFirmware(100, ACC_DEV::Packages::newer); };
  gateway.refuse_firmware(true);
  ASSERT_TRUE(gateway.power_on());
  EXPECT_FALSE(Connect());
  EXPECT_EQ(Error(), "400,0,7,0");
  // After the refusal, the package is not offered again, so both starts go through and no error
  // reaches the operator.
  for (int start = 0; start < 2; ++start) {
    EXPECT_TRUE(Connect()) << Error();
    TheBus.Disconnect();
  }
  EXPECT_THAT(app.errors(), IsEmpty());
}

TEST_F(GatewayLink, ASilentNodeIsBroughtBackWhenAskedFor) {
  folder.write("Updates/IOB224-0200.mhx", Package(12));
  TheBus.SetGatewayNodes(1, 0, {0, 7});
  board->go_silent(true);
  gateway.on_firmware([&](const sim::Firmware&) {
    board->go_silent(false);
    return true;
  });
  ASSERT_TRUE(gateway.power_on());
  TheBus.recovery = true;
  EXPECT_FALSE(Connect());
  EXPECT_EQ(Error(), "400,0,7,0");
  // The request for recovery is used up by the attempt, and the next start is an ordinary one.
  EXPECT_FALSE(TheBus.recovery);
  EXPECT_TRUE(Connect()) << Error();
}

TEST(GatewayFirmware, EndsInsideABlock) {
  const TemporaryFolder folder;
  struct Case {
    int lines;
    std::vector<int> firstBlocks;
    int last;
  };
  // The first byte of a block is its number of records. The size is chosen so that the last block
  // is not full: 20 records in tens would fill it, so they go as 9, 9 and 2. As 2520 divides by
  // every size up to 10, its first block has 9 and the others 10, which leaves 1.
  for (const Case& test : {Case{1, {1}, 1}, Case{20, {9, 9}, 2}, Case{25, {10, 10}, 5}, Case{90, {8, 8}, 2},
                           Case{2520, {9, 10}, 1}}) {
    folder.write("a.mhx", Package(test.lines));
    const auto firmware = IOB204_FIRMWARE::Load("a.mhx", 0);
    ASSERT_TRUE(firmware) << test.lines;
    for (std::size_t i = 0; i < test.firstBlocks.size(); ++i) {
      EXPECT_EQ(firmware->Blocks()[i].front(), test.firstBlocks[i]) << test.lines;
    }
    EXPECT_EQ(firmware->Blocks().back().front(), test.last) << test.lines;
  }
  for (const std::string& content :
       {std::string(), std::string("S1\n"), "S1" + std::string(260, '0') + "\nS7\n", [] {
          std::string lines;
          for (int i = 0; i < 11; ++i) lines += "S1" + std::string(200, '0') + "\n";
          return lines + "S7\n";
        }()}) {
    folder.write("a.mhx", content);
    EXPECT_FALSE(IOB204_FIRMWARE::Load("a.mhx", 0)) << content.size();
  }
  // A missing file gives an empty result, just like a bad one.
  EXPECT_FALSE(IOB204_FIRMWARE::Load("missing.mhx", 0));
}
