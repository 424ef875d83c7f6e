#include "simulation/bus/gateway_program.h"

#include <algorithm>
#include <thread>
#include <utility>

#include "platform/clock.h"
#include "simulation/bus/wire.h"

namespace sim {

namespace {

using std::chrono::steady_clock;
using namespace std::chrono_literals;

constexpr std::size_t max_packet = 1400;  // bytes
/// This number stands for all process data of a node, or for all words of a function block.
constexpr int all_numbers = 255;

/// The longest time for which a command waits until a node has booted.
constexpr auto answer_limit = 400ms;
/// The time between two heartbeats, by which the gateway tells the machine's program that it lives.
constexpr auto heartbeat_period = 250ms;
/// The most that one pass can add to the time for which the machine's program has been silent.
constexpr double longest_pass_ms = 20;

/// The bit in the status of a CAN line that shows a failure.
constexpr std::uint32_t line_failed = 0x20;

// The details of a failure, in three words that are called levels. Level 2 tells why a node could not be
// reached. Level 1 says that a running node has failed, and level 3 tells how.
constexpr std::uint32_t node_failure = 1002;     // level 1
constexpr std::uint32_t nobody_on_line = 0x4;    // level 2
constexpr std::uint32_t node_not_ready = 0x400;  // level 2
constexpr std::uint32_t guarding_lost = 0x40;    // level 3
constexpr std::uint32_t restarted = 0x200;       // level 3

/// The codes of the messages for the machine's program.
enum : std::uint8_t {
  heartbeat = 91,
  line_state = 94,
  bridge_state = 95,  ///< the state of the gateway itself
  emergency_object = 96,
  process_data = 97,
};

/// Returns an empty message of `size` bytes. Every message begins with its code and its size.
[[nodiscard]] Bytes message(std::uint8_t code, std::uint8_t size) {
  Bytes bytes(size);
  bytes[0] = code;
  bytes[1] = size;
  return bytes;
}

/// Returns the 8 bytes of process data as one number.
[[nodiscard]] std::uint64_t packed(const ProcessData& data) {
  return to_number<std::uint64_t>(data.bytes);
}

// A gateway sees only messages on its lines. So it numbers a node's process data by the identifiers of their
// messages, whatever numbers the node itself has for them.

/// Returns the gateway's number for the process data that the node sends as `own_number`. Returns nothing
/// when their message is none of the usual ones.
[[nodiscard]] std::optional<int> gateway_number(const Node& node, int own_number) {
  const int identifier = static_cast<int>(node.sent_identifier(own_number)) - node.id();
  const auto found = std::ranges::find(usual_identifiers, identifier, &Identifiers::sent);
  if (found == usual_identifiers.end()) return std::nullopt;
  return static_cast<int>(found - usual_identifiers.begin()) + 1;
}

/// Hands the node new process data. `gateway_number` is the number that the gateway has for them. The node
/// itself may have another number for them, which is found by the identifier of their message.
void deliver(Node& node, int gateway_number, std::uint64_t value) {
  const auto identifier = static_cast<std::uint32_t>(
      usual_identifiers.at(static_cast<std::size_t>(gateway_number - 1)).received + node.id());
  const Bytes bytes = to_bytes(value);
  for (int number = 1; number <= Node::max_process_data; ++number) {
    if (node.received_identifier(number) != identifier) continue;
    // The value always has 8 bytes, but the gateway sends only those that the node expects.
    node.receive(number, std::span(bytes).first(node.received_size(number)));
  }
}

/// Collects what a node says in a single run().
struct Reports : NodeListener {
  explicit Reports(const Node& speaker) : node(speaker) {}

  void on_boot_up() override { booted = true; }
  void on_process_data(int number, const ProcessData& data) override {
    if (const auto known = gateway_number(node, number)) objects.emplace_back(*known, data);
  }
  void on_emergency(const Emergency& emergency) override { emergencies.push_back(emergency); }

  const Node& node;
  bool booted = false;
  std::vector<std::pair<int, ProcessData>> objects;  ///< process data with the gateway's numbers for them
  std::vector<Emergency> emergencies;
};

/// Returns true while the node boots. A silent node does not count, because it cannot end its boot.
[[nodiscard]] bool is_booting(const Node& node) {
  return node.state() == NodeState::booting && !node.is_silent();
}

/// Waits until the node has booted, 400 ms at most. The node boots because the gateway's passes go on
/// meanwhile, on another thread.
void wait_for_boot(const Node& node) {
  const auto limit = steady_clock::now() + answer_limit;
  while (is_booting(node) && steady_clock::now() < limit) {
    std::this_thread::sleep_for(1ms);
  }
}

}  // namespace

GatewayProgram::GatewayProgram(std::vector<GatewayNode> nodes, GatewayVersions versions, int resets)
    : nodes_(std::move(nodes)), versions_(versions), resets_(resets) {}

// The numbers in get(), put() and brackets are offsets in the messages, which gateway_wire.h describes.
GatewayProgram::Block GatewayProgram::execute(const Block& command) {
  Block reply{};
  bool done = true;
  switch (get<std::uint32_t>(command, 0)) {
    case get_version:
      put<std::int32_t>(reply, 4, versions_.cpu);
      put<std::int32_t>(reply, 12, versions_.can);
      break;
    case configure_node:
      done = add_watch(command);
      break;
    case write_object:
      done = write_node_object(command);
      break;
    case read_object:
      done = read_node_object(command, reply);
      break;
    case set_operational:
      start_nodes();
      break;
    case reinitialise:
      forget_configuration();
      break;
    case configuration_done:
      done = check_configuration();
      break;
    case get_status:
      tell_status(reply);
      break;
    case get_error_details:
      done = tell_failure(command, reply);
      break;
    case map_input:
      done = add_input(command);
      break;
    case configure_lines:
      done = use_lines(command);
      break;
    case reset_board:
      // The gateway restarts only when the command holds this number. Gateway::serve_commands() ends this
      // program once the reply is sent.
      done = get<std::int32_t>(command, 4) == -17;
      break;
    case new_function_block: {
      const std::scoped_lock lock(mutex_);
      reply[1] = static_cast<std::uint8_t>(blocks_.create(get<std::int32_t>(command, 4)));
      done = reply[1] != 0;
      break;
    }
    case stop_connection:
      stop();
      break;
    case map_output: {
      const std::scoped_lock lock(mutex_);
      blocks_.connect(get<std::uint32_t>(command, 12), get<std::uint32_t>(command, 16));
      break;
    }
    default:
      done = false;
  }
  reply[0] = done ? 0 : 1;
  return reply;
}

// The next functions find nodes, and read and write the objects of nodes and function blocks.

Node* GatewayProgram::find(int line, int node) const {
  const auto found = std::ranges::find_if(nodes_, [&](const GatewayNode& attached) {
    return attached.line == line && attached.node->id() == node;
  });
  return found == nodes_.end() ? nullptr : found->node.get();
}

Node* GatewayProgram::find_booted(int line, int node) const {
  Node* const device = find(line, node);
  if (device) wait_for_boot(*device);
  return device;
}

bool GatewayProgram::line_answers(int line) const {
  return std::ranges::any_of(nodes_, [line](const GatewayNode& attached) {
    return attached.line == line && !attached.node->is_silent();
  });
}

void GatewayProgram::note_silent_node(int line, int node) {
  if (line > 1) return;  // Only lines 0 and 1 have a status.
  const std::uint32_t reason = line_answers(line) ? node_not_ready : nobody_on_line;
  const std::scoped_lock lock(mutex_);
  failures_[static_cast<std::size_t>(line)] = Failure{.level2 = reason, .node = node};
}

bool GatewayProgram::read_node_object(const Block& command, Block& reply) {
  constexpr std::size_t data_offset = 4;  // in the reply
  const int line = command[4];
  const int node = command[5];
  const auto index = get<std::uint16_t>(command, 6);
  const std::uint8_t sub_index = command[8];

  Bytes value;
  // This line number stands for the function blocks. `node` is then the block's number.
  if (line == ProcessImage::block_line) {
    const std::scoped_lock lock(mutex_);
    const auto number = blocks_.read(node, index, sub_index);
    if (!number) return false;
    value = to_bytes(*number);
  } else {
    Node* const device = find_booted(line, node);
    const Node::Reading reading =
        device ? device->read(index, sub_index) : Node::Reading{Abort::timed_out, {}};
    // Without an answer the command fails in any case. The status of the line also shows a failure when the
    // node belongs to this gateway, or when nobody at all answers on the line. Any other node is left out of
    // the status, because the machine's program also asks for nodes that the line never had.
    if (reading.abort == Abort::timed_out && (device || !line_answers(line))) note_silent_node(line, node);
    if (reading.abort != Abort::none) return false;
    value = reading.value;
  }
  const std::size_t wanted = command[9];  // bytes
  const std::size_t size = std::min({value.size(), wanted, reply.size() - data_offset});
  reply[1] = static_cast<std::uint8_t>(size);
  std::copy_n(value.begin(), size, reply.begin() + data_offset);
  return true;
}

bool GatewayProgram::write_node_object(const Block& command) {
  constexpr std::size_t data_offset = 12;  // in the command
  const int line = command[4];
  const int node = command[5];
  const auto index = get<std::uint16_t>(command, 6);
  const std::uint8_t sub_index = command[8];
  const std::size_t size = command[9];
  if (size > command.size() - data_offset) return false;
  const std::span value(command.begin() + data_offset, size);

  // This line number stands for the function blocks. `node` is then the block's number.
  if (line == ProcessImage::block_line) {
    const std::scoped_lock lock(mutex_);
    return blocks_.write(node, index, sub_index, to_number<std::uint32_t>(value));
  }
  Node* const device = find_booted(line, node);
  const Abort abort = device ? device->write(index, sub_index, value) : Abort::timed_out;
  // Without an answer the command fails in any case. The status of the line also shows a failure when the
  // node belongs to this gateway, or when nobody at all answers on the line.
  if (abort == Abort::timed_out && (device || !line_answers(line))) note_silent_node(line, node);
  return abort == Abort::none;
}

// The next functions carry out the commands that configure the gateway, start its nodes and ask for its
// status.

void GatewayProgram::command_nodes(NodeCommand command) {
  for (const GatewayNode& attached : nodes_) attached.node->command(command);
}

void GatewayProgram::forget_configuration() {
  {
    const std::scoped_lock lock(mutex_);
    operational_ = false;
    status_ = status_initialising;
    watches_.clear();
    inputs_.clear();
    blocks_.clear();
    image_.clear();
    outputs_.clear();
    due_.clear();
    line_in_use_ = {};
    failures_ = {};
    silence_ = {};
  }
  command_nodes(NodeCommand::reset_communication);
}

bool GatewayProgram::use_lines(const Block& command) {
  constexpr std::array<int, 4> rates{125, 250, 500, 1000};  // kbit/s
  const std::scoped_lock lock(mutex_);
  // The command tells for lines 0 and 1 whether each is in use, and then the bit rate of each. The machine's
  // program also sends a bit rate for a line that is not in use.
  line_in_use_ = {command[4] != 0, command[5] != 0};
  return std::ranges::count(rates, get<std::uint16_t>(command, 6)) == 1 &&
         std::ranges::count(rates, get<std::uint16_t>(command, 8)) == 1;
}

bool GatewayProgram::add_watch(const Block& command) {
  constexpr std::uint8_t guarding = 0x01;
  constexpr std::uint8_t heartbeats = 0x02;
  Watch watch{.line = command[4], .node = command[5]};
  const std::uint8_t supervision = command[15];
  // With guarding, the life time is the guard time in ms times a factor. With heartbeats the command holds
  // the life time itself, which then counts.
  if ((supervision & guarding) != 0) watch.life_time_ms = get<std::uint16_t>(command, 16) * command[20];
  if ((supervision & heartbeats) != 0) watch.life_time_ms = get<std::uint16_t>(command, 24);

  const std::scoped_lock lock(mutex_);
  // The gateway watches over nodes only on lines 0 and 1.
  if (watch.line > 1 || !line_in_use_[static_cast<std::size_t>(watch.line)]) return false;
  watches_.push_back(watch);
  return true;
}

bool GatewayProgram::check_configuration() {
  std::vector<Watch> configured;
  {
    const std::scoped_lock lock(mutex_);
    configured = watches_;
  }
  Status status = status_ready;
  bool lines_answer = true;
  for (const Watch& watch : configured) {
    Node* const device = find_booted(watch.line, watch.node);
    if (device && !device->is_silent()) continue;
    note_silent_node(watch.line, watch.node);
    status = status_error;
    if (!line_answers(watch.line)) lines_answer = false;
  }
  const std::scoped_lock lock(mutex_);
  status_ = status;
  return lines_answer;
}

void GatewayProgram::tell_status(Block& reply) {
  const std::scoped_lock lock(mutex_);
  // The gateway is not ready until all nodes that it has been told of have booted. A slow node may still boot
  // now, because check_configuration() has waited only 400 ms for it.
  const bool waits = status_ == status_ready && std::ranges::any_of(watches_, [this](const Watch& watch) {
                       const Node* const device = find(watch.line, watch.node);
                       return device && is_booting(*device);
                     });
  reply[1] = waits ? status_initialising : status_;
  put(reply, 4, failures_[0] ? line_failed : 0);
  put(reply, 8, failures_[1] ? line_failed : 0);
}

bool GatewayProgram::tell_failure(const Block& command, Block& reply) {
  const std::size_t line = command[4];
  const std::scoped_lock lock(mutex_);
  if (line >= failures_.size()) return false;
  // The failure counts as over once the machine's program has heard its details. Without a failure all
  // details are 0.
  const Failure failure = std::exchange(failures_[line], std::nullopt).value_or(Failure{});
  put(reply, 4, failure.level1);
  put(reply, 8, failure.level2);
  put(reply, 12, failure.level3);
  reply[16] = static_cast<std::uint8_t>(failure.node);
  return true;
}

bool GatewayProgram::add_input(const Block& command) {
  // The machine's program numbers the entries of this list from 1. A new entry replaces the one that had the
  // same number.
  const std::size_t index = command[4];
  if (index == 0) return false;
  const std::scoped_lock lock(mutex_);
  if (inputs_.size() < index) inputs_.resize(index);
  // The object is named by its line, its node or function block, and its number. For a function block the
  // command also tells whether to report its results or its inputs. The least time between two reports counts
  // here only for function blocks.
  inputs_[index - 1] = {.enabled = command[5] != 0,
                        .object = {command[6], command[7], command[8]},
                        .results = command[9] != 0,
                        .period_ms = get<std::uint16_t>(command, 12)};
  return true;
}

void GatewayProgram::start_nodes() {
  for (const GatewayNode& attached : nodes_) wait_for_boot(*attached.node);
  command_nodes(NodeCommand::start);
  const std::scoped_lock lock(mutex_);
  operational_ = true;
  status_ = status_ok;
  // Nodes take no process data before they are started. So they now get the latest value of all process data
  // that were written for them until now.
  for (const ImageObject& object : outputs_) due_.push_back({object, image_.read(object, /*output=*/true)});
}

void GatewayProgram::stop() {
  {
    const std::scoped_lock lock(mutex_);
    operational_ = false;
    // The gateway now expects no heartbeat until the machine's program has sent one again. Otherwise each
    // pass would report the same silence anew.
    silence_ = {};
  }
  command_nodes(NodeCommand::enter_pre_operational);
}

// The gateway also watches the machine's program, whose heartbeats tell how long the next one may take.

void GatewayProgram::take_heartbeat(const Block& heartbeat) {
  const auto limit_ms = get<std::int32_t>(heartbeat, 4);
  const bool others_follow = get<std::int32_t>(heartbeat, 8) != 0;
  const std::scoped_lock lock(mutex_);
  silence_.limit_ms = others_follow ? limit_ms : 0;
  silence_.ms = 0;
}

bool GatewayProgram::misses_heartbeat() {
  // The silence grows by the time since the last pass, but by 20 ms at most. So a stall of the computer does
  // not look like a silence. Of the program's clock and the real clock the slower one counts, because a test
  // may hold or hurry the program's clock.
  const std::int64_t now = plat::ticks();
  const auto now_really = steady_clock::now();
  const double ms = static_cast<double>(now - std::exchange(silence_.last_pass, now)) / plat::ticks_per_ms;
  const double ms_really = (now_really - std::exchange(silence_.last_pass_really, now_really)) / 1.0ms;
  silence_.ms += std::clamp(std::min(ms, ms_really), 0.0, longest_pass_ms);
  return silence_.limit_ms != 0 && silence_.ms >= static_cast<double>(silence_.limit_ms);
}

// The next functions take process data from the machine's program, exchange them with the nodes, and let the
// nodes work.

void GatewayProgram::take(const Record& record) {
  constexpr std::uint8_t code = 0x62;  // says that process data follow
  constexpr std::uint8_t size = 14;    // bytes after this one
  const ImageObject object{record[2], record[3], record[4]};
  if (record[0] != code || record[1] != size || !ProcessImage::holds(object)) return;

  const std::scoped_lock lock(mutex_);
  // For function blocks these data are inputs, which the next run() reads from the image.
  const bool is_output = object.line != ProcessImage::block_line;
  image_.write(object, is_output, get<std::uint64_t>(record, 8));
  if (!is_output) return;
  outputs_.insert(object);
  // A result of a function block takes precedence over a value that the machine's program has written to the
  // same place. So the results are copied there again before `object` goes to its node: in the next pass, or
  // else when the nodes are started.
  blocks_.write_outputs();
  if (operational_) due_.push_back({object, image_.read(object, /*output=*/true)});
}

Bytes GatewayProgram::run() {
  const auto begin = steady_clock::now();
  std::vector<Output> due;
  bool heartbeat_missed = false;
  {
    const std::scoped_lock lock(mutex_);
    due.swap(due_);
    heartbeat_missed = misses_heartbeat();
    if (heartbeat_missed) report_missed_heartbeat();
  }
  if (heartbeat_missed) stop();
  // The process data that have come due since the last pass go to their nodes. Then each node works.
  for (const Output& output : due) {
    Node* const device = find(output.object.line, output.object.node);
    if (device) deliver(*device, output.object.number, output.value);
  }

  for (const GatewayNode& attached : nodes_) {
    Reports reports(*attached.node);
    attached.node->run(reports);

    const int id = attached.node->id();
    const std::scoped_lock lock(mutex_);
    for (const Emergency& emergency : reports.emergencies) report_emergency(attached.line, id, emergency);
    for (const auto& [number, data] : reports.objects) {
      const ImageObject object{attached.line, id, number};
      image_.write(object, /*output=*/false, packed(data));
      report_process_data(object, packed(data));
    }
    // Only a node that the gateway watches over can fail. After the start of all nodes (`operational_`) none
    // of them should boot. A node that does has restarted by itself, which is a failure as well.
    const auto watch = std::ranges::find_if(
        watches_, [&](const Watch& each) { return each.line == attached.line && each.node == id; });
    if (watch == watches_.end() || !operational_ || watch->life_time_ms == 0) continue;
    if (reports.booted) report_failure(*watch, restarted);
    supervise(*watch, attached.node->is_silent() || is_booting(*attached.node));
  }

  const std::scoped_lock lock(mutex_);
  // What the function blocks have changed goes to the nodes in the next pass.
  for (const ImageObject& object : blocks_.run()) {
    outputs_.insert(object);
    if (operational_) due_.push_back({object, image_.read(object, /*output=*/true)});
  }
  report_blocks();
  loop_us_ = static_cast<std::uint32_t>((steady_clock::now() - begin) / 1us);
  longest_loop_us_ = std::max(longest_loop_us_, loop_us_);
  if (steady_clock::now() >= heartbeat_due_) report_heartbeat();
  last_packet_ = 0;
  return std::exchange(packets_, {});
}

void GatewayProgram::supervise(Watch& watch, bool silent) {
  if (!silent) {
    watch.silent_since_ms = 0;
    watch.failed = false;
    return;
  }
  const std::int64_t now = plat::ticks_ms();
  if (watch.silent_since_ms == 0) watch.silent_since_ms = now;
  if (watch.failed || now - watch.silent_since_ms < watch.life_time_ms) return;
  watch.failed = true;
  report_failure(watch, guarding_lost);
}

// The functions from here on write the messages for the machine's program. The numbers in put() and brackets
// are offsets in these messages, which gateway_wire.h describes.

void GatewayProgram::append(const Bytes& message) {
  constexpr std::size_t length_size = 2;
  // Each packet begins with its length, which does not include these two bytes.
  if (packets_.empty() || packets_.size() - last_packet_ + message.size() > max_packet) {
    last_packet_ = packets_.size();
    packets_.resize(last_packet_ + length_size);
  }
  packets_.insert(packets_.end(), message.begin(), message.end());
  put(packets_, last_packet_, static_cast<std::uint16_t>(packets_.size() - last_packet_ - length_size));
}

void GatewayProgram::report_process_data(const ImageObject& object, std::uint64_t value) {
  // The gateway's heartbeat tells how many process data per second the nodes of lines 0 and 1 send.
  if (object.line < 2) ++messages_[static_cast<std::size_t>(object.line)];
  const bool wanted = std::ranges::any_of(inputs_, [&](const MappedInput& input) {
    return input.enabled && input.object.line == object.line && input.object.node == object.node &&
           (input.object.number == object.number || input.object.number == all_numbers);
  });
  if (!wanted) return;
  Bytes report = message(process_data, 20);
  report[3] = static_cast<std::uint8_t>(object.line);
  report[4] = static_cast<std::uint8_t>(object.node);
  report[5] = static_cast<std::uint8_t>(object.number);
  put(report, 8, value);
  put(report, 16, static_cast<std::uint32_t>(plat::ticks_ms()));
  append(report);
}

void GatewayProgram::report_blocks() {
  constexpr int words_per_block = ProcessImage::halves_per_block / 2;
  const std::int64_t now = plat::ticks_ms();
  for (MappedInput& input : inputs_) {
    const ImageObject& object = input.object;
    if (!input.enabled || object.line != ProcessImage::block_line) continue;
    // A report is due when a word has changed. But between two reports at least the time must pass that the
    // machine's program has chosen.
    if (!input.told.empty() && now - input.told_ms < input.period_ms) continue;

    // The report holds one word of the block, or all of them. A word is two inputs or two results.
    Bytes words;
    const bool all = object.number == all_numbers;
    const int first = all ? 1 : object.number;
    const int last = all ? words_per_block : object.number;
    for (int number = first; number <= last; ++number) {
      const ImageObject word{object.line, object.node, number};
      if (!ProcessImage::holds(word)) break;  // No block has this word, so nothing is reported.
      const Bytes value = to_bytes(image_.read(word, input.results));
      words.insert(words.end(), value.begin(), value.end());
    }
    if (words == input.told) continue;

    Bytes report = message(process_data, static_cast<std::uint8_t>(8 + words.size()));
    report[3] = static_cast<std::uint8_t>(object.line);
    report[4] = static_cast<std::uint8_t>(object.node);
    report[5] = static_cast<std::uint8_t>(object.number);
    report[6] = input.results ? 1 : 0;
    std::ranges::copy(words, report.begin() + 8);
    append(report);
    input.told = std::move(words);
    input.told_ms = now;
  }
}

void GatewayProgram::report_emergency(int line, int node, const Emergency& emergency) {
  Bytes report = message(emergency_object, 18);
  report[3] = static_cast<std::uint8_t>(line);
  report[4] = static_cast<std::uint8_t>(node);
  put(report, 10, emergency.code);
  report[12] = emergency.error_register;
  std::ranges::copy(emergency.data, report.begin() + 13);
  append(report);
}

void GatewayProgram::report_failure(const Watch& watch, std::uint32_t level3) {
  const auto line = static_cast<std::size_t>(watch.line);
  failures_[line] = Failure{.level1 = node_failure, .level3 = level3, .node = watch.node};
  status_ = status_error;

  // From byte 12 on, the message has two numbers for each line: its status, and how a node on it has failed.
  // The numbers of the other line stay 0, because this message tells only of the node that has just failed.
  Bytes report = message(line_state, 40);
  report[8] = status_;
  put(report, 12 + 8 * line, line_failed);
  put(report, 16 + 8 * line, level3);
  append(report);
}

void GatewayProgram::report_missed_heartbeat() {
  constexpr std::uint8_t heartbeat_lost = 1;
  Bytes report = message(bridge_state, 20);
  report[8] = heartbeat_lost;
  append(report);
}

void GatewayProgram::report_heartbeat() {
  constexpr std::uint32_t rate_unit = 500;       // the value that stands for one message per second
  constexpr std::uint32_t temperature = 38 * 4;  // in quarters of a degree
  constexpr std::uint32_t heartbeats_per_second = 4;

  // Heartbeats come in real time, as the time-outs of sockets do. Otherwise the machine's program would take
  // the gateway for lost while a test stops the program's clock.
  heartbeat_due_ = steady_clock::now() + heartbeat_period;

  Bytes report = message(heartbeat, 60);
  put(report, 12, temperature);
  // The line's figures are its average rate, a counter that stays 0 here, and two maxima of the rate, which
  // are equal here.
  for (std::size_t line = 0; line < messages_.size(); ++line) {
    const std::uint32_t rate = std::exchange(messages_[line], 0) * heartbeats_per_second;
    highest_rate_[line] = std::max(highest_rate_[line], rate);
    const std::size_t offset = 16 + 16 * line;
    put(report, offset, rate * rate_unit);
    put(report, offset + 8, highest_rate_[line] * rate_unit);
    put(report, offset + 12, highest_rate_[line] * rate_unit);
  }
  put(report, 48, loop_us_);
  put(report, 52, longest_loop_us_);
  put(report, 56, static_cast<std::uint16_t>(resets_));
  append(report);
}

}  // namespace sim
