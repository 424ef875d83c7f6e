/*
 * Talks to a simulated gateway over its two TCP connections as a machine's program would and
 * checks what reaches the nodes behind it. Peer opens both: commands go out as 64-byte blocks that
 * are normally answered by a block of the same size, while process data, emergencies and other
 * notices come unasked in packets on the second. GatewayTest powers on one gateway with boards 7
 * and 8; tests that need other devices build a second one. The usual order is configure, which
 * brings up the line and asks for a node's process data, then command 4, which starts the nodes.
 * Effects that no reply confirms are awaited with Eventually.
 */
#include "simulation/bus/gateway.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <chrono>
#include <memory>
#include <string>
#include <thread>
#include <vector>

#include "platform/clock.h"
#include "platform/settings.h"
#include "simulation/bus/connection.h"
#include "simulation/bus/pace.h"
#include "simulation/bus/wire.h"
#include "simulation/devices/boards/io_board.h"
#include "simulation/devices/drives/lxm32_drive.h"
#include "support/eventually.h"
#include "support/machine_network.h"

using sim::Bytes;
using sim::get;
using sim::put;
using testing::ElementsAre;

namespace {

constexpr int plenty_ms = 60'000;

/// A board with 16 inputs in its first process data and 16 outputs back.
struct Board : sim::Node {
  // The program may only read the input 0x6100 but can write the output 0x6300;
  // ReadsAndWritesObjects relies on that difference. The gateway goes by the identifiers 0x180 and
  // 0x200 to know these as first process data.
  explicit Board(int id) : Node(id) {
    define(0x1008, 0, sim::to_bytes("IO224"), Access::read_only);
    define(0x6100, 1, sim::to_bytes(std::uint16_t{0}), Access::read_only);
    define(0x6300, 1, sim::to_bytes(std::uint16_t{0}));
    map_sent(1, 0x180, {{0x6100, 1, 16}});
    map_received(1, 0x200, {{0x6300, 1, 16}});
  }
};

/// The machine's program, as a gateway sees it.
class Peer {
 public:
  explicit Peer(const sim::Gateway& gateway) {
    const auto connect = [&](plat::TcpSocket& socket, int port) {
      const auto endpoint = plat::Endpoint::parse(gateway.address(), plat::host_port(port));
      socket.set_receive_timeout(plenty_ms);
      return socket.connect(*endpoint, plenty_ms);
    };
    // A failed connect is only recorded, because some tests want this connection refused while the
    // other one works.
    command_error = connect(commands, 50000);
    process_error = connect(process_data, 50001);
  }

  // The code fills bytes 0 to 3 and the payload, at most 60 bytes, starts at 4; the rest stays
  // zero. The next block to arrive is taken as the reply, so one left unread would pass for the
  // answer to the following command. Empty means that no whole reply came before the time ran out
  // or the connection ended.
  Bytes command(std::uint32_t code, std::initializer_list<std::uint8_t> payload = {}) {
    Bytes block(64);
    put(block, 0, code);
    std::copy(payload.begin(), payload.end(), block.begin() + 4);
    sim::send_all(commands, block);
    Bytes reply(64);
    return sim::receive_all(commands, reply) ? reply : Bytes{};
  }
  bool done(std::uint32_t code, std::initializer_list<std::uint8_t> payload = {}) {
    const Bytes reply = command(code, payload);
    return !reply.empty() && reply[0] == 0;
  }

  /// The next message with that code; others are skipped.
  Bytes message(std::uint8_t code) {
    // A packet is two bytes of length, low byte first, and then its messages, each with its code
    // in byte 0 and its own size in byte 1: 3, 0, 200, 3, 9 holds one message, 200, 3, 9. The rest
    // of a packet waits in packet_ for the next call, but skipped messages are gone, so ask for
    // them in the order in which they come. Empty means that time ran out or the connection ended.
    while (true) {
      while (!packet_.empty()) {
        const std::size_t size = packet_[1];
        Bytes found(packet_.begin(), packet_.begin() + static_cast<std::ptrdiff_t>(size));
        packet_.erase(packet_.begin(), packet_.begin() + static_cast<std::ptrdiff_t>(size));
        if (found[0] == code) return found;
      }
      Bytes length(2);
      if (!sim::receive_all(process_data, length)) return {};
      packet_.resize(get<std::uint16_t>(length, 0));
      if (!sim::receive_all(process_data, packet_)) return {};
    }
  }

  // The value always travels as eight bytes after eight of header, however few the node maps.
  // Nothing answers, so the effect has to be awaited.
  void write_process_data(std::uint8_t line, std::uint8_t node, std::uint8_t number, std::uint64_t value) {
    Bytes record{0x62, 0x0e, line, node, number, 8, 0, 0};
    const Bytes data = sim::to_bytes(value);
    record.insert(record.end(), data.begin(), data.end());
    sim::send_all(process_data, record);
  }

  /// Line 0 at 500 kbit/s, `node` guarded with a life time of 40 ms, its first process data wanted.
  void configure(std::uint8_t node) {
    EXPECT_TRUE(done(5, {0, 3}));
    EXPECT_TRUE(done(15, {1, 0, 0xf4, 1, 0xf4, 1}));
    // The 40 ms are the guard time of 10 ms times the factor 4 at the end.
    EXPECT_TRUE(done(1, {0, node, 1, 14, 0x88, 0x80, 0x80, 0x80, 0x80, 0x80, 0x80, 0x81, 10, 0, 0, 0, 4}));
    EXPECT_TRUE(done(6));
    // Command 6 is answered before the nodes are up, so the state in byte 1 is polled until it is
    // 3.
    EXPECT_TRUE(Eventually([&] { return command(7)[1] == 3; }));
    EXPECT_TRUE(done(10, {1, 1, 0, node, 1, 0, 14, 0, 0, 0}));
  }

  int command_error = 0;
  int process_error = 0;
  plat::TcpSocket commands;
  plat::TcpSocket process_data;

 private:
  Bytes packet_;
};

// Members are built in the order of their declaration: the network stands before the gateway and
// outlives it, and the boards exist when the constructor's body attaches them.
struct GatewayTest : testing::Test {
  GatewayTest() {
    gateway.attach(0, board);
    gateway.attach(0, other);
  }
  // A fatal assertion cannot be used in a constructor; here its failure also keeps the test's body
  // from running.
  void SetUp() override { ASSERT_TRUE(gateway.power_on()); }

  MachineNetwork network;
  sim::Gateway gateway{3};
  std::shared_ptr<Board> board = std::make_shared<Board>(7);
  std::shared_ptr<Board> other = std::make_shared<Board>(8);
};

}  // namespace

TEST_F(GatewayTest, BringsNodesToLifeAndCarriesTheirProcessDataBothWays) {
  Peer peer(gateway);
  peer.configure(7);
  // Written before the nodes take process data; it counts once they do.
  peer.write_process_data(0, 7, 1, 0x1234);
  board->set(0x6100, 1, std::uint16_t{0x0081});
  EXPECT_TRUE(peer.done(4));

  const Bytes first = peer.message(97);
  // Eight bytes of header with the line at 3, the node at 4 and the number at 5, then the 16
  // mapped bits widened to eight bytes, then four more that are not compared.
  ASSERT_EQ(first.size(), 20u);
  EXPECT_THAT(std::vector(first.begin(), first.begin() + 16),
              ElementsAre(97, 20, 0, 0, 7, 1, 0, 0, 0x81, 0, 0, 0, 0, 0, 0, 0));
  EXPECT_TRUE(Eventually([&] { return board->get<std::uint16_t>(0x6300, 1) == 0x1234; }));

  board->set(0x6100, 1, std::uint16_t{2});
  other->set(0x6100, 1, std::uint16_t{2});  // nobody asked for it
  EXPECT_EQ(get<std::uint64_t>(peer.message(97), 8), 2u);
  board->raise({.code = 0x8110, .error_register = 0x11, .data = {1, 2, 3, 4, 5}});
  // The error code 0x8110 lies low byte first at 10, the error register at 12 and the five data
  // bytes after it, which makes 18.
  EXPECT_THAT(peer.message(96), ElementsAre(96, 18, 0, 0, 7, 0, 0, 0, 0, 0, 0x10, 0x81, 0x11, 1, 2, 3, 4, 5));

  EXPECT_TRUE(peer.done(25, {2}));
  EXPECT_EQ(board->state(), sim::NodeState::pre_operational);
}

TEST_F(GatewayTest, KnowsProcessDataByTheirIdentifiers) {
  // The node's sixth have the identifiers of the first; its first have one that no gateway knows.
  board->define(0x6100, 2, sim::to_bytes(std::uint16_t{0x66}));
  board->define(0x6300, 2, sim::to_bytes(std::uint16_t{0}));
  board->map_sent(1, 0x100, {{0x6100, 1, 16}});
  board->map_received(1, 0x140, {{0x6300, 1, 16}});
  board->map_sent(6, 0x180, {{0x6100, 2, 16}});
  board->map_received(6, 0x200, {{0x6300, 2, 16}});
  Peer peer(gateway);
  peer.configure(7);
  EXPECT_TRUE(peer.done(4));

  const Bytes first = peer.message(97);
  // Number 1 is told although the node sends this as its sixth: the identifier 0x180 decides. The
  // value 0x66 comes from sub-index 2, which only the sixth maps.
  EXPECT_EQ(first.at(5), 1);
  EXPECT_EQ(get<std::uint64_t>(first, 8), 0x66u);
  peer.write_process_data(0, 7, 1, 0x1234);
  EXPECT_TRUE(Eventually([&] { return board->get<std::uint16_t>(0x6300, 2) == 0x1234; }));
  EXPECT_EQ(board->get<std::uint16_t>(0x6300, 1), 0);
}

TEST_F(GatewayTest, MovesADriveAndSwitchesOutputs) {
  const plat::TestClock fast({}, 20);
  const auto drive = std::make_shared<sim::Lxm32Drive>(11);
  using Module = sim::IoBoard::Module;
  const auto io = std::make_shared<sim::IoBoard>(1, std::vector{Module::digital_inputs, Module::mixed});
  sim::Gateway second(4);
  second.attach(0, drive);
  second.attach(0, io);
  ASSERT_TRUE(second.power_on());

  Peer peer(second);
  peer.configure(11);
  // This adds node 1 to what configure asked for, and both its first and second process data are
  // awaited below.
  EXPECT_TRUE(peer.done(10, {2, 1, 0, 1, 255, 0, 14}));
  EXPECT_TRUE(peer.done(2, {0, 11, 0x60, 0x60, 0, 1, 0, 0, 1}));  // positioning
  EXPECT_TRUE(peer.done(4));
  const std::int32_t target = drive->get<std::int32_t>(0x6064) + 300'000;
  // Target in the lower half, 600 in the upper. The cast to unsigned keeps the sign of a negative
  // target out of the upper half.
  peer.write_process_data(0, 11, 2, static_cast<std::uint32_t>(target) | std::uint64_t{600} << 32);
  // A drive takes a new set-point when bit 4 of its control word rises, so 0x000f, which enables
  // it with that bit off, has to go before 0x003f.
  peer.write_process_data(0, 11, 4, 0x000f);
  peer.write_process_data(0, 11, 4, 0x003f);
  // The first value of that process data object with all these bits.
  const auto await = [&](int node, int number, std::uint64_t bits) {
    while (true) {
      const Bytes message = peer.message(97);
      // Zero has none of the wanted bits, so silence fails the caller's expectation instead of
      // looping on.
      if (message.empty()) return std::uint64_t{0};
      const auto value = get<std::uint64_t>(message, 8);
      if (message[4] == node && message[5] == number && (value & bits) == bits) return value;
    }
  };
  const std::uint64_t status = await(11, 1, 0x1400);  // set-point acknowledged, target reached
  EXPECT_EQ(static_cast<std::int32_t>(status >> 32), target);

  // Input 16 is bit 15, hence 0x8000. Below, the analog value -2 appears as 0xfffe in bits 32 to
  // 47.
  io->set_input(1, 16, true);
  EXPECT_EQ(await(1, 1, 0x8000), 0x8000u);
  io->set_analog_input(2, 1, -2);
  EXPECT_EQ(await(1, 2, 0xfffe'0000'0000), 0xfffe'0000'0000u);
  // Bit 2 is output 3, and the 5 in bits 32 to 47 is the analog output.
  peer.write_process_data(0, 1, 2, 0x0005'0000'0004);
  EXPECT_TRUE(Eventually([&] { return io->output(2, 3) && io->analog_output(2, 1) == 5; }));
  EXPECT_FALSE(io->output(2, 1));
}

TEST_F(GatewayTest, ReadsAndWritesObjects) {
  Peer peer(gateway);
  peer.configure(7);
  // Line, node, index 0x1008 low byte first, sub-index, and room for 17 bytes. The reply has the
  // length, 5, in byte 1 and the text from byte 4.
  const Bytes name = peer.command(3, {0, 7, 0x08, 0x10, 0, 17});
  EXPECT_THAT(std::vector(name.begin(), name.begin() + 10),
              ElementsAre(0, 5, 0, 0, 'I', 'O', '2', '2', '4', 0));

  // As in a read, but the length, 2, and two zeros precede the data: 0xcd, 0xab is 0xabcd.
  EXPECT_TRUE(peer.done(2, {0, 7, 0x00, 0x63, 1, 2, 0, 0, 0xcd, 0xab}));
  EXPECT_EQ(board->get<std::uint16_t>(0x6300, 1), 0xabcd);
  // Refused by the node: no failure of the line.
  EXPECT_FALSE(peer.done(2, {0, 7, 0x00, 0x61, 1, 2, 0, 0, 1, 0}));
  EXPECT_FALSE(peer.done(3, {0, 7, 0x99, 0x99, 0, 4}));
  EXPECT_EQ(get<std::uint32_t>(peer.command(7), 4), 0u);

  // Unlike a refusal, a node that does not answer shows as an error of the line, and the details
  // name the node in byte 16.
  board->go_silent(true);
  EXPECT_FALSE(peer.done(3, {0, 7, 0x08, 0x10, 0, 17}));
  EXPECT_EQ(get<std::uint32_t>(peer.command(7), 4), 0x20u);
  const Bytes details = peer.command(8, {0});
  EXPECT_EQ(get<std::uint32_t>(details, 8), 0x400u);
  EXPECT_EQ(details[16], 7);
}

TEST_F(GatewayTest, HeartbeatBlocksAreNotAnswered) {
  Peer peer(gateway);
  Bytes heartbeat(64);
  heartbeat[0] = 13;
  sim::send_all(peer.commands, heartbeat);
  sim::send_all(peer.commands, heartbeat);
  gateway.set_versions({123, 456});
  // Had a heartbeat been answered, its reply would be read here. The versions just set do not show
  // to a program that is already connected.
  EXPECT_EQ(get<std::int32_t>(peer.command(0), 4), 9999);
  // The gateway sends this one by itself to a program that has connected.
  EXPECT_EQ(peer.message(91).size(), 60u);
}

TEST_F(GatewayTest, TakesItsNodesDownWhenTheProgramFallsSilent) {
  plat::TestClock clock;
  Peer peer(gateway);
  const auto say_alive = [&](std::uint8_t flags) {
    Bytes heartbeat(64);
    heartbeat[0] = 13;
    put(heartbeat, 4, 50);  // ms
    heartbeat[8] = flags;
    sim::send_all(peer.commands, heartbeat);
    EXPECT_TRUE(peer.done(0));  // it has been heard
  };
  // The simulated time goes in small steps with as much real time between them, so that the
  // gateway can act on each step.
  const auto pass = [&](int ms) {
    for (; ms > 0; ms -= 5) {
      clock.advance_ms(5);
      std::this_thread::sleep_for(std::chrono::milliseconds(5));
    }
  };
  peer.configure(7);
  EXPECT_TRUE(peer.done(4));
  pass(200);
  // Twenty ms between heartbeats stay within the 50 that each one promises. The 200 ms before,
  // without any heartbeat, did no harm.
  for (int i = 0; i < 10; ++i, pass(20)) say_alive(33);
  say_alive(0);
  pass(200);
  EXPECT_EQ(board->state(), sim::NodeState::operational) << "nobody promised another";

  say_alive(33);
  std::this_thread::sleep_for(std::chrono::milliseconds(200));
  EXPECT_EQ(board->state(), sim::NodeState::operational) << "the program's time stood still";
  // Only now does the simulated time run past the promised 50 ms, 5 ms with each look.
  EXPECT_TRUE(Eventually([&] {
    clock.advance_ms(5);
    return board->state() == sim::NodeState::pre_operational;
  }));
  EXPECT_EQ(peer.message(95).at(8), 1);
}

TEST_F(GatewayTest, WaitsForNodesThatBoot) {
  const sim::PaceOverride pace({.boot = 8000});
  const auto slow = std::make_shared<Board>(9);
  sim::Gateway second(4);
  second.attach(0, slow);
  ASSERT_TRUE(second.power_on());
  Peer peer(second);
  EXPECT_TRUE(peer.done(5, {0, 3}));
  EXPECT_TRUE(peer.done(15, {1, 0, 0xf4, 1, 0xf4, 1}));
  EXPECT_FALSE(peer.done(3, {0, 9, 0x08, 0x10, 0, 17})) << "it boots";
  EXPECT_TRUE(peer.done(1, {0, 9, 1, 14}));
  EXPECT_TRUE(peer.done(6));
  // The slow boot makes the waiting state, 2, visible before it becomes 3.
  EXPECT_EQ(peer.command(7)[1], 2);
  EXPECT_TRUE(Eventually([&] { return peer.command(7)[1] == 3; }));
  EXPECT_TRUE(peer.done(3, {0, 9, 0x08, 0x10, 0, 17}));
}

TEST_F(GatewayTest, TellsOfALostNodeAndOfOneThatRestarted) {
  plat::TestClock clock;
  Peer peer(gateway);
  peer.configure(7);
  EXPECT_TRUE(peer.done(4));

  struct Case {
    std::function<void()> happens;
    std::uint32_t level3;
  };
  // The silence comes last because nothing in the loop ends it.
  for (const Case& test : {Case{[&] { board->command(sim::NodeCommand::reset_node); }, 0x200},
                           Case{[&] { board->go_silent(true); }, 0x40}}) {
    test.happens();
    // Both cases give the same 0x20 here; only the details at byte 12 tell a restart, 0x200, from
    // a loss, 0x40.
    EXPECT_TRUE(clock.advance_until([&] { return get<std::uint32_t>(peer.command(7), 4) == 0x20; }));
    EXPECT_EQ(get<std::uint32_t>(peer.message(94), 12), 0x20u);
    const Bytes details = peer.command(8, {0});
    EXPECT_EQ(get<std::uint32_t>(details, 4), 1002u);
    EXPECT_EQ(get<std::uint32_t>(details, 12), test.level3);
    EXPECT_EQ(details[16], 7);
  }
}

TEST_F(GatewayTest, FailsOnDemand) {
  auto peer = std::make_unique<Peer>(gateway);
  // The comparison gives 1 for command 6, a failure, and 0 for others.
  gateway.on_command([](const auto& command, auto& reply) { reply[0] = command[0] == 6; });
  EXPECT_FALSE(peer->done(6));
  EXPECT_TRUE(peer->done(4));

  // A whole packet, length included. It gets through although the gateway is stalled, which holds
  // back only the replies to commands.
  const Bytes nonsense{3, 0, 200, 3, 9};
  gateway.stall(true);
  gateway.send(nonsense);
  EXPECT_EQ(peer->message(200), (Bytes{200, 3, 9}));
  peer->commands.set_receive_timeout(50);
  EXPECT_FALSE(peer->done(4));
  gateway.stall(false);
  peer->commands.set_receive_timeout(plenty_ms);
  // The reply held back still comes once the stall ends. It has to be taken here, or the next
  // command would read it as its own.
  Bytes late(64);
  EXPECT_TRUE(sim::receive_all(peer->commands, late));

  gateway.power_off();
  EXPECT_EQ(peer->command(4), Bytes{});
  EXPECT_EQ(peer->message(200), Bytes{});
  EXPECT_NE(Peer(gateway).command_error, 0);
  ASSERT_TRUE(gateway.power_on());
  EXPECT_EQ(Peer(gateway).command_error, 0);
}

TEST_F(GatewayTest, FunctionBlocksWorkBetweenTheNodes) {
  Peer peer(gateway);
  peer.configure(7);
  EXPECT_EQ(peer.command(18, {1})[1], 1);  // a selector
  const auto write_word = [&](std::uint16_t index, std::uint32_t word) {
    const Bytes bytes = sim::to_bytes(word);
    return peer.done(2, {5, 1, static_cast<std::uint8_t>(index), static_cast<std::uint8_t>(index >> 8), 1, 4,
                         0, 0, bytes[0], bytes[1], bytes[2], bytes[3]});
  };
  // Its first value is the signed input of node 7; its result goes into the upper byte of node 8's outputs.
  EXPECT_TRUE(write_word(0xf101, 0x8030'0000 | (7 - 1) * 16));
  EXPECT_TRUE(write_word(0xf102, 0x8530'0002));
  EXPECT_TRUE(peer.done(26, {1, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0x08, 0xc5, (8 - 1) * 16, 0x40, 0x08, 0xc0}));
  EXPECT_TRUE(peer.done(10, {2, 1, 5, 1, 255, 1, 14, 0, 0, 0}));
  EXPECT_TRUE(peer.done(4));
  peer.write_process_data(0, 8, 1, 0x1122);
  peer.write_process_data(5, 1, 1, std::uint64_t{5} << 32);  // index 0, offset 5

  board->set(0x6100, 1, std::int16_t{-3});
  // The block adds the offset to the input, -3 + 5 = 2, and this replaces the upper byte 0x11 of
  // the 0x1122 that the program wrote; the lower 0x22 stays.
  EXPECT_TRUE(Eventually([&] { return other->get<std::uint16_t>(0x6300, 1) == 0x0222; }));
  Bytes results;
  // Byte 3 is the line. Results from before the input changed are passed over.
  do {
    results = peer.message(97);
  } while (results[3] != 5 || get<std::uint64_t>(results, 8) != 2);
  EXPECT_EQ(results.size(), 40u);
  EXPECT_EQ(results[6], 1);
}

namespace {

/// Sends `lines` as the firmware of the gateway's processor, in blocks of ten. True when it was taken.
bool send_firmware(Peer& peer, const std::vector<std::string>& lines, std::uint32_t checksum_error = 0) {
  const auto exchange = [&](Bytes block, std::size_t answer_size) {
    sim::send_all(peer.process_data, block);
    Bytes answer(answer_size);
    // Zeros in place of a missing answer keep the look at byte 0 valid and count as a no.
    return sim::receive_all(peer.process_data, answer) ? answer : Bytes(answer_size);
  };
  Bytes opening(64);
  put<std::uint32_t>(opening, 0, 14);
  put(opening, 4, static_cast<std::uint32_t>(lines.size()));
  if (exchange(opening, 64)[0] != 1) return false;

  std::uint32_t checksum = checksum_error;
  for (std::size_t begin = 0; begin < lines.size(); begin += 10) {
    const std::size_t count = std::min<std::size_t>(10, lines.size() - begin);
    Bytes block{static_cast<std::uint8_t>(count)};
    for (std::size_t i = begin; i < begin + count; ++i)
      block.insert(block.end(), lines[i].begin(), lines[i].end());
    checksum += block[0];
    for (std::size_t i = 1; i < block.size(); ++i) {
      // Bytes of the lines count as signed, so 0xE9 adds -23; the unsigned sum wraps. The count in
      // byte 0 is added as it is.
      checksum += static_cast<std::uint32_t>(static_cast<std::int8_t>(block[i]));
    }
    Bytes echo = exchange(block, block.size());
    // The echo has its first byte changed: 10 while more follows, 0xfe for the last block.
    // Thirteen lines go as 10 and 3, answered with 10 and 0xfe.
    EXPECT_EQ(echo[0], begin + 10 < lines.size() ? 10 : 0xfe);
    echo[0] = block[0];
    EXPECT_EQ(echo, block);
  }
  Bytes closing(64);
  put<std::uint32_t>(closing, 0, 37);
  put(closing, 4, checksum);
  return exchange(closing, 64)[0] == 1;
}

}  // namespace

TEST_F(GatewayTest, TakesFirmwareInItsBootLoader) {
  std::vector<std::string> lines(12, "S315\xE9\r\n");
  lines.push_back("S705\r\n");
  std::string received;
  gateway.on_firmware([&](const sim::Firmware& firmware) {
    received = firmware.records;
    gateway.set_versions({7001, 9999});
    return true;
  });
  {
    Peer peer(gateway);
    EXPECT_FALSE(peer.message(91).empty());
    EXPECT_TRUE(peer.done(16, {0xef, 0xff, 0xff, 0xff}));
    // No such message is expected: this reads until the gateway closes the connection, so that the
    // next Peer meets the boot loader.
    EXPECT_EQ(peer.message(200), Bytes{});
  }
  gateway.refuse_firmware(true);
  Peer refused(gateway);
  EXPECT_NE(refused.command_error, 0);
  EXPECT_FALSE(send_firmware(refused, lines));

  gateway.refuse_firmware(false);
  {
    Peer peer(gateway);
    EXPECT_TRUE(peer.done(16, {0xef, 0xff, 0xff, 0xff})) << "it runs on with what it has";
    EXPECT_EQ(peer.message(200), Bytes{});
  }
  Peer damaged(gateway);
  EXPECT_FALSE(send_firmware(damaged, lines, 1));
  // With a wrong checksum the handler is not even called.
  EXPECT_EQ(received, "");

  Peer last(gateway);
  // After the damaged transfer the gateway is still in its boot loader, without another command
  // 16; after the refusal above it ran on.
  EXPECT_NE(last.command_error, 0);
  EXPECT_TRUE(send_firmware(last, lines));
  EXPECT_EQ(received.size(), 12 * lines[0].size() + lines[12].size());
  EXPECT_EQ(get<std::int32_t>(Peer(gateway).command(0), 4), 7001);
}
