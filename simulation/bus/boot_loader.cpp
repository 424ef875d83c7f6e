#include "simulation/bus/boot_loader.h"

#include <algorithm>
#include <chrono>
#include <numeric>
#include <utility>

#include "platform/threads/real_timer.h"

namespace sim {

namespace {

using namespace std::chrono_literals;

constexpr std::uint16_t command_object = 0x4800;
constexpr std::uint8_t start_loader = 40;

// With the node's id added.
constexpr std::uint32_t sent_identifier = 0x5c0;
constexpr std::uint32_t received_identifier = 0x640;

constexpr auto start_time = 50ms;
/// A master takes a second greeting for a wrong answer, so it must have time to answer the first.
constexpr auto greeting_period = 1s;
/// Longer than a master waits for an answer.
constexpr auto patience = 3s;

[[nodiscard]] std::uint8_t add(std::uint8_t sum, const Bytes& bytes) {
  return static_cast<std::uint8_t>(std::accumulate(bytes.begin(), bytes.end(), int{sum}));
}

void leave_firmware(Node& node, plat::Event& entered) {
  // A silent node does not boot, so it answers nobody before the loader lets it.
  node.command(NodeCommand::reset_node);
  node.go_silent(true);
  entered.set();
}

void start_firmware(Node& node) {
  const bool waits_to_boot = node.state() == NodeState::booting;
  node.go_silent(false);
  if (!waits_to_boot) node.command(NodeCommand::reset_node);
}

}  // namespace

BootLoader::BootLoader(std::shared_ptr<Node> node, Protocol protocol)
    : node_(std::move(node)),
      protocol_(protocol),
      port_(plat::CanPort::open_or_throw(plat::CanPort::Access::shared)) {
  port_->accept_only(received_identifier + static_cast<std::uint32_t>(node_->id()));
  node_->define(command_object, 0, Bytes(1), Node::Access::write_only);
  node_->on_write(command_object, 0, [&owner = *node_, entered = entered_](const Bytes& value) {
    if (value != Bytes{start_loader}) return Abort::wrong_value;
    leave_firmware(owner, *entered);
    return Abort::none;
  });
  thread_ = plat::Thread("boot loader", plat::Priority::normal, [this] { live(); });
}

BootLoader::~BootLoader() {
  end_.set();
  thread_.join();
}

void BootLoader::enter() {
  leave_firmware(*node_, *entered_);
}

void BootLoader::live() {
  while (plat::wait_any({&end_, entered_.get()}) != 0 && port_->start()) {
    while (!greet() || !(protocol_ == Protocol::lines ? take_lines() : take_blocks())) {
      if (end_.is_set()) return;
    }
    port_->stop();
    entered_->reset();
    start_firmware(*node_);
  }
}

bool BootLoader::greet() {
  plat::RealTimer started(start_time);
  while (!receive(started).empty()) continue;

  send({'k'});
  plat::RealTimer again(greeting_period);
  for (Bytes answer; answer != Bytes{'k'};) {
    answer = receive(again);
    if (answer.empty()) return false;
  }
  if (receive() != Bytes{'M'}) return false;
  send({'M'});
  send({'h'});
  return true;
}

bool BootLoader::take_lines() {
  constexpr std::uint8_t first_frame = 0x80;
  constexpr std::size_t full_frame = 8, end_frame = 5;
  Records lines;
  std::uint8_t sum = 0;
  while (true) {
    Bytes message = receive();
    if (message.empty() || message[0] < first_frame) return false;
    const bool is_end = message[0] == first_frame;
    const std::size_t size = is_end ? end_frame : 1u + message[0] - first_frame;
    while (message.size() < size && message.size() % full_frame == 0) {
      const Bytes more = receive();
      if (more.empty()) return false;
      message.insert(message.end(), more.begin(), more.end());
    }
    if (message.size() != size) return false;
    sum = add(sum, message);
    message.erase(message.begin());
    if (is_end) {
      const bool accepted = to_number<std::uint32_t>(message) == lines.size() && install(lines);
      send({accepted ? std::uint8_t{'o'} : std::uint8_t{'e'}, sum});
      if (!accepted || receive() != Bytes{'R'}) return false;
      send({'r'});
      return true;
    }
    lines.push_back(std::move(message));
    send({'c', sum});
  }
}

bool BootLoader::take_blocks() {
  constexpr std::size_t block_size = 80;
  constexpr std::uint8_t end_byte = 4;
  Records records;
  Bytes block;
  int missing = 0;  // of the last record; its count includes a checksum that is not sent
  for (bool ended = false; !ended;) {
    const Bytes bytes = receive();
    block.insert(block.end(), bytes.begin(), bytes.end());
    if (bytes.empty() || block.size() > block_size) return false;
    for (const std::uint8_t byte : bytes) {
      if (missing > 0) {
        records.back().push_back(byte);
        --missing;
      } else if (byte == end_byte) {
        ended = true;
      } else {
        records.emplace_back();
        missing = byte - 1;
      }
    }
    if (block.size() == block_size) send({add(0, std::exchange(block, {}))});
  }
  const bool accepted = install(records);
  send({add(accepted ? 0 : 1, block)});
  return accepted;
}

bool BootLoader::install(const Records& records) {
  if (const FirmwareHook hook = firmware_hook_.get(); hook && !hook(records)) return false;
  firmware_.set(records);
  return true;
}

void BootLoader::send(std::initializer_list<std::uint8_t> bytes) {
  plat::CanFrame frame{.id = sent_identifier + static_cast<std::uint32_t>(node_->id()),
                       .size = static_cast<std::uint8_t>(bytes.size())};
  std::ranges::copy(bytes, frame.data.begin());
  const CanNodes::Tampering tampering = tampering_.get();
  if (!end_.is_set() && (!tampering || tampering(frame))) static_cast<void>(port_->write(frame));
}

Bytes BootLoader::receive(plat::Waitable& limit) {
  plat::CanFrame frame;
  while (plat::wait_any({&end_, port_.get(), &limit}) == 1) {
    if (plat::has_frame(port_->read(frame))) return {frame.data.begin(), frame.data.begin() + frame.size};
  }
  return {};
}

Bytes BootLoader::receive() {
  plat::RealTimer limit(patience);
  return receive(limit);
}

}  // namespace sim
