/*
 * Drives simulated CANopen nodes over a CAN port and compares their answers frame by frame,
 * written as identifier, # and hexadecimal data. The test plays the master: it sends a frame, and
 * the node's own thread answers through the bus. Frames are read strictly in order, so an
 * unexpected one shows up as a wrong answer to the next question. Many steps rely on the state or
 * values that earlier steps left in the node, so their order matters.
 */
#include "simulation/bus/can_node.h"

#include <gmock/gmock.h>

#include <atomic>
#include <chrono>
#include <string>
#include <vector>

#include "platform/clock.h"
#include "simulation/bus/pace.h"
#include "support/eventually.h"
#include "support/peers/can_recorder.h"

using sim::NodeState;
using testing::ElementsAre;
using testing::UnorderedElementsAre;

namespace {

// An upper bound that only a failing test waits out, since next() returns as soon as a frame
// arrives.
constexpr int patience_ms = 60'000;

/// Tells how far the thread that it lives on has come.
class WatchedNode : public sim::Node {
 public:
  using Node::Node;

  /// Returns when all that was on its way has been dealt with.
  void settle() {
    const int before = runs_;
    // The run under way when the count was read may have missed the latest frames. The second one
    // to finish must have begun afterwards.
    EXPECT_TRUE(Eventually([&] { return runs_ >= before + 2; }));
  }

 private:
  void work() override { ++runs_; }

  // Atomic because the node's thread counts while the test's thread reads.
  std::atomic<int> runs_ = 0;
};

/// Node 5 on a bus where the test is the master.
class CanNode : public testing::Test {
 protected:
  CanNode() {
    std::string error;
    // The master listens before the node gets its power, or the boot message 705#00 expected below
    // could be lost.
    master_ = plat::CanPort::open(error);
    EXPECT_TRUE(master_ && master_->start()) << error;
    node_->define(0x2000, 0, sim::to_bytes(std::uint8_t{0x11}));
    node_->define(0x2001, 0, sim::to_bytes(std::uint16_t{0x2211}));
    node_->define(0x2002, 0, sim::to_bytes(std::uint32_t{0x44332211}));
    node_->define(0x2003, 0, sim::to_bytes("Ten digits"));
    node_->define(0x2004, 0, sim::to_bytes("fixed"), sim::Node::Access::read_only);
    // The node's number is added to the base: 0x180 + 5 is 185 on the bus, and 0x200 + 5 is 205.
    // Object 0x2001 is in both mappings, so receiving a new value for it also triggers sending.
    node_->map_sent(1, 0x180, {{0x2001, 0, 16}});
    node_->map_received(1, 0x200, {{0x2000, 0, 8}, {0x2001, 0, 16}});
    bus_ = std::make_unique<sim::CanNodes>(std::vector<std::shared_ptr<sim::Node>>{node_});
    EXPECT_EQ(next(), "705#00");
  }

  void send(const std::string& frame) {
    EXPECT_EQ(master_->write(ParseCanFrame(frame)), plat::CanResult::done);
  }
  /// The next frame on the bus.
  std::string next() {
    plat::CanFrame frame;
    // A wake-up need not bring a frame, so the loop waits again until a read succeeds.
    while (plat::wait_any({master_.get()}, patience_ms)) {
      if (master_->read(frame) == plat::CanResult::done) return CanText(frame);
    }
    return "silence";
  }
  std::string ask(const std::string& frame) {
    send(frame);
    return next();
  }
  /// Nothing else was on its way when the node answered this.
  void expect_quiet() { EXPECT_EQ(ask("605#4000200000000000"), "585#4f00200011000000"); }

  std::unique_ptr<plat::CanPort> master_;
  std::shared_ptr<WatchedNode> node_ = std::make_shared<WatchedNode>(5);
  // Declared last and so destroyed first, while the node and the master's port still exist.
  std::unique_ptr<sim::CanNodes> bus_;
};

}  // namespace

// Requests go to 605 and answers come from 585, with the object's index low byte first: 012000 is
// 0x2001, sub-index 0. In the long read, 19 marks the last segment: toggle bit 10, four of seven
// bytes unused (08) and the end (01), which leaves the three bytes "its".
TEST_F(CanNode, ObjectTransfers) {
  const struct {
    const char* what;
    std::vector<std::pair<std::string, std::string>> messages;
  } cases[] = {
      {"read 1 byte", {{"605#4000200000000000", "585#4f00200011000000"}}},
      {"read 2 bytes", {{"605#4001200000000000", "585#4b01200011220000"}}},
      {"read 4 bytes", {{"605#4002200000000000", "585#4302200011223344"}}},
      {"read 10 bytes",
       {{"605#4003200000000000", "585#410320000a000000"},
        {"605#6000000000000000", "585#0054656e20646967"},
        {"605#7000000000000000", "585#1969747300000000"},
        {"605#6000000000000000", "585#8000000001000405"}}},
      {"write 2 bytes",
       {{"605#2b01200034120000", "585#6001200000000000"}, {"605#4001200000000000", "585#4b01200034120000"}}},
      {"write without a size",
       {{"605#2201200078560000", "585#6001200000000000"}, {"605#4001200000000000", "585#4b01200078560000"}}},
      {"write 10 bytes",
       {{"605#210320000a000000", "585#6003200000000000"},
        {"605#0030313233343536", "585#2000000000000000"},
        {"605#1937383900000000", "585#3000000000000000"},
        {"605#4003200000000000", "585#410320000a000000"},
        {"605#6000000000000000", "585#0030313233343536"}}},
      {"no such object", {{"605#4099200000000000", "585#8099200000000206"}}},
      {"no such sub-index", {{"605#4001200700000000", "585#8001200711000906"}}},
      {"write what is read-only", {{"605#2f04200001000000", "585#8004200002000106"}}},
      {"write 1 byte for 2", {{"605#2f01200001000000", "585#8001200010000706"}}},
      {"more than promised",
       {{"605#2103200003000000", "585#6003200000000000"}, {"605#0030313233343536", "585#8003200010000706"}}},
      {"less than promised",
       {{"605#210320000a000000", "585#6003200000000000"}, {"605#0130313233343536", "585#8003200010000706"}}},
      {"toggle bit stands still",
       {{"605#4003200000000000", "585#410320000a000000"},
        {"605#6000000000000000", "585#0030313233343536"},
        {"605#6000000000000000", "585#8003200000000305"},
        {"605#7000000000000000", "585#8000000001000405"}}},
      {"block transfer", {{"605#a000200000000000", "585#8000200001000405"}}},
  };
  // The cases share one node. The ten digits written in one are read back in the toggle case,
  // which also shows that the two failed writes between them changed nothing.
  for (const auto& [what, messages] : cases) {
    for (const auto& [request, answer] : messages) EXPECT_EQ(ask(request), answer) << what;
  }
  // The master gives a transfer up.
  EXPECT_EQ(ask("605#4003200000000000"), "585#410320000a000000");
  // An abort gets no answer. Had the node sent one, the next line would read it instead of the
  // refusal of a segment without a transfer.
  send("605#8003200000000405");
  EXPECT_EQ(ask("605#6000000000000000"), "585#8000000001000405");
  // Another node's transfers, and messages that are too short.
  send("606#4000200000000000");
  send("605#40002000");
  expect_quiet();
}

TEST_F(CanNode, NetworkManagementAndSupervision) {
  EXPECT_EQ(ask("705#R"), "705#7f");
  EXPECT_EQ(ask("705#R"), "705#ff");
  // The first byte is the command and the second the node, where 00 means all of them. Each answer
  // to a guard request flips the bit 80, so pre-operational reads 7f, then ff.
  send("000#0205");
  EXPECT_EQ(ask("705#R"), "705#04");
  send("605#4000200000000000");  // a stopped node answers no transfer
  send("000#8000");
  send("000#0104");  // for another node
  EXPECT_EQ(ask("705#R"), "705#ff");

  // With a heartbeat of 20 ms the node is no longer guarded.
  EXPECT_EQ(ask("605#2b17100014000000"), "585#6017100000000000");
  EXPECT_EQ(next(), "705#7f");
  // Two requests are needed: the toggle bit is due to be clear again, so a first answer would look
  // just like a heartbeat, but a second would be ff.
  for (int i = 0; i < 2; ++i) send("705#R");
  for (int i = 0; i < 3; ++i) EXPECT_EQ(next(), "705#7f");

  // After a reset the supervision is as at first.
  send("000#8105");
  // Heartbeats sent before the reset may still be queued ahead of the boot message.
  std::string heard = next();
  while (heard == "705#7f") heard = next();
  EXPECT_EQ(heard, "705#00");
  EXPECT_EQ(ask("705#R"), "705#7f");
  expect_quiet();
}

TEST_F(CanNode, LeavesOperationWhenItsMasterStopsGuardingIt) {
  EXPECT_EQ(ask("605#2b0c100005000000"), "585#600c100000000000");  // 5 ms
  EXPECT_EQ(ask("605#2f0d100002000000"), "585#600d100000000000");  // twice
  EXPECT_EQ(ask("000#0105"), "185#1122");
  // Five times the life time of 2 * 5 ms, yet the node must still be operational (05), since no
  // guard request has started the count.
  plat::sleep_ms(50);
  EXPECT_EQ(ask("705#R"), "705#05") << "its life time begins with the first request";
  EXPECT_TRUE(Eventually([&] { return node_->state() == NodeState::pre_operational; }));
}

TEST_F(CanNode, ProcessDataAndEmergencies) {
  send("205#ff0000");  // not yet operational
  send("000#0100");
  // The frame sent too early would have set 0x2001 to 0. The old value proves that it was ignored.
  EXPECT_EQ(next(), "185#1122");
  node_->set(0x2001, 0, std::uint16_t{0x1234});
  EXPECT_EQ(next(), "185#3412");
  EXPECT_EQ(ask("185#R"), "185#3412");
  // The first byte goes to 0x2000 and the next two to 0x2001, whose change is sent at once.
  EXPECT_EQ(ask("205#11cdab"), "185#cdab");
  EXPECT_EQ(node_->get<std::uint8_t>(0x2000), 0x11);

  // Messages that do not fit the mapping: only the first in a row is complained of.
  for (const char* tooLong : {"205#12adde77", "205#12adde7777"}) send(tooLong);
  // The mapping takes three bytes, and the surplus is reported but the rest used. The complaint
  // and the changed value may come in either order. A second complaint would appear in the next
  // check.
  std::vector<std::string> heard{next(), next()};
  EXPECT_THAT(heard, UnorderedElementsAre("085#2082110000000000", "185#adde"));
  EXPECT_EQ(ask("205#11cdab"), "185#cdab");
  EXPECT_EQ(ask("205#12ad"), "085#1082110000000000");
  EXPECT_EQ(node_->get<std::uint8_t>(0x2000), 0x11) << "none of it counts";

  // On every second sync.
  EXPECT_EQ(ask("605#2f00180202000000"), "585#6000180200000000");
  node_->set(0x2001, 0, std::uint16_t{1});
  // The change alone sends nothing now, and neither does the first sync.
  send("080#");
  expect_quiet();
  EXPECT_EQ(ask("080#"), "185#0100");
  // On a sync after a change.
  EXPECT_EQ(ask("605#2f00180200000000"), "585#6000180200000000");
  // Nothing has changed since the last sending, so this sync stays unanswered.
  send("080#");
  expect_quiet();
  node_->set(0x2001, 0, std::uint16_t{2});
  expect_quiet();
  EXPECT_EQ(ask("080#"), "185#0200");

  node_->raise({.code = 0x8110, .error_register = 0x11, .data = {1, 2, 3, 4, 5}});
  EXPECT_EQ(next(), "085#1081110102030405");
}

// The steps build on each other: the data must be off before the mapping can be cleared, and
// cleared before an entry can change. Then the entry is written, counted and switched on. The top
// byte 80 in an identifier means off, so 85010080 is 185 switched off.
TEST_F(CanNode, ProcessDataAreSetUpWhileTheyAreOff) {
  constexpr const char* done = "";
  const struct {
    const char* what;
    std::string request;
    const char* refusal;  ///< the abort code
  } steps[] = {
      {"another identifier in use", "2300180186010000", "30000906"},
      {"the same", "2300180185010000", done},
      {"an inhibit time in use", "2b00180364000000", "30000906"},
      {"another mapping in use", "2f001a0000000000", "00000106"},
      {"the same for data that it receives", "2f00160000000000", "00000106"},
      {"off, with another identifier", "2300180186010080", "30000906"},
      {"off", "2300180185010080", done},
      {"an inhibit time", "2b00180364000000", done},
      {"an entry of a mapping that counts", "23001a0108000020", "00000106"},
      {"no mapping", "2f001a0000000000", done},
      {"on without a mapping", "2300180186010000", "30000906"},
      {"an entry", "23001a0108000020", done},
      {"a mapping", "2f001a0001000000", done},
      {"on", "2300180186010000", done},
  };
  for (const auto& [what, request, refusal] : steps) {
    // The answer repeats these three bytes: 2300180186010000 gives 001801, which is index 0x1800,
    // sub-index 1.
    const std::string object = request.substr(2, 6);
    const std::string answer = *refusal == 0 ? "585#60" + object + "00000000" : "585#80" + object + refusal;
    EXPECT_EQ(ask("605#" + request), answer) << what;
  }
  // The new entry 08000020 names 8 bits of 0x2000, so one byte, 11, is sent under the new
  // identifier.
  EXPECT_EQ(ask("000#0105"), "186#11");
}

TEST_F(CanNode, BootsInItsTime) {
  const sim::PaceOverride pace({.boot = 200});
  const auto slow = std::make_shared<sim::Node>(6);
  const sim::CanNodes more({slow});
  EXPECT_EQ(next(), "706#00") << "its power was on before";
  const auto begin = std::chrono::steady_clock::now();
  send("000#8106");
  // Sent while the node is still booting. The next frame must be the boot message, not an answer
  // to this.
  send("606#4000100000000000");
  EXPECT_EQ(next(), "706#00");
  EXPECT_GE(std::chrono::steady_clock::now() - begin, std::chrono::milliseconds(200));
  EXPECT_EQ(ask("606#4000100000000000"), "586#4300100000000000");
}

TEST_F(CanNode, SilentNodeSaysNothing) {
  EXPECT_EQ(ask("605#2b17100001000000"), "585#6017100000000000");
  EXPECT_EQ(next(), "705#7f");
  node_->go_silent(true);
  // Frames sent before the silence may still be under way. They have to reach the port before it
  // is emptied, or they would count as a breach.
  node_->settle();
  plat::CanFrame frame;
  while (master_->read(frame) != plat::CanResult::empty) {
  }
  for (const char* unheard : {"705#R", "605#4000200000000000", "000#8105"}) send(unheard);
  node_->settle();
  EXPECT_EQ(master_->read(frame), plat::CanResult::empty);
  node_->go_silent(false);
  // A heartbeat rather than 705#00 shows that the reset was not heard either.
  EXPECT_EQ(next(), "705#7f");
}

TEST(CanNodes, LiveInRealTime) {
  // The test never moves this clock, yet both nodes must boot, in the order in which they were
  // given.
  const plat::TestClock clock;
  std::string error;
  const auto master = plat::CanPort::open(error);
  ASSERT_TRUE(master && master->start()) << error;
  const auto first = std::make_shared<sim::Node>(1), second = std::make_shared<sim::Node>(2);
  const sim::CanNodes bus({first, second});
  std::vector<std::string> heard;
  EXPECT_TRUE(Eventually([&] {
    plat::CanFrame frame;
    if (master->read(frame) == plat::CanResult::done) heard.push_back(CanText(frame));
    return heard.size() == 2;
  }));
  EXPECT_THAT(heard, ElementsAre("701#00", "702#00"));
}
