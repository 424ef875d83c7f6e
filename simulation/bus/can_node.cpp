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

/// The identifiers of CANopen's messages. The node's id is added to all from `emergency` on.
enum Identifier : std::uint32_t {
  network_management = 0x000,  ///< a command of the master, as NodeCommand lists them
  sync = 0x080,                ///< the master's signal to send the process data that wait for it
  emergency = 0x080,
  object_answer = 0x580,
  object_request = 0x600,
  error_control = 0x700,  ///< tells a node's state: after its boot, as a heartbeat, or when guarded
};

// The indexes of objects that CanNodes reads. The first two tell when a node takes its master for gone, and
// the third how often the node sends its heartbeat.
constexpr std::uint16_t guard_time = 0x100c;
constexpr std::uint16_t life_time_factor = 0x100d;
constexpr std::uint16_t heartbeat_period = 0x1017;
/// This object holds the parameters of the first process data that a node sends. The objects after it hold
/// those of the other process data, in order.
constexpr std::uint16_t first_sent_data = 0x1800;
/// The sub-index of the parameter that tells on which occasion process data are sent.
constexpr std::uint8_t transmission_type = 2;

/// An object that tells how a node and its master watch over each other. `size` is in bytes.
struct Supervision {
  std::uint16_t index;
  std::uint8_t sub_index;
  std::size_t size;
};
/// These objects are 0 after each boot, until the master sets them anew.
constexpr Supervision supervision[] = {
    {guard_time, 0, 2},        // milliseconds between two questions of the master
    {life_time_factor, 0, 1},  // number of guard times without a question after which the master is gone
    {0x1016, 1, 4},            // how to watch the master's heartbeat, which these nodes do not do
    {heartbeat_period, 0, 2},  // milliseconds between two heartbeats of the node
};

/// Process data with a transmission type up to this one are sent at sync messages.
constexpr std::uint8_t last_synchronous_type = 240;

}  // namespace

/// Stands between one node and the bus: hands the node what arrives for it, and sends what the node has to
/// say. CanNodes guards all stations with its lock.
class CanNodes::Station : private NodeListener {
 public:
  Station(std::shared_ptr<Node> node, CanNodes& bus) : node_(std::move(node)), bus_(bus) {}

  /// Takes a frame from the bus, and answers it if need be.
  void receive(const plat::CanFrame& frame);
  /// Lets the node work once, and sends what is due.
  void run();

 private:
  void on_boot_up() override;
  void on_process_data(int number, const ProcessData& data) override;
  void on_emergency(const Emergency& emergency) override;

  /// Carries out a command of the master.
  void obey(const plat::CanFrame& frame);
  /// Answers the master's guarding, by which the master asks for the node's state. The question also shows
  /// that the master lives, so the node's guard time begins anew.
  void answer_guarding();
  /// Sends the process data that are due at a sync message. The master sends such a message to all nodes at
  /// once.
  void send_synchronous_data();
  /// Sends the process data whose message has this identifier, for which the master has asked.
  void send_requested_data(std::uint32_t requested);
  /// Hands the node the process data in this frame, if the frame's identifier says that they are for this
  /// node. Ignores any other frame.
  void take_process_data(const plat::CanFrame& frame);
  /// Sends the node's heartbeat if it is due.
  void send_heartbeat();
  /// Takes the node out of the operational state when its master has not asked for its state during the whole
  /// life time. The life time is the guard time, multiplied by a factor.
  void watch_master();

  /// Returns the identifier of the node's own message of this kind.
  [[nodiscard]] std::uint32_t own(Identifier base) const {
    return base + static_cast<std::uint32_t>(node_->id());
  }
  void send(std::uint32_t identifier, std::span<const std::uint8_t> data);

  /// Tells when process data that are due at sync messages were sent last, and with which value.
  struct Synchronous {
    int syncs = 0;  ///< sync messages since `last` was sent
    ProcessData last;
  };

  const std::shared_ptr<Node> node_;
  CanNodes& bus_;
  CanObjectServer objects_{*node_};
  std::array<Synchronous, Node::max_process_data> synchronous_;
  std::uint8_t guard_toggle_ = 0;  ///< highest bit of the next answer to the guarding: 0 and 0x80 in turn
  /// The begin of the present guard time. Nothing until a master guards the node.
  std::optional<steady_clock::time_point> guard_time_began_;
  int guard_times_missed_ = 0;  ///< guard times since the master's last question
  steady_clock::time_point last_heartbeat_;
};

void CanNodes::Station::receive(const plat::CanFrame& frame) {
  if (node_->is_silent() || node_->state() == NodeState::booting || frame.extended) return;
  // A remote frame carries no data. With such a frame the master asks for a message of the node: for its
  // state or its process data.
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
    // Every message of an object transfer has 8 bytes.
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
  // Other numbers are no commands, and change nothing.
  switch (const auto known = static_cast<NodeCommand>(command)) {
    case NodeCommand::start:
    case NodeCommand::stop:
    case NodeCommand::enter_pre_operational:
    case NodeCommand::reset_node:
    case NodeCommand::reset_communication:
      node_->command(known);
      // The node counts sync messages anew. It watches its master again as soon as the master asks for the
      // node's state.
      synchronous_ = {};
      guard_time_began_.reset();
  }
  // This thread can be late. Then the master may have sent the reset, waited for the boot and sent the next
  // frame before the reset is taken here. A node that is still booting would not hear that frame. So run()
  // ends the boot at once if the node needs no time for it.
  if (node_->state() == NodeState::booting) run();
}

void CanNodes::Station::answer_guarding() {
  // The master guards a node by asking for its state again and again. A node that sends heartbeats does not
  // answer that.
  if (node_->get<std::uint16_t>(heartbeat_period) != 0) return;
  // The highest bit of the answer changes from one answer to the next. The other bits hold the state.
  const std::uint8_t message[] = {static_cast<std::uint8_t>(guard_toggle_ | std::uint8_t(node_->state()))};
  send(own(error_control), message);
  guard_toggle_ ^= 0x80;
  guard_time_began_ = steady_clock::now();
  guard_times_missed_ = 0;
}

void CanNodes::Station::watch_master() {
  // After its boot and after each command, the node does not watch its master until the master asks for the
  // node's state.
  if (!guard_time_began_) return;
  const milliseconds time(node_->get<std::uint16_t>(guard_time));
  const int factor = node_->get<std::uint8_t>(life_time_factor);
  const auto now = steady_clock::now();
  // A time or factor of 0 means that the node does not watch its master.
  if (time.count() == 0 || factor == 0 || now - *guard_time_began_ < time) return;
  // A late call counts as one guard time, however late it is. So a stall of the whole computer does not look
  // like a master that has gone.
  guard_time_began_ = now;
  // After `factor` guard times without a question the master counts as gone.
  if (++guard_times_missed_ >= factor && node_->state() == NodeState::operational) {
    node_->command(NodeCommand::enter_pre_operational);
  }
}

void CanNodes::Station::send_synchronous_data() {
  for (int number = 1; number <= Node::max_process_data; ++number) {
    const auto type =
        node_->get<std::uint8_t>(static_cast<std::uint16_t>(first_sent_data + number - 1), transmission_type);
    const ProcessData data = node_->process_data(number);
    // Types above `last_synchronous_type` are not sent at sync messages. A size of 0 means that the node has
    // nothing to send now.
    if (type > last_synchronous_type || data.size == 0) continue;
    // Type 0 means that the data are sent at a sync when they have changed. With type 3, for instance, they
    // are sent at each third sync.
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
    // A size of 0 means that the node has nothing to send now.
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
  watch_master();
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
  // The objects that set up heartbeats and guarding become 0. So the node sends no heartbeats and does not
  // watch its master, until the master sets these objects anew.
  for (const auto& [index, sub_index, size] : supervision) node_->define(index, sub_index, Bytes(size));
  guard_toggle_ = 0;
  guard_time_began_.reset();
  // CANopen's boot-up message: a node sends the state 0 once, when its boot is over.
  const std::uint8_t message[] = {0};
  send(own(error_control), message);
}

void CanNodes::Station::on_process_data(int number, const ProcessData& data) {
  send(node_->sent_identifier(number), std::span(data.bytes).first(data.size));
}

void CanNodes::Station::on_emergency(const Emergency& raised) {
  if (node_->state() == NodeState::stopped) return;  // CANopen allows no emergencies in this state.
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
  // While a real node is alone on the bus, nobody acknowledges its first frame, the boot-up message. So the
  // node goes on offering this frame. Here the port does the same: its queue has room for one frame of each
  // node, so the boot-up messages wait there until somebody joins the bus. Whatever the nodes say meanwhile
  // finds the queue full, and is lost.
  port_->size_queues(/*receive=*/1000, /*transmit=*/nodes.size());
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
  // A frame that the bus does not take is lost, as with a real device.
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
  // The nodes listen before they work, so that this turn's work already follows what the master has sent.
  take_frames();
  run_stations();
}

void CanNodes::live() {
  plat::RealTimer timer(milliseconds(1));
  do {
    // Another thread can call turn(), which also lets the nodes work.
    const std::scoped_lock lock(pass_mutex_);
    // The nodes work before they listen, because a node hears nothing until it has booted.
    run_stations();
    take_frames();
    // The next pass begins after a millisecond, or as soon as a frame arrives.
  } while (plat::wait_any({&end_, &timer, port_.get()}) != 0);
}

}  // namespace sim
