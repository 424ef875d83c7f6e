#include "simulation/bus/node.h"

#include <algorithm>
#include <numeric>
#include <optional>

#include "platform/clock.h"
#include "simulation/bus/pace.h"

namespace sim {

namespace {

/// The parameter `inhibit_time` counts in units of 100 µs.
constexpr std::int64_t ticks_per_100_us = plat::ticks_per_second / 10'000;

/// Indexes of objects that every node has.
constexpr std::uint16_t device_type = 0x1000, error_register = 0x1001;

/// Two objects set up process data: one holds their parameters, the other their mapping, which is the list of
/// what the process data carry. The index of the mapping is higher by this number: 0x1600 for the parameters
/// in 0x1400, and 0x1A00 for those in 0x1800.
constexpr std::uint16_t to_mapping = 0x200;
/// Sub-indexes of the parameters of process data. The inhibit time is the least time between two messages.
/// After the time of the event timer, in ms, data are sent again even if they have not changed.
constexpr std::uint8_t message_identifier = 1, transmission_type = 2, inhibit_time = 3, event_timer = 5;

/// Flags in the parameter `message_identifier`. The first says that the process data are off, the second that
/// a master must not ask for them on the bus.
constexpr std::uint32_t unused_flag = 0x8000'0000, no_remote_flag = 0x4000'0000;
/// From this transmission type on, a node sends process data by itself when they change.
constexpr std::uint8_t first_event_driven_type = 254;

/// The greatest number of writes that take_writes() returns.
constexpr std::size_t most_writes = 4096;

/// The emergencies of a node that has received process data of a wrong length. Bit 4 of the error register
/// stands for errors of communication, and bit 0 is set at any error.
constexpr Emergency message_too_short{.code = 0x8210, .error_register = 0x11};
constexpr Emergency message_too_long{.code = 0x8220, .error_register = 0x11};

}  // namespace

Bytes to_bytes(std::string_view text) {
  return {text.begin(), text.end()};
}

Node::Node(int id) : id_(id), boot_time_(pace().boot) {
  define(device_type, 0, to_bytes(std::uint32_t{0}), Access::read_only);
  define(error_register, 0, to_bytes(std::uint8_t{0}), Access::read_only);
}

NodeState Node::state() const {
  const std::scoped_lock lock(mutex_);
  return state_;
}

bool Node::is_silent() const {
  const std::scoped_lock lock(mutex_);
  return silent_;
}

void Node::go_silent(bool silent) {
  const std::scoped_lock lock(mutex_);
  if (silent && !silent_) silent_since_ms_ = plat::ticks_ms();
  silent_ = silent;
}

void Node::refuse(std::uint16_t index, std::uint8_t sub_index, bool refused) {
  refuse_with(index, sub_index, refused ? Abort::no_object : Abort::none);
}

void Node::refuse_with(std::uint16_t index, std::uint8_t sub_index, Abort reason) {
  const std::scoped_lock lock(mutex_);
  refused_[{index, sub_index}] = reason;
}

std::vector<Node::Write> Node::take_writes() {
  const std::scoped_lock lock(mutex_);
  const std::deque<Write> writes = std::exchange(writes_, {});
  return {writes.begin(), writes.end()};
}

bool Node::keeps_orders() const {
  // With the program's usual settings a gateway reports a silent node after 2000 ms at the latest. The device
  // follows its orders for 100 ms more.
  constexpr std::int64_t life_time_ms = 2100;
  const std::scoped_lock lock(mutex_);
  return state_ == NodeState::operational && (!silent_ || plat::ticks_ms() - silent_since_ms_ < life_time_ms);
}

bool Node::is_answering() const {
  return !silent_ && (state_ == NodeState::operational || state_ == NodeState::pre_operational);
}

void Node::boot_within(std::chrono::milliseconds time) {
  state_ = NodeState::booting;
  boot_ends_ = plat::ticks() + time.count() * plat::ticks_per_ms;
  boot_ends_really_ = std::chrono::steady_clock::now() + time;
}

bool Node::has_booted() const {
  return plat::ticks() >= boot_ends_ || std::chrono::steady_clock::now() >= boot_ends_really_;
}

void Node::command(NodeCommand command) {
  if (is_silent()) return;
  // The device's model restarts before this function takes the lock, because the model calls functions of the
  // node that take the lock themselves.
  if (command == NodeCommand::reset_node) reset();

  const std::scoped_lock lock(mutex_);
  switch (command) {
    case NodeCommand::start:
      state_ = NodeState::operational;
      break;
    case NodeCommand::stop:
      state_ = NodeState::stopped;
      break;
    case NodeCommand::enter_pre_operational:
      state_ = NodeState::pre_operational;
      break;
    case NodeCommand::reset_node:
      boot_within(boot_time_);
      break;
    case NodeCommand::reset_communication:
      // Only the communication restarts, while the device itself goes on. This takes less time, here a
      // quarter.
      boot_within(boot_time_ / 4);
      break;
  }
  // After each command an operational node sends its event-driven process data once, even if they have not
  // changed.
  for (Channel& channel : sent_) channel.ever_sent = false;
}

Abort Node::begin_transfer(const Transfer& transfer) {
  {
    const std::scoped_lock lock(mutex_);
    if (!is_answering()) return Abort::timed_out;
    const auto& [index, sub_index, written] = transfer;
    // A write that has reached the node is noted before it can be refused, because tests also want to see
    // what was refused.
    if (written) {
      if (writes_.size() == most_writes) writes_.pop_front();
      writes_.push_back({index, sub_index, written->size(), to_number<std::uint32_t>(*written)});
    }
    // A test may have made the node refuse this object. Abort::none means that this refusal has ended.
    const auto refusal = refused_.find({index, sub_index});
    if (refusal != refused_.end() && refusal->second != Abort::none) return refusal->second;
  }
  // The device's model may refuse the transfer too, such as a new operating mode while its motor is moving.
  return admit(transfer);
}

Node::Reading Node::read(std::uint16_t index, std::uint8_t sub_index) {
  if (const Abort refused = begin_transfer({index, sub_index}); refused != Abort::none) return {refused, {}};
  ReadHook hook;
  Bytes stored;
  {
    const std::scoped_lock lock(mutex_);
    const Object* const object = find_or_accept(index, sub_index);
    // The whole object counts as missing when the node does not have its sub-index 0 either.
    if (!object) return {find(index, 0) ? Abort::no_sub_index : Abort::no_object, {}};
    if (object->access == Access::write_only) return {Abort::write_only, {}};
    hook = object->on_read;
    stored = object->value;
  }
  // The lock is no longer held, because the hook may call functions of the node.
  return {Abort::none, hook ? hook(std::move(stored)) : std::move(stored)};
}

Abort Node::write(std::uint16_t index, std::uint8_t sub_index, std::span<const std::uint8_t> value) {
  if (const Abort refused = begin_transfer({index, sub_index, value}); refused != Abort::none) return refused;
  {
    const std::scoped_lock lock(mutex_);
    const Object* const object = find_or_accept(index, sub_index);
    // The whole object counts as missing when the node does not have its sub-index 0 either.
    if (!object) return find(index, 0) ? Abort::no_sub_index : Abort::no_object;
    if (object->access == Access::read_only) return Abort::read_only;
    if (!object->any_length && object->value.size() != value.size()) return Abort::wrong_length;
    if (const Abort refused = admit_set_up(index, sub_index, value); refused != Abort::none) return refused;
  }
  return store(index, sub_index, {value.begin(), value.end()});
}

Abort Node::store(std::uint16_t index, std::uint8_t sub_index, Bytes value) {
  WriteHook hook;
  {
    const std::scoped_lock lock(mutex_);
    if (const Object* const object = find(index, sub_index)) hook = object->on_write;
  }
  // The lock is not held here, because the hook may call functions of the node.
  if (hook) {
    if (const Abort refused = hook(value); refused != Abort::none) return refused;
  }
  const std::scoped_lock lock(mutex_);
  // This loop finds out whether the object is the number of entries in a mapping, which is sub-index 0 of the
  // mapping. Writing this number puts the mapping into force. For an object that is no mapping in this
  // direction, `channel` lies outside 0 to 7.
  for (const Direction direction : {Direction::received, Direction::sent}) {
    const int channel = index - static_cast<int>(direction) - to_mapping;
    if (sub_index != 0 || channel < 0 || channel >= max_process_data) continue;
    const Abort refused = map(direction, static_cast<std::size_t>(channel), to_number<std::uint8_t>(value));
    if (refused != Abort::none) return refused;
  }
  to_change(index, sub_index).value = std::move(value);
  return Abort::none;
}

Abort Node::admit_set_up(std::uint16_t index, std::uint8_t sub_index, std::span<const std::uint8_t> value) {
  constexpr std::uint32_t fixed_bits = 0x3fff'ffff;  // all bits of an identifier but its two flags
  for (const Direction direction : {Direction::received, Direction::sent}) {
    // The parameters of channels 0 to 7 have the indexes from `direction` on, and their mappings lie
    // `to_mapping` higher. An index below `direction` wraps around to a huge distance, which belongs to no
    // channel.
    const std::size_t distance = index - static_cast<std::size_t>(direction);
    const bool is_mapping = distance >= to_mapping;
    const std::size_t channel = is_mapping ? distance - to_mapping : distance;
    if (channel >= max_process_data) continue;

    // The identifier is 0 when the node does not have these process data.
    const std::uint32_t identifier = parameter(direction, channel, message_identifier);
    const bool is_on = identifier != 0 && (identifier & unused_flag) == 0;
    if (is_mapping) {
      // A mapping can be changed only while its process data are off. Its entries can be changed only while
      // their number, in sub-index 0, is 0 or missing.
      const Object* const count = find(index, 0);
      const bool is_open = sub_index == 0 || !count || to_number<std::uint8_t>(count->value) == 0;
      return is_on || !is_open ? Abort::unsupported_access : Abort::none;
    }
    // Of the parameters only the inhibit time and the identifier are checked. The inhibit time can be changed
    // only while the process data are off.
    bool is_refused = is_on && sub_index == inhibit_time;
    if (sub_index == message_identifier) {
      const auto wanted = to_number<std::uint32_t>(value);
      const bool switches_on = !is_on && (wanted & unused_flag) == 0;
      const auto& channels = direction == Direction::sent ? sent_ : received_;
      is_refused =
          // While the process data are on, only the two flags of their identifier can be changed.
          (is_on && ((identifier ^ wanted) & fixed_bits) != 0) ||
          // Process data without a mapping cannot be switched on.
          (switches_on && channels[channel].objects.empty()) ||
          // The node may insist that no master asks for its process data.
          (refuses_remote_requests_ && direction == Direction::sent && (wanted & no_remote_flag) == 0);
    }
    return is_refused ? Abort::wrong_value : Abort::none;
  }
  return Abort::none;
}

std::uint32_t Node::identifier(Direction direction, int number) const {
  // The parameter also holds the two flags, which lie above the 11 bits of the identifier.
  constexpr std::uint32_t identifier_bits = 0x7ff;
  const auto parameters = static_cast<std::uint16_t>(static_cast<int>(direction) + number - 1);
  return get<std::uint32_t>(parameters, message_identifier) & identifier_bits;
}

std::size_t Node::Channel::size() const {
  return std::accumulate(objects.begin(), objects.end(), std::size_t{0},
                         [](std::size_t sum, const MappedObject& mapped) { return sum + mapped.size; });
}

std::size_t Node::received_size(int number) const {
  const std::scoped_lock lock(mutex_);
  return received_.at(static_cast<std::size_t>(number - 1)).size();
}

void Node::ignore_wrong_lengths() {
  const std::scoped_lock lock(mutex_);
  ignores_wrong_lengths_ = true;
}

void Node::refuse_remote_requests() {
  const std::scoped_lock lock(mutex_);
  refuses_remote_requests_ = true;
  for (std::uint16_t channel = 0; channel < max_process_data; ++channel) {
    const auto parameters = static_cast<std::uint16_t>(static_cast<int>(Direction::sent) + channel);
    Object* const identifier = find(parameters, message_identifier);
    if (identifier)
      identifier->value = to_bytes(to_number<std::uint32_t>(identifier->value) | no_remote_flag);
  }
}

void Node::receive(int number, std::span<const std::uint8_t> data) {
  if (number < 1 || number > max_process_data) return;
  const auto channel = static_cast<std::size_t>(number - 1);
  std::vector<MappedObject> objects;
  {
    const std::scoped_lock lock(mutex_);
    if (silent_ || state_ != NodeState::operational || !in_use(Direction::received, channel)) return;
    Channel& receiver = received_[channel];
    const std::size_t size = receiver.size();
    const bool is_misfit = data.size() != size;
    // Of several messages of a wrong length in a row, only the first causes an emergency.
    if (!std::exchange(receiver.had_misfit, is_misfit) && is_misfit && !ignores_wrong_lengths_) {
      note_emergency(data.size() < size ? message_too_short : message_too_long);
    }
    if (data.size() < size) return;
    objects = receiver.objects;
  }
  // The lock is no longer held, because each value may go to a hook of the device. A value that the hook
  // refuses is dropped.
  for (const MappedObject& mapped : objects) {
    const auto value = data.first(mapped.size);
    static_cast<void>(store(mapped.index, mapped.sub_index, {value.begin(), value.end()}));
    data = data.subspan(mapped.size);
  }
}

ProcessData Node::process_data(int number) {
  if (number < 1 || number > max_process_data) return {};
  const auto channel = static_cast<std::size_t>(number - 1);
  const std::scoped_lock lock(mutex_);
  if (silent_ || state_ != NodeState::operational || !in_use(Direction::sent, channel)) return {};
  return pack(channel);
}

void Node::run(NodeListener& listener) {
  work();

  bool booted = false;
  std::vector<Emergency> emergencies;
  std::array<std::optional<ProcessData>, max_process_data> due;
  {
    const std::scoped_lock lock(mutex_);
    // What a silent node wants to report is lost.
    emergencies.swap(emergencies_);
    if (silent_) return;
    if (state_ == NodeState::booting && has_booted()) {
      state_ = NodeState::pre_operational;
      booted = true;
    }
    if (std::exchange(timing_changed_, false)) read_timing();
    for (std::size_t i = 0; state_ == NodeState::operational && i < due.size(); ++i) {
      Channel& channel = sent_[i];
      if (!channel.event_driven) continue;
      const ProcessData data = pack(i);
      if (!is_due(channel, data)) continue;
      channel.last = data;
      channel.ever_sent = true;
      channel.sent_at = plat::ticks();
      due[i] = data;
    }
  }
  // The lock is no longer held, because a listener may call functions of the node.
  if (booted) listener.on_boot_up();
  for (const Emergency& emergency : emergencies) listener.on_emergency(emergency);
  for (std::size_t i = 0; i < due.size(); ++i) {
    if (due[i]) listener.on_process_data(static_cast<int>(i) + 1, *due[i]);
  }
}

void Node::read_timing() {
  for (std::size_t i = 0; i < sent_.size(); ++i) {
    Channel& channel = sent_[i];
    channel.event_driven = in_use(Direction::sent, i) &&
                           parameter(Direction::sent, i, transmission_type) >= first_event_driven_type;
    channel.inhibit_time = parameter(Direction::sent, i, inhibit_time) * ticks_per_100_us;
    channel.event_timer = parameter(Direction::sent, i, event_timer) * plat::ticks_per_ms;
  }
}

bool Node::is_due(const Channel& channel, const ProcessData& data) {
  if (!channel.ever_sent) return true;
  const bool triggered = is_triggered(channel, data);
  // An event timer of 0 never runs out.
  if (!triggered && channel.event_timer == 0) return false;
  const std::int64_t since = plat::ticks() - channel.sent_at;
  return since >= channel.inhibit_time && (triggered || since >= channel.event_timer);
}

bool Node::is_triggered(const Channel& channel, const ProcessData& data) {
  // The objects lie one behind the other in the data. `triggers` moves on by one bit with each object, so its
  // lowest bit tells whether a change of the present object counts.
  auto present = data.bytes.begin();
  auto last = channel.last.bytes.begin();
  std::uint8_t triggers = channel.triggers;
  for (const MappedObject& mapped : channel.objects) {
    const auto size = static_cast<std::ptrdiff_t>(mapped.size);
    if ((triggers & 1) != 0 && !std::equal(present, present + size, last)) return true;
    present += size;
    last += size;
    triggers >>= 1;
  }
  return false;
}

void Node::set_triggers(int number, std::uint8_t objects) {
  const std::scoped_lock lock(mutex_);
  sent_.at(static_cast<std::size_t>(number - 1)).triggers = objects;
}

void Node::define(std::uint16_t index, std::uint8_t sub_index, Bytes value, Access access) {
  const std::scoped_lock lock(mutex_);
  Object& object = to_change(index, sub_index);
  object.value = std::move(value);
  object.access = access;
}

void Node::accept_parameters(std::uint16_t first, std::uint16_t last, std::size_t size) {
  const std::scoped_lock lock(mutex_);
  accepted_.push_back({first, last, size});
}

void Node::on_write(std::uint16_t index, std::uint8_t sub_index, WriteHook hook) {
  const std::scoped_lock lock(mutex_);
  objects_[{index, sub_index}].on_write = std::move(hook);
}

void Node::on_read(std::uint16_t index, std::uint8_t sub_index, ReadHook hook) {
  const std::scoped_lock lock(mutex_);
  objects_[{index, sub_index}].on_read = std::move(hook);
}

Bytes Node::value(std::uint16_t index, std::uint8_t sub_index) const {
  const std::scoped_lock lock(mutex_);
  const auto found = objects_.find({index, sub_index});
  return found == objects_.end() ? Bytes{} : found->second.value;
}

void Node::set(std::uint16_t index, std::uint8_t sub_index, Bytes value) {
  const std::scoped_lock lock(mutex_);
  to_change(index, sub_index).value = std::move(value);
}

std::uint64_t Node::get_number(std::uint16_t index, std::uint8_t sub_index) const {
  const std::scoped_lock lock(mutex_);
  const auto found = objects_.find({index, sub_index});
  return found == objects_.end() ? 0 : to_number<std::uint64_t>(found->second.value);
}

void Node::set_number(std::uint16_t index, std::uint8_t sub_index, std::uint64_t number, std::size_t size) {
  const std::scoped_lock lock(mutex_);
  Bytes& value = to_change(index, sub_index).value;
  value.resize(size);
  // The lowest byte comes first.
  for (std::uint8_t& byte : value) {
    byte = static_cast<std::uint8_t>(number);
    number >>= 8;
  }
}

void Node::map_sent(int number, std::uint16_t identifier, std::initializer_list<Mapped> objects) {
  define_channel(Direction::sent, number, identifier, objects);
}

void Node::map_received(int number, std::uint16_t identifier, std::initializer_list<Mapped> objects) {
  define_channel(Direction::received, number, identifier, objects);
}

void Node::define_channel(Direction direction, int number, std::uint16_t identifier,
                          std::initializer_list<Mapped> objects) {
  const auto parameters = static_cast<std::uint16_t>(static_cast<int>(direction) + number - 1);
  const auto mapping = static_cast<std::uint16_t>(parameters + to_mapping);
  const bool is_sent = direction == Direction::sent;

  // Sub-index 0 holds the highest sub-index that the parameters have.
  define(parameters, 0, to_bytes(std::uint8_t{is_sent ? std::uint8_t{5} : std::uint8_t{2}}),
         Access::read_only);
  define(parameters, message_identifier, to_bytes(static_cast<std::uint32_t>(identifier + id_)));
  // With type 255 a node sends process data when they change, and not at sync messages. For process data that
  // the node receives, the type has no effect here.
  define(parameters, transmission_type, to_bytes(std::uint8_t{255}));
  if (is_sent) {
    define(parameters, inhibit_time, to_bytes(std::uint16_t{0}));
    define(parameters, event_timer, to_bytes(std::uint16_t{0}));
  }

  // A master can map up to 8 objects, so all 8 entries exist.
  std::uint8_t count = 0;
  for (std::uint8_t i = 1; i <= 8; ++i) define(mapping, i, to_bytes(std::uint32_t{0}));
  for (const Mapped& object : objects) {
    // An entry names an object by its index, its sub-index and its size in bits.
    const std::uint32_t entry =
        std::uint32_t{object.index} << 16 | std::uint32_t{object.sub_index} << 8 | object.bits;
    set(mapping, ++count, entry);
  }
  define(mapping, 0, to_bytes(count));
  // define() has made the object with the number of entries. store() puts the mapping into force, as when a
  // master writes this number. An invalid mapping, such as one with an object that the node lacks, does not
  // come into force.
  static_cast<void>(store(mapping, 0, to_bytes(count)));
}

void Node::raise(const Emergency& emergency) {
  const std::scoped_lock lock(mutex_);
  note_emergency(emergency);
}

void Node::note_emergency(const Emergency& emergency) {
  objects_[{error_register, 0}].value = to_bytes(emergency.error_register);
  emergencies_.push_back(emergency);
}

Node::Object& Node::to_change(std::uint16_t index, std::uint8_t sub_index) {
  constexpr int first = static_cast<int>(Direction::sent);
  // The object may be one of those that say when the node sends process data. Then the next run() has to call
  // read_timing().
  if (index >= first && index < first + to_mapping + max_process_data) timing_changed_ = true;
  return objects_[{index, sub_index}];
}

Node::Object* Node::find(std::uint16_t index, std::uint8_t sub_index) {
  const auto found = objects_.find({index, sub_index});
  return found == objects_.end() ? nullptr : &found->second;
}

Node::Object* Node::find_or_accept(std::uint16_t index, std::uint8_t sub_index) {
  if (Object* const object = find(index, sub_index)) return object;
  const auto accepted = std::ranges::find_if(
      accepted_, [&](const auto& range) { return range.first <= index && index <= range.last; });
  if (accepted == accepted_.end()) return nullptr;
  // The new object reads as zeros until the master writes it, and takes a value of any length.
  Object& object = objects_[{index, sub_index}];
  object.value = Bytes(accepted->size);
  object.any_length = true;
  return &object;
}

std::uint32_t Node::parameter(Direction direction, std::size_t channel, std::uint8_t sub_index) {
  const Object* const object =
      find(static_cast<std::uint16_t>(static_cast<std::size_t>(direction) + channel), sub_index);
  return object ? to_number<std::uint32_t>(object->value) : 0;
}

bool Node::in_use(Direction direction, std::size_t channel) {
  const auto& channels = direction == Direction::sent ? sent_ : received_;
  return !channels[channel].objects.empty() &&
         (parameter(direction, channel, message_identifier) & unused_flag) == 0;
}

ProcessData Node::pack(std::size_t channel) const {
  ProcessData data;
  for (const MappedObject& mapped : sent_[channel].objects) {
    const Bytes& value = mapped.object->value;
    // When a value is shorter than its place in the data, the bytes behind it stay 0.
    std::copy_n(value.begin(), std::min(value.size(), mapped.size),
                data.bytes.begin() + static_cast<std::ptrdiff_t>(data.size));
    data.size += mapped.size;
  }
  return data;
}

Abort Node::map(Direction direction, std::size_t channel, std::size_t count) {
  const auto mapping = static_cast<std::uint16_t>(static_cast<std::size_t>(direction) + to_mapping + channel);
  std::vector<MappedObject> objects;
  std::size_t total = 0;
  for (std::size_t i = 1; i <= count; ++i) {
    // An entry holds the object's index in 16 bits, its sub-index in 8 bits, and its size in bits in the
    // last 8.
    const Object* const entry = find(mapping, static_cast<std::uint8_t>(i));
    // A missing entry means that `count` is higher than the number of entries that the mapping has room for.
    if (!entry) return Abort::too_much_mapped;
    const auto packed = to_number<std::uint32_t>(entry->value);
    MappedObject mapped{nullptr, static_cast<std::uint16_t>(packed >> 16),
                        static_cast<std::uint8_t>(packed >> 8), (packed & 0xff) / 8};
    mapped.object = find_or_accept(mapped.index, mapped.sub_index);
    // Process data carry only whole bytes. So the size in bits, which the lowest bits of `packed` hold, must
    // be a multiple of 8.
    if (!mapped.object || mapped.size == 0 || packed % 8 != 0) return Abort::not_mappable;
    total += mapped.size;
    objects.push_back(mapped);
  }
  if (total > std::tuple_size_v<decltype(ProcessData::bytes)>) return Abort::too_much_mapped;
  Channel& changed = (direction == Direction::sent ? sent_ : received_)[channel];
  changed.objects = std::move(objects);
  // The node sends the process data once with their new objects, even if no value changes.
  changed.ever_sent = false;
  return Abort::none;
}

}  // namespace sim
