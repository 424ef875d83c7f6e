#pragma once

#include <array>
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>

#include "platform/threads/wait.h"

namespace plat {

struct CanFrame {
  std::uint32_t id = 0;   ///< 11 bits; 29 when extended
  bool extended = false;  ///< has the long form of identifier
  bool remote = false;    ///< carries no data but asks for that of `id`
  std::uint8_t size = 0;  ///< up to 8
  std::array<std::uint8_t, 8> data{};

  friend bool operator==(const CanFrame&, const CanFrame&) = default;
};

enum class CanResult {
  done,            ///< a frame was read, or taken for sending
  empty,           ///< there is no frame to read
  full,            ///< the bus has not yet taken what was written before
  overrun,         ///< a frame was read, but others before it were lost
  disturbed,       ///< one frame was destroyed on the wire; its sender repeats it, so nothing is lost
  unacknowledged,  ///< nobody took a frame of ours; the controller keeps offering it
  bus_off,         ///< the controller has left the bus after too many faults; start() brings it back
  error,           ///< of the port itself
};

/// Whether a read with that result gave a frame.
[[nodiscard]] constexpr bool has_frame(CanResult result) {
  return result == CanResult::done || result == CanResult::overrun;
}

/// One controller on the CAN bus that the setting `can` names: "sim" lies inside this process, "unix:PATH" is
/// the same for all processes with that path, any other value is an interface of the system, as "can0".
///
/// A new port is stopped. One thread sets it up, starts and stops it, while no other uses it. Between start()
/// and stop() one thread may read or wait while another writes; neither call ever waits or takes memory. As
/// something to wait for, a started port is ready while there is a frame or a fault to read.
class CanPort : public Waitable {
 public:
  enum class Access {
    exclusive,  ///< this computer's own controller, which has one user at a time
    shared,     ///< one more participant, as simulated devices are
  };
  /// None when the port cannot be had; `error` then tells why. The port is closed by its destructor.
  [[nodiscard]] static std::unique_ptr<CanPort> open(std::string& error, Access access = Access::exclusive);
  /// Like open(), but throws std::system_error: with EBUSY when somebody else has the exclusive port.
  [[nodiscard]] static std::unique_ptr<CanPort> open_or_throw(Access access = Access::exclusive);

  // While stopped.

  [[nodiscard]] virtual bool set_bit_rate(int bits_per_second) = 0;
  /// In frames; 1000 each unless set.
  void size_queues(std::size_t receive, std::size_t transmit);
  /// Receives from now on only data frames of this short identifier; before, everything.
  void accept_only(std::uint32_t id);

  /// Begins with empty queues.
  [[nodiscard]] virtual bool start() = 0;
  virtual void stop() = 0;

  /// `frame` is written with the results done and overrun only. Faults of the bus are read like frames.
  [[nodiscard]] virtual CanResult read(CanFrame& frame) = 0;
  /// Done, full, bus_off or error.
  [[nodiscard]] virtual CanResult write(const CanFrame& frame) = 0;

  /// Like read() and write(), but they sleep while the result is empty, or full: for `ms` milliseconds of
  /// real time at most.
  [[nodiscard]] CanResult read_within(CanFrame& frame, int ms);
  [[nodiscard]] CanResult write_within(const CanFrame& frame, int ms);

  /// Tells of the last failure, or of the last fault of the bus.
  [[nodiscard]] std::string error_text() const;

 protected:
  static constexpr std::uint32_t every_id = ~0u;

  /// Note the system's error number, or a fault of the bus, for error_text(), and return the result.
  CanResult note_error(int number);
  CanResult note_fault(CanResult fault);

  std::size_t receive_queue_ = 1000;
  std::size_t transmit_queue_ = 1000;
  std::uint32_t accepted_id_ = every_id;

 private:
  std::atomic<CanResult> fault_ = CanResult::error;
  std::atomic<int> error_ = 0;
};

}  // namespace plat
