/*
 * Checks the CANopen master against simulated nodes on a bus that a recorder listens to and on
 * which a stranger can put arbitrary frames. Calls such as read, write and search wait for a
 * node's answer, while process data, emergencies and bus events arrive through the inbox. Tests
 * therefore wait for a recorded frame or an inbox item rather than for a span of time. Several of
 * them alter or hold back the nodes' answers, silence a node or disturb the bus, then check the
 * status returned and that the master can still be used. The closing tests cover threads that are
 * still inside the master.
 */
#include "platform/can/canopen_master.h"

#include <gmock/gmock.h>

#include <map>
#include <numeric>
#include <thread>

#include "platform/can/bus.h"
#include "platform/clock.h"
#include "simulation/bus/can_node.h"
#include "support/eventually.h"
#include "support/peers/can_recorder.h"

using namespace plat::canopen;
using namespace std::chrono_literals;
using plat::CanFault;
using plat::CanFrame;
using sim::Bytes;
using testing::ElementsAre;
using testing::IsSupersetOf;

namespace {

// The objects that make_node defines: two bytes that the node sends, eight that it receives, a
// text of ten characters, and one to which parameters of differing size can be written.
constexpr Object input{0x2000, 0}, output{0x2001, 0}, text{0x2002, 0}, parameter{0x3000, 0};
// An answer limit so long that a slow computer doesn't fail a test. Tests that want a timeout set
// a short limit themselves.
constexpr auto patience = 60s;

BusEvent of_node(BusEvent::OfNode what, std::uint8_t node = 5) {
  return {BusEvent::Kind::node, what, node};
}
BusEvent of_link(BusEvent::OfLink what) {
  return {BusEvent::Kind::link, what};
}

// Consecutive byte values, so a lost, doubled or swapped byte shows up in a comparison:
// counting(3, 5) is 5, 6, 7. Past 255 they begin again at 0.
Bytes counting(std::size_t size, std::uint8_t first) {
  Bytes bytes(size);
  std::iota(bytes.begin(), bytes.end(), first);
  return bytes;
}

// Process data 1 goes out from base 0x180 and comes in at base 0x200. The fixture defines the same
// on the master's side with the node's number added, so node 5 sends as 0x185 and listens to
// 0x205.
std::shared_ptr<sim::Node> make_node(int id) {
  auto node = std::make_shared<sim::Node>(id);
  node->define(input.index, 0, sim::to_bytes(std::uint16_t{0x2211}));
  node->define(output.index, 0, sim::to_bytes(std::uint64_t{0}));
  node->define(text.index, 0, sim::to_bytes("Ten digits"));
  node->accept_parameters(parameter.index, parameter.index);
  node->map_sent(1, 0x180, {{input.index, 0, 16}});
  node->map_received(1, 0x200, {{output.index, 0, 64}});
  return node;
}

/// A master with the nodes 5 and 6, which have booted, and a stranger on the bus.
class CanopenMaster : public testing::Test {
 protected:
  CanopenMaster() {
    EXPECT_TRUE(stranger_->start());
    // Both nodes announce themselves when they boot. The master is started only after these two
    // frames, so that they don't turn up later as unexpected events.
    EXPECT_TRUE(Eventually([&] { return recorder_.Frames().size() == 2; }));
    EXPECT_EQ(master_->start({}), Status::ok);
    master_->set_answer_limit(patience);
    for (const int node : {5, 6}) {
      EXPECT_EQ(master_->add_node(node), Status::ok);
      EXPECT_EQ(master_->define_pdo(node, Master::Direction::from_node, 1, 0x180 + node, 8), Status::ok);
      EXPECT_EQ(master_->define_pdo(node, Master::Direction::to_node, 1, 0x200 + node, 8), Status::ok);
    }
  }

  // Polls one of the inbox's queues until it yields an item. If none comes, the test fails and an
  // empty item is returned, so the caller can go on.
  template <class T>
  T next(std::optional<T> (Inbox::*take)()) {
    std::optional<T> item;
    EXPECT_TRUE(Eventually([&] { return (item = (master_->inbox().*take)()).has_value(); }));
    return item.value_or(T{});
  }
  BusEvent next_event() { return next(&Inbox::next_event); }
  /// After all that is on the bus has been dealt with.
  void expect_no_event() {
    // A search needs an answer from node 6, which comes behind the frames already on the bus. Once
    // it is there, an event caused by those would be in the inbox.
    EXPECT_EQ(master_->search(6), Status::ok);
    EXPECT_EQ(master_->inbox().next_event(), std::nullopt);
  }

  // The buffer offers the given room and is then cut to the size that the master reports, so
  // callers can compare the whole value.
  Bytes read(Object object, std::size_t room = 200, int node = 5) {
    Bytes value(room);
    const TransferResult result = master_->read(node, object, value);
    EXPECT_EQ(result.status, Status::ok);
    value.resize(result.size);
    return value;
  }
  Status try_read(Object object) {
    Bytes value(200);
    return master_->read(5, object, value).status;
  }
  void command(Command what, int node = Master::every_node) {
    EXPECT_EQ(master_->command(what, node), Status::ok);
  }
  void inject(const std::string& frame) {
    EXPECT_EQ(stranger_->write(ParseCanFrame(frame)), plat::CanResult::done);
  }
  // Counts in everything recorded since the test began, not just since this call; a frame that was
  // seen earlier counts as well.
  void await_frames(const std::string& frame, long count = 1) {
    EXPECT_TRUE(Eventually([&] { return std::ranges::count(recorder_.Texts(), frame) >= count; })) << frame;
  }

  // The order of these members matters. The recorder is built before the nodes, or it would miss
  // the boot messages that the constructor waits for, and the master goes first when the fixture
  // is destroyed.
  CanRecorder recorder_;
  std::unique_ptr<plat::CanPort> stranger_ = plat::CanPort::open_or_throw(plat::CanPort::Access::shared);
  std::shared_ptr<sim::Node> node_ = make_node(5), other_ = make_node(6);
  sim::CanNodes nodes_{{node_, other_}};
  std::unique_ptr<Master> master_ = std::make_unique<Master>(plat::CanPort::open_or_throw());
};

}  // namespace

TEST_F(CanopenMaster, ObjectsOfEverySize) {
  // Covers values that fit into the first answer, up to 4 bytes, and those sent in segments of 7,
  // with sizes on both sides of each boundary. Every size starts with another byte, size 3 with 3,
  // 4, 5, so a value left over from the round before can't pass.
  for (std::uint8_t size = 1; size <= 128; ++size) {
    const Bytes value = counting(size, size);
    ASSERT_EQ(master_->write(5, parameter, value).status, Status::ok);
    EXPECT_EQ(node_->value(parameter.index), value);
    EXPECT_EQ(read(parameter), value);
    EXPECT_EQ(read(parameter, size), value);
  }
  // The object still holds the 128 bytes of the last round, 128 to 255. A buffer that is too small
  // gets the beginning of the value, and the read still succeeds.
  for (const std::size_t room : {1, 7, 8, 127}) EXPECT_EQ(read(parameter, room), counting(room, 128));
  EXPECT_THAT(read(input, 1), ElementsAre(0x11));
}

TEST_F(CanopenMaster, Refusals) {
  // Nine bytes don't match the text's ten, so the write below is refused for its length.
  Bytes value(9);
  const TransferResult missing = master_->read(5, {0x2fff, 0}, value);
  EXPECT_EQ(missing.status, Status::refused);
  EXPECT_EQ(missing.abort_code, 0x0602'0000u);
  EXPECT_EQ(master_->write(5, text, value).abort_code, 0x0607'0010u);  // after the last segment
  EXPECT_EQ(master_->write(5, text, {}).status, Status::bad_argument);
  EXPECT_EQ(master_->write(128, text, value).status, Status::bad_argument);
  EXPECT_EQ(master_->write(7, text, value).status, Status::unknown_node);
  EXPECT_EQ(master_->send_pdo(5, 2, {}), Status::unknown_pdo);
  // 0x185 already belongs to process data 1 of node 5. In the next two lines the number 9 and the
  // identifier 0x800 are out of range; 11 bits end at 0x7ff.
  EXPECT_EQ(master_->define_pdo(6, Master::Direction::from_node, 2, 0x185, 8), Status::identifier_in_use);
  EXPECT_EQ(master_->define_pdo(6, Master::Direction::from_node, 9, 0x286, 8), Status::bad_argument);
  EXPECT_EQ(master_->define_pdo(6, Master::Direction::from_node, 2, 0x800, 8), Status::bad_argument);

  EXPECT_EQ(master_->remove_node(5), Status::ok);
  EXPECT_EQ(master_->send_pdo(5, 1, {}), Status::unknown_pdo);
  EXPECT_EQ(master_->command(Command::start, 5), Status::unknown_node);
  // The same call as above succeeds now, because removing node 5 has released its identifier.
  EXPECT_EQ(master_->define_pdo(6, Master::Direction::from_node, 2, 0x185, 8), Status::ok);
}

// Three threads share each node, and each has a subindex of its own. If answers went to the wrong
// caller, the bytes, which start with the caller's number, would differ. Values grow from 2 to 40
// bytes, so short and segmented transfers mix. The threads are joined when the vector goes, before
// the fixture does.
TEST_F(CanopenMaster, CallersQueue) {
  std::vector<std::jthread> callers;
  for (std::uint8_t caller = 0; caller < 6; ++caller) {
    callers.emplace_back([this, caller] {
      const int node = 5 + caller % 2;
      const Object own{parameter.index, caller};
      for (std::uint8_t round = 1; round <= 20; ++round) {
        const Bytes value = counting(round * 2, caller);
        EXPECT_EQ(master_->write(node, own, value).status, Status::ok);
        EXPECT_EQ(read(own, 64, node), value);
      }
    });
  }
}

TEST_F(CanopenMaster, DeadNodeHoldsUpOnlyItsOwnCallers) {
  node_->go_silent(true);
  std::jthread waiting([&] { EXPECT_EQ(try_read(input), Status::unknown_node); });
  // The request for object 0x2000 is on the bus, its index written low byte first, so the other
  // thread is now waiting for the silent node.
  await_frames("605#4000200000000000");
  EXPECT_EQ(read(text, 20, 6), sim::to_bytes("Ten digits"));
  // With an answer limit of 60 seconds, it is the removal that ends the waiting call, and not a
  // timeout.
  EXPECT_EQ(master_->remove_node(5), Status::ok);
  waiting.join();

  const plat::TestClock standing;
  master_->set_answer_limit(20ms);
  EXPECT_EQ(master_->add_node(5), Status::ok);
  EXPECT_EQ(master_->search(5), Status::no_answer);
  // After the timeout the master aborts the transfer. The frame names object 0x1000, which the
  // search asked for, and the code 0x05040000, low byte first.
  await_frames("605#8000100000000405");
}

TEST_F(CanopenMaster, LateAnswerIsNotTakenForTheNext) {
  // Shared pointers, because the function given to tamper stays with the nodes when this test's
  // own variables are gone. The reset is manual so that, once set, it lets all later frames pass
  // too.
  const auto go_on = std::make_shared<plat::Event>(plat::Event::Reset::manual);
  const auto held = std::make_shared<plat::Event>();
  nodes_.tamper([=](CanFrame&) {
    held->set();
    return go_on->wait();
  });
  master_->set_answer_limit(20ms);
  EXPECT_EQ(try_read(input), Status::no_answer);
  // The answer held back has been made by now and carries the old value 0x2211. Only then may the
  // object change, or both answers would be alike.
  held->wait();

  node_->set(input.index, 0, std::uint16_t{0x4433});
  master_->set_answer_limit(patience);
  // The abort of the first read must be recorded before frames are counted; otherwise it could be
  // mistaken for the second request.
  await_frames("605#8000200000000405");
  const std::size_t before = recorder_.Frames().size();
  const std::jthread again([&] { EXPECT_THAT(read(input), ElementsAre(0x33, 0x44)); });
  // Another frame means that the second read has sent its request. The late answer is released
  // only now, when it could be taken for the new one.
  EXPECT_TRUE(Eventually([&] { return recorder_.Frames().size() > before; }));
  go_on->set();
}

TEST_F(CanopenMaster, NonsenseInATransfer) {
  // In each case the frame "answer" from node 5 is replaced by "instead" while the text is read.
  // Normally the node first promises 10 bytes (0a), then sends "Ten dig" and, with the toggle bit
  // set, "its".
  const struct {
    const char* what;
    const char* answer;
    const char* instead;
    Status status;
  } cases[] = {
      {"another object", "585#410220000a000000", "585#4303200001020304", Status::no_answer},
      {"another service", "585#410220000a000000", "585#6002200000000000", Status::no_answer},
      {"a short frame", "585#410220000a000000", "585#4f022000", Status::no_answer},
      {"more than promised", "585#410220000a000000", "585#4102200008000000", Status::bad_answer},
      {"less than promised", "585#410220000a000000", "585#41022000ffffffff", Status::bad_answer},
      {"toggle bit", "585#0054656e20646967", "585#1054656e20646967", Status::bad_answer},
      {"no segment", "585#0054656e20646967", "585#e054656e20646967", Status::bad_answer},
      {"empty segment", "585#0054656e20646967", "585#0e00000000000000", Status::bad_answer},
      {"gives up half way", "585#1969747300000000", "585#8000000000000008", Status::refused},
      {"no size is no nonsense", "585#410220000a000000", "585#4002200000000000", Status::ok},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.what);
    const auto changed = std::make_shared<plat::Event>();
    // The case and the event are captured by value, as the function may still be running in the
    // nodes when a round ends.
    nodes_.tamper([c, changed](CanFrame& frame) {
      if (CanText(frame) != c.answer) return true;
      frame = ParseCanFrame(c.instead);
      changed->set();
      return true;
    });
    // Frames that don't belong to the transfer are passed over, and the master goes on waiting, so
    // only these cases need a limit that runs out soon. The others end by the wrong frame itself.
    if (c.status == Status::no_answer) master_->set_answer_limit(50ms);
    EXPECT_EQ(try_read(text), c.status);
    // Makes sure that the frame was really replaced; a case whose answer never appears would
    // otherwise go unnoticed.
    ASSERT_TRUE(changed->wait(60'000));
    nodes_.tamper({});
    master_->set_answer_limit(patience);
    // An ordinary read straight afterwards shows that nothing of the broken transfer is left
    // behind.
    EXPECT_EQ(read(text), sim::to_bytes("Ten digits"));
  }
}

TEST_F(CanopenMaster, NonsenseOutsideTransfersIsIgnored) {
  // Frames that are too short or too long, a remote frame, an answer nobody asked for, and
  // messages of node 7, which the master doesn't know.
  for (const char* frame : {"185#", "185#R", "085#01", "705#", "705#0000", "585#4b00200099990000", "187#01",
                            "087#0102030405060708", "707#00", "000#0105", "7ff#00"}) {
    inject(frame);
  }
  // The lowest 11 bits of this extended identifier are 0x185, the process data of node 5. It must
  // not be taken for that.
  EXPECT_EQ(stranger_->write({.id = 0x10185, .extended = true, .size = 1}), plat::CanResult::done);
  expect_no_event();
  EXPECT_FALSE(master_->inbox().next_emergency());
  // The stranger has started node 5: this is the first that counts.
  EXPECT_THAT(next(&Inbox::next_pdo).data, ElementsAre(0x11, 0x22, 0, 0, 0, 0, 0, 0));
  EXPECT_THAT(read(input), ElementsAre(0x11, 0x22));
}

TEST_F(CanopenMaster, ProcessDataEmergenciesAndSyncs) {
  command(Command::start, 5);
  const Pdo first = next(&Inbox::next_pdo);
  EXPECT_THAT((std::array{first.node, first.number, first.size}), ElementsAre(5, 1, 2));
  node_->set(input.index, 0, std::uint16_t{7});
  // Changing the object is enough to make the node send it. The request below then brings the same
  // value again without a change.
  EXPECT_EQ(next(&Inbox::next_pdo).data, Data{7});
  EXPECT_EQ(master_->request_pdo(5, 1), Status::ok);
  EXPECT_EQ(next(&Inbox::next_pdo).data, Data{7});

  EXPECT_EQ(master_->send_pdo(5, 1, {1, 2, 3, 4, 5, 6, 7, 8}), Status::ok);
  // Reading the object back shows that the eight bytes arrived in the node and in their order.
  EXPECT_EQ(read(output), counting(8, 1));

  other_->raise({0x8130, 0x11, {1, 2, 3, 4, 5}});
  EXPECT_EQ(next(&Inbox::next_emergency), (Emergency{6, 0x8130, 0x11, {1, 2, 3, 4, 5}}));
  inject("080#");
  next(&Inbox::next_sync);
}

TEST_F(CanopenMaster, FullQueueIsReported) {
  // More emergencies than the queue holds, with nobody taking them out. The loss is told through
  // the queue of events, with the number of the full queue in the event.
  for (int i = 0; i < 300; ++i) inject("085#0100000000000000");
  EXPECT_EQ(next_event(), (BusEvent{BusEvent::Kind::queue_overrun, std::uint8_t(Queue::emergencies)}));
}

TEST_F(CanopenMaster, Guarding) {
  ASSERT_EQ(master_->add_node(5, {Supervision::Kind::guarding, 10ms, 60}), Status::ok);
  command(Command::start);
  // A guard time of 10 ms with factor 60 gives the node about 600 ms. After 65 requests this has
  // passed, so without counted answers the failure would already be there.
  await_frames("705#R", 65);
  expect_no_event();
  node_->go_silent(true);
  EXPECT_EQ(next_event(), of_node(BusEvent::guarding_failed));
  // The failure is told once and not again with each request that stays unanswered.
  expect_no_event();
}

TEST_F(CanopenMaster, HeartbeatOfANodeThatBootsAgain) {
  ASSERT_EQ(master_->add_node(5, {Supervision::Kind::heartbeat, 600ms}), Status::ok);
  command(Command::reset_communication, 5);
  EXPECT_EQ(next_event(), of_node(BusEvent::boot_up));
  // Object 0x1017 is the interval of the node's own heartbeat, here 10 ms. The 65 beats awaited
  // below take longer than the 600 ms allowed, so the beats must have been counted.
  ASSERT_EQ(master_->write(5, {0x1017, 0}, sim::to_bytes(std::uint16_t{10})).status, Status::ok);
  command(Command::start);
  await_frames("705#05", 65);
  expect_no_event();
  node_->command(sim::NodeCommand::reset_node);
  EXPECT_EQ(next_event(), of_node(BusEvent::boot_up));
  // After its reset the node boots but no longer beats, so the master reports the failure 600 ms
  // later.
  EXPECT_EQ(next_event(), of_node(BusEvent::heartbeat_failed));
}

/// Signs of life every 100 ms, from 150 ms after the start on; '-' is none, 'S' and 'R' are our stop and
/// reset.
TEST(CanopenWatch, TimeOfTheFailure) {
  const Supervision guarding{Supervision::Kind::guarding, 100ms, 2},
      heartbeat{Supervision::Kind::heartbeat, 240ms};
  // A capital letter is the same state with the toggle bit 0x80 set. Guarding expects the bit to
  // change with each answer, so "oO" is right and "OO" is not.
  const std::map<char, std::uint8_t> messages{
      {'o', 0x05}, {'O', 0x85}, {'p', 0x7f}, {'P', 0xff}, {'s', 0x04}};
  // With the heartbeat, 240 ms are counted from the last good beat: beats at 150 and 250 ms and
  // then none give 250 + 240 = 490. With guarding, the last good answer at 250 ms is followed by
  // periods beginning at 300 and 400 without one, and the failure comes at 500.
  const struct {
    const char* what;
    Supervision supervision;
    bool network_runs;
    std::string_view signs;
    std::vector<int> failures_ms;
  } cases[] = {
      {"never answers", guarding, true, "--------", {300}},
      {"one answer is missing", guarding, true, "oO-oOoOo", {}},
      {"toggle bit stands still", guarding, true, "oOOOOOOO", {500}},
      {"left operation", guarding, true, "oOpPpPpP", {500}},
      {"not wanted", {Supervision::Kind::guarding, 100ms, 0}, true, "--------", {}},
      {"never beats", heartbeat, true, "--------", {240}},
      {"one beat is missing", heartbeat, true, "oo-ooooo", {}},
      {"stops beating", heartbeat, true, "oo------", {490}},
      {"beats, but left operation", heartbeat, true, "oopppppp", {490}},
      {"stopped by us", heartbeat, true, "ooSossss", {}},
      {"reset by us", heartbeat, true, "ooRo----", {}},
      {"still being set up", heartbeat, false, "o-------", {}},
  };
  for (const auto& c : cases) {
    Watch watch(c.supervision);
    watch.commanded(Command::start, c.network_runs, {});
    std::vector<int> failures;
    for (int ms = 0; ms < 900; ms += 10) {
      const Clock::time_point now{std::chrono::milliseconds(ms)};
      // The first sign is heard at 150 ms, index 150 / 100 - 1 = 0, and the eighth at 850 ms,
      // index 7. A string of eight signs thus fills the 900 ms exactly.
      const char sign = ms >= 150 && ms % 100 == 50 ? c.signs[ms / 100 - 1] : '-';
      if (messages.contains(sign)) watch.heard(messages.at(sign), now);
      if (sign == 'S' || sign == 'R')
        watch.commanded(sign == 'S' ? Command::stop : Command::reset_node, true, now);
      // Relies on the order of the actions: those behind send_request are the failures. Each is
      // noted, so one reported twice would fail the comparison.
      if (watch.due(now) > Watch::Action::send_request) failures.push_back(ms);
    }
    EXPECT_EQ(failures, c.failures_ms) << c.what;
  }
}

TEST_F(CanopenMaster, BeginsAnewWithItsOwnHeartbeat) {
  // A second start on a running master. It forgets the nodes added before, hence the unknown node
  // below, and announces itself as node 127 with 0x700 + 127 = 0x77f.
  ASSERT_EQ(master_->start({.node = 127, .heartbeat = 10ms}), Status::ok);
  await_frames("77f#05", 3);
  EXPECT_EQ(master_->search(5), Status::unknown_node);
  EXPECT_EQ(master_->add_node(5), Status::ok);
  EXPECT_EQ(master_->search(5), Status::ok);
}

TEST_F(CanopenMaster, PassingFaultsOfTheBusAreNoEvents) {
  // The limit is far longer than the lack of acknowledge lasts here, so it must not become an
  // event.
  master_->set_acknowledge_limit(patience);
  plat::cause_can_fault(CanFault::disturbed_frame);
  plat::cause_can_fault(CanFault::acknowledge_lost);
  // Without acknowledge nothing leaves the queue, so sending goes on until the master refuses.
  // Each frame that was accepted must appear on the bus once the acknowledge is back.
  long taken = 0;
  while (master_->send_pdo(5, 1, {}) == Status::ok) ++taken;
  plat::cause_can_fault(CanFault::acknowledge_back);
  await_frames("205#0000000000000000", taken);
  expect_no_event();
}

TEST_F(CanopenMaster, LastingLackOfAcknowledge) {
  // Now the lack outlasts the limit, so it is reported, and only once.
  master_->set_acknowledge_limit(100ms);
  plat::cause_can_fault(CanFault::acknowledge_lost);
  while (master_->send_pdo(5, 1, {}) == Status::ok) std::this_thread::yield();
  EXPECT_EQ(next_event(), of_link(BusEvent::unacknowledged));
  EXPECT_FALSE(master_->inbox().next_event());
}

TEST_F(CanopenMaster, BusOff) {
  node_->go_silent(true);
  // Bus-off must end a transfer that is under way, although its answer limit of 60 seconds is far
  // from over.
  std::jthread waiting([&] { EXPECT_EQ(try_read(input), Status::link_down); });
  await_frames("605#4000200000000000");
  plat::cause_can_fault(CanFault::bus_off);
  EXPECT_EQ(next_event(), of_link(BusEvent::bus_off));
  waiting.join();
  EXPECT_EQ(master_->send_pdo(6, 1, {}), Status::link_down);

  // A new start brings the link back, but the nodes have to be added again.
  ASSERT_EQ(master_->start({}), Status::ok);
  EXPECT_EQ(master_->add_node(6), Status::ok);
  expect_no_event();
}

TEST_F(CanopenMaster, CloseSendsWhatIsQueuedAndEndsTransfers) {
  node_->go_silent(true);
  const auto ask = [&] { EXPECT_EQ(try_read(input), Status::not_started); };
  // One thread is in a transfer with the silent node and the other queues behind it or comes
  // later; closing must give both the same status.
  const std::jthread first(ask), second(ask);
  await_frames("605#4000200000000000");
  command(Command::stop);
  command(Command::reset_node);
  EXPECT_TRUE(master_->close());
  // Both commands, to stop and to reset all nodes, were just queued. They have to be on the bus
  // before close returns.
  EXPECT_THAT(recorder_.Texts(), IsSupersetOf({"000#0200", "000#8100"}));
  EXPECT_EQ(master_->start({}), Status::not_started);
  // The port is exclusive, so opening it succeeds only if close has let go of it.
  EXPECT_TRUE(plat::CanPort::open_or_throw());
}

TEST_F(CanopenMaster, CloseWaitsForTheListenerWhichMayCloseToo) {
  plat::Event entered;
  bool left = false;
  node_->raise({1});
  master_->inbox().listen([&](Queue queue) {
    EXPECT_EQ(queue, Queue::emergencies);
    // The listener may itself start a transfer and wait for its answer.
    EXPECT_THAT(read(input), ElementsAre(0x11, 0x22));
    entered.set();
    // Waits until the other thread's close has begun. Closing from inside the listener then
    // returns false at once, as waiting for the listener would mean waiting for itself.
    EXPECT_TRUE(Eventually([&] { return master_->status() == Status::not_started; }));
    EXPECT_FALSE(master_->close());
    // Gives a close that doesn't wait the time to return too early; "left" would then still be
    // false at the end.
    std::this_thread::sleep_for(20ms);
    left = true;
  });
  entered.wait();
  EXPECT_TRUE(master_->close());
  EXPECT_TRUE(left);
}

TEST_F(CanopenMaster, ListenerMayDestroyIt) {
  plat::Event may_go, gone;
  // The listener holds still until both frames are sent, so the master is destroyed from within
  // its own call while more may be waiting to be delivered.
  master_->inbox().listen([&](Queue) {
    may_go.wait();
    master_.reset();
    gone.set();
  });
  inject("085#0100000000000000");
  inject("080#");
  may_go.set();
  // The limit turns a destructor that waits for itself into a failed check instead of an endless
  // test.
  EXPECT_TRUE(gone.wait(60'000));
  EXPECT_TRUE(plat::CanPort::open_or_throw());
}
