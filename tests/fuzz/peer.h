#pragma once

#include <atomic>
#include <string>
#include <string_view>
#include <thread>

#include "platform/network/socket.h"
#include "platform/settings.h"

// The other end of a connection. It sends its bytes, whatever it is told, and then says that no more will
// come: so no reader waits for a time-out.

/// A client of a port of this computer. Returns all that the server sent until it closed the connection.
std::string TellServer(int port, std::string_view bytes);

/// A field device, at every address of the machine's network.
class PeerServer {
 public:
  /// `port`: the one that the program looks for.
  explicit PeerServer(int port);

  /// Serves the next connection, until the program closes it.
  [[nodiscard]] std::jthread Tell(std::string bytes);
  /// Returns when those bytes are on their way: for a reader with too little patience for a busy computer.
  void AwaitTold() const { hasTold_.wait(false); }

 private:
  std::atomic<bool> hasTold_ = false;
  plat::TcpListener listener_;
  const plat::SettingOverride network_{"network.2.1", "127.0"};
  const plat::SettingOverride port_;
};
