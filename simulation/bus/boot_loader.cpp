#include "simulation/bus/boot_loader.h"

#include <algorithm>
#include <chrono>
#include <numeric>
#include <utility>

#include "platform/threads/real_timer.h"

namespace sim {

namespace {

using namespace std::chrono_literals;

// A master sends the node into its boot loader when it writes `start_loader` into this object.
constexpr std::uint16_t command_object = 0x4800;
constexpr std::uint8_t start_loader = 40;

// The identifiers of the CAN messages that the loader sends and receives. The node's id is added to them.
constexpr std::uint32_t sent_identifier = 0x5c0;
constexpr std::uint32_t received_identifier = 0x640;

/// The loader needs this time before it greets.
constexpr auto start_time = 50ms;
/// The loader repeats its greeting after this time, unless the master has answered by then. The time has to
/// be long enough for that answer. A master that has answered waits for the loader's next message, and would
/// take a second greeting for a wrong message.
constexpr auto greeting_period = 1s;
/// A master that says nothing for so long has given up, because it waits only 2 s for most answers of the
/// loader.
constexpr auto patience = 3s;

/// Returns the checksum `sum` after `bytes` were added to it.
[[nodiscard]] std::uint8_t add(std::uint8_t sum, const Bytes& bytes) {
  return static_cast<std::uint8_t>(std::accumulate(bytes.begin(), bytes.end(), int{sum}));
}

/// Sends the node into its boot loader: takes the node off the bus, and wakes the loader's thread by
/// `entered`.
void leave_firmware(Node& node, plat::Event& entered) {
  // The reset makes the node boot. Then the node is made silent, so it does not end this boot, and answers
  // nobody until start_firmware(). The reset comes first, because a silent node would not hear it.
  node.command(NodeCommand::reset_node);
  node.go_silent(true);
  entered.set();
}

/// Lets the node boot and run its firmware.
void start_firmware(Node& node) {
  // A node that was already silent when leave_firmware() was called has not obeyed the reset there. So the
  // reset is repeated here.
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
  // This hook must not use the loader itself, because the node may outlive the loader.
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
  // The wait returns 0 when the loader is to end. The loader also ends when its port cannot go onto the bus.
  while (plat::wait_any({&end_, entered_.get()}) != 0 && port_->start()) {
    // After any failure the loader begins anew with its greeting, until an update has succeeded.
    while (!greet() || !(protocol_ == Protocol::lines ? take_lines() : take_blocks())) {
      if (end_.is_set()) return;
    }
    port_->stop();
    // The node may have been sent into its boot loader once more during the update. This update has done what
    // was wanted, so the loader does not begin another.
    entered_->reset();
    start_firmware(*node_);
  }
}

bool BootLoader::greet() {
  // The loader needs a moment before it greets, and loses the frames that arrive meanwhile. So this loop
  // drops them. It ends when that moment is over, because receive() then returns nothing.
  plat::RealTimer started(start_time);
  while (!receive(started).empty()) continue;

  send({'k'});
  plat::RealTimer next_greeting(greeting_period);
  // The master has to send the greeting back before the next greeting is due. Until the master does, the
  // loader ignores all other frames. When the master does not answer in time, live() calls this function
  // again.
  for (Bytes answer; answer != Bytes{'k'};) {
    answer = receive(next_greeting);
    if (answer.empty()) return false;
  }
  // Then the master sends 'M', the only mode that is in use. The loader repeats the 'M', and says with 'h'
  // that it is ready.
  if (receive() != Bytes{'M'}) return false;
  send({'M'});
  send({'h'});
  return true;
}

bool BootLoader::take_lines() {
  // Each line comes behind a byte that is 0x80 plus the line's length. A byte of exactly 0x80 ends the
  // firmware, and the number of lines follows it in 4 bytes.
  constexpr std::uint8_t line_mark = 0x80;
  constexpr std::size_t frame_size = 8, end_size = 5;  // bytes
  Records lines;
  std::uint8_t sum = 0;  // lowest byte of the sum of all bytes so far; part of each answer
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
      // The loader answers 'o' when it accepts the firmware, else 'e'. After 'o' the master sends 'R', so
      // that the firmware runs, and the loader confirms that with 'r'.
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
  // Each record begins with its number of bytes. A byte 4 in the place of that number ends the firmware, so a
  // master sends no record whose number is 4.
  constexpr std::size_t block_size = 80;
  constexpr std::uint8_t end_byte = 4;
  Records records;
  Bytes block;
  int missing = 0;  // bytes that the last record still lacks
  for (bool ended = false; !ended;) {
    const Bytes bytes = receive();
    block.insert(block.end(), bytes.begin(), bytes.end());
    // The master has to wait for an answer after each block. So a frame that reaches beyond the end of a
    // block is an error.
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
    // The loader answers each full block with the sum of its bytes.
    if (block.size() == block_size) send({add(0, std::exchange(block, {}))});
  }
  const bool accepted = install(records);
  // The last answer is the sum of the bytes since the last full block, or 0 when there are none. A sum that
  // is too large by 1 tells the master that the firmware is refused.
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
  // A loader that is to end sends nothing more. Otherwise greet() would still send its greeting.
  if (!end_.is_set() && (!tampering || tampering(frame))) static_cast<void>(port_->write(frame));
}

Bytes BootLoader::receive(plat::Waitable& limit) {
  plat::CanFrame frame;
  // The wait returns 1 when the port is ready, the item with the index 1. The port is also ready when it has
  // only a fault of the bus to tell, which is passed over here.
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
