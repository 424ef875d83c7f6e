#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <ostream>
#include <span>

#include "corelib/boot_protocol.h"
#include "platform/can/port.h"
#include "tools/flash/result.h"

/// The flash tool's link to one node of the CAN bus. Its functions take CAN identifiers without the node's
/// number, which they add themselves. The computer's CAN interface stays in use until this object is
/// destroyed. Only one thread may use an object of this class.
class FlashLink {
 public:
  /// Opens the computer's CAN interface. Returns null when that fails.
  using Opener = std::function<std::unique_ptr<plat::CanPort>()>;

  /// `node` is the node's number. `sendMs` tells how many milliseconds a frame may wait for room in the
  /// transmit queue.
  FlashLink(Opener open, std::int32_t node, int sendMs, std::ostream& log);

  /// Opens the interface, sets it up and empties its receive queue.
  [[nodiscard]] FlashResult TarnFlash_OpenBoard();
  /// Closes the interface, opens it again and sets it up in the same way.
  [[nodiscard]] FlashResult Reopen();
  /// Has the interface receive only frames with this identifier from now on. When that fails, the next
  /// transmission or wait fails too.
  void TarnFlash_SetRxFilter(std::uint32_t id);

  /// Sends one frame of up to 8 bytes. Returns false when the interface does not take the frame in time, or
  /// the identifier is too large for a frame.
  [[nodiscard]] bool Transmit(std::uint32_t id, std::span<const std::uint8_t> bytes);
  /// Waits for the node's next frame, and copies it into `frame`. Returns `receiveTimeout` when none comes
  /// before the deadline. Returns `receiveError` when the interface has failed, or when another frame comes
  /// than one with the expected identifier.
  [[nodiscard]] FlashResult TarnFlash_Receive(plat::CanFrame& frame, const tw::boot::Deadline& deadline);

 private:
  /// Sets up the interface that was just opened, and empties its receive queue.
  [[nodiscard]] FlashResult Start();
  /// Logs that a call of the interface failed, and returns `result`. `call` is its name in the log.
  [[nodiscard]] FlashResult Fail(const char* call, FlashResult result);
  /// Logs why a frame that was received can't be used, and returns `receiveError`.
  [[nodiscard]] FlashResult RefuseFrame(const char* reason);

  const Opener open_;
  const std::uint32_t node_;
  const int sendMs_;
  std::ostream& log_;
  std::unique_ptr<plat::CanPort> port_;
  int boardIndex_ = 0;            ///< only for the log: the attempt that has opened the interface
  std::uint32_t expectedId_ = 0;  ///< the identifier that is received now, with the node's number
};
