#include "platform/can/canopen_master.h"

#include <algorithm>

namespace plat::canopen {

namespace {

/// The kinds of messages by their identifiers. From `emergency` on, the number of the node is added to the
/// identifier.
enum Identifier : std::uint32_t {
  network_management = 0x000,
  sync = 0x080,
  emergency = 0x080,
  object_answer = 0x580,   ///< a node's message in an object transfer
  object_request = 0x600,  ///< the master's message in an object transfer
  error_control = 0x700,   ///< boot-up messages, heartbeats and guarding
};
/// The bits of an identifier that hold the number of the node.
constexpr std::uint32_t node_bits = 0x7f;

/// An object that every node has. It tells what kind of device the node is.
constexpr Object device_type{0x1000, 0};

bool is_node(int node) {
  return node >= 1 && node <= Master::last_node;
}

bool is_pdo(int number) {
  return number >= 1 && number <= Master::last_pdo;
}

CanFrame frame_of(std::uint32_t identifier, std::span<const std::uint8_t> data) {
  CanFrame frame{.id = identifier, .size = static_cast<std::uint8_t>(data.size())};
  std::ranges::copy(data, frame.data.begin());
  return frame;
}

/// Returns the frame's data, with zeros behind them.
Data data_of(const CanFrame& frame) {
  Data data{};
  std::copy_n(frame.data.begin(), std::min<std::size_t>(frame.size, data.size()), data.begin());
  return data;
}

}  // namespace

Master::Master(std::unique_ptr<CanPort> port) : link_(std::move(port), *this) {}

Master::~Master() {
  close();
}

Status Master::start(const Settings& settings) {
  // Only the heartbeat carries the master's own number. Without a heartbeat the number does not matter.
  if (settings.heartbeat.count() != 0 && !is_node(settings.node)) return Status::bad_argument;
  const std::scoped_lock starting(starting_);
  // This ends all transfers, and lets no new one begin until the link has started. Without the link's thread
  // nobody would end a transfer whose answer is overdue.
  forget_all();
  // The link's thread has to end before the members that it uses are changed.
  link_.stop();
  inbox_.clear();
  settings_ = settings;
  heartbeat_due_ = {};  // the first heartbeat is sent at once
  const Status status = link_.start(settings.bits_per_second);
  const std::scoped_lock lock(mutex_);
  open_for_nodes_ = status == Status::ok;
  return status;
}

bool Master::close() {
  {
    const std::scoped_lock starting(starting_);
    forget_all();
    link_.close();
  }
  // This call waits for the inbox's listener, which may itself be calling Master::close() at this moment. So
  // `starting_` has to be free here, or the two calls would wait for each other.
  return inbox_.close();
}

void Master::forget_all() {
  const std::scoped_lock lock(mutex_);
  open_for_nodes_ = false;
  network_runs_ = false;
  for (int node = 1; node <= last_node; ++node) forget(node, Status::not_started);
}

// Nodes.

Status Master::add_node(int node, const Supervision& supervision) {
  const std::scoped_lock lock(mutex_);
  // `unknown_node` only means that the node was not added before.
  if (const Status status = check(node); status != Status::ok && status != Status::unknown_node)
    return status;
  Node& entry = nodes_[node];
  // By this event the caller of a transfer learns that the transfer is over. The event stays when the node is
  // removed, so a node that is added again has it already.
  if (!entry.finished) entry.finished.emplace();
  entry.added = true;
  entry.watch = Watch(supervision);
  return Status::ok;
}

Status Master::remove_node(int node) {
  const std::scoped_lock lock(mutex_);
  const Status status = check(node);
  if (status == Status::ok) forget(node, Status::unknown_node);
  return status;
}

Status Master::check(int node) const {
  if (!open_for_nodes_) return Status::not_started;
  if (!is_node(node)) return Status::bad_argument;
  return nodes_[node].added ? Status::ok : Status::unknown_node;
}

void Master::forget(int node, Status why) {
  Node& gone = nodes_[node];
  finish(node, {.status = why});
  for (int number = 1; number <= last_pdo; ++number) forget_source(node, number);
  for (auto& direction : gone.pdos) {
    for (auto& pdo : direction) pdo = PdoDefinition{};
  }
  gone.added = false;
  gone.watch = {};
}

Status Master::command(Command command, int node) {
  const std::scoped_lock lock(mutex_);
  const bool for_all = node == every_node;
  if (const Status status = for_all ? Status::ok : check(node); status != Status::ok) return status;
  // On the bus, too, the number 0 stands for every node.
  const std::uint8_t message[] = {static_cast<std::uint8_t>(command), static_cast<std::uint8_t>(node)};
  if (const Status status = link_.send(frame_of(network_management, message)); status != Status::ok)
    return status;

  // The master watches no node until one command has started all nodes together, because before that the
  // nodes are still being set up.
  if (for_all && command == Command::start) network_runs_ = true;
  const auto now = Clock::now();
  // A node that was not added has no supervision, so no command makes the master watch it.
  for (Node& told : for_all ? std::span<Node>(nodes_) : std::span(&nodes_[node], 1)) {
    told.watch.commanded(command, network_runs_, now);
  }
  return Status::ok;
}

Status Master::state(int node, NodeState& state) {
  const std::scoped_lock lock(mutex_);
  const Status status = check(node);
  if (status == Status::ok) state = nodes_[node].watch.state();
  return status;
}

void Master::supervise(int node, Clock::time_point now) {
  switch (nodes_[node].watch.due(now)) {
    case Watch::Action::none:
      break;
    case Watch::Action::send_request:
      // A remote frame has no data. This one asks the node for its state, which is one byte. A request that
      // cannot be sent counts like a request without an answer.
      static_cast<void>(link_.send({.id = error_control + node, .remote = true, .size = 1}));
      break;
    case Watch::Action::report_guarding:
      report(node, BusEvent::guarding_failed);
      break;
    case Watch::Action::report_heartbeat:
      report(node, BusEvent::heartbeat_failed);
      break;
  }
}

void Master::take_sign_of_life(int node, const CanFrame& frame) {
  if (frame.size != 1) return;
  nodes_[node].watch.heard(frame.data[0], Clock::now());
  if (static_cast<NodeState>(frame.data[0]) == NodeState::booting) report(node, BusEvent::boot_up);
}

void Master::take_emergency(int node, const CanFrame& frame) {
  // The message begins with the code of the fault in 2 bytes, and the error register in 1 byte.
  constexpr std::size_t code_and_register = 3;
  if (frame.size < code_and_register) return;
  const Data data = data_of(frame);
  Emergency raised{static_cast<std::uint8_t>(node), static_cast<std::uint16_t>(data[0] | data[1] << 8),
                   data[2]};
  std::copy(data.begin() + code_and_register, data.end(), raised.data.begin());
  inbox_.put(raised);
}

void Master::report(int node, BusEvent::OfNode what) {
  inbox_.put(BusEvent{BusEvent::Kind::node, what, static_cast<std::uint8_t>(node)});
}

// Objects.

Status Master::search(int node) {
  if (!is_node(node)) return Status::bad_argument;
  const std::scoped_lock turn(nodes_[node].turn);
  // The question that get_in_step() asks the node is all that a search needs.
  return get_in_step(node);
}

TransferResult Master::write(int node, Object object, std::span<const std::uint8_t> value) {
  if (value.empty()) return {.status = Status::bad_argument};
  return transfer(node, Transfer::download(object, value));
}

TransferResult Master::read(int node, Object object, std::span<std::uint8_t> buffer) {
  if (buffer.empty()) return {.status = Status::bad_argument};
  return transfer(node, Transfer::upload(object, buffer));
}

TransferResult Master::transfer(int node, Transfer transfer) {
  if (!is_node(node)) return {.status = Status::bad_argument};
  const std::scoped_lock turn(nodes_[node].turn);
  if (nodes_[node].out_of_step) {
    if (const Status status = get_in_step(node); status != Status::ok) return {.status = status};
  }
  return run(node, transfer);
}

/// An answer names its object, but not its request. So a late answer would pass for the answer to the next
/// request about the same object. Nodes answer in order: once the node has answered the question that is
/// asked here, no other answer is on its way.
Status Master::get_in_step(int node) {
  std::array<std::uint8_t, 4> ignored{};
  Transfer question = Transfer::upload(device_type, ignored);
  const Status status = run(node, question).status;
  // Also a node that refuses the question has answered.
  return status == Status::refused ? Status::ok : status;
}

TransferResult Master::run(int node, Transfer& transfer) {
  Node& asked = nodes_[node];
  {
    const std::scoped_lock lock(mutex_);
    if (const Status status = check(node); status != Status::ok) return {.status = status};
    asked.transfer = &transfer;
    advance(node, transfer.begin());
  }
  // The transfer ends in any case. When an answer is overdue, the link's thread ends the transfer.
  asked.finished->wait();
  // After any other failure than a refusal, an answer of the node may still be on its way. So the next
  // transfer() first calls get_in_step(). Otherwise it could take that answer for its own.
  asked.out_of_step = asked.result.status != Status::ok && asked.result.status != Status::refused;
  return asked.result;
}

void Master::take_answer(int node, const CanFrame& frame) {
  Transfer* const transfer = nodes_[node].transfer;
  if (transfer && frame.size == frame.data.size()) advance(node, transfer->take(frame.data));
}

void Master::advance(int node, const std::optional<Data>& message) {
  Node& asked = nodes_[node];
  Status sent = Status::ok;
  if (message) {
    sent = link_.send(frame_of(object_request + node, *message));
    asked.answer_due = Clock::now() + answer_limit_.load();
  }
  // A transfer that has a result keeps that result, even if its last message could not be sent.
  if (const auto& result = asked.transfer->result()) {
    finish(node, *result);
  } else if (sent != Status::ok) {
    finish(node, {.status = sent});
  }
}

void Master::finish(int node, const TransferResult& result) {
  Node& asked = nodes_[node];
  if (!asked.transfer) return;
  asked.transfer = nullptr;
  asked.result = result;
  asked.finished->set();
}

// Process data.

Status Master::define_pdo(int node, Direction direction, int number, int identifier, int size) {
  const std::scoped_lock lock(mutex_);
  if (const Status status = check(node); status != Status::ok) return status;
  // `direction` is checked as well, because a caller of the CANopen library can pass any number for it.
  if (direction > Direction::to_node || !is_pdo(number) || identifier <= 0 ||
      identifier >= static_cast<int>(identifiers) || size < 1 || size > static_cast<int>(sizeof(Data))) {
    return Status::bad_argument;
  }
  if (direction == Direction::from_node) {
    // An identifier under which another node sends is refused. When the same node already sends another PDO
    // under this identifier, the identifier stands for the new PDO from now on.
    const int owner = sources_[identifier].load().node;
    if (owner != 0 && owner != node) return Status::identifier_in_use;
    forget_source(node, number);  // frees the identifier that this PDO had before
    sources_[identifier] = PdoSource{static_cast<std::uint8_t>(node), static_cast<std::uint8_t>(number)};
  }
  nodes_[node].pdos[static_cast<std::size_t>(direction)][number - 1] =
      PdoDefinition{static_cast<std::uint16_t>(identifier), static_cast<std::uint16_t>(size)};
  return Status::ok;
}

void Master::forget_source(int node, int number) {
  // The identifier stays in use when another PDO of the node has taken it over. A PDO that is not defined has
  // the identifier 0, which define_pdo() gives to no PDO. So there is nothing to free then.
  Shared<PdoSource>& source = sources_[find_pdo(node, Direction::from_node, number).identifier];
  if (source.load().node == node && source.load().number == number) source = PdoSource{};
}

Master::PdoDefinition Master::find_pdo(int node, Direction direction, int number) const {
  if (!is_node(node) || !is_pdo(number)) return {};
  return nodes_[node].pdos[static_cast<std::size_t>(direction)][number - 1];
}

Status Master::send_pdo(int node, int number, const Data& data) {
  const PdoDefinition pdo = find_pdo(node, Direction::to_node, number);
  if (pdo.identifier == 0) return Status::unknown_pdo;
  return link_.send(frame_of(pdo.identifier, std::span(data).first(pdo.size)));
}

Status Master::request_pdo(int node, int number) {
  const PdoDefinition pdo = find_pdo(node, Direction::from_node, number);
  if (pdo.identifier == 0) return Status::unknown_pdo;
  // A remote frame has no data. It asks the node to send the message with this identifier and size.
  return link_.send({.id = pdo.identifier, .remote = true, .size = static_cast<std::uint8_t>(pdo.size)});
}

// These functions run on the link's thread.

/// Sorts a frame from the bus by its identifier. Process data and sync messages go straight into the inbox.
/// All other messages that matter to the master carry the number of their node in the identifier.
void Master::on_frame(const CanFrame& frame) {
  if (frame.extended || frame.remote || frame.id >= identifiers) return;
  // An identifier that was given to a PDO has no other meaning, whatever its value. A PDO without a byte is
  // dropped. Otherwise the program would take it for a value of 0.
  if (const PdoSource source = sources_[frame.id]; source.node != 0) {
    if (frame.size != 0) inbox_.put(Pdo{source.node, source.number, frame.size, data_of(frame)});
    return;
  }
  if (frame.id == sync) return inbox_.put(Sync{});

  const auto node = static_cast<int>(frame.id & node_bits);
  const std::scoped_lock lock(mutex_);
  if (!nodes_[node].added) return;
  switch (frame.id & ~node_bits) {
    case emergency:
      return take_emergency(node, frame);
    case object_answer:
      return take_answer(node, frame);
    case error_control:
      return take_sign_of_life(node, frame);
  }
}

void Master::on_fault(BusEvent::OfLink fault) {
  inbox_.put(BusEvent{BusEvent::Kind::link, fault});
  if (link_.status() != Status::link_down) return;
  // While the link is down no node can answer, so all transfers end.
  const std::scoped_lock lock(mutex_);
  for (int node = 1; node <= last_node; ++node) finish(node, {.status = Status::link_down});
}

/// Sends the master's heartbeat when it is due, ends transfers whose node has not answered in time, and
/// watches the nodes. The link calls this function every few milliseconds.
void Master::on_tick(Clock::time_point now) {
  if (settings_.heartbeat.count() != 0 && now >= heartbeat_due_) {
    const std::uint8_t message[] = {static_cast<std::uint8_t>(NodeState::operational)};
    const Status status = link_.send(frame_of(error_control + settings_.node, message));
    // A heartbeat that finds no room is tried again at the next tick.
    if (status == Status::ok) heartbeat_due_ = now + settings_.heartbeat;
  }
  const std::scoped_lock lock(mutex_);
  for (int node = 1; node <= last_node; ++node) {
    const Node& watched = nodes_[node];
    if (watched.transfer && now >= watched.answer_due) advance(node, watched.transfer->time_out());
    supervise(node, now);
  }
}

}  // namespace plat::canopen
