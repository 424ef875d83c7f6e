#include "frameworklib/core/socket.h"

#include <algorithm>
#include <chrono>
#include <cstring>
#include <list>
#include <mutex>
#include <system_error>
#include <thread>
#include <utility>
#include <vector>

#include "frameworklib/core/log/logger.h"
#include "platform/settings.h"
#include "platform/threads/thread.h"

using namespace std::chrono_literals;
using plat::Transfer;

namespace {

/// How many connections may wait to be accepted. A browser opens several at once, and a client that finds no
/// room tries again only a second later.
constexpr int backlog = 128;

/// How many connections one listener serves at most. Each connection takes a thread and a file descriptor,
/// and the rest of the program must not run out of them.
constexpr std::size_t mostSessions = 300;

/// How long one attempt to connect waits, before it is given up for a new one. A host that is switched off
/// gives no answer at all. Once it is on again, a new attempt reaches it sooner than an old one.
constexpr std::chrono::milliseconds longestAttempt = 5s;
/// How long Connect waits after an attempt that has failed.
constexpr std::chrono::milliseconds pauseAfterFailure = 500ms;
/// How often Connect writes into the log that it is still trying.
constexpr std::chrono::milliseconds attemptLogPeriod = 10s;

/// How long the end of a connection waits, in milliseconds, when the peer does not take the last data.
constexpr int lastWordsTimeoutMs = 2000;

/// True while the process has its thread for RunAlways, which does work beside all connections, such as
/// sending events to browsers. There must be only one such thread, whatever the number of listeners.
std::atomic<bool> runAlwaysTaken = false;

}  // namespace

/// One connection, from its beginning to its end. Each call that uses the connection holds a pointer to it,
/// so another thread may close the socket at any time.
struct TWFsocket::Connection {
  explicit Connection(std::unique_ptr<plat::TcpSocket> socket) : stream(std::move(socket)) {}
  explicit Connection(std::unique_ptr<plat::UdpSocket> socket) : datagrams(std::move(socket)) {}

  /// Returns the system's socket, of whichever kind it is.
  [[nodiscard]] plat::Socket& socket() const {
    return stream ? static_cast<plat::Socket&>(*stream) : *datagrams;
  }

  /// Receives some bytes from the peer. With a `bufferSize` above 0 they come from the read buffer, which is
  /// filled again when all of it was read.
  plat::TransferResult Receive(std::span<std::byte> target, std::size_t bufferSize) {
    // `arrived` is the read buffer. The first `taken` bytes in it were already read.
    if (taken == arrived.size()) {
      if (bufferSize == 0) return stream->receive(target);
      arrived.resize(bufferSize);
      const plat::TransferResult result = stream->receive(arrived);
      arrived.resize(result.size);
      taken = 0;
      if (result.kind != Transfer::data) return result;
    }
    const std::size_t size = std::min(target.size(), arrived.size() - taken);
    std::memcpy(target.data(), arrived.data() + taken, size);
    taken += size;
    return {Transfer::data, size};
  }

  /// Sends what the write buffer holds. The caller holds `writing`. What could not be sent stays in the
  /// buffer, so that no piece is missing when the next call goes on.
  plat::TransferResult SendHeld() {
    const plat::TransferResult result = stream->send(held);
    held.erase(held.begin(), held.begin() + static_cast<std::ptrdiff_t>(result.size));
    return result;
  }

  /// Sends what the write buffer still holds before the connection is closed, but does not wait long for
  /// that.
  void SendLastWords() {
    // If another thread is still writing, it may be waiting for the peer in vain. Then only closing the
    // connection sets it free, so there is no wait for the lock.
    const std::unique_lock lock(writing, std::try_to_lock);
    if (!lock || held.empty()) return;  // datagrams are never held, so `stream` is not null below
    stream->set_send_timeout(lastWordsTimeoutMs);
    static_cast<void>(SendHeld());
  }

  // One of these two is null: the connection is either a stream or a socket for datagrams.
  const std::unique_ptr<plat::TcpSocket> stream;
  const std::unique_ptr<plat::UdpSocket> datagrams;
  /// True from the moment when the connection can be used until it is closed.
  std::atomic<bool> established = socket().is_open();

  std::vector<std::byte> arrived;  ///< the read buffer; used only by the thread that reads
  std::size_t taken = 0;           ///< how many bytes of `arrived` were already read

  plat::Mutex writing;          ///< keeps each message in one piece when several threads write
  std::vector<std::byte> held;  ///< the write buffer
};

/// The running part of a listener: the thread that accepts connections, and those that serve them, each with
/// its copy of the listener.
class TWFsocket::Server {
 public:
  Server(const TWFsocket& owner, Serving serving)
      : owner_(owner), threaded_(serving.threaded), runAlways_(serving.runAlways) {}
  /// Ends all connections and waits for all threads.
  ~Server();

  [[nodiscard]] plat::TcpListener::Failure Listen(int port);
  [[nodiscard]] bool BindUdp(int port);
  [[nodiscard]] int port() const { return port_; }

 private:
  /// One copy of the listener at work, for a connection or for RunAlways.
  struct Session {
    std::unique_ptr<TWFsocket> copy;  ///< null once the work is over; guarded by mutex_
    /// True when this session was interrupted to make room for another one. It is about to end, and no longer
    /// counts. Guarded by mutex_.
    bool madeRoom = false;
    std::atomic<bool> over = false;  ///< the thread has ended its work and can be joined
    plat::Thread thread;             ///< last member, so that it is joined before the others are destroyed
  };

  /// The body of the accepting thread: accepts connections until the listener is closed.
  void Accept();
  /// Serves a connection with a copy of the listener. Without `threaded` it returns when the connection is
  /// over.
  void Serve(std::shared_ptr<Connection> connection, bool threaded);
  /// Runs `body` with a copy of the listener, on a new thread or on this one. Drops the copy when there is no
  /// room for it, or when the server is ending.
  void Start(std::unique_ptr<TWFsocket> copy, void (*body)(TWFsocket&), bool threaded);
  /// Makes room for one more session, if need be by ending another one. Returns false when no session may be
  /// ended. The caller holds mutex_.
  [[nodiscard]] bool MakeRoom();
  /// Carries out a session, and destroys its copy of the listener.
  void Run(Session& session, void (*body)(TWFsocket&));

  const TWFsocket& owner_;
  const bool threaded_;
  const bool runAlways_;
  int port_ = 0;
  bool ranAlways_ = false;  ///< this server has started the process's thread for RunAlways
  plat::TcpListener listener_;

  std::atomic<bool> stopping_ = false;
  std::mutex mutex_;
  std::list<Session> sessions_;
  plat::Thread accepting_;
};

plat::TcpListener::Failure TWFsocket::Server::Listen(int port) {
  const auto failure = listener_.listen(port, backlog);
  if (failure != plat::TcpListener::Failure::none) return failure;
  port_ = listener_.local_endpoint().port;
  accepting_ = plat::Thread(owner_.name(), plat::Priority::normal, [this] { Accept(); });
  return failure;
}

bool TWFsocket::Server::BindUdp(int port) {
  auto socket = std::make_unique<plat::UdpSocket>();
  if (!socket->bind(port)) return false;
  port_ = socket->local_endpoint().port;
  Serve(std::make_shared<Connection>(std::move(socket)), /*threaded=*/true);
  return true;
}

// Ends the listener's work: no further connection is accepted, all connections end, and all threads have
// ended when the destructor returns. Each connection is a session, and so is the work of RunAlways.
TWFsocket::Server::~Server() {
  {
    const std::scoped_lock lock(mutex_);
    stopping_ = true;  // from now on Start begins no further session
    // Each session works with a copy of the listener. The interruption ends what the session waits for.
    for (const Session& session : sessions_) {
      if (session.copy) session.copy->Interrupt();
    }
  }
  listener_.close();
  if (accepting_.joinable()) accepting_.join();
  // This waits for the threads of the sessions. They take the lock before they end, so it is not held here.
  sessions_.clear();
  // The process has only one thread for RunAlways. If this server has started it, the thread has ended by
  // now, and another listener may start a new one.
  if (ranAlways_) runAlwaysTaken = false;
}

// The body of the accepting thread. `listener_.accept` waits for the next connection, and returns null once
// the listener is closed.
void TWFsocket::Server::Accept() {
  const int channel = owner_.channel();
  if (channel != 0) TWFlogger::Printf(channel, "waiting connection...");
  while (auto stream = listener_.accept()) {
    if (channel != 0) {
      TWFlogger::Printf(channel, "connection accepted  from %s", stream->peer().address_text().c_str());
    }
    // RunAlways does work beside all connections, such as sending events to browsers. It needs one thread in
    // the whole process, which is started as soon as there is a first connection. By `ranAlways_` the
    // destructor knows that this server has started it, and allows another listener to start a new one.
    if (runAlways_ && !runAlwaysTaken.exchange(true)) {
      ranAlways_ = true;
      const auto body = [](TWFsocket& copy) { copy.RunAlways(); };
      Start(owner_.Clone(), body, /*threaded=*/true);
    }
    Serve(std::make_shared<Connection>(std::move(stream)), threaded_);
  }
}

// Serves one connection. With `threaded` the connection gets a thread of its own. Otherwise this function
// returns when the connection is over.
void TWFsocket::Server::Serve(std::shared_ptr<Connection> connection, bool threaded) {
  // The listener itself serves nobody. A copy of the listener serves this connection, from its beginning to
  // its end.
  auto copy = owner_.Clone();
  copy->Attach(std::move(connection));
  const auto body = [](TWFsocket& served) {
    served.Session();
    served.SessionEnd();
    served.End();
  };
  Start(std::move(copy), body, threaded);
}

// Begins a session, if there is room for it and the server is not ending: runs `body` with `copy`, a copy of
// the listener. The body serves one connection, or does the work of RunAlways. With `threaded` it gets a
// thread of its own. Otherwise it runs on this thread, and this function returns when it is over.
void TWFsocket::Server::Start(std::unique_ptr<TWFsocket> copy, void (*body)(TWFsocket&), bool threaded) {
  copy->stopping_ = &stopping_;  // by this the copy learns when the server ends (IsStopping)
  Session* session = nullptr;
  {
    const std::scoped_lock lock(mutex_);
    // A return before the session exists destroys `copy`, and so closes its connection.
    if (stopping_) return;
    // This joins the threads of sessions that are over.
    sessions_.remove_if([](const Session& old) { return old.over.load(); });
    if (!MakeRoom()) return;
    session = &sessions_.emplace_back();
    session->copy = std::move(copy);
  }
  if (!threaded) return Run(*session, body);
  try {
    session->thread = plat::Thread(owner_.name(), plat::Priority::normal, [=, this] { Run(*session, body); });
  } catch (const std::system_error&) {
    // No further thread can be had, so the new session is dropped. It is still the last in the list, because
    // no other thread adds sessions to this server. Its copy of the listener is destroyed after the lock is
    // released.
    std::list<Session> refused;
    const std::scoped_lock lock(mutex_);
    refused.splice(refused.end(), sessions_, std::prev(sessions_.end()));
  }
}

// Returns true when a new session may begin. When the listener already has as many sessions as it can take,
// one of them is ended for that. The caller holds mutex_.
bool TWFsocket::Server::MakeRoom() {
  // Counts the sessions and finds the one that is worth least. That session is ended when no place is free
  // for a new one. The operators of Use compare first the kinds, then the times. A session without a Use must
  // not be ended.
  std::size_t count = 0;
  Session* least = nullptr;
  std::optional<Use> leastUse;
  for (Session& session : sessions_) {
    if (session.madeRoom || !session.copy) continue;  // about to end, or over
    ++count;
    const std::optional<Use> use = session.copy->CurrentUse();
    if (!use || (leastUse && *use >= *leastUse)) continue;
    least = &session;
    leastUse = use;
  }
  if (count < mostSessions) return true;
  if (!least) return false;  // none of the sessions may be ended
  // The new session can begin at once, although the interrupted one needs a moment to end.
  least->madeRoom = true;
  least->copy->Interrupt();
  return true;
}

// Carries a session out: runs `body` with the session's copy of the listener, and then destroys the copy.
// After that Start can remove the session.
void TWFsocket::Server::Run(Session& session, void (*body)(TWFsocket&)) {
  body(*session.copy);
  std::unique_ptr<TWFsocket> copy;
  {
    // From now on no other thread finds the copy, which is then destroyed without the lock.
    const std::scoped_lock lock(mutex_);
    copy = std::move(session.copy);
  }
  copy.reset();
  session.over = true;
}

TWFsocket::TWFsocket() = default;

TWFsocket::TWFsocket(const TWFsocket& other)
    : TWFclonable(), name_(other.name()), channel_(other.channel()) {}

TWFsocket& TWFsocket::operator=(const TWFsocket& other) {
  name_.set(other.name());
  channel_ = other.channel();
  return *this;
}

TWFsocket::~TWFsocket() {
  End();
}

std::unique_ptr<TWFsocket> TWFsocket::Clone() const {
  return std::make_unique<TWFsocket>(*this);
}

bool TWFsocket::IsStopping() const {
  return stopping_ != nullptr && *stopping_;
}

void TWFsocket::SetNameAndChannel(std::string_view name, bool openChannel) {
  name_.set(std::string(name));
  if (openChannel) channel_ = TWFlogger::RegisterChannel(name);
}

std::shared_ptr<TWFsocket::Connection> TWFsocket::Current() const {
  const std::scoped_lock lock(mutex_);
  return connection_;
}

bool TWFsocket::Attach(std::shared_ptr<Connection> connection) {
  {
    const std::scoped_lock lock(mutex_);
    if (connection && keptClosed_) return false;
    connection_.swap(connection);
  }
  // After the swap `connection` is the former connection.
  if (connection) connection->socket().close();
  return true;
}

// This Attach is for a listener. It ends the listener's present server, and puts the given one in its place.
void TWFsocket::Attach(std::unique_ptr<Server> server) {
  {
    const std::scoped_lock lock(mutex_);
    server_.swap(server);
  }
  // After the swap `server` is the former server. It ends without the lock, because it waits for its threads.
  server.reset();
}

// Beginning and end

bool TWFsocket::Listen(std::string_view name, int port, Serving serving) {
  SetNameAndChannel(name, serving.openChannel);
  auto server = std::make_unique<Server>(*this, serving);
  // host_port returns the port that the computer's settings name in place of `port`, if there is one.
  switch (server->Listen(plat::host_port(port))) {
    case plat::TcpListener::Failure::none:
      break;
    case plat::TcpListener::Failure::listen:
      TWFlogger::Printf(channel_, "listen() failed");
      return false;
    default:
      TWFlogger::Printf(channel_, "bind() failed");
      return false;
  }
  Attach(std::move(server));
  return true;
}

bool TWFsocket::BindUdp(std::string_view name, int port, bool openChannel) {
  SetNameAndChannel(name, openChannel);
  // One copy of this object serves all datagrams, on a thread of its own.
  auto server = std::make_unique<Server>(*this, Serving{.threaded = true});
  // host_port returns the port that the computer's settings name in place of `port`, if there is one.
  if (!server->BindUdp(plat::host_port(port))) {
    TWFlogger::Printf(channel_, "bind() failed");
    return false;
  }
  Attach(std::move(server));
  return true;
}

bool TWFsocket::Connect(std::string_view name, std::string_view address, int port, int timeoutSeconds,
                        bool openChannel) {
  SetNameAndChannel(name, openChannel);
  const std::string text(address);
  // A text that is no address counts as a peer that can't be reached.
  const plat::Endpoint peer = plat::Endpoint::parse(plat::host_address(address), plat::host_port(port))
                                  .value_or(plat::Endpoint{.address = 0xffffffff});
  const auto connection = std::make_shared<Connection>(std::make_unique<plat::TcpSocket>());
  // Once the connection is attached, Close and Interrupt can end the attempts. IsConnected returns true only
  // after an attempt has succeeded.
  if (!Attach(connection)) {
    lastError_ = plat::error_interrupted;
    return false;
  }

  const std::chrono::milliseconds timeout = std::chrono::seconds(timeoutSeconds);
  const auto begin = std::chrono::steady_clock::now();
  auto nextLog = 0ms;
  int error = plat::error_timed_out;
  for (;;) {
    const auto elapsed =
        std::chrono::duration_cast<std::chrono::milliseconds>(std::chrono::steady_clock::now() - begin);
    if (timeoutSeconds > 0 && elapsed >= timeout) {
      if (channel_ != 0) {
        TWFlogger::Printf(channel_, "connect %s:%d failed error code %d", text.c_str(), port, error);
      }
      return false;
    }
    if (channel_ != 0 && elapsed >= nextLog) {
      nextLog = elapsed + attemptLogPeriod;
      if (timeoutSeconds == 0 || elapsed < 1s) {
        TWFlogger::Printf(channel_, "connecting to %s:%d", text.c_str(), port);
      } else {
        TWFlogger::Printf(channel_, "connecting to %s:%d (elapsed time %d/%d)", text.c_str(), port,
                          static_cast<int>(elapsed / 1s), timeoutSeconds);
      }
    }

    const auto limit = timeoutSeconds > 0 ? std::min(longestAttempt, timeout - elapsed) : longestAttempt;
    error = connection->stream->connect(peer, static_cast<int>(limit.count()));
    if (error == 0) break;
    lastError_ = error;
    // Somebody has closed the socket, and does not want a further attempt.
    if (error == plat::error_interrupted) return false;
    std::this_thread::sleep_for(pauseAfterFailure);
  }
  connection->established = true;
  if (channel_ != 0) TWFlogger::Printf(channel_, "connected to %s:%d", text.c_str(), port);
  return true;
}

bool TWFsocket::End() {
  Attach(std::unique_ptr<Server>());  // ends the server, if this object is a listener
  const auto connection = Current();
  if (!connection) return false;
  connection->SendLastWords();            // sends what the write buffer still holds
  Attach(std::shared_ptr<Connection>());  // closes the connection
  // When several threads close the same connection, only one of them gets true. So the log tells of it once.
  return connection->established.exchange(false);
}

void TWFsocket::Close() {
  if (End()) TWFlogger::Printf(channel_, "Disconnected");
}

void TWFsocket::KeepClosed(bool on) {
  const std::scoped_lock lock(mutex_);
  keptClosed_ = on;
}

void TWFsocket::Reset() {
  // These two calls end the present server and connection, and put nothing in their place.
  Attach(std::unique_ptr<Server>());
  Attach(std::shared_ptr<Connection>());
  KeepClosed(false);
  channel_ = 0;
  readBufferSize_ = 0;
  writeBufferSize_ = 0;
}

void TWFsocket::Interrupt() {
  if (const auto connection = Current()) connection->socket().close();
}

int TWFsocket::LocalPort() const {
  const std::scoped_lock lock(mutex_);
  return server_ ? server_->port() : 0;
}

bool TWFsocket::IsConnected() const {
  const auto connection = Current();
  return connection && connection->established;
}

std::string TWFsocket::PeerAddress() const {
  const auto connection = Current();
  return connection && connection->stream ? connection->stream->peer().address_text() : "";
}

bool TWFsocket::HasPeerClosed() const {
  const auto connection = Current();
  return !connection || !connection->stream || connection->stream->peer_has_ended();
}

// Streams

int TWFsocket::Read(std::span<std::byte> buffer, bool exact) {
  const auto connection = Current();
  if (!connection || !connection->stream) return -1;
  const auto bufferSize = static_cast<std::size_t>(readBufferSize_);
  std::size_t got = 0;
  while (got < buffer.size()) {
    const plat::TransferResult result = connection->Receive(buffer.subspan(got), bufferSize);
    if (result.kind == Transfer::timed_out) return 0;
    if (!Succeeded(result)) {
      // When the peer has ended the connection, in good order or by a reset, that is not logged as an error.
      if (result.kind == Transfer::error && result.error != plat::error_connection_reset) {
        TWFlogger::Printf(channel_, "error code: %d", result.error);
      }
      return -1;
    }
    got += result.size;
    // Without `exact` and without a read buffer, the data that have arrived first are enough.
    if (!exact && bufferSize == 0) break;
  }
  return static_cast<int>(got);
}

bool TWFsocket::Write(std::span<const std::byte> bytes) {
  const auto connection = Current();
  if (!connection || !connection->stream) return false;
  const auto bufferSize = static_cast<std::size_t>(writeBufferSize_);

  const std::scoped_lock lock(connection->writing);
  std::vector<std::byte>& held = connection->held;
  // When the new bytes do not fit into the write buffer, the bytes that it holds are sent first. So all data
  // stays in its order. Without a write buffer `bufferSize` is 0, and SendHeld has nothing to send.
  if (held.size() + bytes.size() > bufferSize && !Succeeded(connection->SendHeld())) return false;
  // New bytes that not even an empty buffer could hold are sent at once.
  if (bytes.size() > bufferSize) return Succeeded(connection->stream->send(bytes));
  held.insert(held.end(), bytes.begin(), bytes.end());
  return true;
}

bool TWFsocket::WriteInt(int value, int n) {
  if (n < 1 || n > static_cast<int>(sizeof value)) return false;
  return Write(std::as_bytes(std::span(&value, 1)).first(static_cast<std::size_t>(n)));
}

bool TWFsocket::Flush() {
  const auto connection = Current();
  if (!connection || !connection->stream) return false;
  const std::scoped_lock lock(connection->writing);
  return Succeeded(connection->SendHeld());
}

bool TWFsocket::SendBuffer(std::span<const std::byte> bytes) {
  const auto connection = Current();
  if (!connection || !connection->stream) return false;
  const std::scoped_lock lock(connection->writing);
  return Succeeded(connection->stream->send(bytes));
}

int TWFsocket::SendNow(std::string_view data) {
  const auto connection = Current();
  if (!connection || !connection->stream) return -1;
  const std::unique_lock lock(connection->writing, std::try_to_lock);
  if (!lock) return 0;
  const plat::TransferResult result = connection->stream->send_now(std::as_bytes(std::span(data)));
  return Succeeded(result) ? static_cast<int>(result.size) : -1;
}

bool TWFsocket::Succeeded(const plat::TransferResult& result) {
  if (result.kind == Transfer::error) lastError_ = result.error;
  if (result.kind == Transfer::timed_out) lastError_ = plat::error_timed_out;
  return result.kind == Transfer::data;
}

// Datagrams

int TWFsocket::ReceiveFrom(plat::Endpoint& sender, std::span<std::byte> buffer) {
  const auto connection = Current();
  if (!connection || !connection->datagrams) return -1;
  const plat::TransferResult result = connection->datagrams->receive_from(buffer, sender);
  if (result.kind == Transfer::timed_out) return 0;
  if (!Succeeded(result)) return -1;
  if (channel_ != 0) {
    TWFlogger::Printf(channel_, "UDP from %s:%d", sender.address_text().c_str(), sender.port);
  }
  return static_cast<int>(result.size);
}

bool TWFsocket::SendTo(const plat::Endpoint& receiver, std::span<const std::byte> bytes) {
  const auto connection = Current();
  return connection && connection->datagrams && Succeeded(connection->datagrams->send_to(bytes, receiver));
}

// Options

void TWFsocket::SetReceiveTimeout(int milliseconds) {
  if (const auto connection = Current()) connection->socket().set_receive_timeout(milliseconds);
}

void TWFsocket::SetSendTimeout(int milliseconds) {
  if (const auto connection = Current()) connection->socket().set_send_timeout(milliseconds);
}

bool TWFsocket::SetNoDelay(bool on) {
  const auto connection = Current();
  return connection && connection->stream && connection->stream->set_no_delay(on);
}

bool TWFsocket::SetKeepAlive(bool on) {
  const auto connection = Current();
  return connection && connection->stream && connection->stream->set_keep_alive(on);
}

void TWFsocket::SetReadBuffer(int size) {
  readBufferSize_ = std::max(size, 0);
}

void TWFsocket::SetWriteBuffers(int size) {
  if (writeBufferSize_ == 0) writeBufferSize_ = std::max(size, 0);
}
