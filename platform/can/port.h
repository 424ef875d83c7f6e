#pragma once

#include <array>
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>

#include "platform/wait.h"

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
  done,     ///< a frame was read, or taken for sending
  empty,    ///< there is no frame to read
  full,     ///< the bus has not yet taken what was written before
  overrun,  ///< a frame was read, but others before it were lost
  error,    ///< on the bus or of the port; error_text() tells
};

/// One controller on the CAN bus that the setting `can` names: "sim" lies inside this process, "unix:PATH" is
/// the same for all processes with that path, any other value is an interface of the system, as "can0".
///
/// A new port is stopped. One thread sets it up, starts and stops it, while no other uses it. Between start()
/// and stop() one thread may read or wait while another writes; neither call ever waits. As something to wait
/// for, a started port is ready while there is something to read.
class CanPort : public Waitable {
 public:
  enum class Access {
    exclusive,  ///< this computer's own controller, which has one user at a time
    shared,     ///< one more participant, as simulated devices are
  };
  /// None when the port cannot be had; `error` then tells why. The port is closed by its destructor.
  [[nodiscard]] static std::unique_ptr<CanPort> open(std::string& error, Access access = Access::exclusive);

  // While stopped.

  [[nodiscard]] virtual bool set_bit_rate(int bits_per_second) = 0;
  /// In frames; 1000 each unless set.
  void size_queues(std::size_t receive, std::size_t transmit);
  /// Receives from now on only data frames of this short identifier; before, everything.
  void accept_only(std::uint32_t id);

  /// Begins with an empty receive queue.
  [[nodiscard]] virtual bool start() = 0;
  virtual void stop() = 0;

  /// `frame` is written with the results done and overrun only.
  [[nodiscard]] virtual CanResult read(CanFrame& frame) = 0;
  [[nodiscard]] virtual CanResult write(const CanFrame& frame) = 0;

  /// Of the last failure.
  [[nodiscard]] std::string error_text() const;

 protected:
  static constexpr std::uint32_t every_id = ~0u;

  /// Notes the system's error number for error_text().
  void note_error(int number) { error_ = number; }

  std::size_t receive_queue_ = 1000;
  std::size_t transmit_queue_ = 1000;
  std::uint32_t accepted_id_ = every_id;

 private:
  std::atomic<int> error_ = 0;
};

}  // namespace plat
