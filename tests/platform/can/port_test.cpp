/*
 * Lets CAN ports exchange frames, disturbs the bus, and compares what each port reads with what
 * was written. A port is opened, given queue sizes or a filter where a test needs them, and then
 * started; until then it hears nothing. A frame that write has taken waits with its sender until
 * another started port acknowledges it, so the results depend on who is started and when. Faults
 * are caused from outside and come back as results of read or write. Probe puts a second process
 * on the same bus.
 */
#include "platform/can/port.h"

#include <gmock/gmock.h>
#include <linux/can/error.h>
#include <signal.h>

#include <chrono>
#include <ctime>
#include <filesystem>
#include <thread>
#include <vector>

#include "platform/can/bus.h"
#include "platform/can/interface.h"
#include "platform/clock.h"
#include "platform/processes/process.h"
#include "platform/processes/program.h"
#include "platform/settings.h"
#include "support/eventually.h"
#include "support/host/temporary_folder.h"

using plat::CanFault;
using plat::CanFrame;
using plat::CanPort;
using plat::CanResult;
using testing::ElementsAre;
using testing::HasSubstr;

namespace {

// Shared by default, so that one test can hold several ports; TellsFaultsApart even puts a shared
// port beside an exclusive one, where CanPort::open without an access is refused as busy.
std::unique_ptr<CanPort> open_port(CanPort::Access access = CanPort::Access::shared) {
  std::string error;
  auto port = CanPort::open(error, access);
  EXPECT_TRUE(port) << error;
  return port;
}

std::unique_ptr<CanPort> started_port() {
  auto port = open_port();
  EXPECT_TRUE(port->start());
  return port;
}

// Stops at the first result other than done. A fault ends the list, and a frame that arrives
// together with an overrun is used up without being listed.
std::vector<std::uint32_t> ids_read(CanPort& port) {
  std::vector<std::uint32_t> ids;
  for (CanFrame frame; port.read(frame) == CanResult::done;) ids.push_back(frame.id);
  return ids;
}

/// Writes frames of the identifiers from `first` to `last` and tells how many were taken.
int write_ids(CanPort& port, std::uint32_t first, std::uint32_t last) {
  int taken = 0;
  for (std::uint32_t id = first; id <= last; ++id) taken += port.write({.id = id}) == CanResult::done;
  return taken;
}

/// The probe program on the bus, with its first line.
struct Probe {
  explicit Probe(const std::string& channel) {
    const std::filesystem::path program = plat::program_path();
    plat::RunOptions options;
    options.output = [this](char c) { output += c; };
    plat::RunResult::Outcome why;
    child = plat::Child::start({program.parent_path() / "can_probe", channel}, options, why);
    EXPECT_TRUE(child && Eventually([&] { return child->wait(0) || output.ends_with('\n'); }));
  }
  ~Probe() { end(); }
  void end() {
    child->kill();
    (void)child->wait();
  }

  // Declared before child and so destroyed after it, because the output callback of the child
  // appends to this string.
  std::string output;
  std::unique_ptr<plat::Child> child;
};

/// Writes a frame and returns the answer to it.
CanFrame ask(CanPort& port, const CanFrame& question) {
  EXPECT_EQ(port.write(question), CanResult::done);
  // Frames with other identifiers are passed over. After 60 seconds with nothing to read, the last
  // frame read is returned and the caller's comparison fails.
  CanFrame answer;
  while (answer.id != question.id + 1 && plat::wait_any({&port}, 60'000)) (void)port.read(answer);
  return answer;
}

}  // namespace

/// The same bus inside a process and among several.
class CanBus : public testing::TestWithParam<const char*> {
 protected:
  // The temporary folder is also the working folder, so the relative path in unix:bus names a
  // fresh bus for each test.
  TemporaryFolder folder_;
  plat::SettingOverride channel_{"can", GetParam()};
};
INSTANTIATE_TEST_SUITE_P(Channels, CanBus, testing::Values("sim", "unix:bus"));

TEST_P(CanBus, EveryStartedPortHearsTheOthers) {
  const auto sender = started_port(), receiver = started_port(), bystander = started_port();
  const auto stopped = open_port();
  const CanFrame frames[] = {
      {.id = 0x7ff, .size = 8, .data = {1, 2, 3, 4, 5, 6, 7, 8}},
      {.id = 0, .size = 0},
      {.id = 0x705, .remote = true, .size = 1},
      {.id = 0x1fffffff, .extended = true, .size = 2, .data = {0xff, 0}},
  };
  EXPECT_FALSE(plat::wait_any({receiver.get()}, 0));
  for (const CanFrame& frame : frames) EXPECT_EQ(sender->write(frame), CanResult::done);
  for (CanPort* port : {receiver.get(), bystander.get()}) {
    for (const CanFrame& frame : frames) {
      CanFrame read;
      EXPECT_EQ(plat::wait_any({port}, 0), 0u);
      EXPECT_EQ(port->read(read), CanResult::done);
      EXPECT_EQ(read, frame);
    }
    EXPECT_FALSE(plat::wait_any({port}, 0));
  }
  CanFrame nothing;
  EXPECT_EQ(sender->read(nothing), CanResult::empty);
  ASSERT_TRUE(stopped->start());
  EXPECT_EQ(stopped->read(nothing), CanResult::empty);
}

TEST_P(CanBus, AcceptsOneIdentifier) {
  const auto sender = started_port(), receiver = started_port();
  write_ids(*sender, 1, 3);
  receiver->stop();
  // The filter lets through data frames with the 11-bit identifier 0x5c3. Both neighbours, the
  // remote frame and the 29-bit frame of the same number stay out, and 1 to 3 from before the
  // restart must not turn up.
  receiver->accept_only(0x5c3);
  ASSERT_TRUE(receiver->start());
  write_ids(*sender, 0x5c2, 0x5c4);
  (void)sender->write({.id = 0x5c3, .remote = true});
  (void)sender->write({.id = 0x5c3, .extended = true});
  EXPECT_THAT(ids_read(*receiver), ElementsAre(0x5c3));
}

TEST_P(CanBus, FullQueues) {
  const auto sender = open_port();
  sender->size_queues(1, 3);
  ASSERT_TRUE(sender->start());
  // Nobody is there to acknowledge a frame.
  EXPECT_EQ(write_ids(*sender, 1, 5), 3);

  const auto receiver = open_port();
  // Room for four received frames: 1, 2 and 3, which waited with the sender, and 6 fill it, so 7
  // to 9 are lost although write took them. The loss is told with the next frame that arrives:
  // read returns overrun and fills in frame 10.
  receiver->size_queues(4, 1);
  ASSERT_TRUE(receiver->start());
  EXPECT_EQ(write_ids(*sender, 6, 9), 4);
  EXPECT_THAT(ids_read(*receiver), ElementsAre(1, 2, 3, 6));
  EXPECT_EQ(write_ids(*sender, 10, 11), 2);
  CanFrame frame;
  EXPECT_EQ(receiver->read(frame), CanResult::overrun);
  EXPECT_EQ(frame.id, 10u);
  EXPECT_THAT(ids_read(*receiver), ElementsAre(11));
}

TEST_P(CanBus, TellsFaultsApart) {
  const auto own = open_port(CanPort::Access::exclusive), other = started_port();
  ASSERT_TRUE(own->start());
  CanFrame frame;
  // A fault wakes a waiting reader and is told once; after that read there is nothing left to wait
  // for.
  const auto expect_fault = [&](CanResult fault, const char* text) {
    EXPECT_TRUE(plat::wait_any({own.get()}, 0));
    EXPECT_EQ(own->read(frame), fault);
    EXPECT_EQ(own->error_text(), text);
    EXPECT_FALSE(plat::wait_any({own.get()}, 0));
  };

  plat::cause_can_fault(CanFault::disturbed_frame);
  expect_fault(CanResult::disturbed, "A frame was disturbed");
  EXPECT_EQ(other->read(frame), CanResult::disturbed);

  // Both writes succeed because they only queue the frames, and one fault stands for the two. The
  // frames reach the other port in order once the acknowledge is back.
  plat::cause_can_fault(CanFault::acknowledge_lost);
  EXPECT_EQ(write_ids(*own, 1, 2), 2);
  expect_fault(CanResult::unacknowledged, "No acknowledge");
  EXPECT_EQ(other->read(frame), CanResult::empty);
  plat::cause_can_fault(CanFault::acknowledge_back);
  EXPECT_THAT(ids_read(*other), ElementsAre(1, 2));

  plat::cause_can_fault(CanFault::bus_off);
  // With own off the bus nobody acknowledges frame 3, so it stays with its sender until own has
  // been stopped and started again, and own then reads it.
  EXPECT_EQ(write_ids(*other, 3, 3), 1);
  expect_fault(CanResult::bus_off, "Bus off");
  EXPECT_EQ(own->write({.id = 4}), CanResult::bus_off);
  own->stop();
  EXPECT_EQ(own->write({.id = 4}), CanResult::error);
  ASSERT_TRUE(own->start());
  EXPECT_THAT(ids_read(*own), ElementsAre(3));
  EXPECT_EQ(own->write({.id = 4}), CanResult::done);
}

TEST(Can, FaultsReachOtherProcesses) {
  const TemporaryFolder folder;
  const plat::SettingOverride channel("can", "unix:bus");
  const auto own = open_port(CanPort::Access::exclusive);
  ASSERT_TRUE(own->start());
  // Another spelling of the path joins as another process does.
  const plat::SettingOverride elsewhere("can", "unix:./bus");
  // own keeps the bus it was opened on under the first spelling, while this port and the fault use
  // the second.
  const auto other = started_port();
  plat::cause_can_fault(CanFault::bus_off);
  CanFrame frame;
  EXPECT_EQ(own->read_within(frame, 60'000), CanResult::bus_off);
}

TEST(Can, ErrorFramesOfTheSystem) {
  // In a Linux error frame the identifier holds the kinds as bits, data[1] the controller state
  // and data[3] the place of a protocol error. Bus off wins over a protocol error beside it, an
  // error at the acknowledge slot counts as a missing acknowledge, and a mere warning reports
  // nothing.
  const struct {
    canid_t kinds;
    std::uint8_t controller, place;
    CanResult meaning;
  } cases[] = {
      {CAN_ERR_BUSOFF | CAN_ERR_PROT, 0, 0, CanResult::bus_off},
      {CAN_ERR_ACK, 0, 0, CanResult::unacknowledged},
      {CAN_ERR_PROT | CAN_ERR_BUSERROR, 0, CAN_ERR_PROT_LOC_ACK, CanResult::unacknowledged},
      {CAN_ERR_PROT | CAN_ERR_BUSERROR, 0, CAN_ERR_PROT_LOC_CRC_SEQ, CanResult::disturbed},
      {CAN_ERR_CRTL, CAN_ERR_CRTL_RX_OVERFLOW, 0, CanResult::overrun},
      {CAN_ERR_CRTL, CAN_ERR_CRTL_RX_WARNING, 0, CanResult::empty},
      {CAN_ERR_RESTARTED, 0, 0, CanResult::done},
  };
  for (const auto& c : cases) {
    can_frame system{};
    system.can_id = CAN_ERR_FLAG | c.kinds;
    system.data[1] = c.controller;
    system.data[3] = c.place;
    EXPECT_EQ(plat::meaning_of_error_frame(system), c.meaning) << c.kinds;
  }
}

TEST(Can, WaitsInRealTimeWithoutSpinning) {
  using namespace std::chrono_literals;
  const auto port = open_port(), other = open_port();
  port->size_queues(1, 1);
  ASSERT_TRUE(port->start());
  CanFrame frame;
  const auto begin = std::chrono::steady_clock::now();
  const std::clock_t worked = std::clock();
  // No other port is started yet. This read waits 150 ms, the first write fits the queue at once
  // and the second waits 150 ms for room, which gives the 300 ms below. std::clock counts
  // processor time, so polling without sleep would break its limit.
  EXPECT_EQ(port->read_within(frame, 150), CanResult::empty);
  EXPECT_EQ(port->write_within({.id = 1}, 150), CanResult::done);
  EXPECT_EQ(port->write_within({.id = 2}, 150), CanResult::full);
  EXPECT_GE(std::chrono::steady_clock::now() - begin, 300ms);
  EXPECT_LT(std::clock() - worked, CLOCKS_PER_SEC / 10);
  EXPECT_EQ(port->read(frame), CanResult::unacknowledged);
  // Or whoever offers a frame again whenever the port is ready would never sleep.
  EXPECT_EQ(port->write({.id = 2}), CanResult::full);
  EXPECT_FALSE(plat::wait_any({port.get()}, 0));

  // Time limits run in real time even while the test clock stands still, or the next wait would
  // not end.
  const plat::TestClock standing;
  EXPECT_EQ(port->read_within(frame, 5), CanResult::empty);
  // Starting other gets frame 1 acknowledged, which makes room for frame 2. Declared after the
  // ports, the thread is joined before they are destroyed.
  const std::jthread late([&] {
    std::this_thread::sleep_for(20ms);
    EXPECT_TRUE(other->start());
    std::this_thread::sleep_for(20ms);
    write_ids(*other, 7, 7);
  });
  EXPECT_EQ(port->write_within({.id = 2}, 60'000), CanResult::done);
  EXPECT_EQ(port->read_within(frame, 60'000), CanResult::done);
  EXPECT_EQ(frame.id, 7u);
}

TEST_P(CanBus, ComputerHasOnePort) {
  auto port = open_port(CanPort::Access::exclusive);
  std::string error;
  EXPECT_FALSE(CanPort::open(error));
  EXPECT_THAT(error, HasSubstr("busy"));
  port.reset();
  open_port(CanPort::Access::exclusive);
}

TEST(Can, ProcessesComeAndGo) {
  const TemporaryFolder folder;
  const std::string path = "unix:" + (folder.path() / "bus").string();
  const plat::SettingOverride channel("can", path);
  const auto port = started_port();
  const CanFrame question{.id = 0x123, .size = 2, .data = {7, 8}};
  const CanFrame answer{.id = 0x124, .size = 2, .data = {7, 8}};
  // Each probe is killed instead of being asked to close its port, so every further round shows
  // that the bus and the exclusive place outlive a vanished process.
  for (int round = 0; round < 3; ++round) {
    Probe probe(path);
    ASSERT_EQ(probe.output, "ready\n");
    EXPECT_EQ(ask(*port, question), answer);
    std::string error;
    EXPECT_FALSE(CanPort::open(error));
    EXPECT_THAT(Probe(path).output, HasSubstr("busy"));
    probe.end();
  }
  // Without anybody else the bus is as good as new.
  open_port(CanPort::Access::exclusive);
  const auto other = started_port();
  ids_read(*port);
  EXPECT_EQ(write_ids(*port, 1, 2), 2);
  EXPECT_THAT(ids_read(*other), ElementsAre(1, 2));
}

TEST(Can, ProcessThatStandsStillHoldsNobodyUp) {
  const TemporaryFolder folder;
  const std::string path = "unix:" + (folder.path() / "bus").string();
  const plat::SettingOverride channel("can", path);
  const auto port = started_port();
  const Probe probe(path);
  // A stopped process stays on the bus but takes nothing in, so a writer that waited for it would
  // hang.
  kill(probe.child->id(), SIGSTOP);
  constexpr int many = 2000;
  EXPECT_EQ(write_ids(*port, 1, many), many);
  kill(probe.child->id(), SIGCONT);
  // It learns that it lost some.
  bool told = false;
  EXPECT_TRUE(Eventually([&] {
    (void)port->write({.id = 0});
    // Reads until empty, past faults. A remote frame must come from the probe, since this port
    // writes none and does not hear itself.
    for (CanFrame frame; port->read(frame) != CanResult::empty;) told |= frame.remote;
    return told;
  }));
}

TEST(Can, TellsWhyThereIsNoPort) {
  const TemporaryFolder folder;
  for (const char* missing : {"nocan7", "unix:no/such/folder/bus", "unix:"}) {
    const plat::SettingOverride channel("can", missing);
    std::string error;
    EXPECT_FALSE(CanPort::open(error)) << missing;
    EXPECT_NE(error, "") << missing;
  }
}
