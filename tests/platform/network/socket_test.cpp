/*
 * Runs the TCP and UDP sockets against each other over the loopback interface. Connection supplies
 * two connected ends and DeadPort a peer that does not answer; calls that have to wait run on a
 * second thread while the test changes a timeout, closes the socket or raises a limit. The tests
 * fix how each outcome is told apart: data, end, timeout, refusal, reset and closing by the own
 * side.
 */
#include "platform/network/socket.h"

#include <gtest/gtest.h>
#include <sys/resource.h>
#include <unistd.h>

#include <chrono>
#include <functional>
#include <future>
#include <string>
#include <thread>
#include <vector>

#include "platform/settings.h"
#include "support/host/reserved_port.h"

using namespace std::chrono_literals;
using plat::Endpoint;
using plat::Transfer;

namespace {

constexpr std::uint32_t loopback = 0x7f000001;
// A limit that a passing test does not come near; it keeps a broken one from hanging for good.
constexpr int plenty_ms = 60'000;

// A view and not a copy: the text must outlive the call that uses it.
std::span<const std::byte> bytes(std::string_view text) {
  return std::as_bytes(std::span(text));
}

/// Waits long enough that the call on the other thread is under way, and makes sure that it does wait.
template <class T>
void expect_waiting(std::future<T>& call) {
  ASSERT_EQ(call.wait_for(50ms), std::future_status::timeout);
}

/// A client and a server end, connected.
struct Connection {
  // Port 0 lets the system choose a free one. One thread is enough, as the system completes the
  // connection in the listener's queue before accept() takes it out.
  explicit Connection(int port = 0) {
    EXPECT_EQ(listener.listen(port, 5), plat::TcpListener::Failure::none);
    EXPECT_EQ(client.connect({loopback, listener.local_endpoint().port}, plenty_ms), 0);
    server = listener.accept();
  }

  plat::TcpListener listener;
  plat::TcpSocket client;
  std::unique_ptr<plat::TcpSocket> server;
};

/// A port at which connection attempts get no answer, as from a dead host: the queue of its listener is full.
struct DeadPort {
  // Nobody accepts, so each successful attempt stays in the queue. The first one that fails within
  // its 200 ms shows that the queue is full.
  DeadPort() {
    EXPECT_EQ(listener.listen(0, 0), plat::TcpListener::Failure::none);
    peer = {loopback, listener.local_endpoint().port};
    do {
      queued.push_back(std::make_unique<plat::TcpSocket>());
    } while (queued.back()->connect(peer, 200) == 0);
  }

  plat::TcpListener listener;
  Endpoint peer;
  // Keeps the attempts open for as long as the port has to stay dead. The last one is the attempt
  // that failed.
  std::vector<std::unique_ptr<plat::TcpSocket>> queued;
};

}  // namespace

TEST(Socket, EndpointsAreFourNumbersAndAPort) {
  EXPECT_EQ(Endpoint::parse("2.1.1.101", 51666), (Endpoint{0x02010165, 51666}));
  EXPECT_EQ((Endpoint{0x02010165, 1}).address_text(), "2.1.1.101");
  for (const char* const bad : {"", "localhost", "1.2.3", "1.2.3.256", "1.2.3.4 "}) {
    EXPECT_EQ(Endpoint::parse(bad, 80), std::nullopt) << bad;
  }
  EXPECT_EQ(Endpoint::parse("1.2.3.4", 65536), std::nullopt);
}

TEST(Socket, SendsMoreThanTheSystemHoldsAndTellsTheEnd) {
  Connection connection;
  EXPECT_EQ(connection.server->peer(), connection.client.local_endpoint());

  std::vector<std::byte> sent(20'000'000);
  // The value rises by one about every eight bytes (0 up to index 8, then 1 from index 9), so lost
  // or shifted data shows in the comparison.
  for (std::size_t i = 0; i < sent.size(); ++i) sent[i] = static_cast<std::byte>(i * 31 >> 8);
  // On its own thread, because send() waits once the system's buffers are full and this test does
  // the reading itself.
  auto sending = std::async(std::launch::async, [&] {
    const plat::TransferResult result = connection.client.send(sent);
    // The receiver must still get all that was sent before it is told of the end.
    connection.client.close();
    return result;
  });

  std::vector<std::byte> received;
  std::vector<std::byte> buffer(65'536);
  plat::TransferResult result;
  while ((result = connection.server->receive(buffer)).kind == Transfer::data) {
    // One receive may fill just a part of the buffer, and what lies beyond result.size is left
    // from earlier rounds.
    received.insert(received.end(), buffer.begin(),
                    buffer.begin() + static_cast<std::ptrdiff_t>(result.size));
  }
  EXPECT_EQ(result.kind, Transfer::closed);
  EXPECT_EQ(sending.get().size, sent.size());
  EXPECT_TRUE(received == sent);
}

TEST(Socket, ConnectTellsRefusedFromDeadAndIsBounded) {
  plat::TcpSocket client;
  const ReservedPort silent;
  // Nothing listens at the reserved port, so the system refuses at once. The dead port gives no
  // answer at all, and there the limit of 50 ms has to end the attempt.
  const Endpoint peer{loopback, silent.number()};
  EXPECT_EQ(client.connect(peer, plenty_ms), plat::error_connection_refused);
  EXPECT_FALSE(client.is_open());
  const DeadPort dead;
  EXPECT_EQ(client.connect(dead.peer, 50), plat::error_timed_out);

  // The same object connects when the peer is there at last.
  plat::TcpListener alive;
  ASSERT_EQ(alive.listen(peer.port, 1), plat::TcpListener::Failure::none);
  EXPECT_EQ(client.connect(peer, plenty_ms), 0);
}

TEST(Socket, TimeoutsMayChangeWhileACallWaits) {
  Connection connection;
  std::byte buffer[16];
  auto receiving = std::async(std::launch::async, [&] { return connection.client.receive(buffer); });
  expect_waiting(receiving);
  connection.client.set_receive_timeout(1);
  EXPECT_EQ(receiving.get().kind, Transfer::timed_out);

  // Nobody reads at the other end, so the buffers fill up and send() has to wait. The result then
  // counts the part that was taken before the timeout.
  const std::vector<std::byte> much(50'000'000);
  connection.client.set_send_timeout(plenty_ms);
  auto sending = std::async(std::launch::async, [&] { return connection.client.send(much); });
  expect_waiting(sending);
  connection.client.set_send_timeout(1);
  const plat::TransferResult sent = sending.get();
  EXPECT_EQ(sent.kind, Transfer::timed_out);
  EXPECT_GT(sent.size, 0u);
  EXPECT_LT(sent.size, much.size());
}

TEST(Socket, CloseEndsEveryWaitingCall) {
  Connection connection;
  // A connection of its own for the sending case, since the receiving case closes the client of
  // the first.
  Connection full;
  plat::UdpSocket datagrams;
  ASSERT_TRUE(datagrams.bind(0));
  const DeadPort dead;
  plat::TcpSocket connecting;
  const std::vector<std::byte> much(50'000'000);
  std::byte buffer[16];
  Endpoint sender;

  struct Case {
    const char* name;
    plat::Socket& socket;
    // Makes the call and tells whether it ended as closing should end it. It runs once while the
    // socket is being closed and once more afterwards, when it must return without waiting.
    std::function<bool()> ends_closed;
  };
  const Case cases[] = {
      {"receive", connection.client,
       [&] { return connection.client.receive(buffer).kind == Transfer::closed; }},
      {"send", full.client, [&] { return full.client.send(much).kind == Transfer::closed; }},
      {"accept", connection.listener, [&] { return connection.listener.accept() == nullptr; }},
      {"receive_from", datagrams,
       [&] { return datagrams.receive_from(buffer, sender).kind == Transfer::closed; }},
      {"connect", connecting,
       [&] { return connecting.connect(dead.peer, plenty_ms) == plat::error_interrupted; }},
  };
  for (const Case& each : cases) {
    SCOPED_TRACE(each.name);
    auto call = std::async(std::launch::async, each.ends_closed);
    expect_waiting(call);
    each.socket.close();
    EXPECT_TRUE(call.get());
    EXPECT_FALSE(each.socket.is_open());
    // For connect() this means that a closed socket does not open again, unlike one whose attempt
    // merely failed.
    EXPECT_TRUE(each.ends_closed()) << "the second time";
  }
}

TEST(Socket, AResetPeerIsAnErrorAndNoSignal) {
  Connection connection;
  ASSERT_EQ(connection.client.send(bytes("ab")).size, 2u);
  std::byte one[1];
  ASSERT_EQ(connection.server->receive(one).size, 1u);
  connection.server.reset();  // with a byte unread: the system resets the connection

  const plat::TransferResult received = connection.client.receive(one);
  EXPECT_EQ(received.kind, Transfer::error);
  EXPECT_EQ(received.error, plat::error_connection_reset);
  // Writing to a connection that was reset raises SIGPIPE by default, which would end the test
  // program. send() has to return an error instead.
  EXPECT_EQ(connection.client.send(bytes("c")).error, plat::error_connection_reset);
}

TEST(Socket, AListenersPortIsTakenWhileItListensAndFreeAfterwards) {
  const ReservedPort port;
  Connection connection(port.number());
  plat::TcpListener second;
  EXPECT_EQ(second.listen(port.number(), 5), plat::TcpListener::Failure::bind);
  // The highest port is 65535. A number beyond it must fail and not wrap round to port 0.
  EXPECT_EQ(second.listen(65536, 5), plat::TcpListener::Failure::bind);
  EXPECT_EQ(plat::listen_obstacle(port.number()), "Address already in use");

  connection.listener.close();
  connection.server->close();  // its end goes first, so that it is the one that keeps the port for a while
  EXPECT_EQ(second.listen(port.number(), 5), plat::TcpListener::Failure::none);
}

TEST(Socket, ServersListenWhereTheHostSaysOrNotAtAll) {
  // Opens a TCP and a UDP socket under the given setting and tells which of them came about. The
  // result is empty if neither did.
  const auto address = [](const char* setting) -> std::string {
    const plat::SettingOverride listen("listen", setting);
    plat::TcpListener listener;
    plat::UdpSocket datagrams;
    if (listener.listen(0, 5) != plat::TcpListener::Failure::none) return datagrams.bind(0) ? "UDP" : "";
    return listener.local_endpoint().address_text() + (datagrams.bind(0) ? " and UDP" : "");
  };
  EXPECT_EQ(address("0.0.0.0"), "0.0.0.0 and UDP");
  EXPECT_EQ(address("127.0.0.1"), "127.0.0.1 and UDP");
  // The setting takes a numeric address. A name must not make the servers fall back to listening
  // everywhere.
  EXPECT_EQ(address("localhost"), "");
}

TEST(Socket, AcceptOutlivesALackOfDescriptors) {
#ifdef __SANITIZE_ADDRESS__
  GTEST_SKIP() << "the sanitizer's own checks need descriptors";
#endif
  plat::TcpListener listener;
  ASSERT_EQ(listener.listen(0, 5), plat::TcpListener::Failure::none);
  plat::TcpSocket client;
  // The connection is in the queue before the limit falls, so accept() lacks nothing but a
  // descriptor.
  ASSERT_EQ(client.connect({loopback, listener.local_endpoint().port}, plenty_ms), 0);

  rlimit before{};
  ASSERT_EQ(getrlimit(RLIMIT_NOFILE, &before), 0);
  // dup() returns the lowest free number, so all below it are in use. If that is 9, a limit of 9
  // leaves 0 to 8 working and allows no new descriptor.
  const int next_free = dup(0);
  ASSERT_GE(next_free, 0);
  close(next_free);
  // The hard limit stays as it was, because a process without privilege could not raise it again.
  const rlimit none_left{static_cast<rlim_t>(next_free), before.rlim_max};
  ASSERT_EQ(setrlimit(RLIMIT_NOFILE, &none_left), 0);

  auto accepting = std::async(std::launch::async, [&] { return listener.accept(); });
  EXPECT_EQ(accepting.wait_for(50ms), std::future_status::timeout);
  // Nothing happens on the socket at this point, so accept() must try again by itself.
  ASSERT_EQ(setrlimit(RLIMIT_NOFILE, &before), 0);
  EXPECT_NE(accepting.get(), nullptr);
}

TEST(Socket, DatagramsArriveWholeAndNameTheirSender) {
  plat::UdpSocket a;
  plat::UdpSocket b;
  ASSERT_TRUE(a.bind(0));
  ASSERT_TRUE(b.bind(0));
  const int port = b.local_endpoint().port;
  EXPECT_FALSE(plat::UdpSocket().bind(port));

  std::byte buffer[4];
  Endpoint sender;
  // Sixteen bytes for a buffer of four: the rest is dropped with its datagram, and the next
  // receive gives "all" and not the remainder.
  ASSERT_EQ(a.send_to(bytes("longer than that"), {loopback, port}).size, 16u);
  ASSERT_EQ(a.send_to(bytes("all"), {0x7fffffff, port}).kind, Transfer::data);  // to everybody
  b.set_receive_timeout(plenty_ms);
  EXPECT_EQ(b.receive_from(buffer, sender).size, 4u);
  EXPECT_EQ(sender, (Endpoint{loopback, a.local_endpoint().port}));
  EXPECT_EQ(b.receive_from(buffer, sender).size, 3u);

  b.set_receive_timeout(1);
  EXPECT_EQ(b.receive_from(buffer, sender).kind, Transfer::timed_out);
}
