#pragma once

#include <cstdint>
#include <span>

#include "platform/socket.h"

namespace sim {

/// True when the whole message arrived; false once the connection has ended.
[[nodiscard]] inline bool receive_all(plat::TcpSocket& connection, std::span<std::uint8_t> message) {
  while (!message.empty()) {
    const plat::TransferResult result = connection.receive(std::as_writable_bytes(message));
    if (result.kind != plat::Transfer::data) return false;
    message = message.subspan(result.size);
  }
  return true;
}

/// False when the connection has ended.
inline bool send_all(plat::TcpSocket& connection, std::span<const std::uint8_t> message) {
  return connection.send(std::as_bytes(message)).kind == plat::Transfer::data;
}

}  // namespace sim
