/*
 * Drives TWFsocket over loopback addresses: listeners, connecting with retries, reads, buffered
 * writes, closing from another thread and datagrams. Server supplies copies of itself through
 * Clone and passes the object it runs on to a function given by the test. Tests based on Sockets
 * mostly use TWFsocket at both ends, whereas SocketStream puts a bare platform socket at the far
 * end to see exactly which bytes arrive. Log lines, picked out by channel name, show what a
 * listener or client did on the way.
 */
#include "frameworklib/core/socket.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <functional>
#include <future>
#include <string>
#include <thread>
#include <vector>

#include "frameworklib/core/log/logger.h"
#include "platform/settings.h"
#include "support/eventually.h"
#include "support/host/reserved_port.h"
#include "support/host/temporary_folder.h"

using namespace std::chrono_literals;
using testing::Contains;
using testing::ElementsAre;

namespace {

constexpr const char* here = "127.0.0.1";
// For waits that are expected to succeed, so it runs out only when something is broken. Waits that
// are meant to expire use short times such as 20 or 50 ms.
constexpr int plentyMs = 60'000;

/// A listener whose connections do what the test says.
class Server : public TWFsocket {
 public:
  using Body = std::function<void(Server&)>;

  explicit Server(Body session, Body always = {})
      : session_(std::move(session)), always_(std::move(always)) {}
  Server(const Server&) = default;
  // Closing here ends the sessions while session_ and always_ still exist; in the base destructor
  // they would already be gone.
  ~Server() override { Close(); }

  using TWFsocket::IsStopping;

 protected:
  std::unique_ptr<TWFsocket> Clone() const override { return std::make_unique<Server>(*this); }
  void Session() override { session_(*this); }
  // A listener with runAlways set needs this body, as calling an empty std::function throws
  // std::bad_function_call.
  void RunAlways() override { always_(*this); }

 private:
  Body session_;
  Body always_;
};

std::span<std::byte> Bytes(char* text, std::size_t size) {
  return std::as_writable_bytes(std::span(text, size));
}

// Ends as soon as a read does not deliver its one byte, so closing either side lets the session
// return.
void Echo(Server& connection) {
  char letter = 0;
  while (connection.Read(Bytes(&letter, 1), true) == 1) connection.Write(Bytes(&letter, 1));
}

// Asks for exactly as many bytes as were sent. An empty result means that the full answer did not
// come, because of a timeout or a closed connection.
std::string Exchange(TWFsocket& client, const std::string& text) {
  client.WriteText(text);
  std::string answer(text.size(), ' ');
  return client.Read(Bytes(answer.data(), answer.size()), true) > 0 ? answer : "";
}

class Sockets : public testing::Test {
 protected:
  /// What was logged on the channel of that name so far.
  static std::vector<std::string> Log(std::string_view name) {
    // Registering a name again has to return its existing number, as the socket under test has
    // registered it before.
    const int channel = TWFlogger::RegisterChannel(name);
    std::vector<std::string> lines;
    TWFlogLine line;
    for (std::uint32_t i = 0; i < TWFlogger::Instance().LineCount(); ++i) {
      if (TWFlogger::Instance().ReadLine(i, line) && line.channel == channel) lines.emplace_back(line.text);
    }
    return lines;
  }

  TemporaryFolder folder_;
};

/// A client whose peer is a bare socket.
class SocketStream : public Sockets {
 protected:
  void SetUp() override {
    plat::TcpListener listener;
    // Port 0 lets the system pick a free one. Connect can succeed before accept is called because
    // the system completes the connection in the listener's queue.
    ASSERT_EQ(listener.listen(0, 1), plat::TcpListener::Failure::none);
    ASSERT_TRUE(client_.Connect("Client", here, listener.local_endpoint().port, 60, true));
    peer_ = listener.accept();
    ASSERT_NE(peer_, nullptr);
  }

  void PeerSends(std::string_view text) {
    ASSERT_EQ(peer_->send(std::as_bytes(std::span(text))).size, text.size());
  }
  // Returns what has arrived when the peer closes or the time runs out. Asking for more than was
  // sent, such as 100 bytes, therefore reads up to the end of the connection.
  std::string PeerReceives(std::size_t size) {
    std::string text(size, ' ');
    peer_->set_receive_timeout(plentyMs);
    for (std::size_t got = 0; got < size;) {
      const auto result = peer_->receive(std::as_writable_bytes(std::span(text).subspan(got)));
      if (result.kind != plat::Transfer::data) return text.substr(0, got);
      got += result.size;
    }
    return text;
  }
  // Only a timeout counts as nothing: a closed connection gives false. If there is data, one byte
  // of it is consumed.
  bool PeerHasNothing() {
    std::byte one[1];
    peer_->set_receive_timeout(20);
    return peer_->receive(one).kind == plat::Transfer::timed_out;
  }

  TWFsocket client_;
  std::unique_ptr<plat::TcpSocket> peer_;
};

}  // namespace

TEST_F(Sockets, AListenerServesConnectionsSideBySide) {
  Server server(Echo);
  ASSERT_TRUE(server.Listen("Echo", 0, {.threaded = true, .openChannel = true}));
  std::vector<std::unique_ptr<TWFsocket>> clients;
  for (int i = 0; i < 10; ++i) {
    clients.push_back(std::make_unique<TWFsocket>());
    ASSERT_TRUE(clients.back()->Connect("Client", here, server.LocalPort(), 60, false));
    // The exchange proves that this session is running while the earlier ones stay open;
    // connecting alone would succeed without any session.
    ASSERT_EQ(Exchange(*clients.back(), "I am new"), "I am new");
  }
  for (auto& client : clients) EXPECT_EQ(Exchange(*client, "hello"), "hello");
  EXPECT_THAT(Log("Echo"), Contains(" connection accepted  from 127.0.0.1").Times(10));
  EXPECT_EQ(Log("Echo").front(), " waiting connection...");
}

TEST_F(Sockets, AListenerTurnsAwayWhomItCannotServe) {
  Server server(Echo);
  ASSERT_TRUE(server.Listen("Echo", 0, {.threaded = true}));
  std::vector<std::unique_ptr<TWFsocket>> clients;
  do {
    clients.push_back(std::make_unique<TWFsocket>());
    ASSERT_TRUE(clients.back()->Connect("Client", here, server.LocalPort(), 60, false));
  } while (clients.size() < 400 && Exchange(*clients.back(), "a") == "a");
  // 300 clients are served and the last one gets no answer, which ends the loop. The 400 is there
  // to stop it if nobody is turned away.
  EXPECT_EQ(clients.size(), 301u);
  EXPECT_EQ(Exchange(*clients.front(), "a"), "a");

  clients.clear();
  // Places become free only when the sessions have noticed that their clients are gone, hence the
  // repeated attempts.
  EXPECT_TRUE(Eventually([&] {
    TWFsocket client;
    return client.Connect("Client", here, server.LocalPort(), 60, false) && Exchange(client, "a") == "a";
  }));
}

TEST_F(Sockets, AnUnthreadedListenerServesOneAfterTheOther) {
  std::atomic<int> present = 0;
  std::atomic<int> most = 0;
  Server server([&](Server& connection) {
    most = std::max<int>(most, ++present);
    Echo(connection);
    --present;
  });
  ASSERT_TRUE(server.Listen("Single", 0, {}));
  TWFsocket first;
  TWFsocket second;
  ASSERT_TRUE(first.Connect("First", here, server.LocalPort(), 60, false));
  // The system accepts this connection into the queue although the listener is busy with the first
  // client.
  ASSERT_TRUE(second.Connect("Second", here, server.LocalPort(), 60, false));
  EXPECT_EQ(Exchange(first, "1"), "1");
  second.SetReceiveTimeout(50);
  EXPECT_EQ(Exchange(second, "2"), "");
  first.Close();
  second.SetReceiveTimeout(plentyMs);
  char letter = 0;
  // The "2" sent earlier has waited in the connection. It is echoed once the first session has
  // ended, without being sent again.
  EXPECT_EQ(second.Read(Bytes(&letter, 1), true), 1);
  EXPECT_EQ(letter, '2');
  EXPECT_EQ(most, 1);
}

TEST_F(Sockets, ClosingAListenerEndsAllThatItRuns) {
  std::atomic<int> sessions = 0;
  std::atomic<int> always = 0;
  std::atomic<int> alwaysStarted = 0;
  const auto session = [&](Server& connection) {
    ++sessions;
    Echo(connection);
    --sessions;
  };
  const auto runAlways = [&](Server& copy) {
    ++always;
    ++alwaysStarted;
    while (!copy.IsStopping()) std::this_thread::sleep_for(1ms);
    --always;
  };

  const ReservedPort port;
  // The process has one run-always thread at a time; a new listener may have the next.
  for (int round = 1; round <= 2; ++round) {
    Server server(session, runAlways);
    Server other(session, runAlways);
    ASSERT_TRUE(server.Listen("Server", port.number(), {.threaded = true, .runAlways = true}));
    // Both listeners ask for a run-always thread, but while the first one has it the second goes
    // without, so the starts counted below equal the round.
    ASSERT_TRUE(other.Listen("Other", 0, {.threaded = true, .runAlways = true}));
    TWFsocket clients[3];
    for (TWFsocket& client : clients) {
      ASSERT_TRUE(client.Connect("Client", here, port.number(), 60, false));
      // The answer shows that the session has begun, which makes the later count of 3 + 1 sessions
      // exact.
      ASSERT_EQ(Exchange(client, "x"), "x");
    }
    TWFsocket otherClient;
    ASSERT_TRUE(otherClient.Connect("Client", here, other.LocalPort(), 60, false));
    ASSERT_EQ(Exchange(otherClient, "x"), "x");
    EXPECT_EQ(sessions, 4);

    server.Close();
    // Checked without waiting, because Close has to return only after its sessions and its
    // run-always thread have ended. The remaining session belongs to the other listener.
    EXPECT_EQ(sessions, 1);
    EXPECT_EQ(always, 0);
    EXPECT_EQ(alwaysStarted, round);
    EXPECT_EQ(Exchange(clients[0], "x"), "");
    EXPECT_TRUE(other.Listen("Other", port.number(), {.threaded = true})) << "the port is free again";
  }
}

TEST_F(Sockets, ATakenPortIsReported) {
  TWFsocket first;
  TWFsocket second;
  ASSERT_TRUE(first.Listen("First", 0, {.threaded = true}));
  EXPECT_FALSE(second.Listen("Second", first.LocalPort(), {.threaded = true, .openChannel = true}));
  EXPECT_THAT(Log("Second"), ElementsAre(" bind() failed"));
}

TEST_F(Sockets, ConnectTriesUntilThePeerIsThere) {
  const plat::SettingOverride network("network.2.1", "127.1");
  const ReservedPort port;
  const plat::SettingOverride mapped("port.502", std::to_string(port.number()));

  TWFsocket client;
  EXPECT_FALSE(client.Connect("PLC", "2.1.1.52", 502, 1, true));
  EXPECT_EQ(client.LastError(), plat::error_connection_refused);
  EXPECT_THAT(Log("PLC"), ElementsAre(" connecting to 2.1.1.52:502",  //
                                      " connect 2.1.1.52:502 failed error code 10061"));

  // A timeout of 0 means trying without end, so after 600 ms with nobody listening the call has to
  // be still at work.
  auto connecting =
      std::async(std::launch::async, [&] { return client.Connect("PLC", "2.1.1.52", 502, 0, true); });
  ASSERT_EQ(connecting.wait_for(600ms), std::future_status::timeout);
  Server server(Echo);
  ASSERT_TRUE(server.Listen("Server", port.number(), {.threaded = true}));
  EXPECT_TRUE(connecting.get());
  EXPECT_TRUE(client.IsConnected());
  EXPECT_EQ(Exchange(client, "hello"), "hello");
  client.Close();
  // A second Close has no effect, and the log below has just one line about disconnecting.
  client.Close();
  EXPECT_FALSE(client.IsConnected());
  // However many attempts there were.
  const std::vector<std::string> log = Log("PLC");
  // Skips the two lines left by the first, failed attempt.
  EXPECT_THAT(std::vector(log.begin() + 2, log.end()),
              ElementsAre(" connecting to 2.1.1.52:502", " connected to 2.1.1.52:502", " Disconnected"));
}

TEST_F(Sockets, CloseEndsAConnectWithoutTimeout) {
  TWFsocket client;
  auto connecting =
      std::async(std::launch::async, [&] { return client.Connect("Nowhere", "no address", 1, 0, true); });
  while (Log("Nowhere").empty()) std::this_thread::sleep_for(1ms);
  // By now the first log line has been seen, so Close meets a Connect that is already trying.
  client.Close();
  EXPECT_FALSE(connecting.get());
}

TEST_F(Sockets, OneThatIsKeptClosedDoesNotConnect) {
  Server server(Echo);
  ASSERT_TRUE(server.Listen("Echo", 0, {.threaded = true}));
  TWFsocket client;
  client.KeepClosed(true);
  // With timeout 0 this would otherwise go on trying; being kept closed makes it give up at once.
  EXPECT_FALSE(client.Connect("Client", here, server.LocalPort(), 0, false));
  client.KeepClosed(false);
  // Close alone does not forbid a later Connect.
  client.Close();
  EXPECT_TRUE(client.Connect("Client", here, server.LocalPort(), 60, false));
}

TEST_F(SocketStream, ReadsWhatIsThereOrExactlyWhatWasAsked) {
  char text[8] = {};
  PeerSends("abc");
  // Without the last argument set, a read returns what is there, 3 bytes of the 8 that would fit.
  EXPECT_EQ(client_.Read(Bytes(text, 8), false), 3);

  // Half of it and no more in time: nothing, as far as the caller is told.
  PeerSends("12def");
  EXPECT_EQ(client_.Read(Bytes(text, 2), true), 2);
  client_.SetReceiveTimeout(20);
  // The three bytes "def" are consumed by this failed read: the next one starts at "ghi".
  EXPECT_EQ(client_.Read(Bytes(text, 6), true), 0);

  client_.SetReceiveTimeout(plentyMs);
  auto reading = std::async(std::launch::async, [&] { return client_.Read(Bytes(text, 6), true); });
  PeerSends("ghi");
  EXPECT_EQ(reading.wait_for(20ms), std::future_status::timeout);
  PeerSends("jkl");
  EXPECT_EQ(reading.get(), 6);
  EXPECT_EQ(std::string(text, 6), "ghijkl");

  peer_->close();
  // An orderly end by the peer is reported as -1, apart from the 0 of a timeout, and is not logged
  // as an error.
  EXPECT_EQ(client_.Read(Bytes(text, 1), false), -1);
  EXPECT_THAT(Log("Client"), testing::Not(Contains(testing::HasSubstr("error code"))));
}

TEST_F(SocketStream, AReadBufferLosesNothing) {
  client_.SetReadBuffer(4);
  PeerSends("abcdefghijk");
  char text[8] = {};
  EXPECT_EQ(client_.Read(Bytes(text, 1), false), 1);
  // After the first read the buffer can hold no more than "bcd", so these 5 bytes have to be put
  // together from the buffer and the socket.
  EXPECT_EQ(client_.Read(Bytes(text, 5), false), 5);
  EXPECT_EQ(std::string(text, 5), "bcdef");
  // Switching the buffer off must not drop what it still holds; the three reads together account
  // for all 11 letters.
  client_.SetReadBuffer(0);
  EXPECT_EQ(client_.Read(Bytes(text, 5), true), 5);
  EXPECT_EQ(std::string(text, 5), "ghijk");
}

TEST_F(SocketStream, WritesBytesTextsAndNumbers) {
  char bytes[] = "by\0te";
  EXPECT_TRUE(client_.Write(Bytes(bytes, 0)));
  EXPECT_TRUE(client_.Write(Bytes(bytes, 5)));
  EXPECT_TRUE(client_.WriteText("text"));
  // The lowest byte goes first: 0x61, 0x62, 0x63 arrive as "abc" and the fourth byte is left out.
  // More than the 4 bytes of an int are refused.
  EXPECT_TRUE(client_.WriteInt(0x64636261, 3));
  EXPECT_FALSE(client_.WriteInt(0, 5));
  EXPECT_TRUE(client_.Flush());
  client_.Close();
  EXPECT_EQ(PeerReceives(100), std::string("by\0tetextabc", 12));
  EXPECT_FALSE(client_.WriteText("x"));
}

TEST_F(SocketStream, AResetDropsWhatWasNotSent) {
  client_.SetWriteBuffers(8);
  EXPECT_TRUE(client_.WriteText("held"));
  // Unlike Close, which sends what the buffer holds, Reset discards it.
  client_.Reset();
  EXPECT_FALSE(client_.IsConnected());
  EXPECT_EQ(PeerReceives(4), "");
}

TEST_F(SocketStream, WriteBuffersGatherAndKeepTheOrder) {
  client_.SetWriteBuffers(8);
  EXPECT_TRUE(client_.WriteText("abc"));
  EXPECT_TRUE(client_.WriteText("def"));
  EXPECT_TRUE(PeerHasNothing());
  // "abcdef" fills 6 of 8 bytes. Three more do not fit, so the 6 are sent and "ghi" begins the
  // next buffer.
  EXPECT_TRUE(client_.WriteText("ghi"));
  EXPECT_EQ(PeerReceives(6), "abcdef");
  EXPECT_TRUE(PeerHasNothing());
  // At 21 bytes this exceeds a whole buffer, and still the waiting "ghi" has to go out before it.
  EXPECT_TRUE(client_.WriteText("longer than a buffer,"));
  EXPECT_TRUE(client_.Flush());
  EXPECT_EQ(PeerReceives(24), "ghilonger than a buffer,");
  EXPECT_TRUE(client_.WriteText("end"));
  // SendBuffer passes the write buffers, so "past " overtakes the "end" that waits there until
  // Close.
  EXPECT_TRUE(client_.SendBuffer(std::as_bytes(std::span("past ", 5))));
  client_.Close();
  EXPECT_EQ(PeerReceives(100), "past end");
}

TEST_F(SocketStream, MessagesOfSeveralThreadsStayWhole) {
  constexpr int size = 3'000'000;  // more than the system takes at once
  std::vector<std::future<bool>> writers;
  for (const char letter : {'a', 'b', 'c'}) {
    writers.push_back(std::async(std::launch::async, [&, letter] {
      const std::string message(size, letter);
      return client_.WriteText(message);
    }));
  }
  std::string received = PeerReceives(3 * size);
  for (auto& writer : writers) EXPECT_TRUE(writer.get());
  // Reduces each run of equal letters to one. Three letters remain only if no message was
  // interrupted by another.
  received.erase(std::unique(received.begin(), received.end()), received.end());
  EXPECT_EQ(received.size(), 3u);
}

TEST_F(SocketStream, CloseSetsAStuckWriterFree) {
  auto writing = std::async(std::launch::async, [&] {
    const std::vector<std::byte> much(50'000'000);
    return client_.Write(much);
  });
  // The peer never reads and 50 MB are more than the system buffers, so the writer is blocked by
  // now.
  EXPECT_EQ(writing.wait_for(200ms), std::future_status::timeout);
  client_.Close();
  EXPECT_FALSE(writing.get());
}

TEST_F(Sockets, DatagramsAreServedLikeAConnection) {
  Server server([](Server& connection) {
    char text[100];
    plat::Endpoint sender;
    // A result of 0 ends the loop and a negative one is an error; either way the session returns.
    while (const int n = connection.ReceiveFrom(sender, Bytes(text, sizeof text))) {
      if (n < 0) return;
      connection.SendTo(sender, Bytes(text, n));
    }
  });
  ASSERT_TRUE(server.BindUdp("Datagrams", 0, true));

  plat::UdpSocket client;
  ASSERT_TRUE(client.bind(0));
  client.set_receive_timeout(plentyMs);
  const std::string_view text = "WhoRU";
  ASSERT_EQ(client.send_to(std::as_bytes(std::span(text)), {0x7f000001, server.LocalPort()}).size, 5u);
  char answer[100];
  plat::Endpoint sender;
  EXPECT_EQ(client.receive_from(std::as_writable_bytes(std::span(answer)), sender).size, 5u);
  EXPECT_EQ(sender.port, server.LocalPort());
  EXPECT_THAT(Log("Datagrams"),
              ElementsAre(" UDP from 127.0.0.1:" + std::to_string(client.local_endpoint().port)));
}
