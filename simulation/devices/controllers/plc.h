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

/// The simulated PLC of a dryer or an external roll. It has 112 holding registers, which a master reads and
/// writes by Modbus/TCP. It serves one connection at a time, and knows the functions 3, 6 and 16. Any thread
/// may call.
///
/// The PLC listens at the address 2.1.net.node and port 502. The host settings "network.2.1" and "port.502"
/// can choose another network and another port. A PLC goes through its program again and again, and each pass
/// is called a scan. This PLC answers one request in each scan. By default it answers at once, but
/// sim::set_pace() can make its scans as long as those of a real PLC.
///
/// The PLC's unit, such as the dryer, obeys the outputs only while a master writes register 100 at least
/// every 3 s. Otherwise all outputs count as 0.
///
///     registers 0 to 11     inputs: digital modules 0 and 1, analog modules 0, 3 and 4
///     registers 12 to 29    diagnostics of the analog channels, 0 while they are well
///     registers 100 to 111  outputs: digital modules 0 and 2, analog modules 0, 5 and 6
class Plc {
 public:
  static constexpr int register_count = 112;

  /// `net` and `node` are the last two numbers of the PLC's address.
  explicit Plc(int node, int net = 1);
  ~Plc();
  Plc(const Plc&) = delete;
  Plc& operator=(const Plc&) = delete;

  /// Makes the PLC listen for connections. A PLC that is already on goes off first. Returns false when its
  /// address or port cannot be had.
  [[nodiscard]] bool power_on();
  /// Ends the connection, and refuses others from now on. Also ends stall(). The registers keep their values.
  void power_off();

  [[nodiscard]] std::string address() const;

  // The wires to the PLC's modules. Channels count from 1. A module or channel that the PLC does not have
  // throws std::out_of_range.
  void set_input(int module, int channel, bool on);
  void set_analog_input(int module, int channel, std::int16_t value);
  // These two return the outputs that the PLC's unit, such as the dryer, obeys. They return 0 while no master
  // writes register 100 often enough.
  [[nodiscard]] bool output(int module, int channel) const;
  [[nodiscard]] std::int16_t analog_output(int module, int channel) const;

  /// Sets any register, such as the diagnostics, which have no wire.
  void set_register(int number, std::uint16_t value) { registers_.at(number) = value; }

  // What goes wrong.

  /// While `stalled` is true, the PLC leaves the connection open, but answers nothing.
  void stall(bool stalled) { stalled_ = stalled; }
  /// From now on the PLC refuses each request with this exception code. With 0 it works again.
  void fail(std::uint8_t exception) { exception_ = exception; }
  /// A function that the PLC calls for each request, on its own thread, before it sends the answer.
  /// `request` and `answer` are whole Modbus frames. The function may change the answer, take its time, or
  /// empty the answer so that none is sent.
  using RequestHook = std::function<void(const Bytes& request, Bytes& answer)>;
  /// Sets the hook. The former one runs no more once this call has returned.
  void on_request(RequestHook hook);
  /// Sends bytes for which nobody has asked, even while the PLC stalls.
  void send(std::span<const std::uint8_t> bytes);

 private:
  /// Accepts one connection after the other, and serves each until it ends. Runs on the PLC's thread until
  /// power_off().
  void serve_port(plat::TcpListener& listener);
  /// Answers the requests of one connection until it ends.
  void serve(plat::TcpSocket& connection);
  /// Waits until the PLC's next scan, or until power_off().
  void await_scan();
  /// Returns true while a master writes register 100, the first output, at least every 3 s.
  [[nodiscard]] bool has_master() const;
  /// Carries out a request and returns its answer. `request` and the answer begin with the function code,
  /// without the bytes that come before it in a Modbus frame.
  [[nodiscard]] Bytes execute(std::span<const std::uint8_t> request);

  const int node_, net_;
  const int scan_ms_;  ///< the time between two scans; 0 when the PLC answers at once
  std::array<std::atomic<std::uint16_t>, register_count> registers_{};
  std::atomic<bool> stalled_ = false;
  std::atomic<std::uint8_t> exception_ = 0;  ///< see fail()
  std::atomic<std::int64_t> heard_at_ = 0;   ///< when a master last wrote register 100, by plat::ticks()
  plat::Event is_off_{plat::Event::Reset::manual};

  std::mutex hook_mutex_;  ///< held while the hook runs
  RequestHook hook_;

  std::mutex mutex_;  ///< guards the listener and the connection
  std::shared_ptr<plat::TcpListener> listener_;
  std::shared_ptr<plat::TcpSocket> connection_;

  plat::Thread thread_;
};

}  // namespace sim
