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

/// An Ethernet-to-CAN gateway with nodes on its lines. It listens where the machine's program looks for it:
/// gateway n at 2.1.1.n, ports 50000 for commands and 50001 for process data, all as the host settings
/// "network.2.1" and "port.50000" and so on replace them. Its process data 1 to 8 of a node are the messages
/// with the usual identifiers, whatever numbers the node has for them. Any thread may call.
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

  /// Before power_on(). CAN lines are 0, 1 and 3.
  void attach(int line, std::shared_ptr<Node> node);
  /// What the gateway's program reports from its next start on.
  void set_versions(GatewayVersions versions);

  /// False when the address or a port is not to be had.
  [[nodiscard]] bool power_on();
  /// Ends both connections; others are refused from now on. Ends stall() as well.
  void power_off();

  [[nodiscard]] std::string address() const;

  /// One pass of its program on the caller's thread, with the process data that have been sent to it by now.
  /// For whoever moves the clock and cannot wait for the gateway's own passes, which go on.
  void turn();

  // What goes wrong. A node is lost by Node::go_silent().

  /// Connections stay open, but nothing is read, answered or sent any more, until stall(false).
  void stall(bool stalled);
  /// Sees every command with its reply before the reply leaves, and may change both the reply and the time
  /// that it takes. Called on the gateway's own thread.
  using CommandHook = std::function<void(const GatewayProgram::Block& command, GatewayProgram::Block& reply)>;
  void on_command(CommandHook hook);
  /// Puts bytes between the packets on the process data connection: whole ones that the gateway does not send
  /// by itself, torn ones, nonsense. They leave even while it stalls.
  void send(std::span<const std::uint8_t> bytes);

  /// Refuses firmware before any of it is sent.
  void refuse_firmware(bool refuse);
  /// Called with firmware that arrived whole; false refuses it after all. Whoever wants the gateway or the
  /// node to report another version then sets it here.
  using FirmwareHook = std::function<bool(const Firmware& firmware)>;
  void on_firmware(FirmwareHook hook);
  /// As after a CPU update that broke off: from the next power_on() only the boot loader runs.
  void erase_firmware();

 private:
  using Program = std::shared_ptr<GatewayProgram>;
  using Connection = std::shared_ptr<plat::TcpSocket>;

  [[nodiscard]] bool start_program();
  void end_program();
  [[nodiscard]] Program program();

  // The bodies of the three threads. The first lives from power_on() to power_off(), the others as long as
  // the gateway's program does.
  void serve_process_port();
  void serve_command_port(const Program& program, plat::TcpListener& listener);
  void run_cycle(const Program& program);

  void run_pass(GatewayProgram& program);
  void serve_commands(GatewayProgram& program, plat::TcpSocket& connection);
  void serve_process_data(GatewayProgram& program, plat::TcpSocket& connection);
  void serve_boot_loader(plat::TcpSocket& connection);
  void leave_boot_loader();
  [[nodiscard]] bool has_firmware();
  void wait_while_stalled() const;

  const int number_;
  std::atomic<bool> stalled_ = false;
  std::atomic<bool> refuses_firmware_ = false;

  std::mutex pass_mutex_;  ///< held for a pass of the program; taken before the other
  std::mutex mutex_;       ///< guards all that follows but the threads
  std::vector<GatewayNode> nodes_;
  GatewayVersions versions_;
  CommandHook command_hook_;
  FirmwareHook firmware_hook_;
  bool has_firmware_ = true;
  bool powered_ = false;
  int resets_ = 0;
  Program program_;  ///< null while the boot loader runs
  std::shared_ptr<plat::TcpListener> process_listener_;
  std::shared_ptr<plat::TcpListener> command_listener_;
  Connection process_connection_;
  Connection command_connection_;
  Bytes outgoing_;  ///< for the process data connection

  plat::Thread process_thread_;
  plat::Thread command_thread_;
  plat::Thread cycle_thread_;
};

}  // namespace sim
