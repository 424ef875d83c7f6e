#pragma once

#include <array>
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>

#include "platform/threads/wait.h"

namespace plat {

/// One message on a CAN bus.
struct CanFrame {
  std::uint32_t id = 0;   ///< the message's identifier of 11 bits, or of 29 bits when it is `extended`
  bool extended = false;  ///< the identifier has the long form
  bool remote = false;    ///< the frame has no data, but asks somebody else to send the message `id`
  std::uint8_t size = 0;  ///< how many bytes of `data` are used, up to 8
  std::array<std::uint8_t, 8> data{};

  friend bool operator==(const CanFrame&, const CanFrame&) = default;
};

/// What came of a call to read() or write().
enum class CanResult {
  done,   ///< a frame was read, or was taken for sending
  empty,  ///< there is no frame to read
  full,   ///< the frame was not taken, because the bus has not yet taken the frames before it
  /// A frame was read, but other frames before this one were lost.
  overrun,
  /// A frame was destroyed on the wire. Nothing is lost, because its sender repeats the frame.
  disturbed,
  /// Nobody on the bus has acknowledged a frame of this port. The controller goes on offering the frame.
  unacknowledged,
  /// The controller has left the bus after too many faults. CanPort::start() brings it back.
  bus_off,
  error,  ///< the port itself has failed
};

/// Returns true when a read with this result has given a frame.
[[nodiscard]] constexpr bool has_frame(CanResult result) {
  return result == CanResult::done || result == CanResult::overrun;
}

/// One CAN controller on the bus that the setting `can` names. With "sim" the bus is simulated inside this
/// process. With "unix:PATH" all processes with the same path share a simulated bus. Any other value is the
/// name of a CAN interface of the system, such as "can0".
///
/// A new port is stopped. Only one thread may set the port up, start it or stop it, and no other thread may
/// use the port meanwhile. Between start() and stop() one thread may read or wait while another thread
/// writes. read() and write() never wait for the bus. They allocate no memory either, except when another
/// process has just joined a simulated bus.
///
/// A thread can also wait for a started port as for any Waitable. The port is ready when there is a frame or
/// a fault to read.
class CanPort : public Waitable {
 public:
  enum class Access {
    exclusive,  ///< the computer's own controller, which has only one user at a time
    shared,     ///< one more participant on the bus, such as a simulated device
  };
  /// Opens a port. Returns null when that fails, and `error` then tells why. The destructor closes the port.
  [[nodiscard]] static std::unique_ptr<CanPort> open(std::string& error, Access access = Access::exclusive);
  /// Opens a port like open(), but throws std::system_error when that fails. The error is EBUSY when the
  /// exclusive port is wanted, but somebody else has it.
  [[nodiscard]] static std::unique_ptr<CanPort> open_or_throw(Access access = Access::exclusive);

  // These functions are to be called while the port is stopped. Those with a result return false when they
  // fail, and error_text() then tells why.

  /// Sets the speed of the bus. A simulated bus takes any speed.
  [[nodiscard]] virtual bool set_bit_rate(int bits_per_second) = 0;
  /// Sets how many frames can wait to be read and to be sent. Without this call each queue has room for 1000
  /// frames.
  void size_queues(std::size_t receive, std::size_t transmit);
  /// Lets the port receive only data frames with this short identifier. Without this call the port receives
  /// all frames.
  void accept_only(std::uint32_t id);

  /// Goes onto the bus with empty queues.
  [[nodiscard]] virtual bool start() = 0;

  /// Leaves the bus. The port can be started again.
  virtual void stop() = 0;

  /// Returns the next frame or fault of the bus, or `empty`. `frame` is written only when has_frame() is true
  /// for the result.
  [[nodiscard]] virtual CanResult read(CanFrame& frame) = 0;
  /// Hands a frame over for sending. Returns `done`, `full`, `bus_off` or `error`.
  [[nodiscard]] virtual CanResult write(const CanFrame& frame) = 0;

  /// read_within() and write_within() do the same as read() and write(). But while there is nothing to read,
  /// or no room for the frame, they wait for up to `ms` milliseconds of real time.
  [[nodiscard]] CanResult read_within(CanFrame& frame, int ms);
  [[nodiscard]] CanResult write_within(const CanFrame& frame, int ms);

  /// Describes the last failure of the port, or the last fault of the bus that the port has told of.
  [[nodiscard]] std::string error_text() const;

 protected:
  /// The value of `accepted_id_` while the port receives all frames.
  static constexpr std::uint32_t every_id = ~0u;

  /// note_error() and note_fault() store the failure that error_text() describes. note_error() takes an error
  /// number of the system, and returns CanResult::error. note_fault() takes a fault of the bus, and returns
  /// it.
  CanResult note_error(int number);
  CanResult note_fault(CanResult fault);

  /// The capacities, in frames, of the queue of frames to read and of the queue of frames to send.
  std::size_t receive_queue_ = 1000;
  std::size_t transmit_queue_ = 1000;
  std::uint32_t accepted_id_ = every_id;

 private:
  /// What error_text() describes. The system's error number counts only while `fault_` is CanResult::error.
  std::atomic<CanResult> fault_ = CanResult::error;
  std::atomic<int> error_ = 0;
};

}  // namespace plat
