#pragma once

#include <cstdint>
#include <string>

#include "frameworklib/core/exchange/link_wire.h"
#include "platform/network/socket.h"
#include "platform/threads/shared.h"
#include "platform/threads/thread.h"

/// Another program of the machine, at the exchange's socket. It follows the shared variables of the feed and
/// the name of the media.
class ExchangePeer {
 public:
  /// What it has been told last.
  struct Mirror {
    bool isLinked = false;
    bool isPrinting = false;
    int feedDirection = 0;
    std::string media;
    std::int64_t messages = 0;
  };

  ExchangePeer();
  ~ExchangePeer();

  [[nodiscard]] Mirror Seen() const { return mirror_.get(); }

 private:
  void Send(const TWFlinkHeader& header, const TWFlinkName* name = nullptr);
  [[nodiscard]] bool Receive(void* target, std::size_t size);
  [[nodiscard]] bool TakeMessage();

  plat::TcpSocket socket_;
  plat::Guarded<Mirror> mirror_;
  plat::Thread thread_;
};
