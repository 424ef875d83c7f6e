#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <mutex>
#include <span>
#include <string>
#include <vector>

#include "platform/network/socket.h"
#include "platform/threads/thread.h"
#include "simulation/bus/firmware_transfer.h"
#include "simulation/bus/gateway_program.h"
#include "simulation/bus/node.h"

namespace sim {

/// A simulated gateway from Ethernet to CAN, with nodes on its CAN lines. It listens where the machine's
/// program looks for it: gateway n at the address 2.1.1.n, at port 50000 for commands and at port 50001 for
/// process data. The host settings "network.2.1", "port.50000" and "port.50001" can replace this address and
/// these ports. Any thread may call.
///
/// Like the real gateway, it runs one of two programs: a GatewayProgram, which works with the nodes, or the
/// boot loader, which receives new firmware. The gateway knows process data only by the identifiers of their
/// messages: process data 1 to 8 are those with the usual_identifiers, whatever numbers the node itself has
/// for them.
///
///     sim::Gateway gateway(1);
///     gateway.attach(0, drive);
///     ASSERT_TRUE(gateway.power_on());
class Gateway {
 public:
  explicit Gateway(int number);
  ~Gateway();
  Gateway(const Gateway&) = delete;
  Gateway& operator=(const Gateway&) = delete;

  /// Puts a node onto CAN line 0, 1 or 3. An address in the machine's program can name no other line. To be
  /// called before power_on().
  void attach(int line, std::shared_ptr<Node> node);
  /// Sets the versions that the gateway reports from the next start of its program on.
  void set_versions(GatewayVersions versions);

  /// Switches the gateway on. Returns false when its address or one of its ports cannot be had.
  [[nodiscard]] bool power_on();
  /// Switches the gateway off: ends both connections, and refuses others. Also ends the fault that stall()
  /// plays.
  void power_off();

  /// Returns the address at which the gateway listens.
  [[nodiscard]] std::string address() const;

  /// Lets the gateway's program work once, on the caller's thread, with the process data that have been sent
  /// to it by now. This is for whoever moves the clock in steps, and cannot wait after each step until the
  /// gateway's own thread has run. That thread goes on all the same.
  void turn();

  // These functions play faults of the gateway. Node::go_silent() plays the loss of a node behind it.

  /// Makes the gateway hang until stall(false): connections stay open, but it answers and sends nothing, and
  /// its nodes do not work.
  void stall(bool stalled);
  /// A function that gets each command with its reply, before the reply leaves. It never gets the heartbeat
  /// of the machine's program, the only command without a reply. The function may change the reply, and take
  /// its time. It runs on the gateway's own thread.
  using CommandHook = std::function<void(const GatewayProgram::Block& command, GatewayProgram::Block& reply)>;
  void on_command(CommandHook hook);
  /// Sends bytes on the process data connection, between the gateway's own packets: packets that the gateway
  /// does not send by itself, torn ones, or nonsense. They leave even during a stall().
  void send(std::span<const std::uint8_t> bytes);

  /// Makes the boot loader refuse all firmware, before any of it is sent.
  void refuse_firmware(bool refuse);
  /// A function that gets firmware as soon as it has arrived whole, and may still refuse it by returning
  /// false. A test in which the gateway or a node has another version after the update sets that version in
  /// this function.
  using FirmwareHook = std::function<bool(const Firmware& firmware)>;
  void on_firmware(FirmwareHook hook);
  /// Takes the gateway's own firmware away, as an update that broke off does. From the next power_on() on
  /// only the boot loader runs.
  void erase_firmware();

 private:
  using Program = std::shared_ptr<GatewayProgram>;
  using Connection = std::shared_ptr<plat::TcpSocket>;

  /// Starts a new GatewayProgram and its two threads, as a restart of the gateway does. Returns false when
  /// the command port cannot be had, or the power is off.
  [[nodiscard]] bool start_program();
  /// Ends the GatewayProgram and both connections. The program's threads then end by themselves.
  void end_program();
  /// Returns the running program. Returns null while only the boot loader runs or the power is off.
  [[nodiscard]] Program program();

  // These are the bodies of the three threads. The first thread lives from power_on() to power_off(), the
  // others as long as a GatewayProgram does.
  /// Accepts one connection after the other at the port for process data. While no GatewayProgram runs, the
  /// boot loader uses this port for new firmware.
  void serve_process_port();
  /// Accepts one connection after the other at the port for commands, as long as `program` runs.
  void serve_command_port(const Program& program, plat::TcpListener& listener);
  /// Lets `program` work about every millisecond, as long as it runs.
  void run_cycle(const Program& program);

  /// Lets the program work once, and sends the packets that it has for its peer.
  void run_pass(GatewayProgram& program);
  /// Has the program carry out the peer's commands. Returns when the connection has ended, or when a command
  /// has restarted the gateway.
  void serve_commands(GatewayProgram& program, plat::TcpSocket& connection);
  /// Hands the peer's process data to the program. Returns when the connection has ended.
  void serve_process_data(GatewayProgram& program, plat::TcpSocket& connection);
  /// Plays the boot loader for one transfer of firmware, which is for the gateway or for a node behind it.
  /// Afterwards the gateway's own firmware starts again, unless it is missing. A connection over which no
  /// valid transfer begins changes nothing.
  void serve_boot_loader(plat::TcpSocket& connection);
  /// Starts a GatewayProgram in place of the boot loader.
  void leave_boot_loader();
  [[nodiscard]] bool has_firmware();
  /// Waits while stall() makes the gateway hang.
  void wait_while_stalled() const;

  const int number_;
  std::atomic<bool> stalled_ = false;
  std::atomic<bool> refuses_firmware_ = false;

  std::mutex pass_mutex_;  ///< held while the program works; taken before `mutex_`, never after it
  std::mutex mutex_;       ///< guards all that follows but the threads
  std::vector<GatewayNode> nodes_;
  GatewayVersions versions_;
  CommandHook command_hook_;
  FirmwareHook firmware_hook_;
  bool has_firmware_ = true;
  bool powered_ = false;
  int resets_ = 0;   ///< how often a GatewayProgram has started
  Program program_;  ///< null while only the boot loader runs or the power is off
  std::shared_ptr<plat::TcpListener> process_listener_;
  std::shared_ptr<plat::TcpListener> command_listener_;
  Connection process_connection_;
  Connection command_connection_;
  Bytes outgoing_;  ///< what waits to be sent on the process data connection

  plat::Thread process_thread_;
  plat::Thread command_thread_;
  plat::Thread cycle_thread_;
};

}  // namespace sim
