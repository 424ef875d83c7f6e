#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <span>
#include <string>

#include "platform/network/socket.h"
#include "platform/threads/thread.h"
#include "platform/threads/wait.h"
#include "simulation/bus/node.h"

namespace sim {

/// The PLC of a dryer or an external roll: 112 holding registers behind Modbus/TCP, for one client at a time.
/// It listens at 2.1.net.node, port 502, as the host settings "network.2.1" and "port.502" replace them, and
/// knows the functions 3, 6 and 16. Any thread may call.
///
/// It answers one request in each of its scans; see sim::pace(). Its unit obeys the outputs while a client
/// writes the first of them every 3 s at least, and else stands.
///
///     registers 0 to 11     inputs: digital modules 0 and 1, analog modules 0, 3 and 4
///     registers 12 to 29    diagnostics of the analog channels, 0 while they are well
///     registers 100 to 111  outputs: digital modules 0 and 2, analog modules 0, 5 and 6
class Plc {
 public:
  static constexpr int register_count = 112;

  explicit Plc(int node, int net = 1);
  ~Plc();
  Plc(const Plc&) = delete;
  Plc& operator=(const Plc&) = delete;

  /// False when the address or the port is not to be had.
  [[nodiscard]] bool power_on();
  /// Ends the connection; others are refused from now on. Ends stall() as well. The registers stay.
  void power_off();

  [[nodiscard]] std::string address() const;

  // The wires. Channels count from 1; one that the PLC does not have throws std::out_of_range.
  void set_input(int module, int channel, bool on);
  void set_analog_input(int module, int channel, std::int16_t value);
  /// What the unit obeys.
  [[nodiscard]] bool output(int module, int channel) const;
  [[nodiscard]] std::int16_t analog_output(int module, int channel) const;

  void set_register(int number, std::uint16_t value) { registers_.at(number) = value; }

  // What goes wrong.

  /// The connection stays open, but nothing is read or answered any more, until stall(false).
  void stall(bool stalled) { stalled_ = stalled; }
  /// Answers every request with this exception code in place of doing it; 0: works again.
  void fail(std::uint8_t exception) { exception_ = exception; }
  /// Sees every request with its answer, both as whole frames, before the answer leaves. May change the
  /// answer, empty it, and take its time. Called on the PLC's own thread. Once on_request() returns, the
  /// former hook runs no more.
  using RequestHook = std::function<void(const Bytes& request, Bytes& answer)>;
  void on_request(RequestHook hook);
  /// Sends bytes that nobody asked for, even while it stalls.
  void send(std::span<const std::uint8_t> bytes);

 private:
  void serve_port(plat::TcpListener& listener);
  void serve(plat::TcpSocket& connection);
  void await_scan();
  [[nodiscard]] bool has_master() const;
  /// From the function code on, in both directions.
  [[nodiscard]] Bytes execute(std::span<const std::uint8_t> request);

  const int node_, net_;
  const int scan_ms_;
  std::array<std::atomic<std::uint16_t>, register_count> registers_{};
  std::atomic<bool> stalled_ = false;
  std::atomic<std::uint8_t> exception_ = 0;
  std::atomic<std::int64_t> heard_at_ = 0;  ///< on plat::ticks(): when the first output was written last
  plat::Event is_off_{plat::Event::Reset::manual};

  std::mutex hook_mutex_;  ///< held while the hook runs
  RequestHook hook_;

  std::mutex mutex_;  ///< guards both that follow
  std::shared_ptr<plat::TcpListener> listener_;
  std::shared_ptr<plat::TcpSocket> connection_;

  plat::Thread thread_;
};

}  // namespace sim
