#include "fuzz/peer.h"

#include <sys/socket.h>

#include <span>
#include <utility>

#include "fuzz/fuzz_target.h"

namespace {

constexpr int patienceMs = 60'000;
constexpr std::uint32_t localHost = 0x7f000001;

void SendAll(plat::TcpSocket& socket, std::string_view bytes) {
  static_cast<void>(socket.send(std::as_bytes(std::span(bytes))));
  shutdown(socket.wait_descriptor(), SHUT_WR);
}

std::string ReceiveAll(plat::TcpSocket& socket) {
  socket.set_receive_timeout(patienceMs);
  std::string answer;
  for (char buffer[16384];;) {
    const plat::TransferResult result = socket.receive(std::as_writable_bytes(std::span(buffer)));
    Require(result.kind != plat::Transfer::timed_out, "the program ends the connection");
    if (result.kind != plat::Transfer::data) return answer;
    answer.append(buffer, result.size);
  }
}

std::string Listen(plat::TcpListener& listener) {
  Require(listener.listen(plat::Endpoint{}, 1) == plat::TcpListener::Failure::none, "the peer listens");
  return std::to_string(listener.local_endpoint().port);
}

}  // namespace

std::string TellServer(int port, std::string_view bytes) {
  plat::TcpSocket socket;
  Require(socket.connect({localHost, port}, patienceMs) == 0, "the program listens");
  SendAll(socket, bytes);
  return ReceiveAll(socket);
}

PeerServer::PeerServer(int port) : port_("port." + std::to_string(port), Listen(listener_)) {}

std::jthread PeerServer::Tell(std::string bytes) {
  hasTold_ = false;
  return std::jthread([this, bytes = std::move(bytes)] {
    const auto socket = listener_.accept();
    SendAll(*socket, bytes);
    hasTold_ = true;
    hasTold_.notify_all();
    ReceiveAll(*socket);
  });
}
