/*
 * Plays the far end of the program's connection: Tell accepts a waiting connection, sends the
 * whole answer and shuts the sending side, and Heard then reads until the program closes. Heard
 * needs an earlier Tell that returned true, since that is what sets the connection.
 */
#include "fuzz/peer.h"

#include <poll.h>
#include <sys/socket.h>

#include <span>

#include "fuzz/fuzz_target.h"

Peer::Peer() {
  Require(listener_.listen(plat::Endpoint{}, 1) == plat::TcpListener::Failure::none, "the peer listens");
  // Nobody reads while the program writes. Connections take the size over.
  constexpr int room = 4 << 20;
  setsockopt(listener_.wait_descriptor(), SOL_SOCKET, SO_RCVBUF, &room, sizeof room);
}

bool Peer::Tell(std::string_view bytes, int patienceMs) {
  pollfd connection{.fd = listener_.wait_descriptor(), .events = POLLIN, .revents = 0};
  // Covers both a time-out (0) and an error (-1); a patience of 0 looks without waiting.
  if (poll(&connection, 1, patienceMs) <= 0) return false;
  connection_ = listener_.accept();
  static_cast<void>(connection_->send(std::as_bytes(std::span(bytes))));
  shutdown(connection_->wait_descriptor(), SHUT_WR);
  return true;
}

std::string Peer::Heard() const {
  connection_->set_receive_timeout(usualPatienceMs);
  std::string answer;
  for (char buffer[16384];;) {
    const plat::TransferResult result = connection_->receive(std::as_writable_bytes(std::span(buffer)));
    Require(result.kind != plat::Transfer::timed_out, "the program ends the connection");
    if (result.kind != plat::Transfer::data) return answer;
    answer.append(buffer, result.size);
  }
}
