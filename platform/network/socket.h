#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <string>

#include "platform/threads/wait.h"

/// TCP and UDP over IPv4. A call waits until it can do its work, its time-out is over, or another thread
/// closes the socket. Time-outs are in real milliseconds, and 0 means no limit. Those for sending and
/// receiving begin anew whenever some bytes have moved, and another thread may change them while a call
/// waits. Error numbers are those of Windows, which operators know.
namespace plat {

inline constexpr int error_interrupted = 10004;  ///< another thread has closed the socket
inline constexpr int error_connection_reset = 10054;
inline constexpr int error_timed_out = 10060;
inline constexpr int error_connection_refused = 10061;

/// How a call that sends or receives has ended. `data` means success. `closed` means that the peer has ended
/// the connection, or that this socket was closed.
enum class Transfer { data, timed_out, closed, error };

struct TransferResult {
  Transfer kind = Transfer::error;
  std::size_t size = 0;  ///< bytes that were moved, also when the call ended early
  int error = 0;         ///< the error number when `kind` is Transfer::error
};

/// An IPv4 address and a port.
struct Endpoint {
  /// The first byte of "a.b.c.d" is the highest. A socket that is bound to the address 0 is reached at every
  /// address of this computer.
  std::uint32_t address = 0;
  int port = 0;

  /// Reads an address of the form "a.b.c.d". Returns nothing for any other text, because names are not looked
  /// up.
  [[nodiscard]] static std::optional<Endpoint> parse(const std::string& address, int port);
  /// Returns the address in the form "a.b.c.d".
  [[nodiscard]] std::string address_text() const;

  friend bool operator==(const Endpoint&, const Endpoint&) = default;
};

/// What TCP and UDP sockets have in common. One thread may receive while another sends.
class Socket : public Waitable {
 public:
  Socket() = default;
  /// Takes over an open socket of the system, such as an accepted connection.
  explicit Socket(Descriptor descriptor);

  [[nodiscard]] bool is_open() const { return open_; }
  /// Closes the socket for good. Calls that wait on it end, and each later call ends at once. The descriptor
  /// itself is freed only by the destructor. Otherwise another file could get its number while a call is
  /// still using it.
  void close();

  void set_receive_timeout(int ms) { receive_timeout_ = ms; }
  void set_send_timeout(int ms) { send_timeout_ = ms; }

  /// Returns the address and port of this socket on this computer. After opening port 0, that is the port
  /// that the system has chosen.
  [[nodiscard]] Endpoint local_endpoint() const;

  [[nodiscard]] int wait_descriptor() const override { return descriptor_.get(); }

 protected:
  /// Takes a new system socket in place of the present one. `type` is SOCK_STREAM for TCP or SOCK_DGRAM for
  /// UDP. Returns 0 or the error number. Other threads may call close() meanwhile, but nothing else.
  [[nodiscard]] int open(int type);
  /// Closes the system socket after a failed attempt to open a connection or port. Unlike after close(),
  /// another attempt may follow.
  void abandon();
  /// Gives the socket its own address and port. Returns false when the system refuses.
  [[nodiscard]] bool bind(const Endpoint& own);

  /// Waits until the socket can be read (`events` is POLLIN) or written (POLLOUT), and then returns
  /// Transfer::data. Returns `timed_out` when the time-out passes first, and `closed` when the socket is
  /// closed.
  [[nodiscard]] Transfer wait_ready(short events, const std::atomic<int>& timeout_ms) const;

  /// Repeats `call`, a system call that sends or receives without waiting, until it succeeds. Before each
  /// repetition waits for the socket as wait_ready() does. Gives up on an error, on a time-out and when the
  /// socket is closed.
  template <class Call>
  [[nodiscard]] TransferResult transfer(short events, const std::atomic<int>& timeout_ms, Call call);

  Descriptor descriptor_;
  std::atomic<bool> open_ = false;
  std::atomic<int> receive_timeout_ = 0;
  std::atomic<int> send_timeout_ = 0;

 private:
  std::mutex replacing_;  ///< keeps close() off a descriptor that is just being replaced
  bool closed_ = false;   ///< true after close(), for good; guarded by `replacing_`
};

/// One TCP connection.
class TcpSocket : public Socket {
 public:
  using Socket::Socket;

  /// Tries once to connect to the peer, with a new system socket and for `ms` milliseconds at most. Returns 0
  /// on success, else the error number.
  [[nodiscard]] int connect(const Endpoint& peer, int ms);

  /// Waits until data has arrived, and receives as much of it as fits into the buffer.
  [[nodiscard]] TransferResult receive(std::span<std::byte> buffer);
  /// Sends all of `data`. Waits while the peer and the system cannot take more, but gives up when they have
  /// taken nothing for the time of set_send_timeout(). With the time 0 there is no limit.
  [[nodiscard]] TransferResult send(std::span<const std::byte> data);
  /// Sends what the system takes without waiting, which may be nothing.
  [[nodiscard]] TransferResult send_now(std::span<const std::byte> data);

  /// Lets small pieces of data go out at once, instead of being collected for a larger packet. Returns false
  /// when the system refuses.
  bool set_no_delay(bool on);
  /// Lets the system ask a silent peer from time to time whether it is still there. So the connection ends
  /// when the peer has vanished. Returns false when the system refuses.
  bool set_keep_alive(bool on);
  /// Returns the address and port of the other end of the connection.
  [[nodiscard]] Endpoint peer() const;
  /// True when the peer will send no more. Data that it has sent before may still wait to be received.
  /// Usually such a peer receives no more either, but that cannot be told.
  [[nodiscard]] bool peer_has_ended() const;
};

/// Takes the connections that other programs open to a port of this computer.
class TcpListener : public Socket {
 public:
  /// The step at which listen() has failed.
  enum class Failure { none, socket, bind, listen };

  /// Listens at this address and port. Up to `backlog` connections can wait for accept().
  [[nodiscard]] Failure listen(const Endpoint& own, int backlog);
  /// Listens at the address of the setting "listen"; without it at every address of this computer.
  [[nodiscard]] Failure listen(int port, int backlog);
  /// Waits for the next connection and returns it. Returns null only when the listener is closed. An aborted
  /// connection, or a lack of descriptors, does not end the wait.
  [[nodiscard]] std::unique_ptr<TcpSocket> accept();
};

/// Returns the reason why a TcpListener cannot listen at this port now. Returns an empty text when it can.
[[nodiscard]] std::string listen_obstacle(int port);

class UdpSocket : public Socket {
 public:
  /// Opens the port at the address of the setting "listen", as a TcpListener does, and allows broadcasts. For
  /// port 0 the system chooses a free port. Returns false when the port cannot be opened.
  [[nodiscard]] bool bind(int port);
  /// Waits for one datagram, and tells who has sent it. What does not fit into the buffer is lost.
  [[nodiscard]] TransferResult receive_from(std::span<std::byte> buffer, Endpoint& sender);
  /// Sends one datagram.
  [[nodiscard]] TransferResult send_to(std::span<const std::byte> data, const Endpoint& receiver);
};

}  // namespace plat
