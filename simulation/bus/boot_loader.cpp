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

// The identifiers of the loader's messages. The node's id is added.
constexpr std::uint32_t sent_identifier = 0x5c0;
constexpr std::uint32_t received_identifier = 0x640;

/// The loader needs this time before it greets.
constexpr auto start_time = 50ms;
/// A master takes a second greeting for a wrong answer, so it must have time to answer the first.
constexpr auto greeting_period = 1s;
/// A master that says nothing for so long has given up. The master itself waits 2 s for an answer.
constexpr auto patience = 3s;

/// Returns the checksum `sum` after `bytes` were added to it.
[[nodiscard]] std::uint8_t add(std::uint8_t sum, const Bytes& bytes) {
  return static_cast<std::uint8_t>(std::accumulate(bytes.begin(), bytes.end(), int{sum}));
}

/// Takes the node off the bus and calls the loader.
void leave_firmware(Node& node, plat::Event& entered) {
  // The reset makes the node boot, but a silent node does not end its boot. So the node answers nobody until
  // start_firmware().
  node.command(NodeCommand::reset_node);
  node.go_silent(true);
  entered.set();
}

/// Lets the node boot and run its firmware.
void start_firmware(Node& node) {
  // A node that was already silent in leave_firmware() has not heard the reset there, so it needs it now.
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
    // After a failure the loader begins anew with its greeting.
    while (!greet() || !(protocol_ == Protocol::lines ? take_lines() : take_blocks())) {
      if (end_.is_set()) return;
    }
    port_->stop();
    // Another request that came during the transfer is done with, too.
    entered_->reset();
    start_firmware(*node_);
  }
}

bool BootLoader::greet() {
  // Frames that come before the loader has started are lost.
  plat::RealTimer started(start_time);
  while (!receive(started).empty()) continue;

  send({'k'});
  plat::RealTimer again(greeting_period);
  // The master sends the greeting back. Until then the loader ignores whatever else is said.
  for (Bytes answer; answer != Bytes{'k'};) {
    answer = receive(again);
    if (answer.empty()) return false;
  }
  // Then the master names the mode 'M'. The loader repeats it, and says with 'h' that it is ready.
  if (receive() != Bytes{'M'}) return false;
  send({'M'});
  send({'h'});
  return true;
}

bool BootLoader::take_lines() {
  // Each line comes behind a byte that is 0x80 plus the line's length. A byte of 0x80 alone ends the
  // firmware, and the number of lines follows it.
  constexpr std::uint8_t line_mark = 0x80;
  constexpr std::size_t frame_size = 8, end_size = 5;
  Records lines;
  std::uint8_t sum = 0;
  while (true) {
    Bytes message = receive();
    if (message.empty() || message[0] < line_mark) return false;
    const bool is_end = message[0] == line_mark;
    const std::size_t size = is_end ? end_size : 1u + message[0] - line_mark;
    // A line can take several frames, of which all but the last are full.
    while (message.size() < size && message.size() % frame_size == 0) {
      const Bytes more = receive();
      if (more.empty()) return false;
      message.insert(message.end(), more.begin(), more.end());
    }
    if (message.size() != size) return false;
    sum = add(sum, message);
    message.erase(message.begin());
    if (is_end) {
      // The loader answers 'o' when it accepts the firmware, else 'e'. After 'o' the master has the firmware
      // run ('R'), which the loader confirms ('r').
      const bool accepted = to_number<std::uint32_t>(message) == lines.size() && install(lines);
      send({accepted ? std::uint8_t{'o'} : std::uint8_t{'e'}, sum});
      if (!accepted || receive() != Bytes{'R'}) return false;
      send({'r'});
      return true;
    }
    lines.push_back(std::move(message));
    send({'c', sum});  // says that the line has arrived
  }
}

bool BootLoader::take_blocks() {
  // Each record begins with its number of bytes, which is never 4. A byte 4 in the place of that number ends
  // the firmware.
  constexpr std::size_t block_size = 80;
  constexpr std::uint8_t end_byte = 4;
  Records records;
  Bytes block;
  int missing = 0;  // bytes that the last record still lacks
  for (bool ended = false; !ended;) {
    const Bytes bytes = receive();
    block.insert(block.end(), bytes.begin(), bytes.end());
    // No frame reaches beyond the end of a block.
    if (bytes.empty() || block.size() > block_size) return false;
    for (const std::uint8_t byte : bytes) {
      if (missing > 0) {
        records.back().push_back(byte);
        --missing;
      } else if (byte == end_byte) {
        ended = true;
      } else {
        records.emplace_back();
        // The number of bytes includes a checksum, which is not sent.
        missing = byte - 1;
      }
    }
    if (block.size() == block_size) send({add(0, std::exchange(block, {}))});
  }
  const bool accepted = install(records);
  // A wrong sum tells the master that the firmware is refused.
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
