#include "simulation/bus/can_node.h"

#include <algorithm>
#include <array>
#include <chrono>
#include <optional>
#include <stdexcept>
#include <string>
#include <utility>

#include "platform/threads/real_timer.h"
#include "simulation/bus/can_object_server.h"

namespace sim {

namespace {

using std::chrono::milliseconds;
using std::chrono::steady_clock;

/// Message identifiers; those from `emergency` on have the node's id added.
enum Identifier : std::uint32_t {
  network_management = 0x000,
  sync = 0x080,
  emergency = 0x080,
  object_answer = 0x580,
  object_request = 0x600,
  error_control = 0x700,
};

constexpr std::uint16_t guard_time = 0x100c;
constexpr std::uint16_t life_time_factor = 0x100d;
constexpr std::uint16_t heartbeat_period = 0x1017;
constexpr std::uint16_t first_sent_data = 0x1800;

/// How a node and its master watch each other: what a master sets anew after each boot-up. In bytes.
struct Supervision {
  std::uint16_t index;
  std::uint8_t sub_index;
  std::size_t size;
};
constexpr Supervision supervision[] = {
    {guard_time, 0, 2},        // ms
    {life_time_factor, 0, 1},  // guard times
    {0x1016, 1, 4},            // the master's heartbeat
    {heartbeat_period, 0, 2},  // ms
};

constexpr std::uint8_t last_synchronous_type = 240;

}  // namespace

/// One node on the bus. Its owner locks it.
class CanNodes::Station : private NodeListener {
 public:
  Station(std::shared_ptr<Node> node, CanNodes& bus) : node_(std::move(node)), bus_(bus) {}

  void receive(const plat::CanFrame& frame);
  void run();

 private:
  void on_boot_up() override;
  void on_process_data(int number, const ProcessData& data) override;
  void on_emergency(const Emergency& emergency) override;

  void obey(const plat::CanFrame& frame);
  void answer_guarding();
  void send_synchronous_data();
  void send_requested_data(std::uint32_t identifier);
  void take_process_data(const plat::CanFrame& frame);
  void send_heartbeat();
  void guard_life();

  [[nodiscard]] std::uint32_t own(Identifier base) const {
    return base + static_cast<std::uint32_t>(node_->id());
  }
  void send(std::uint32_t identifier, std::span<const std::uint8_t> data);

  struct Synchronous {
    int syncs = 0;  ///< since it was sent
    ProcessData last;
  };

  const std::shared_ptr<Node> node_;
  CanNodes& bus_;
  CanObjectServer objects_{*node_};
  std::array<Synchronous, Node::max_process_data> synchronous_;
  std::uint8_t guard_toggle_ = 0;
  std::optional<steady_clock::time_point> guard_time_began_;  ///< none until a master guards it
  int guard_times_missed_ = 0;
  steady_clock::time_point last_heartbeat_;
};

void CanNodes::Station::receive(const plat::CanFrame& frame) {
  if (node_->is_silent() || node_->state() == NodeState::booting || frame.extended) return;
  if (frame.remote) {
    if (frame.id == own(error_control)) {
      answer_guarding();
    } else {
      send_requested_data(frame.id);
    }
  } else if (frame.id == network_management) {
    obey(frame);
  } else if (frame.id == sync) {
    send_synchronous_data();
  } else if (frame.id == own(object_request)) {
    if (frame.size != frame.data.size()) return;
    if (const auto answer = objects_.answer(frame.data)) send(own(object_answer), *answer);
  } else {
    take_process_data(frame);
  }
}

void CanNodes::Station::obey(const plat::CanFrame& frame) {
  const auto [command, id] = std::pair(frame.data[0], frame.data[1]);
  constexpr std::uint8_t every_node = 0;
  if (frame.size != 2 || (id != every_node && id != node_->id())) return;
  switch (const auto known = static_cast<NodeCommand>(command)) {
    case NodeCommand::start:
    case NodeCommand::stop:
    case NodeCommand::enter_pre_operational:
    case NodeCommand::reset_node:
    case NodeCommand::reset_communication:
      node_->command(known);
      synchronous_ = {};
      guard_time_began_.reset();
  }
  // Before the next frame is taken: this thread may be late, and the master may have let the node boot before
  // it sent that frame.
  if (node_->state() == NodeState::booting) run();
}

void CanNodes::Station::answer_guarding() {
  // A node with a heartbeat is not guarded.
  if (node_->get<std::uint16_t>(heartbeat_period) != 0) return;
  const std::uint8_t message[] = {static_cast<std::uint8_t>(guard_toggle_ | std::uint8_t(node_->state()))};
  send(own(error_control), message);
  guard_toggle_ ^= 0x80;
  guard_time_began_ = steady_clock::now();
  guard_times_missed_ = 0;
}

/// Guard times are counted one by one, so that a stall of the whole computer is no more than one.
void CanNodes::Station::guard_life() {
  if (!guard_time_began_) return;
  const milliseconds time(node_->get<std::uint16_t>(guard_time));
  const int factor = node_->get<std::uint8_t>(life_time_factor);
  const auto now = steady_clock::now();
  if (time.count() == 0 || factor == 0 || now - *guard_time_began_ < time) return;
  guard_time_began_ = now;
  if (++guard_times_missed_ >= factor && node_->state() == NodeState::operational) {
    node_->command(NodeCommand::enter_pre_operational);
  }
}

void CanNodes::Station::send_synchronous_data() {
  for (int number = 1; number <= Node::max_process_data; ++number) {
    const auto type = node_->get<std::uint8_t>(static_cast<std::uint16_t>(first_sent_data + number - 1), 2);
    const ProcessData data = node_->process_data(number);
    if (type > last_synchronous_type || data.size == 0) continue;
    // A type above 0 counts the syncs from one message to the next; 0 means on a sync after a change.
    Synchronous& sent = synchronous_[static_cast<std::size_t>(number - 1)];
    ++sent.syncs;
    if (type == 0 ? data == sent.last : sent.syncs < type) continue;
    sent = {0, data};
    on_process_data(number, data);
  }
}

void CanNodes::Station::send_requested_data(std::uint32_t requested) {
  for (int number = 1; number <= Node::max_process_data; ++number) {
    const ProcessData data = node_->process_data(number);
    if (data.size != 0 && node_->sent_identifier(number) == requested) on_process_data(number, data);
  }
}

void CanNodes::Station::take_process_data(const plat::CanFrame& frame) {
  for (int number = 1; number <= Node::max_process_data; ++number) {
    if (node_->received_identifier(number) != frame.id) continue;
    node_->receive(number, std::span(frame.data).first(frame.size));
  }
}

void CanNodes::Station::run() {
  guard_life();
  node_->run(*this);
  send_heartbeat();
}

void CanNodes::Station::send_heartbeat() {
  const milliseconds period(node_->get<std::uint16_t>(heartbeat_period));
  const auto now = steady_clock::now();
  if (period.count() == 0 || now - last_heartbeat_ < period) return;
  if (node_->is_silent() || node_->state() == NodeState::booting) return;
  last_heartbeat_ = now;
  const std::uint8_t message[] = {static_cast<std::uint8_t>(node_->state())};
  send(own(error_control), message);
}

void CanNodes::Station::on_boot_up() {
  for (const auto& [index, sub_index, size] : supervision) node_->define(index, sub_index, Bytes(size));
  guard_toggle_ = 0;
  guard_time_began_.reset();
  const std::uint8_t message[] = {0};
  send(own(error_control), message);
}

void CanNodes::Station::on_process_data(int number, const ProcessData& data) {
  send(node_->sent_identifier(number), std::span(data.bytes).first(data.size));
}

void CanNodes::Station::on_emergency(const Emergency& raised) {
  if (node_->state() == NodeState::stopped) return;
  std::array<std::uint8_t, 8> message{static_cast<std::uint8_t>(raised.code),
                                      static_cast<std::uint8_t>(raised.code >> 8), raised.error_register};
  std::ranges::copy(raised.data, message.begin() + 3);
  send(own(emergency), message);
}

void CanNodes::Station::send(std::uint32_t identifier, std::span<const std::uint8_t> data) {
  plat::CanFrame frame{.id = identifier, .size = static_cast<std::uint8_t>(data.size())};
  std::ranges::copy(data, frame.data.begin());
  bus_.send(frame);
}

CanNodes::CanNodes(const std::vector<std::shared_ptr<Node>>& nodes) {
  std::string error;
  port_ = plat::CanPort::open(error, plat::CanPort::Access::shared);
  if (!port_) throw std::runtime_error(error);
  // While nobody else is on the bus, each node waits with its boot-up message and goes on with nothing else.
  port_->size_queues(1000, nodes.size());
  if (!port_->start()) throw std::runtime_error(port_->error_text());
  for (const auto& node : nodes) stations_.push_back(std::make_unique<Station>(node, *this));
  thread_ = plat::Thread("CAN nodes", plat::Priority::normal, [this] { live(); });
}

CanNodes::~CanNodes() {
  end_.set();
  thread_.join();
}

std::optional<plat::CanFrame> CanNodes::next_frame() {
  plat::CanFrame frame;
  if (!plat::has_frame(port_->read(frame))) return std::nullopt;
  return frame;
}

void CanNodes::send(plat::CanFrame frame) {
  if (const Tampering tampering = tampering_.get(); tampering && !tampering(frame)) return;
  // What the bus does not take is lost, as in a device.
  static_cast<void>(port_->write(frame));
}

void CanNodes::run_stations() {
  for (const auto& station : stations_) station->run();
}

void CanNodes::take_frames() {
  while (const auto frame = next_frame()) {
    for (const auto& station : stations_) station->receive(*frame);
  }
}

void CanNodes::turn() {
  const std::scoped_lock lock(pass_mutex_);
  take_frames();
  run_stations();
}

void CanNodes::live() {
  plat::RealTimer timer(milliseconds(1));
  do {
    const std::scoped_lock lock(pass_mutex_);
    // First, as a node does not listen before it has booted.
    run_stations();
    take_frames();
  } while (plat::wait_any({&end_, &timer, port_.get()}) != 0);
}

}  // namespace sim
