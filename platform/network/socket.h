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

/// TCP and UDP over IPv4. Calls block with time-outs in real milliseconds (0: without limit), which another
/// thread may change while a call waits. They count from the last byte that moved. close() from another
/// thread ends a waiting call. Error numbers are those of Windows, which operators know.
namespace plat {

inline constexpr int error_interrupted = 10004;  ///< close() came from another thread
inline constexpr int error_connection_reset = 10054;
inline constexpr int error_timed_out = 10060;
inline constexpr int error_connection_refused = 10061;

enum class Transfer { data, timed_out, closed, error };

struct TransferResult {
  Transfer kind = Transfer::error;
  std::size_t size = 0;  ///< bytes moved, also when the call ended early
  int error = 0;         ///< with Transfer::error
};

struct Endpoint {
  std::uint32_t address = 0;  ///< first byte highest; 0 as own address: any
  int port = 0;

  /// From "a.b.c.d"; none for anything else. No name is looked up.
  [[nodiscard]] static std::optional<Endpoint> parse(const std::string& address, int port);
  [[nodiscard]] std::string address_text() const;

  friend bool operator==(const Endpoint&, const Endpoint&) = default;
};

/// One thread may receive while another sends.
class Socket : public Waitable {
 public:
  Socket() = default;
  explicit Socket(Descriptor descriptor);

  [[nodiscard]] bool is_open() const { return open_; }
  /// Ends every call that waits on this socket, and each that comes later: a closed socket stays closed. The
  /// descriptor itself is freed by the destructor, so that no other file can take its number while a call is
  /// still returning.
  void close();

  void set_receive_timeout(int ms) { receive_timeout_ = ms; }
  void set_send_timeout(int ms) { send_timeout_ = ms; }

  /// The port that the system chose for port 0.
  [[nodiscard]] Endpoint local_endpoint() const;

  [[nodiscard]] int wait_descriptor() const override { return descriptor_.get(); }

 protected:
  /// Takes a new system socket in place of the present one; returns 0 or the error number. No other call may
  /// be on its way, but close().
  [[nodiscard]] int open(int type);
  /// Closes the system socket after an attempt that has failed; another may follow.
  void abandon();
  [[nodiscard]] bool bind(const Endpoint& own);

  /// Waits until the socket can be read or written (`events` of poll), the time-out passes or close() is
  /// called.
  [[nodiscard]] Transfer wait_ready(short events, const std::atomic<int>& timeout_ms) const;

  /// Repeats a system call that moves data, waiting in between, until it moved some or there is no more hope.
  template <class Call>
  [[nodiscard]] TransferResult transfer(short events, const std::atomic<int>& timeout_ms, Call call);

  Descriptor descriptor_;
  std::atomic<bool> open_ = false;
  std::atomic<int> receive_timeout_ = 0;
  std::atomic<int> send_timeout_ = 0;

 private:
  std::mutex replacing_;  ///< keeps close() off a descriptor that is just being replaced
  bool closed_ = false;   ///< under replacing_
};

class TcpSocket : public Socket {
 public:
  using Socket::Socket;

  /// One attempt with a new socket, bounded by `ms`. Returns 0 or the error number.
  [[nodiscard]] int connect(const Endpoint& peer, int ms);

  /// Receives what has arrived, at least one byte.
  [[nodiscard]] TransferResult receive(std::span<std::byte> buffer);
  /// Sends everything.
  [[nodiscard]] TransferResult send(std::span<const std::byte> data);
  /// Sends what the system takes without waiting, which may be nothing.
  [[nodiscard]] TransferResult send_now(std::span<const std::byte> data);

  /// Options; false when the system refused.
  bool set_no_delay(bool on);
  bool set_keep_alive(bool on);
  [[nodiscard]] Endpoint peer() const;
  /// Whether the peer will send no more, even if not all that it sent was received yet. That it still
  /// receives is unlikely then, but cannot be told.
  [[nodiscard]] bool peer_has_ended() const;
};

class TcpListener : public Socket {
 public:
  enum class Failure { none, socket, bind, listen };

  [[nodiscard]] Failure listen(const Endpoint& own, int backlog);
  /// Listens at the address of the setting "listen"; without it at every address of this computer.
  [[nodiscard]] Failure listen(int port, int backlog);
  /// The next connection; none once the listener is closed. Goes on past aborted connections and a short
  /// lack of descriptors.
  [[nodiscard]] std::unique_ptr<TcpSocket> accept();
};

/// Why this computer would now refuse to open the port for a TcpListener; empty when it would not.
[[nodiscard]] std::string listen_obstacle(int port);

class UdpSocket : public Socket {
 public:
  /// Takes the port (0: any) at the address of the setting "listen", as a TcpListener does, and allows
  /// broadcast.
  [[nodiscard]] bool bind(int port);
  /// One datagram; more than the buffer holds is dropped.
  [[nodiscard]] TransferResult receive_from(std::span<std::byte> buffer, Endpoint& sender);
  [[nodiscard]] TransferResult send_to(std::span<const std::byte> data, const Endpoint& receiver);
};

}  // namespace plat
