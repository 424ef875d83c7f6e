#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>

#include "platform/network/socket.h"
#include "platform/settings.h"

namespace sim {

/// Opens a listener at `address` and at the port that the host settings give for `port`. Returns null when
/// the address is invalid or the port cannot be had.
[[nodiscard]] inline std::shared_ptr<plat::TcpListener> listen(const std::string& address, int port) {
  constexpr int backlog = 4;  // connections that may wait to be accepted
  const auto endpoint = plat::Endpoint::parse(address, plat::host_port(port));
  auto listener = std::make_shared<plat::TcpListener>();
  const bool listens = endpoint && listener->listen(*endpoint, backlog) == plat::TcpListener::Failure::none;
  return listens ? listener : nullptr;
}

/// Closes `socket`, which may be null.
inline void close(const std::shared_ptr<plat::Socket>& socket) {
  if (socket) socket->close();
}

/// Waits until the whole of `message` is filled with received bytes. Returns false when the connection ends,
/// fails or times out before that.
[[nodiscard]] inline bool receive_all(plat::TcpSocket& connection, std::span<std::uint8_t> message) {
  while (!message.empty()) {
    const plat::TransferResult result = connection.receive(std::as_writable_bytes(message));
    if (result.kind != plat::Transfer::data) return false;
    message = message.subspan(result.size);
  }
  return true;
}

/// Sends the whole of `message`. Returns false when the connection ends, fails or times out before that.
inline bool send_all(plat::TcpSocket& connection, std::span<const std::uint8_t> message) {
  return connection.send(std::as_bytes(message)).kind == plat::Transfer::data;
}

}  // namespace sim
