#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "platform/network/socket.h"
#include "platform/threads/mutex.h"
#include "platform/threads/shared.h"

/// The base of a listener that makes a copy of itself for each connection.
template <class Copy>
class TWFclonable {
 public:
  virtual ~TWFclonable() = default;

 protected:
  [[nodiscard]] virtual std::unique_ptr<Copy> Clone() const = 0;
};

/// The framework's TCP and UDP endpoint: a listener that serves each connection with a copy of itself, or a
/// client. A subclass says what a connection does by overriding Clone, Session and SessionEnd. One thread may
/// read while others write, each Write whole; Close may come from any thread and ends calls that wait.
///
/// A subclass that listens calls Close first in its destructor: its connections' threads use it until then.
class TWFsocket : public TWFclonable<TWFsocket> {
 public:
  TWFsocket();
  /// Copies name and log channel only; the copy has no connection and no buffers.
  TWFsocket(const TWFsocket& other);
  TWFsocket& operator=(const TWFsocket& other);
  ~TWFsocket() override;

  struct Serving {
    bool threaded = false;     ///< each connection on a thread of its own, else one after the other
    bool runAlways = false;    ///< the first such listener of the process runs RunAlways on its own thread
    bool openChannel = false;  ///< it has a log channel of its name
  };
  /// Accepts connections on every local address.
  [[nodiscard]] bool Listen(std::string_view name, int port, Serving serving);
  /// Tries until connected or until the time-out has passed (0 seconds: for ever, or until Close).
  [[nodiscard]] bool Connect(std::string_view name, std::string_view address, int port, int timeoutSeconds,
                             bool openChannel);
  /// Serves datagrams at the port like one accepted connection.
  [[nodiscard]] bool BindUdp(std::string_view name, int port, bool openChannel);

  /// The port listened on, also when the system chose it.
  [[nodiscard]] int LocalPort() const;
  [[nodiscard]] bool IsConnected() const;
  /// Empty without a connection.
  [[nodiscard]] std::string PeerAddress() const;
  /// Whether the peer has closed its end, or will at least send no more.
  [[nodiscard]] bool HasPeerClosed() const;
  /// True once the listener that made this copy is being closed. Any thread.
  [[nodiscard]] bool IsStopping() const;
  /// Sends what the write buffers hold and closes the connection. A listener ends with its sessions; none of
  /// their threads is left on return. A client may connect again.
  virtual void Close();
  /// While this is on, Connect fails at once. For whoever ends a thread that may be just about to connect:
  /// switch it on, then Close or Interrupt.
  void KeepClosed(bool on);
  /// Makes the object as new but for its name: no connection, log channel or buffers. What the write buffers
  /// held is not sent.
  void Reset();
  /// Breaks the connection off, so that calls which wait on it end; its owner still closes it. Comes from any
  /// thread. A subclass whose sessions wait for something else as well ends that too.
  virtual void Interrupt();

  /// Returns how many bytes were read (`exact`: always the whole buffer), 0 on a time-out, -1 on an error or
  /// when the peer closed.
  int Read(std::span<std::byte> buffer, bool exact);
  // Each is true when all was sent, or taken by the write buffers.
  bool Write(std::span<const std::byte> bytes);
  bool WriteText(std::string_view text) { return Write(std::as_bytes(std::span(text))); }
  /// The lowest n bytes of the number.
  bool WriteInt(int value, int n);
  /// Sends what the write buffers hold.
  bool Flush();
  /// Sends past the write buffers.
  bool SendBuffer(std::span<const std::byte> bytes);
  /// Sends past the write buffers without waiting for the peer or another writer. Returns how many bytes
  /// went, from none to all, or -1 on failure.
  [[nodiscard]] int SendNow(std::string_view data);

  /// One datagram. ReceiveFrom returns its length, 0 on a time-out, -1 on an error.
  int ReceiveFrom(plat::Endpoint& sender, std::span<std::byte> buffer);
  bool SendTo(const plat::Endpoint& receiver, std::span<const std::byte> bytes);

  // Settings of the present connection. The next connection begins without them.
  void SetReceiveTimeout(int milliseconds);
  void SetSendTimeout(int milliseconds);
  /// Options; false when the system refused.
  bool SetNoDelay(bool on);
  bool SetKeepAlive(bool on);

  /// Reads are served from a buffer of this size from now on (0: none).
  void SetReadBuffer(int size);
  /// Writes are gathered in buffers of this size from now on. Only the first call counts.
  void SetWriteBuffers(int size);

  /// The log channel of this socket; 0: none, and only failures are logged.
  [[nodiscard]] int channel() const { return channel_; }
  [[nodiscard]] std::string name() const { return name_.get(); }
  /// The error number of the last call that failed.
  [[nodiscard]] int LastError() const { return lastError_; }

 protected:
  /// A copy for one connection, with whatever that needs of the listener.
  [[nodiscard]] std::unique_ptr<TWFsocket> Clone() const override;
  /// Serves one accepted connection; it is closed and the copy destroyed after SessionEnd.
  virtual void Session() {}
  virtual void SessionEnd() {}
  /// Body of the one extra thread of the process, on a copy of its own. Returns when IsStopping.
  virtual void RunAlways() {}
  /// What a connection does, and since when in ticks. The kinds begin with the one that is least worth
  /// keeping.
  struct Use {
    enum class Kind { idle, follows, busy, busyWithLogin } kind;
    std::int64_t since;
    auto operator<=>(const Use&) const = default;
  };
  /// What this connection does; none while it must not be ended. A listener that has all the connections it
  /// can take ends the one that is least worth keeping, and of several the one that has been so longest. Any
  /// thread.
  [[nodiscard]] virtual std::optional<Use> CurrentUse() const { return std::nullopt; }

 private:
  struct Connection;
  class Server;

  void Introduce(std::string_view name, bool openChannel);
  [[nodiscard]] std::shared_ptr<Connection> Current() const;
  // Take a new connection or server and end the one before. False: the socket is kept closed.
  bool Attach(std::shared_ptr<Connection> connection);
  void Attach(std::unique_ptr<Server> server);
  /// Whether the transfer moved data. Keeps the error number of a failed one.
  bool Succeeded(const plat::TransferResult& result);
  /// Close without a word in the log. True when there was a connection.
  bool End();

  plat::Guarded<std::string> name_;
  plat::Shared<int> channel_ = 0;
  plat::Shared<int> lastError_ = 0;
  plat::Shared<int> readBufferSize_ = 0;
  plat::Shared<int> writeBufferSize_ = 0;

  mutable plat::Mutex mutex_;  ///< of the three below; the automation cycle asks for the connection
  std::shared_ptr<Connection> connection_;
  std::unique_ptr<Server> server_;
  bool keptClosed_ = false;
  const std::atomic<bool>* stopping_ = nullptr;  ///< of the server that made this copy
};
