#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "platform/network/socket.h"

/// Whom the program connects to. It works on the program's own thread, between the connect and the first
/// read: to change threads costs more than to read an input.
class Peer {
 public:
  Peer();
  [[nodiscard]] int Port() const { return listener_.local_endpoint().port; }

  /// Says these bytes on the connection that waits to be accepted, and that no more will come. So no reader
  /// waits for a time-out. False when there is no such connection.
  bool Tell(std::string_view bytes, int patienceMs = usualPatienceMs);
  /// All that the program has said there, once it has closed that connection.
  [[nodiscard]] std::string Heard() const;

 private:
  static constexpr int usualPatienceMs = 10'000;

  plat::TcpListener listener_;
  std::unique_ptr<plat::TcpSocket> connection_;
};
