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

/// The base of a listener that makes a copy of itself for each connection. Only TWFsocket derives from it.
template <class Copy>
class TWFclonable {
 public:
  virtual ~TWFclonable() = default;

 protected:
  /// Returns a copy that serves one connection.
  [[nodiscard]] virtual std::unique_ptr<Copy> Clone() const = 0;
};

/// Connects the program with others over TCP or UDP. An object is either a listener, which serves each
/// connection with a copy of itself, or a client. A subclass that listens says what a connection does: it
/// overrides Clone, Session and SessionEnd.
///
/// One thread may read while others write; each Write goes out in one piece. Any thread may call Close, which
/// also ends calls that wait for the peer. A subclass that listens has to call Close first in its destructor,
/// because the threads of its connections use the listener until then.
class TWFsocket : public TWFclonable<TWFsocket> {
 public:
  TWFsocket();
  /// Copies only the name and the log channel. The copy has no connection and no buffers.
  TWFsocket(const TWFsocket& other);
  TWFsocket& operator=(const TWFsocket& other);
  ~TWFsocket() override;

  /// How a listener serves its connections.
  struct Serving {
    /// True when each connection has a thread of its own. Otherwise the connections are served one after the
    /// other.
    bool threaded = false;
    /// The listener may also start a thread for RunAlways, which does work beside all connections. The
    /// process has only one such thread: the first listener with this flag that gets a connection starts it.
    bool runAlways = false;
    bool openChannel = false;  ///< the log gets a channel with the listener's name
  };
  /// Begins to accept connections. Returns false when the port can't be used.
  [[nodiscard]] bool Listen(std::string_view name, int port, Serving serving);
  /// Connects to a peer, and tries again until that succeeds or the time-out has passed. With a time-out of 0
  /// it tries until somebody calls Close. Returns false when there is no connection.
  [[nodiscard]] bool Connect(std::string_view name, std::string_view address, int port, int timeoutSeconds,
                             bool openChannel);
  /// Begins to serve datagrams that arrive at the port. One copy of this object serves them all, as if they
  /// came over one accepted connection. Returns false when the port can't be used.
  [[nodiscard]] bool BindUdp(std::string_view name, int port, bool openChannel);

  /// Returns the port that the listener uses, or 0 without a listener. After Listen or BindUdp with port 0
  /// this is the free port that the system has chosen.
  [[nodiscard]] int LocalPort() const;
  [[nodiscard]] bool IsConnected() const;
  /// Returns the address of the peer as "a.b.c.d", or an empty text without a connection.
  [[nodiscard]] std::string PeerAddress() const;
  /// Returns true when the peer has closed its end of the connection, or will at least send no more. Also
  /// true without a connection.
  [[nodiscard]] bool HasPeerClosed() const;
  /// Returns true once the listener that has made this copy is being closed. Any thread may call.
  [[nodiscard]] bool IsStopping() const;
  /// Closes the connection. Tries first to send what the write buffers still hold, but does not wait long
  /// for the peer. A listener ends all its connections, and their threads have ended when this function
  /// returns. A client may connect again afterwards.
  virtual void Close();
  /// Forbids new connections, or with false allows them again. While they are forbidden, Connect fails at
  /// once. This is for ending a thread that may be about to connect: connections are forbidden before Close
  /// or Interrupt is called. Otherwise the thread could still connect after that call.
  void KeepClosed(bool on);
  /// Closes the connection or the listener, and takes away the log channel and the buffers. What the write
  /// buffers hold is not sent. The object keeps its name, and can be used like a new one.
  void Reset();
  /// Breaks off the connection, so that all calls which wait for the peer end. The owner still has to close
  /// it. Any thread may call. A subclass whose connections also wait for something else overrides this
  /// function to end those waits too.
  virtual void Interrupt();

  /// Reads from the peer, and waits until data has arrived. With `exact`, or with a read buffer, it waits
  /// until `buffer` is full. Returns the number of bytes read. Returns 0 when the receive time-out has
  /// passed, and what had arrived by then is lost. Returns -1 on an error, or when the peer has closed the
  /// connection.
  int Read(std::span<std::byte> buffer, bool exact);
  /// Sends the bytes to the peer, or keeps them in the write buffer if there is one (see SetWriteBuffers).
  /// Write, WriteText and WriteInt return false when the bytes could not be sent.
  bool Write(std::span<const std::byte> bytes);
  bool WriteText(std::string_view text) { return Write(std::as_bytes(std::span(text))); }
  /// Writes the lowest `n` bytes of the number, the lowest byte first.
  bool WriteInt(int value, int n);
  /// Sends what the write buffers hold. Returns true when everything was sent.
  bool Flush();
  /// Sends the bytes at once, even before those that the write buffers hold. Returns true when everything was
  /// sent.
  bool SendBuffer(std::span<const std::byte> bytes);
  /// Sends at once what the system takes without waiting, neither for the peer nor for another thread that
  /// writes. The write buffers are not used. Returns how many bytes were sent, from none to all, or -1 on a
  /// failure.
  [[nodiscard]] int SendNow(std::string_view data);

  /// Waits for one datagram, and tells who has sent it. Returns the number of bytes received, 0 when the
  /// receive time-out has passed, or -1 on an error.
  int ReceiveFrom(plat::Endpoint& sender, std::span<std::byte> buffer);
  /// Sends one datagram. Returns false on an error.
  bool SendTo(const plat::Endpoint& receiver, std::span<const std::byte> bytes);

  // The time-outs, SetNoDelay and SetKeepAlive hold only for the present connection. The next connection
  // begins without them. A time-out of 0 means that calls wait without limit.

  void SetReceiveTimeout(int milliseconds);
  void SetSendTimeout(int milliseconds);
  /// Has small pieces of data sent at once, instead of being gathered by the system. Returns false when the
  /// system has refused.
  bool SetNoDelay(bool on);
  /// Has the system ask a silent peer whether it is still there, so that a connection to a peer that has
  /// vanished ends. Returns false when the system has refused.
  bool SetKeepAlive(bool on);

  /// Gives Read a buffer of `size` bytes, which is filled by one call to the system. Many small reads then
  /// need only few such calls. Each read then waits for all the bytes that it asks for, so the caller has to
  /// know how many will come. A size of 0 means no buffer.
  void SetReadBuffer(int size);
  /// Gives Write a buffer of `size` bytes. What is written is then gathered there. It is sent when the next
  /// bytes no longer fit, by Flush, or by Close. A size above 0 stays until Reset: further calls do not
  /// change it. Nothing in the program calls this function, so Write sends everything at once.
  void SetWriteBuffers(int size);

  /// Returns the log channel of this socket, or 0 when it has none. Without a channel most of its messages
  /// are left out. Some failures and the end of a connection are still logged, on the channel 0 of the
  /// program.
  [[nodiscard]] int channel() const { return channel_; }
  [[nodiscard]] std::string name() const { return name_.get(); }
  /// Returns the error number of the last call that has failed.
  [[nodiscard]] int LastError() const { return lastError_; }

 protected:
  /// Returns a copy of this listener for one connection. A subclass returns an object of its own class, with
  /// whatever the connection needs of the listener.
  [[nodiscard]] std::unique_ptr<TWFsocket> Clone() const override;
  /// Serves one accepted connection, and returns when the connection is over. Then SessionEnd is called, the
  /// connection is closed, and this object, a copy of the listener, is destroyed.
  virtual void Session() {}
  /// Cleans up after Session.
  virtual void SessionEnd() {}
  /// Does work that goes on beside all connections, such as sending events to browsers. It has a thread and a
  /// copy of the listener for itself, and the process has only one such thread (see Serving). This function
  /// has to return when IsStopping returns true.
  virtual void RunAlways() {}
  /// What a connection is doing, and since when (in ticks of plat::ticks). The kinds are in the order of
  /// their worth: when there are too many connections, one of the first kind is ended first. `follows` means
  /// that the peer has asked to be told of changes.
  struct Use {
    enum class Kind { idle, follows, busy, busyWithLogin } kind;
    std::int64_t since;
    auto operator<=>(const Use&) const = default;
  };
  /// Returns what this connection is doing, or nothing when the connection must not be ended. A listener that
  /// has as many connections as it can take ends the one that is worth least. Among several of the same kind
  /// it ends the one that has been so for the longest time. Any thread may call.
  [[nodiscard]] virtual std::optional<Use> CurrentUse() const { return std::nullopt; }

 private:
  struct Connection;
  class Server;

  /// Takes the name of the socket, and opens a log channel of that name if that is wanted.
  void SetNameAndChannel(std::string_view name, bool openChannel);
  /// Returns the present connection, or null. Whoever holds it can go on using it while another thread closes
  /// the socket.
  [[nodiscard]] std::shared_ptr<Connection> Current() const;
  /// Ends the present connection, and puts the given connection in its place. Null only ends the present one.
  /// While KeepClosed forbids new connections, they are refused here: then this returns false, and the
  /// present connection stays.
  bool Attach(std::shared_ptr<Connection> connection);
  /// Ends the present server of a listener, and puts the given server in its place. Null only ends the
  /// present one.
  void Attach(std::unique_ptr<Server> server);
  /// Returns true when the transfer has moved data. Keeps the error number of a failed transfer for
  /// LastError.
  bool Succeeded(const plat::TransferResult& result);
  /// Closes the connection or the listener as Close does, but writes nothing into the log. Returns true when
  /// there was a connection.
  bool End();

  plat::Guarded<std::string> name_;
  plat::Shared<int> channel_ = 0;
  plat::Shared<int> lastError_ = 0;
  plat::Shared<int> readBufferSize_ = 0;
  plat::Shared<int> writeBufferSize_ = 0;

  /// Guards the three members below. The automation cycle takes this mutex too, so nobody may wait for
  /// anything else while he holds it.
  mutable plat::Mutex mutex_;
  std::shared_ptr<Connection> connection_;
  std::unique_ptr<Server> server_;
  bool keptClosed_ = false;
  /// Becomes true when the server that has made this copy ends. Null for an object that no server has made.
  const std::atomic<bool>* stopping_ = nullptr;
};
