#include "platform/network/socket.h"

#include <arpa/inet.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/socket.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <cstring>
#include <utility>

#include "platform/clock.h"
#include "platform/settings.h"

namespace plat {

namespace {

/// Milliseconds after which a waiting call looks whether another thread has changed its time-out.
constexpr int recheck_ms = 100;
/// Milliseconds after which a waiting call without a time-out looks whether another thread has set a
/// time-out. Such calls look less often, because there are many of them, and they seldom get a time-out.
constexpr int recheck_unlimited_ms = 2000;
/// Milliseconds for which TcpListener::accept() pauses when the system lacks descriptors or memory.
constexpr int shortage_pause_ms = 100;

/// Seconds without any data after which the system asks the peer whether it is still there.
constexpr int keep_alive_idle_s = 60;
/// Seconds after which the system asks the peer once more when there was no answer. The system ends the
/// connection after nine questions without an answer. That number is the system's default.
constexpr int keep_alive_interval_s = 10;

/// The number that this system gives to an error, and the number that Windows gives to the same error.
struct ErrorNumber {
  int system;
  int reported;
};
constexpr ErrorNumber error_numbers[] = {
    {EINTR, error_interrupted},
    {EACCES, 10013},
    {EPERM, 10013},
    {EINVAL, 10022},
    {EMFILE, 10024},
    {ENFILE, 10024},
    {EMSGSIZE, 10040},
    {EADDRINUSE, 10048},
    {EADDRNOTAVAIL, 10049},
    {ENETDOWN, 10050},
    {ENETUNREACH, 10051},
    {ENETRESET, 10052},
    {ECONNABORTED, 10053},
    {ECONNRESET, error_connection_reset},
    {EPIPE, error_connection_reset},
    {ENOBUFS, 10055},
    {ENOMEM, 10055},
    {ENOTCONN, 10057},
    {ETIMEDOUT, error_timed_out},
    {ECONNREFUSED, error_connection_refused},
    {EHOSTDOWN, 10064},
    {EHOSTUNREACH, 10065},
};
constexpr int error_system_call_failed = 10107;  ///< reported for all errors that are not in the table

/// Returns the number by which callers and operators know an error of this system.
int reported_error(int system) {
  const auto* const found = std::ranges::find(error_numbers, system, &ErrorNumber::system);
  return found == std::end(error_numbers) ? error_system_call_failed : found->reported;
}

bool is_port(int port) {
  return port >= 0 && port <= 0xffff;
}

sockaddr_in to_system(const Endpoint& endpoint) {
  sockaddr_in address{};
  address.sin_family = AF_INET;
  address.sin_port = htons(static_cast<std::uint16_t>(endpoint.port));
  address.sin_addr.s_addr = htonl(endpoint.address);
  return address;
}

Endpoint from_system(const sockaddr_in& address) {
  return {ntohl(address.sin_addr.s_addr), ntohs(address.sin_port)};
}

/// Returns an end of the socket's connection: the own end when `ask` is ::getsockname, the peer's when it is
/// ::getpeername. Returns an empty Endpoint when the socket has no such end.
Endpoint ask_endpoint(int descriptor, decltype(&getsockname) ask) {
  sockaddr_in address{};
  socklen_t size = sizeof address;
  if (ask(descriptor, reinterpret_cast<sockaddr*>(&address), &size) != 0) return {};
  return from_system(address);
}

bool set_option(int descriptor, int level, int option, int value) {
  return ::setsockopt(descriptor, level, option, &value, sizeof value) == 0;
}

/// Returns the address at which the program's servers have to listen. Returns nothing when the setting
/// "listen" is no address, because a damaged setting must not open the servers to everybody.
std::optional<Endpoint> server_endpoint(int port) {
  return Endpoint::parse(setting("listen", "0.0.0.0"), port);
}

}  // namespace

std::optional<Endpoint> Endpoint::parse(const std::string& address, int port) {
  in_addr parsed{};
  if (!is_port(port) || ::inet_pton(AF_INET, address.c_str(), &parsed) != 1) return std::nullopt;
  return Endpoint{ntohl(parsed.s_addr), port};
}

std::string Endpoint::address_text() const {
  const in_addr system{htonl(address)};
  char text[INET_ADDRSTRLEN];
  return ::inet_ntop(AF_INET, &system, text, sizeof text);
}

// Socket

Socket::Socket(Descriptor descriptor) : descriptor_(std::move(descriptor)), open_(bool(descriptor_)) {}

void Socket::close() {
  const std::scoped_lock lock(replacing_);
  closed_ = true;
  // shutdown() wakes the threads that wait on the socket.
  if (open_.exchange(false)) ::shutdown(descriptor_.get(), SHUT_RDWR);
}

Endpoint Socket::local_endpoint() const {
  return ask_endpoint(descriptor_.get(), ::getsockname);
}

int Socket::open(int type) {
  const std::scoped_lock lock(replacing_);
  if (closed_) return error_interrupted;
  descriptor_.close();
  descriptor_ = Descriptor(::socket(AF_INET, type | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
  open_ = bool(descriptor_);
  return open_ ? 0 : reported_error(errno);
}

void Socket::abandon() {
  const std::scoped_lock lock(replacing_);
  open_ = false;
  descriptor_.close();
}

bool Socket::bind(const Endpoint& own) {
  const sockaddr_in address = to_system(own);
  return is_port(own.port) &&
         ::bind(descriptor_.get(), reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0;
}

Transfer Socket::wait_ready(short events, const std::atomic<int>& timeout_ms) const {
  using std::chrono::steady_clock;
  const auto begin = steady_clock::now();
  while (open_) {
    // The time-out is read anew in each turn, because another thread may have changed it.
    const auto waited = std::chrono::duration_cast<std::chrono::milliseconds>(steady_clock::now() - begin);
    // Outside tests real_time_patience() is 1. In a test a busy computer may stall the peer, so time-outs can
    // be longer.
    const int limit = timeout_ms * real_time_patience();
    // `left` is what remains of the time-out. Without a limit it is never 0, so the wait goes on.
    const auto left = limit > 0 ? std::max<std::int64_t>(limit - waited.count(), 0) : recheck_unlimited_ms;
    // Each turn ends after `pause` at the latest, so that a changed time-out is noticed. A call of close()
    // ends the turn at once. There are many waits without a limit, so their turns are longer.
    const auto pause = limit > 0 ? std::min<std::int64_t>(left, recheck_ms) : recheck_unlimited_ms;
    pollfd item{descriptor_.get(), events, 0};
    const int ready = ::poll(&item, 1, static_cast<int>(pause));
    if (ready > 0 && open_) return Transfer::data;
    if (left == 0) return Transfer::timed_out;
  }
  return Transfer::closed;
}

template <class Call>
TransferResult Socket::transfer(short events, const std::atomic<int>& timeout_ms, Call call) {
  while (open_) {
    const ssize_t moved = call();
    const int error = errno;
    if (moved >= 0) return {Transfer::data, static_cast<std::size_t>(moved)};
    if (error == EINTR) continue;
    if (error != EAGAIN) {
      // When another thread has closed the socket, the call has failed for that reason, which is no error.
      if (!open_) break;
      return {Transfer::error, 0, reported_error(error)};
    }
    if (const Transfer ready = wait_ready(events, timeout_ms); ready != Transfer::data) return {ready};
  }
  return {Transfer::closed};
}

// TcpSocket

int TcpSocket::connect(const Endpoint& peer, int ms) {
  if (const int refusal = open(SOCK_STREAM); refusal != 0) return refusal;

  const sockaddr_in address = to_system(peer);
  int error = 0;
  if (::connect(descriptor_.get(), reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0) {
    error = errno;
  }
  // The socket itself never waits. An attempt that takes time goes on while this thread waits for its end,
  // and SO_ERROR then tells the result.
  if (error == EINPROGRESS) {
    const std::atomic<int> limit = ms;
    if (wait_ready(POLLOUT, limit) == Transfer::timed_out) {
      error = ETIMEDOUT;
    } else {
      socklen_t size = sizeof error;
      ::getsockopt(descriptor_.get(), SOL_SOCKET, SO_ERROR, &error, &size);
    }
  }
  // When nobody listens at a port of this computer, the system may choose that very port as this socket's
  // own, and connect the socket with itself. That has to fail, or the peer could never open its port.
  if (error == 0 && local_endpoint() == this->peer()) error = ECONNREFUSED;
  if (!open_) error = EINTR;  // another thread has called close()

  if (error == 0) return 0;
  abandon();
  return reported_error(error);
}

TransferResult TcpSocket::receive(std::span<std::byte> buffer) {
  // With an empty buffer the system would return 0 bytes, which otherwise means that the peer has ended the
  // connection.
  if (buffer.empty()) return {Transfer::data};
  const TransferResult result = transfer(POLLIN, receive_timeout_, [&] {
    return ::recv(descriptor_.get(), buffer.data(), buffer.size(), MSG_DONTWAIT);
  });
  if (result.kind == Transfer::data && result.size == 0) return {Transfer::closed};
  return result;
}

TransferResult TcpSocket::send(std::span<const std::byte> data) {
  std::size_t sent = 0;
  while (sent < data.size()) {
    const auto rest = data.subspan(sent);
    TransferResult result = transfer(POLLOUT, send_timeout_, [&] {
      return ::send(descriptor_.get(), rest.data(), rest.size(), MSG_DONTWAIT | MSG_NOSIGNAL);
    });
    sent += result.size;
    if (result.kind != Transfer::data) {
      result.size = sent;
      return result;
    }
  }
  return {Transfer::data, sent};
}

TransferResult TcpSocket::send_now(std::span<const std::byte> data) {
  const ssize_t sent = ::send(descriptor_.get(), data.data(), data.size(), MSG_DONTWAIT | MSG_NOSIGNAL);
  if (sent >= 0) return {Transfer::data, static_cast<std::size_t>(sent)};
  if (errno == EAGAIN || errno == EINTR) return {Transfer::data};
  return {Transfer::error, 0, reported_error(errno)};
}

bool TcpSocket::set_no_delay(bool on) {
  return set_option(descriptor_.get(), IPPROTO_TCP, TCP_NODELAY, on);
}

bool TcpSocket::set_keep_alive(bool on) {
  // Without these two times the system would ask a silent peer only after two hours.
  const int socket = descriptor_.get();
  return set_option(socket, SOL_SOCKET, SO_KEEPALIVE, on) &&
         set_option(socket, IPPROTO_TCP, TCP_KEEPIDLE, keep_alive_idle_s) &&
         set_option(socket, IPPROTO_TCP, TCP_KEEPINTVL, keep_alive_interval_s);
}

Endpoint TcpSocket::peer() const {
  return ask_endpoint(descriptor_.get(), ::getpeername);
}

bool TcpSocket::peer_has_ended() const {
  pollfd wanted{descriptor_.get(), POLLRDHUP, 0};
  return ::poll(&wanted, 1, 0) > 0;
}

// TcpListener

TcpListener::Failure TcpListener::listen(int port, int backlog) {
  const auto own = server_endpoint(port);
  return own ? listen(*own, backlog) : Failure::bind;
}

std::string listen_obstacle(int port) {
  // errno stays 0 when the setting is no address, because then the system is not asked for the port.
  errno = 0;
  if (TcpListener().listen(port, 1) == TcpListener::Failure::none) return {};
  return errno != 0 ? std::strerror(errno) : "the setting \"listen\" is no address";
}

TcpListener::Failure TcpListener::listen(const Endpoint& own, int backlog) {
  if (open(SOCK_STREAM) != 0) return Failure::socket;
  // After a restart, connections of the program's last run may still be closing. This option lets the program
  // open the port all the same.
  set_option(descriptor_.get(), SOL_SOCKET, SO_REUSEADDR, 1);
  if (!bind(own)) {
    abandon();
    return Failure::bind;
  }
  if (::listen(descriptor_.get(), backlog) != 0) {
    abandon();
    return Failure::listen;
  }
  return Failure::none;
}

std::unique_ptr<TcpSocket> TcpListener::accept() {
  while (open_) {
    Descriptor connection(::accept4(descriptor_.get(), nullptr, nullptr, SOCK_CLOEXEC));
    if (connection) return std::make_unique<TcpSocket>(std::move(connection));

    if (errno == EAGAIN) {
      // However this wait ends, the loop looks for a connection again, unless the listener is closed.
      static_cast<void>(wait_ready(POLLIN, receive_timeout_));
    } else if (errno != ECONNABORTED && errno != EINTR) {
      // The system may lack descriptors or memory for a moment, so the thread pauses before it tries again.
      ::poll(nullptr, 0, shortage_pause_ms);
    }
  }
  return nullptr;
}

// UdpSocket

bool UdpSocket::bind(int port) {
  if (open(SOCK_DGRAM) != 0) return false;
  set_option(descriptor_.get(), SOL_SOCKET, SO_BROADCAST, 1);
  const auto own = server_endpoint(port);
  if (own && Socket::bind(*own)) return true;
  abandon();
  return false;
}

TransferResult UdpSocket::receive_from(std::span<std::byte> buffer, Endpoint& sender) {
  return transfer(POLLIN, receive_timeout_, [&] {
    sockaddr_in address{};
    socklen_t size = sizeof address;
    const ssize_t received = ::recvfrom(descriptor_.get(), buffer.data(), buffer.size(), MSG_DONTWAIT,
                                        reinterpret_cast<sockaddr*>(&address), &size);
    if (received >= 0) sender = from_system(address);
    return received;
  });
}

TransferResult UdpSocket::send_to(std::span<const std::byte> data, const Endpoint& receiver) {
  const sockaddr_in address = to_system(receiver);
  return transfer(POLLOUT, send_timeout_, [&] {
    return ::sendto(descriptor_.get(), data.data(), data.size(), MSG_DONTWAIT | MSG_NOSIGNAL,
                    reinterpret_cast<const sockaddr*>(&address), sizeof address);
  });
}

}  // namespace plat
