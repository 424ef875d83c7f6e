#include "simulation/bus/gateway.h"

#include <chrono>
#include <thread>
#include <utility>

#include "platform/settings.h"
#include "simulation/bus/connection.h"
#include "simulation/bus/wire.h"

namespace sim {

namespace {

using namespace std::chrono_literals;

constexpr int command_port = 50'000;
constexpr int process_port = 50'001;
constexpr int send_timeout_ms = 2'000;

// These times follow the real clock, so that the connections live on while a test stops the program's clock.
constexpr auto cycle_period = 1ms;
/// The longest time for which turn() waits until the gateway's own thread has read all process data that have
/// arrived.
constexpr auto longest_wait_for_reader = 20ms;

/// Waits for the end of a thread, if it was started at all.
void join(plat::Thread& thread) {
  if (thread.joinable()) thread.join();
}

}  // namespace

Gateway::Gateway(int number) : number_(number) {}

Gateway::~Gateway() {
  power_off();
}

std::string Gateway::address() const {
  return plat::host_address("2.1.1." + std::to_string(number_));
}

void Gateway::attach(int line, std::shared_ptr<Node> node) {
  const std::scoped_lock lock(mutex_);
  nodes_.push_back({line, std::move(node)});
}

void Gateway::set_versions(GatewayVersions versions) {
  const std::scoped_lock lock(mutex_);
  versions_ = versions;
}

void Gateway::on_command(CommandHook hook) {
  const std::scoped_lock lock(mutex_);
  command_hook_ = std::move(hook);
}

void Gateway::on_firmware(FirmwareHook hook) {
  const std::scoped_lock lock(mutex_);
  firmware_hook_ = std::move(hook);
}

void Gateway::erase_firmware() {
  const std::scoped_lock lock(mutex_);
  has_firmware_ = false;
}

bool Gateway::has_firmware() {
  const std::scoped_lock lock(mutex_);
  return has_firmware_;
}

void Gateway::refuse_firmware(bool refuse) {
  refuses_firmware_ = refuse;
}

void Gateway::stall(bool stalled) {
  stalled_ = stalled;
}

void Gateway::wait_while_stalled() const {
  while (stalled_) std::this_thread::sleep_for(cycle_period);
}

void Gateway::send(std::span<const std::uint8_t> bytes) {
  const std::scoped_lock lock(mutex_);
  outgoing_.insert(outgoing_.end(), bytes.begin(), bytes.end());
}

// The next functions switch the power, and choose what the gateway runs: a GatewayProgram or the boot loader.

bool Gateway::power_on() {
  power_off();
  auto listener = listen(address(), process_port);
  if (!listener) return false;
  {
    const std::scoped_lock lock(mutex_);
    powered_ = true;
    process_listener_ = std::move(listener);
  }
  process_thread_ = plat::Thread("sim gateway", plat::Priority::normal, [this] { serve_process_port(); });
  // A gateway without firmware only runs its boot loader, for which the thread above is enough.
  if (!has_firmware() || start_program()) return true;
  power_off();
  return false;
}

void Gateway::power_off() {
  {
    const std::scoped_lock lock(mutex_);
    powered_ = false;
    close(process_listener_);
  }
  end_program();
  stalled_ = false;  // Otherwise a thread that hangs because of stall() would never end.
  // `process_thread_` is joined first, because it may be in start_program(), which also joins the other two
  // threads.
  join(process_thread_);
  join(command_thread_);
  join(cycle_thread_);
}

bool Gateway::start_program() {
  // The threads of the program before this one end by themselves. They must be gone before new threads take
  // their places.
  join(command_thread_);
  join(cycle_thread_);

  const auto listener = listen(address(), command_port);
  const std::scoped_lock lock(mutex_);
  if (!listener || !powered_) return false;
  command_listener_ = listener;
  // The program tells its peer how often the gateway has started before.
  program_ = std::make_shared<GatewayProgram>(nodes_, versions_, resets_++);
  command_thread_ =
      plat::Thread("sim commands", plat::Priority::normal,
                   [this, program = program_, listener] { serve_command_port(program, *listener); });
  cycle_thread_ =
      plat::Thread("sim cycle", plat::Priority::normal, [this, program = program_] { run_cycle(program); });
  return true;
}

void Gateway::end_program() {
  const std::scoped_lock lock(mutex_);
  program_ = nullptr;
  close(command_listener_);
  close(command_connection_);
  close(process_connection_);
}

Gateway::Program Gateway::program() {
  const std::scoped_lock lock(mutex_);
  return program_;
}

// The next two functions serve the connection over which the peer sends its commands.

void Gateway::serve_command_port(const Program& program, plat::TcpListener& listener) {
  while (const Connection connection = listener.accept()) {
    {
      const std::scoped_lock lock(mutex_);
      // If another program runs by now, or none, the gateway was switched off or restarted while this thread
      // waited for the connection.
      if (program_ != program) return;
      command_connection_ = connection;
      // A peer connects to this port first, and then to the port for process data. Until its second
      // connection is there, run_pass() keeps the packets for the peer. Packets kept for an earlier peer are
      // dropped here.
      outgoing_.clear();
    }
    serve_commands(*program, *connection);
    // The end of the command connection means that the machine's program is gone. So the nodes must stop.
    program->stop();
  }
}

void Gateway::serve_commands(GatewayProgram& program, plat::TcpSocket& connection) {
  connection.set_no_delay(true);
  GatewayProgram::Block command;
  while (receive_all(connection, command)) {
    wait_while_stalled();
    const auto code = get<std::uint32_t>(command, 0);
    // The heartbeat of the machine's program is the only command without a reply.
    if (code == GatewayProgram::watchdog) {
      program.take_heartbeat(command);
      continue;
    }
    GatewayProgram::Block reply = program.execute(command);
    CommandHook hook;
    {
      const std::scoped_lock lock(mutex_);
      hook = command_hook_;
    }
    if (hook) hook(command, reply);
    if (!send_all(connection, reply)) return;
    // After this command the gateway restarts, and its boot loader takes the next connection to the port for
    // process data. A 0 in the reply's first byte says that the command was carried out.
    if (code == GatewayProgram::reset_board && reply[0] == 0) return end_program();
  }
}

// The next two functions serve the port for process data. While the boot loader runs, it gets the connections
// to this port.

void Gateway::serve_process_port() {
  while (const Connection connection = process_listener_->accept()) {
    Program program;
    {
      const std::scoped_lock lock(mutex_);
      if (!powered_) return;
      program = program_;
      process_connection_ = connection;
    }
    connection->set_no_delay(true);
    connection->set_send_timeout(send_timeout_ms);
    // Without a program the boot loader runs.
    if (program) {
      serve_process_data(*program, *connection);
    } else {
      serve_boot_loader(*connection);
    }
    connection->close();
  }
}

void Gateway::serve_process_data(GatewayProgram& program, plat::TcpSocket& connection) {
  GatewayProgram::Record record;
  while (receive_all(connection, record)) {
    wait_while_stalled();
    program.take(record);
  }
}

void Gateway::run_cycle(const Program& program) {
  while (this->program() == program) {
    run_pass(*program);
    std::this_thread::sleep_for(cycle_period);
  }
}

void Gateway::turn() {
  Connection connection;
  {
    const std::scoped_lock lock(mutex_);
    connection = process_connection_;
  }
  // The program should get all process data that have arrived before it works. But the thread that reads the
  // connection may have to wait for a processor. So this loop waits until nothing more is left to read, or
  // until `limit`. wait_any() returns nothing when there is nothing to read. The last record that was read
  // may still miss this pass, and then counts in the next one.
  const auto limit = std::chrono::steady_clock::now() + longest_wait_for_reader;
  while (connection && connection->is_open() && !stalled_ && plat::wait_any({connection.get()}, 0) &&
         std::chrono::steady_clock::now() < limit) {
    std::this_thread::sleep_for(20us);
  }
  if (const Program running = program()) run_pass(*running);
}

void Gateway::run_pass(GatewayProgram& program) {
  // While a peer has only one of its two connections, packets are kept for it. Without any peer they would
  // grow without end, so they are dropped when there are too many.
  constexpr std::size_t most_kept = 65'536;  // bytes
  const std::scoped_lock pass_lock(pass_mutex_);
  // A gateway that hangs does no work. But what a test has given to send() leaves all the same.
  const Bytes packets = stalled_ ? Bytes{} : program.run();
  Connection connection;
  Bytes due;
  {
    const std::scoped_lock lock(mutex_);
    if (outgoing_.size() > most_kept) outgoing_.clear();
    outgoing_.insert(outgoing_.end(), packets.begin(), packets.end());
    connection = process_connection_;
    if (connection && connection->is_open()) due.swap(outgoing_);
  }
  // A peer that takes nothing until the send time-out counts as gone.
  if (!due.empty() && !send_all(*connection, due)) connection->close();
}

void Gateway::serve_boot_loader(plat::TcpSocket& connection) {
  FirmwareTransfer transfer(connection);
  const bool opened = transfer.open();
  wait_while_stalled();
  const Firmware& firmware = transfer.firmware();
  if (!opened || refuses_firmware_) {
    // After a refusal the gateway starts the firmware that it has. The boot loader waits for another transfer
    // when there is no such firmware, or when this transfer has not begun properly.
    if (opened && has_firmware()) leave_boot_loader();
    return transfer.answer(false);
  }
  // New firmware for the gateway's processor overwrites the old firmware while it arrives. So the gateway has
  // none when the transfer breaks off.
  if (firmware.kind == Firmware::Kind::cpu) erase_firmware();
  transfer.answer(true);

  const bool complete = transfer.receive();
  FirmwareHook hook;
  {
    const std::scoped_lock lock(mutex_);
    hook = firmware_hook_;
  }
  const bool installed = complete && (!hook || hook(firmware));
  bool restarts = false;
  std::vector<GatewayNode> nodes;
  {
    const std::scoped_lock lock(mutex_);
    // As long as a gateway has no firmware, the machine's program sends it only firmware for its processor.
    // So whatever was installed, the gateway has its own firmware now.
    if (installed) has_firmware_ = true;
    restarts = has_firmware_;
    nodes = nodes_;
  }
  // A node with new firmware restarts.
  for (const GatewayNode& attached : nodes) {
    const bool is_updated = installed && firmware.kind == Firmware::Kind::node &&
                            attached.line == firmware.line && attached.node->id() == firmware.node;
    if (is_updated) attached.node->command(NodeCommand::reset_node);
  }
  // The program listens before the answer leaves, because the peer may connect as soon as it has the answer.
  if (restarts) leave_boot_loader();
  transfer.answer(installed);
}

void Gateway::leave_boot_loader() {
  {
    const std::scoped_lock lock(mutex_);
    process_connection_ = nullptr;  // The boot loader's connection must get no process data.
  }
  // If the program cannot start, the boot loader goes on, unless the power is off.
  static_cast<void>(start_program());
}

}  // namespace sim
