#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <ostream>
#include <span>

#include "corelib/boot_protocol.h"
#include "platform/can/port.h"
#include "tools/flash/result.h"

/// The flash tool's CAN interface, and the frames to and from one node. Identifiers are given without the
/// node's number. The interface is released with this object. For one thread.
class FlashLink {
 public:
  /// Gives null when the interface can't be had.
  using Opener = std::function<std::unique_ptr<plat::CanPort>()>;

  /// `sendMs`: how long a frame may wait for room in the transmit queue.
  FlashLink(Opener open, std::int32_t node, int sendMs, std::ostream& log);

  /// Finds the interface, sets it up and empties its receive queue.
  [[nodiscard]] FlashResult TarnFlash_OpenBoard();
  /// Releases it, and does the same again.
  [[nodiscard]] FlashResult Reopen();
  /// From now on only this identifier is received. A failure shows in the next transmission or wait.
  void TarnFlash_SetRxFilter(std::uint32_t id);

  /// One frame of up to 8 bytes. False when it is refused.
  [[nodiscard]] bool Transmit(std::uint32_t id, std::span<const std::uint8_t> bytes);
  [[nodiscard]] FlashResult TarnFlash_Receive(plat::CanFrame& frame, const tw::boot::Deadline& deadline);

 private:
  [[nodiscard]] FlashResult Start();
  /// Logs that a call of the interface failed, and returns `result`.
  [[nodiscard]] FlashResult Fail(const char* call, FlashResult result);
  [[nodiscard]] FlashResult RefuseFrame(const char* reason);

  const Opener open_;
  const std::uint32_t node_;
  const int sendMs_;
  std::ostream& log_;
  std::unique_ptr<plat::CanPort> port_;
  int boardIndex_ = 0;
  std::uint32_t expectedId_ = 0;
};
