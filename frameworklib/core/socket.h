#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "platform/socket.h"

/// The framework's TCP and UDP endpoint: a listener that serves each connection with a copy of itself, or a
/// client. A subclass says what a connection does by overriding Clone, Session and SessionEnd. One thread may
/// read while another writes; Close may come from any thread and ends calls that wait.
class TWFsocket {
 public:
  TWFsocket();
  /// Copies name and log channel only; the copy has no connection and no buffers.
  TWFsocket(const TWFsocket& other);
  TWFsocket& operator=(const TWFsocket&) = delete;
  /// Ends the listener, its sessions and their threads.
  virtual ~TWFsocket();

  /// Accepts connections on every local address. `threaded`: each is served on a thread of its own, else one
  /// after the other. `runAlways`: the first such listener of the process also runs RunAlways on its own
  /// thread.
  [[nodiscard]] bool Listen(std::string_view name, int port, bool threaded, bool runAlways, bool openChannel);
  /// Tries until connected or until the time-out has passed (0 seconds: for ever, or until Close).
  [[nodiscard]] bool Connect(std::string_view name, std::string_view address, int port, int timeoutSeconds,
                             bool openChannel);
  /// Serves datagrams at the port like one accepted connection.
  [[nodiscard]] bool BindUdp(std::string_view name, int port, bool openChannel);

  /// The port listened on, also when the system chose it.
  [[nodiscard]] int LocalPort() const;
  [[nodiscard]] bool IsConnected() const;
  /// Sends what the write buffers hold and closes the connection.
  void Close();

  /// Returns the bytes read (`exact`: always n), 0 on a time-out, -1 on an error or when the peer closed.
  int Read(void* buffer, int n, bool exact);
  /// Returns n, or -1 on failure. n 0: up to the data's first zero byte. No data: empties the write buffers.
  int Write(const void* data, int n);
  int WriteInt(int value, int n);
  /// Sends past the write buffers.
  int SendBuffer(const void* data, int n);

  int ReceiveFrom(plat::Endpoint& sender, void* buffer, int size);
  int SendTo(const plat::Endpoint& receiver, const void* data, int n);

  void SetReceiveTimeout(int milliseconds);
  void SetSendTimeout(int milliseconds);
  /// Reads are served from a buffer of this size from now on (0: none).
  void SetReadBuffer(int size);
  /// Writes are gathered in buffers of this size from now on. Counts once.
  void SetWriteBuffers(int size);
  void SetNoDelay(bool on);

  [[nodiscard]] int channel() const;
  [[nodiscard]] std::string name() const;

 protected:
  /// A copy for one connection, with whatever that needs of the listener.
  [[nodiscard]] virtual std::unique_ptr<TWFsocket> Clone() const;
  /// Serves one accepted connection; it is closed and the copy destroyed after SessionEnd.
  virtual void Session() {}
  virtual void SessionEnd() {}
  /// Body of the one extra thread of the process, on a copy of its own. Returns when IsStopping.
  virtual void RunAlways() {}
  /// True once the listener that made this copy is being closed.
  [[nodiscard]] bool IsStopping() const;
};
