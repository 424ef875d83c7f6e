/*
 * Tests the link by which programs share variables, parameters and widget flags, from single bytes
 * up to two real programs. Small helpers build headers of 24 bytes and payloads of 2080, and
 * WirePeer carries them over a local socket. The Exchange fixture runs a TWFshare as the server
 * for such peers, or the tests let one link as a client to their own listener. Other tests drive
 * the queue of a link and the list of subscribers alone; the last one kills two child programs in
 * turn. The shared variables are global, so StartServer() gives speed a known value first.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstring>
#include <deque>
#include <filesystem>
#include <set>
#include <thread>
#include <utility>
#include <vector>

#include "frameworklib/core/app.h"
#include "frameworklib/core/error_flags.h"
#include "frameworklib/core/exchange/share.h"
#include "frameworklib/core/exchange/shared_variable.h"
#include "frameworklib/core/last_log_line.h"
#include "frameworklib/core/parameters/parm.h"
#include "frameworklib/core/upward.h"
#include "platform/clock.h"
#include "platform/network/socket.h"
#include "platform/processes/process.h"
#include "platform/processes/program.h"
#include "platform/settings.h"
#include "support/eventually.h"
#include "support/host/reserved_port.h"

using testing::ContainsRegex;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

// Collects errors as "904/0 text (notice)" and keeps them from the panel by answering false, so
// the posts that the tests take come from parameters and widgets. The list is guarded because
// links run on while a test polls it.
struct App : TWFapp {
  bool SetError(const TWFerrorEvent& event) override {
    errors.with([&](auto& list) {
      list.push_back(std::to_string(event.code) + "/" + std::to_string(event.sub1) + " " + event.text +
                     ((event.flags & errorNotice) != 0 ? " (notice)" : ""));
    });
    return false;
  }
  plat::Guarded<std::vector<std::string>> errors;
};

// A peer program, written from the wire's side: bytes at their offsets, by nobody's encoder.

using Bytes = std::string;

// Works on a copy, so calls can be nested. The type decides how many bytes are written: a length
// needs Put<std::uint16_t>, as a plain 100 would cover four bytes. The number must fit in behind
// the offset, or the string grows.
template <class T>
Bytes Put(Bytes bytes, std::size_t offset, T number) {
  return bytes.replace(offset, sizeof number, reinterpret_cast<const char*>(&number), sizeof number);
}
// Adds no zero at the end; the text ends where the zeros of the prepared buffer begin.
Bytes PutText(Bytes bytes, std::size_t offset, const std::string& text) {
  return bytes.replace(offset, text.size(), text);
}
// Copies the bytes, as the offset need not suit the alignment of T. There must be sizeof(T) bytes
// from the offset on.
template <class T>
T Take(const Bytes& bytes, std::size_t offset) {
  T number;
  std::memcpy(&number, bytes.data() + offset, sizeof number);
  return number;
}
std::string TakeText(const Bytes& bytes, std::size_t offset) {
  return bytes.c_str() + offset;
}

// Byte 0 holds the type, bytes 8 to 15 a handle and bytes 16 to 23 a value. Messages that need
// them put a flag into byte 1 or the length of a text into bytes 2 and 3.
Bytes Header(int type, std::uint64_t handle = 0, std::uint64_t value = 0) {
  Bytes bytes(24, '\0');
  bytes[0] = static_cast<char>(type);
  return Put(Put(bytes, 8, handle), 16, value);
}
// The payload of a request: the name from byte 0, then the type code in byte 40, the size in 41
// and the wish to write in 42. A name of 40 characters or more runs into these.
Bytes Name(const std::string& name, int typeCode = 0, int size = 0, bool write = false) {
  Bytes bytes = PutText(Bytes(2080, '\0'), 0, name);
  bytes[40] = static_cast<char>(typeCode);
  bytes[41] = static_cast<char>(size);
  bytes[42] = write ? 1 : 0;
  return bytes;
}

// One end of a link that deals in plain bytes. It either connects to the server under test or
// takes over a socket that a test accepted from a client. The socket sits behind a pointer, so
// peers can be returned and kept in vectors.
class WirePeer {
 public:
  explicit WirePeer(int port) : socket_(std::make_unique<plat::TcpSocket>()) {
    EXPECT_EQ(socket_->connect(*plat::Endpoint::parse("127.0.0.1", port), 10'000), 0);
    // A message that fails to come ends in a short result after 20 seconds, not in a test that
    // hangs.
    socket_->set_receive_timeout(20'000);
  }
  explicit WirePeer(std::unique_ptr<plat::TcpSocket> accepted) : socket_(std::move(accepted)) {
    socket_->set_receive_timeout(20'000);
  }

  void Send(const Bytes& bytes) {
    EXPECT_EQ(socket_->send(std::as_bytes(std::span(bytes))).kind, plat::Transfer::data);
  }
  void Close() { socket_->close(); }
  /// Fewer when the other end closed.
  Bytes Receive(std::size_t size = 24) {
    Bytes bytes(size, '\0');
    std::size_t got = 0;
    // TCP may deliver a message in pieces, so reading goes on until the size is reached. A closed
    // link, a timeout or an error ends it early.
    while (got < size) {
      const auto result = socket_->receive(std::as_writable_bytes(std::span(bytes)).subspan(got));
      if (result.kind != plat::Transfer::data) break;
      got += result.size;
    }
    // Cut to what came, so a comparison with the full message fails and an ended link shows as
    // empty.
    bytes.resize(got);
    return bytes;
  }

 private:
  std::unique_ptr<plat::TcpSocket> socket_;
};

// Shared variables live for the whole run.
TWFvar<short> speed;
TWFvar<bool> ready;
TWFvar<double> power;
TWFvar<int> mirror;

// Gives each test a server on a port of the system's choice, an app that collects errors, and a
// hook that finds the subscribers of widgets.
class Exchange : public testing::Test {
 protected:
  void SetUp() override {
    // Only widgets 5 and 9 exist here; others get a null pointer, as on a panel that lacks them.
    // The hook captures nothing, which is why the lists are static.
    Upward.widgetSubscribers = [](int widget) {
      return widget == 5 || widget == 9 ? &widgets[widget] : nullptr;
    };
    // Posts left by an earlier test would otherwise be taken for the answer to this one.
    while (TWFpanelPosts::Take()) {
    }
  }

  void StartServer() {
    TWFshare::ExportVariable("Speed", speed, true);
    TWFshare::ExportVariable("Ready", ready, false);
    // As two bytes this is 0xFFFE, the first value that subscribers are sent.
    speed.Set(-2);
    ASSERT_TRUE(server_.StartServer(1));
  }

  /// What the panel is told next.
  static TWFpanelPost TakePost() {
    std::optional<TWFpanelPost> post;
    // Posts result from messages that the link handles in its own time, hence the polling. Without
    // one the caller gets an empty post and fails in its comparison.
    EXPECT_TRUE(Eventually([&] { return (post = TWFpanelPosts::Take()).has_value(); }));
    return post ? std::move(*post) : TWFpanelPost();
  }
  // For a widget the pair is its number and the flag; for a parameter it is -1 and the number
  // given to its constructor, such as 4711.
  static std::pair<int, int> NextPost() {
    const TWFpanelPost post = TakePost();
    return {post.wParam, post.lParam};
  }

  static inline TWFsubscriberList widgets[10];
  // Members are destroyed from the last to the first: the server and its links end while the port
  // setting and the app still exist.
  App app_;
  plat::SettingOverride anyPort_{"port.51667", "0"};
  TWFshare server_;
};

// Type 2 asks for a variable under a handle of the peer's choice, and later messages to the peer
// carry that handle. In the other direction the peer uses the one from the server's reply.
TEST_F(Exchange, PeerSubscribesReadsAndWritesVariables) {
  StartServer();
  WirePeer peer(server_.LocalPort());
  WirePeer reader(server_.LocalPort());

  peer.Send(Header(1) + Name("Tester"));
  peer.Send(Header(2, 0x1122334455667788) + Name("Speed", 4, 2, true));
  const Bytes reply = peer.Receive();
  // The server's handle can't be foreseen, so it is taken from the reply and put into the expected
  // message; the comparison then covers the other bytes.
  const auto handle = Take<std::uint64_t>(reply, 16);
  EXPECT_EQ(reply, Header(3, 0x1122334455667788, handle));
  // The value follows at once; it fills its two bytes and leaves the others zero.
  EXPECT_EQ(peer.Receive(), Header(10, 0x1122334455667788, 0xFFFE));

  peer.Send(Header(2, 7) + Name("Ready", 1, 1));
  EXPECT_EQ(peer.Receive(), Header(0, 7)) << "a variable that can't be written has no handle for the peer";
  EXPECT_EQ(peer.Receive(), Header(10, 7, 0));

  reader.Send(Header(2, 8) + Name("Speed", 4, 2) + Header(17));
  // The reply is skipped here; the value behind it is what counts.
  reader.Receive();
  EXPECT_EQ(reader.Receive(), Header(10, 8, 0xFFFE));
  EXPECT_EQ(peer.Receive(), Header(10, 0x1122334455667788, 0xFFFE)) << "all subscribers get the first value";

  // Changes pass once the peer has said that it is ready; one made before is not lost.
  ready.Set(true);
  peer.Send(Header(17));
  EXPECT_EQ(peer.Receive(), Header(10, 7, 1));
  speed.Set(300);
  EXPECT_EQ(peer.Receive(), Header(10, 0x1122334455667788, 300));
  EXPECT_EQ(reader.Receive(), Header(10, 8, 300));

  // What a peer writes is told to nobody. It may come in pieces, with a long pause between.
  const Bytes write = Header(10, handle, 0xAAAA'AAAA'AAAA'0190);
  // The cut falls into the handle, which fills bytes 8 to 15. Of the value only 0x0190, which is
  // 400, belongs to a short; the bytes above it must be ignored.
  peer.Send(write.substr(0, 10));
  std::this_thread::sleep_for(std::chrono::milliseconds(700));
  peer.Send(write.substr(10));
  EXPECT_TRUE(Eventually([] { return speed.Value() == 400; }));
  // If the written 400 had been sent to anyone, it would arrive before the 500 expected next.
  speed.Set(500);
  EXPECT_EQ(peer.Receive(), Header(10, 0x1122334455667788, 500));
  EXPECT_EQ(reader.Receive(), Header(10, 8, 500));
}

// A refusal has type 9, the handle of the request, the error as its value, and the payload of the
// request again. Here 901 stands for a name that is not exported as this kind of object, 902 for a
// wrong type and 903 for a wish to write what is read-only. All cases share one link, so a refusal
// doesn't end it.
TEST_F(Exchange, RefusalsNameTheObjectAndTheReason) {
  StartServer();
  WirePeer peer(server_.LocalPort());
  const struct {
    Bytes name;
    int type;
    int error;
  } cases[] = {
      {Name("Nothing", 4, 2), 2, 901}, {Name("Speed", 3, 2), 2, 902}, {Name("Ready", 1, 1, true), 2, 903},
      {Name("Speed"), 4, 901},         {Name("Speed"), 7, 901},
  };
  for (const auto& refused : cases) {
    peer.Send(Header(refused.type, 77) + refused.name);
    EXPECT_EQ(peer.Receive(24 + 2080), Header(9, 77, refused.error) + refused.name) << refused.error;
  }
}

TEST_F(Exchange, PeerReadsAndWritesParameters) {
  StartServer();
  static TWFparm drying("", 10, 20, 90, TWFunbound<int>, 4711, "%.0lf °C");
  static TWFparm mode(
      "", 0, 1, 2, TWFunbound<std::uint8_t>, 0, "",
      std::make_shared<const std::vector<std::string>>(std::vector<std::string>{"Off", "On"}));
  TWFshare::ExportParm("Drying", drying, true);
  TWFshare::ExportParm("Mode", mode, false);
  WirePeer peer(server_.LocalPort());

  // The answer comes in a fixed order: type 5 with the description, type 6 with the handle for
  // writing, then type 11 with the current text.
  peer.Send(Header(4, 5) + Name("Drying") + Header(17));
  EXPECT_EQ(peer.Receive(), Header(5, 5));
  // On the wire the degree sign is the single byte 0xB0, written \260, though the format above has
  // it as UTF-8.
  Bytes expected = PutText(Bytes(2080, '\0'), 1, "%.0lf \260C");
  expected[0] = 4;
  // Four doubles in a row: the three numbers of the constructor, 10, 20 and 90, and at byte 72 the
  // current value.
  expected = Put(Put(Put(Put(expected, 48, 10.0), 56, 20.0), 64, 90.0), 72, 20.0);
  const Bytes description = peer.Receive(2080);
  EXPECT_EQ(description.substr(0, 80), expected.substr(0, 80));
  EXPECT_EQ(TakeText(description, 144), "20 \260C");

  const Bytes reply = peer.Receive();
  const auto handle = Take<std::uint64_t>(reply, 16);
  EXPECT_EQ(reply, Header(6, 5, handle));
  const Bytes textHeader = Put<std::uint16_t>(Header(11, 5), 2, 100);
  const auto text = [](const std::string& text) { return PutText(Bytes(100, '\0'), 0, text); };
  EXPECT_EQ(peer.Receive(124), textHeader + text("20 \260C"));
  drying.SetInt(30);
  EXPECT_EQ(peer.Receive(124), textHeader + text("30 \260C"));

  peer.Send(Put<std::uint16_t>(Header(11, handle), 2, 100) + text("45"));
  EXPECT_EQ(NextPost(), std::pair(-1, 4711)) << "the panel shows the new value";
  // NextPost() has waited until the write was handled, so the value can be read without polling.
  EXPECT_EQ(drying.GetInt(), 45);

  peer.Send(Header(4, 6) + Name("Mode"));
  EXPECT_EQ(peer.Receive(), Header(5, 6));
  // The texts of a choice follow one another, each ended by a zero, and an empty one closes the
  // list.
  EXPECT_EQ(peer.Receive(2080).substr(272, 8), Bytes("Off\0On\0\0", 8));
  // A parameter that can't be written is answered with type 0 and no handle. Its value 1 is shown
  // as "On", the second text.
  EXPECT_EQ(peer.Receive(), Header(0, 6));
  EXPECT_EQ(peer.Receive(124).substr(24), text("On"));
}

TEST_F(Exchange, WidgetFlagsGoBothWays) {
  StartServer();
  TWFshare::ExportWidget("ShowPanel", 9);
  TWFshare::ExportWidget("Unseen", 8);
  WirePeer peer(server_.LocalPort());

  // Exported, but the hook of the fixture knows no widget 8.
  peer.Send(Header(7, 1) + Name("Unseen"));
  EXPECT_EQ(peer.Receive(24 + 2080), Header(9, 1, 901) + Name("Unseen")) << "no panel has it";

  peer.Send(Header(7, 33) + Name("ShowPanel"));
  // The value 9 is the widget's number, and the peer uses it as the handle when it sends a flag.
  EXPECT_EQ(peer.Receive(), Header(8, 33, 9));
  widgets[9].QueueFlag(true);  // the link is not ready: lost
  peer.Send(Header(17) + Put<char>(Header(12, 9), 1, 1));
  // Messages of a link are handled in order: once this flag has arrived, the ready message before
  // it has been handled as well, and flags can go out.
  EXPECT_EQ(NextPost(), std::pair(9, 1));
  widgets[9].QueueFlag(false);
  // Type 12 with byte 1 at zero is the false flag, so the true one from before was not kept for
  // later.
  EXPECT_EQ(peer.Receive(), Header(12, 33));
  widgets[9].QueueFlag(true);
  EXPECT_EQ(peer.Receive(), Put<char>(Header(12, 33), 1, 1));
}

TEST_F(Exchange, APressOfAPeerMayMoveTheMachineUntilTheNextStop) {
  StartServer();
  TWFshare::ExportWidget("Feed", 9);
  WirePeer peer(server_.LocalPort());
  peer.Send(Header(7, 33) + Name("Feed"));
  EXPECT_EQ(peer.Receive(), Header(8, 33, 9));
  // The second round shows that a stop ends only what was granted before it: a new press brings a
  // mandate that holds again.
  for (int press = 0; press < 2; ++press) {
    peer.Send(Put<char>(Header(12, 9), 1, 1));
    const TWFpanelPost post = TakePost();
    EXPECT_TRUE(post.mandate.Holds());
    TWFmandate::EndAll();
    EXPECT_FALSE(post.mandate.Holds());
  }
}

TEST_F(Exchange, OlderProgramsLeaveUnusedBytesUnset) {
  StartServer();
  static TWFparm fan("", 0, 20, 90, TWFunbound<int>, 4713, "%.0lf");
  TWFshare::ExportParm("Fan", fan, true);
  TWFshare::ExportWidget("Toggle", 5);
  WirePeer peer(server_.LocalPort());
  // Fills the ranges, given as begin and end without the end itself, with 0xCC. What the server
  // does must not depend on these bytes.
  const auto unset = [](Bytes bytes, std::initializer_list<std::pair<std::size_t, std::size_t>> ranges) {
    for (const auto& [begin, end] : ranges) bytes.replace(begin, end - begin, end - begin, '\xCC');
    return bytes;
  };
  constexpr std::size_t payload = 24;

  // Spared are "Speed" with its zero in bytes 0 to 5, and type, size and write flag in bytes 40 to
  // 42.
  const Bytes request = unset(Header(2, 1) + Name("Speed", 4, 2, true),
                              {{payload + 6, payload + 40}, {payload + 43, payload + 2080}});
  peer.Send(unset(Header(1) + Name("Old"), {{payload + 4, payload + 2080}}) + request + request);
  const auto handle = Take<std::uint64_t>(peer.Receive(), 16);
  // The second request is answered too, but makes no second subscriber.
  std::multiset<int> answers;
  // The second reply and two values. They are compared as a set, so their order doesn't matter.
  for (int i = 0; i < 3; ++i) answers.insert(peer.Receive()[0]);
  EXPECT_THAT(answers, ElementsAre(3, 10, 10));

  peer.Send(unset(Header(4, 2) + Name("Fan"), {{payload + 4, payload + 2080}}));
  // Description and handle are read in one go: the second header begins after 24 + 2080 bytes, and
  // its value lies 16 bytes further on.
  const auto fanHandle = Take<std::uint64_t>(peer.Receive(24 + 2080 + 24), 24 + 2080 + 16);
  peer.Receive(124);
  peer.Send(unset(Header(7, 3) + Name("Toggle"), {{12, 16}, {payload + 7, payload + 2080}}));
  // The upper half of the peer's handle was left unset too, and the server has to return it
  // unchanged.
  EXPECT_EQ(peer.Receive(), unset(Header(8, 3, 5), {{12, 16}}));
  peer.Send(unset(Header(17), {{4, 24}}));

  // Bytes 16 and 17 hold 321; the six bytes above them are filler that a short doesn't take.
  peer.Send(unset(Header(10, handle, 321), {{1, 8}, {18, 24}}));
  EXPECT_TRUE(Eventually([] { return speed.Value() == 321; }));
  peer.Send(unset(Put<std::uint16_t>(Header(11, fanHandle), 2, 100) + PutText(Bytes(100, '\0'), 0, "45"),
                  {{1, 2}, {4, 8}, {16, 24}, {payload + 3, payload + 100}}));
  EXPECT_EQ(NextPost(), std::pair(-1, 4713));
  EXPECT_EQ(fan.GetInt(), 45);
  peer.Send(unset(Put<char>(Header(12, 5), 1, 1), {{2, 8}, {12, 24}}));
  EXPECT_EQ(NextPost(), std::pair(5, 1));

  // With a second subscriber the 1 would arrive twice before the 2.
  speed.Set(1);
  speed.Set(2);
  EXPECT_EQ(peer.Receive(), Header(10, 1, 1));
  EXPECT_EQ(peer.Receive(), Header(10, 1, 2));
}

// Two threads change a parameter at the same time. Texts may be skipped or overtaken on the way,
// but the last one to arrive must be the final value.
TEST_F(Exchange, PeersEndWithTheLatestTextOfAParameter) {
  StartServer();
  static TWFparm level("", 0, 0, 0, TWFunbound<int>, 4714, "%.0lf");
  TWFshare::ExportParm("Level", level, false);
  WirePeer peer(server_.LocalPort());
  peer.Send(Header(2, 1) + Name("Ready", 1, 1) + Header(17) + Header(4, 2) + Name("Level"));
  // Skips the answers to both requests: reply and value of Ready, then description, reply and
  // first text of Level.
  peer.Receive(24 + 24 + 24 + 2080 + 24 + 124);

  std::string latest = "0";
  for (int round = 1; round <= 200; ++round) {
    const auto end = std::chrono::steady_clock::now() + std::chrono::milliseconds(2);
    const auto change = [&](int value) {
      for (int i = 0; std::chrono::steady_clock::now() < end; ++i) level.SetInt(value + i);
    };
    {
      // The threads start 5000 apart, so a stale text can be told from the final one. The end of
      // the block joins both, and only then is the marker sent.
      const std::jthread one(change, 10000 * round);
      const std::jthread other(change, 10000 * round + 5000);
    }
    ready.Set(!ready.Value());  // the last message of the round
    // Reads texts of type 11, each with 100 bytes behind its header, until the value of Ready
    // shows that none of this round is left.
    for (Bytes header = peer.Receive(); header[0] == 11; header = peer.Receive()) {
      latest = TakeText(peer.Receive(100), 0);
    }
    ASSERT_EQ(latest, level.Format(TWFparm::forDisplay)) << round;
  }
}

TEST_F(Exchange, SenselessMessagesAreLoggedAndPassedOver) {
  StartServer();
  const Bytes subscription = Header(2, 1) + Name("Speed", 4, 2, true);
  // Returns the server's handle for Speed and reads away the first value, so that the next answer
  // belongs to what is sent afterwards.
  const auto subscribe = [&](WirePeer& peer) {
    peer.Send(subscription);
    const auto handle = Take<std::uint64_t>(peer.Receive(), 16);
    peer.Receive();
    return handle;
  };
  // Each entry turns a valid handle into a message that doesn't suit it: an unknown or shifted
  // handle, a text or a flag for a variable, replies that only a server gives, or a text longer
  // than the usual 100 bytes.
  const std::function<Bytes(std::uint64_t)> cases[] = {
      [](auto) { return Header(10, 0x7FFF'0000'1234); },
      [](auto handle) { return Header(10, handle + 1); },
      [](auto handle) { return Put<std::uint16_t>(Header(11, handle), 2, 100) + Bytes(100, '1'); },
      [](auto handle) { return Header(12, handle); },
      [](auto handle) { return Header(3, handle, 5); },
      [](auto handle) { return Header(5, handle) + Bytes(2080, '\xFF'); },
      [](auto) { return Header(8, 9); },
      [](auto handle) { return Put<std::uint16_t>(Header(11, handle), 2, 5000) + Bytes(5000, '\x0A'); },
  };
  for (const auto& message : cases) {
    WirePeer peer(server_.LocalPort());
    peer.Send(message(subscribe(peer)));
    // This request must still be understood, which shows that the bad message was skipped with its
    // whole payload. Its answer also means that the bad one has been handled, so the log can be
    // checked.
    peer.Send(Header(4, 7) + Name("Nothing"));
    EXPECT_EQ(peer.Receive(24 + 2080), Header(9, 7, 901) + Name("Nothing")) << "the link goes on";
    EXPECT_THAT(last_log_line(), testing::StartsWith("bad message"));
  }
  EXPECT_EQ(speed.Value(), -2);
  // The peers were closed at the end of each round, but the server notices that a little later.
  EXPECT_TRUE(Eventually([] { return speed.subscribers.IsEmpty(); }));

  WirePeer peer(server_.LocalPort());
  peer.Send(Header(77));  // a message of a later version is passed over
  EXPECT_NE(subscribe(peer), 0u);
  server_.Close();
  EXPECT_THAT(peer.Receive(), IsEmpty());
  // Checked without waiting: when Close() returns, the links have left the lists.
  EXPECT_TRUE(speed.subscribers.IsEmpty());
}

// Whoever reaches the port can link and stop reading; only the peer that the machine itself depends on may
// stop it by that.
TEST_F(Exchange, PeerThatDoesNotReadIsReported) {
  StartServer();
  // Changes the variable until an error is reported. That takes many rounds, since the buffers of
  // the sockets fill up before the queue of the link does.
  const auto overrun = [&](TWFvar<short>& variable) {
    EXPECT_TRUE(Eventually([&] { return !variable.subscribers.IsEmpty(); }));
    EXPECT_TRUE(Eventually([&] {
      for (int i = 0; i < 10'000; ++i) variable.Set(static_cast<short>(variable.Value() + 1));
      return !app_.errors.get().empty();
    }));
    // Empties the list as well, so the second use waits for an error of its own.
    return app_.errors.with([](auto& list) { return std::exchange(list, {}).front(); });
  };
  WirePeer peer(server_.LocalPort());
  // The bar and the quotation mark are left out of the name when it is put into the error text.
  peer.Send(Header(1) + Name("Slee|\"per") + Header(2, 1) + Name("Speed", 4, 2) + Header(17));
  EXPECT_THAT(overrun(speed), ContainsRegex("^904/0 .*127.0.0.1 \"Sleeper\".* \\(notice\\)"));

  plat::TcpListener listener;
  ASSERT_EQ(listener.listen(0, 1), plat::TcpListener::Failure::none);
  const plat::SettingOverride port("port.51668", std::to_string(listener.local_endpoint().port));
  static TWFvar<short> power;
  TWFshare client;
  client.SubscribeVariable("Power", power, true);
  client.StartClient("Dryer", 2, true, 0);
  WirePeer owner(listener.accept());
  // The client sends its name and one subscription. The handle is in the header of the second
  // message; the reply gives the client a handle to write to, and from then on the owner reads
  // nothing.
  owner.Send(Header(3, Take<std::uint64_t>(owner.Receive(2 * (24 + 2080)), 24 + 2080 + 8), 1));
  const std::string error = overrun(power);
  EXPECT_THAT(error, ContainsRegex("^904/0 .*Dryer"));
  EXPECT_THAT(error, testing::Not(testing::HasSubstr("notice")));
}

/// Of a machine there are some 600.
std::deque<TWFparm>& ManyParameters() {
  // Made once and kept until the program ends, so parameters that stay exported do not vanish. A
  // deque leaves its elements in place as it grows, which a vector would not.
  static auto& parameters = *new std::deque<TWFparm>;
  while (parameters.size() < 600) {
    const std::string name = "Many" + std::to_string(parameters.size());
    TWFshare::ExportParm(name, parameters.emplace_back("", 0, 7, 0, TWFunbound<int>, 0, "%.0lf"), false);
  }
  return parameters;
}

// The answers for 600 parameters are far more than the 128 messages that a queue holds. The server
// has to wait for room instead of dropping any, and must do so for two peers at once.
TEST_F(Exchange, PeersThatAskForEverythingAndReadItLoseNothing) {
  StartServer();
  const std::size_t count = ManyParameters().size();
  const auto askForAll = [&](WirePeer& peer) {
    for (std::size_t i = 0; i < count; ++i) {
      peer.Send(Header(4, i + 1) + Name("Many" + std::to_string(i)));
    }
    peer.Send(Header(17));
  };
  /// The parameters whose texts have come.
  const auto readAll = [&](WirePeer& peer) {
    std::set<std::uint64_t> texts;
    while (texts.size() < count) {
      const Bytes header = peer.Receive();
      // Nothing came, so the link has ended or timed out; the smaller count then fails the test.
      if (header.empty()) break;
      // The payload must be read away, or its bytes would be taken for the next header.
      if (header[0] == 5) peer.Receive(2080);
      if (header[0] != 11) continue;
      peer.Receive(100);
      texts.insert(Take<std::uint64_t>(header, 8));
    }
    return texts.size();
  };

  WirePeer first(server_.LocalPort());
  WirePeer second(server_.LocalPort());
  {
    // Asking and reading run side by side, as a peer that only sent would leave the answers to
    // pile up.
    const std::jthread firstAsks([&] { askForAll(first); });
    const std::jthread secondAsks([&] { askForAll(second); });
    const std::jthread secondReads([&] { EXPECT_EQ(readAll(second), count); });
    EXPECT_EQ(readAll(first), count);
  }
  EXPECT_THAT(app_.errors.get(), IsEmpty());
}

// Links are opened in numbers beyond the limit, first silent ones, then some that follow a
// parameter, then strangers again. After each wave a newcomer must still be served, and the first
// follower must keep its link throughout.
TEST_F(Exchange, AtTheLimitAnIdleLinkMakesRoom) {
  StartServer();
  ManyParameters();
  speed.Set(1);
  const auto follow = [this] {
    WirePeer peer(server_.LocalPort());
    peer.Send(Header(2, 1) + Name("Speed", 4, 2) + Header(17));
    // Reply and value together make 48 bytes; a refused or dropped link would give fewer.
    EXPECT_EQ(peer.Receive().size() + peer.Receive().size(), 48u);
    return peer;
  };
  WirePeer follower = follow();
  std::vector<WirePeer> silent;
  for (int i = 0; i < 320; ++i) silent.emplace_back(server_.LocalPort());
  { const WirePeer late = follow(); }
  // Those that follow something could take every place as well.
  for (int i = 0; i < 320; ++i) {
    // The assignment closes the silent link that was there and puts one in its place that asks for
    // a parameter.
    silent[i] = WirePeer(server_.LocalPort());
    silent[i].Send(Header(4, 1) + Name("Many" + std::to_string(i)));
    ASSERT_EQ(silent[i].Receive().size(), 24u) << i;
  }
  { const WirePeer late = follow(); }
  std::vector<WirePeer> strangers;
  for (int i = 0; i < 320; ++i) strangers.emplace_back(server_.LocalPort());
  { const WirePeer late = follow(); }
  silent.back().Send(Header(4, 1) + Name("Many0"));
  EXPECT_EQ(silent.back().Receive().size(), 24u) << "strangers make room before who follows something";
  speed.Set(4711);
  Bytes message;
  // Copies of the earlier value may still be waiting, as newcomers subscribed to the same
  // variable. They are skipped until 4711 comes.
  do {
    message = follower.Receive();
    ASSERT_FALSE(message.empty()) << "who follows something keeps the link";
  } while (message != Header(10, 1, 4711));
}

TEST(LinkQueue, DropsTheOldestAndSaysSoOnce) {
  TWFlinkQueue queue;
  // Yields the number that SendFlag() was given, which stands in byte 8 of the message, or -1 for
  // a message of another length.
  const auto next = [&queue] {
    TWFlinkQueue::Message message;
    EXPECT_TRUE(queue.Take(message));
    return message.length == 24 ? static_cast<int>(message.bytes[8]) : -1;
  };
  EXPECT_FALSE(queue.SendFlag(true, 1)) << "not ready";
  queue.SetReady();

  // 128 messages just fit. The next two, 128 and 129, push out 0 and 1, so 2 is the oldest left.
  for (int i = 0; i < 128; ++i) queue.SendFlag(true, i);
  EXPECT_FALSE(queue.TakeOverrun());
  queue.SendFlag(true, 128);
  queue.SendFlag(true, 129);
  EXPECT_TRUE(queue.TakeOverrun());
  EXPECT_EQ(next(), 2);
  // Taking one left 127, so 130 fits and 131 pushes out 3. The jam was reported already and the
  // queue has not been emptied since, so this is no new overrun.
  queue.SendFlag(true, 130);
  queue.SendFlag(true, 131);
  EXPECT_FALSE(queue.TakeOverrun()) << "still the same jam";
  for (int i = 4; i < 132; ++i) EXPECT_EQ(next(), i);

  // The queue was emptied in between, so the one message too many counts as a new jam.
  for (int i = 0; i < 129; ++i) queue.SendFlag(true, i);
  EXPECT_TRUE(queue.TakeOverrun());

  EXPECT_FALSE(queue.SendParmText("nobody changed it", 1, true)) << "it would push a change out";
  EXPECT_FALSE(queue.AwaitRoom(0));
  // Leaves 63 of 128, less than half, and that is room enough.
  for (int i = 0; i < 65; ++i) next();
  EXPECT_TRUE(queue.AwaitRoom(0));
  EXPECT_TRUE(queue.SendParmText("nobody changed it", 1, true));

  queue.End();
  TWFlinkQueue::Message message;
  // Messages are still waiting, but an ended queue gives none away.
  EXPECT_FALSE(queue.Take(message));
}

TEST(SubscriberList, HoldsEightAndReusesFreedPlaces) {
  TWFsubscriberList list;
  list.QueueFlag(true);
  std::vector<std::shared_ptr<TWFlinkQueue>> links;
  for (int i = 0; i < 8; ++i) {
    links.push_back(std::make_shared<TWFlinkQueue>());
    EXPECT_TRUE(list.AddSubscriber(links.back(), i));
  }
  EXPECT_FALSE(list.AddSubscriber(links[0], 9));
  list.RemoveSubscriber(links[3].get());
  // The list has let go of its reference with the place, so the vector holds the only one.
  EXPECT_EQ(links[3].use_count(), 1);
  EXPECT_TRUE(list.AddSubscriber(links[0], 9));
  // A call frees one place only. Link 0 was added a second time as number 9, so it needs the
  // second call below.
  for (const auto& link : links) list.RemoveSubscriber(link.get());
  EXPECT_FALSE(list.IsEmpty()) << "one link held two places";
  list.RemoveSubscriber(links[0].get());
  EXPECT_TRUE(list.IsEmpty());
}

/// The program as a client; the peer is the test.
TEST_F(Exchange, ClientSubscribesAndComesBackAfterALoss) {
  // Stands in for the real clock, so the test decides how fast time passes until a loss is
  // reported and the client links again.
  plat::TestClock clock;
  plat::TcpListener listener;
  ASSERT_EQ(listener.listen(0, 5), plat::TcpListener::Failure::none);
  // Leads the client, which asks for node 2, to the listener of this test.
  const plat::SettingOverride port("port.51668", std::to_string(listener.local_endpoint().port));
  const plat::SettingOverride network("network.2.1", "127.1");

  static TWFparm image("", 0, 0, 0, TWFunbound<int>, 4712, "%.0lf");
  TWFshare client;
  client.SubscribeVariable("Power", power, true);
  client.SubscribeVariable("Gone", mirror, false);
  client.SubscribeParm("Target", image, true);
  client.SubscribeWidget("PowerToggle", 5, true);
  client.StartClient("Dryer", 2, false, 0);
  EXPECT_EQ(power.name, "Dryer|Power");

  // The second round runs on a new connection and expects all requests again, so nothing may
  // depend on handles from the lost link.
  for (int link = 0; link < 2; ++link) {
    auto accepted = listener.accept();
    EXPECT_EQ(accepted->local_endpoint().address_text(), "127.1.1.102") << "node 2 of the machine network";
    WirePeer peer(std::move(accepted));
    EXPECT_EQ(peer.Receive(24 + 2080), Header(1) + Name("Dryer"));
    const Bytes variable = peer.Receive(24 + 2080);
    // The client chooses this handle, so it is read from the request. Widgets use their own number
    // instead, here 5.
    const auto handle = Take<std::uint64_t>(variable, 8);
    EXPECT_EQ(variable, Header(2, handle) + Name("Power", 13, 8, true));
    const Bytes gone = peer.Receive(24 + 2080);
    EXPECT_EQ(gone.substr(24), Name("Gone", 6, 4));
    const Bytes parm = peer.Receive(24 + 2080);
    const auto parmHandle = Take<std::uint64_t>(parm, 8);
    EXPECT_EQ(parm, Header(4, parmHandle) + Name("Target", 0, 0, true));
    EXPECT_EQ(peer.Receive(24 + 2080), Header(7, 5) + Name("PowerToggle", 0, 0, true));
    EXPECT_EQ(peer.Receive(), Header(17));

    // Values come in, and those that are set here go out to the handle that the owner gave.
    peer.Send(Header(9, 2, 901) + gone.substr(24));
    // Reply and value arrive together. The value differs from round to round, so one left from the
    // first link can't pass for the new one.
    peer.Send(Header(3, handle, 0xABCDEF) + Put(Header(10, handle), 16, 2.5 + link));
    EXPECT_TRUE(Eventually([&] { return power.Value() == 2.5 + link; }));
    power.Set(7);
    EXPECT_EQ(peer.Receive(), Put(Header(10, 0xABCDEF), 16, 7.0));

    Bytes description = PutText(PutText(Bytes(2080, '\0'), 1, "%.1lf\260"), 144, "12.5\260");
    description[0] = 7;
    peer.Send(Header(5, parmHandle) + Put(description, 72, 12.5) + Header(6, parmHandle, 44));
    peer.Send(Header(8, 5, 1721) + Put<char>(Header(12, 5), 1, 1));
    // The flag was sent last, so the description before it has been handled once this post is
    // here.
    EXPECT_EQ(NextPost(), std::pair(5, 1));
    EXPECT_EQ(image.Format(TWFparm::forDisplay), "12.5°");
    image.SetDouble(13, true);
    // The first 32 bytes are the header and eight bytes of text: the new value in the format that
    // the owner described, with the degree sign as one byte again.
    EXPECT_EQ(peer.Receive(124).substr(0, 32),
              Put<std::uint16_t>(Header(11, 44), 2, 100) + Bytes("13.0\260\0\0\0", 8));
    widgets[5].QueueFlag(true);
    EXPECT_EQ(peer.Receive(), Put<char>(Header(12, 1721), 1, 1));

    // The second link is ended by the client and not by a loss, so the list keeps its single
    // error.
    if (link == 1) break;
    peer.Close();
    EXPECT_TRUE(clock.advance_until([&] { return !app_.errors.get().empty(); }));
    EXPECT_THAT(app_.errors.get(), ElementsAre(ContainsRegex("^905/2 .*Dryer")));
  }

  client.Close();
  // Close() has to take the client out of the variable, the parameter and the widget alike.
  EXPECT_TRUE(power.subscribers.IsEmpty() && image.subscribers.IsEmpty() && widgets[5].IsEmpty());
  EXPECT_EQ(app_.errors.get().size(), 1u) << "ending a client is no loss";
}

TEST_F(Exchange, ClientAsksForNoNameThatItWouldHaveToCut) {
  plat::TcpListener listener;
  ASSERT_EQ(listener.listen(0, 1), plat::TcpListener::Failure::none);
  const plat::SettingOverride port("port.51668", std::to_string(listener.local_endpoint().port));
  TWFparm image("", "", nullptr, 0);
  const auto name = [](std::size_t length) { return std::string(length, 'n'); };
  TWFshare client;
  // The type code of a variable stands in byte 40, so 39 characters and a zero are the most that
  // fit. Parameters and widgets have no type code there and may have 41.
  client.SubscribeVariable(name(40), mirror, false);
  EXPECT_EQ(last_log_line(), "name too long, not subscribed: " + name(40));
  client.SubscribeParm(name(42), image, false);
  client.SubscribeWidget(name(42), 5, true);
  client.SubscribeVariable(name(39), mirror, false);
  client.SubscribeParm(name(41), image, false);
  client.SubscribeWidget(name(41), 5, true);
  client.StartClient("Link", 2, true, 0);

  WirePeer owner(listener.accept());
  owner.Receive(24 + 2080);
  // The handle is 1, so the refused names before it have used up no number.
  EXPECT_EQ(owner.Receive(24 + 2080), Header(2, 1) + Name(name(39), 6, 4));
  // The 41st character lies in byte 40, where Name() writes its type code; passing 'n' keeps it
  // intact.
  EXPECT_EQ(owner.Receive(24 + 2080), Header(4, 2) + Name(name(41), 'n'));
  EXPECT_EQ(owner.Receive(24 + 2080), Header(7, 5) + Name(name(41), 'n', 0, true));
  EXPECT_EQ(owner.Receive(), Header(17));
}

TEST_F(Exchange, ClientEndsWhileItStillConnects) {
  const ReservedPort nobody;
  const plat::SettingOverride port("port.51668", std::to_string(nobody.number()));
  TWFshare client;
  // Close() must be able to break off an attempt to connect, and the client must start again
  // afterwards. The last start is left to the destructor.
  for (int i = 0; i < 3; ++i) {
    client.StartClient("Nobody", 2, true, 0);
    client.Close();
  }
  client.StartClient("Nobody", 2, true, 0);
}

// Runs exchange_program, which lies beside the test program, and collects its output. The output
// callback holds a pointer to this object, so it must stay where it was made.
class Program {
 public:
  explicit Program(std::vector<std::string> arguments) {
    const std::filesystem::path own = plat::program_path();
    arguments.insert(arguments.begin(), own.parent_path() / "exchange_program");
    auto why = plat::RunResult::Outcome::running;
    plat::RunOptions options;
    options.output = [this](char c) { output_ += c; };
    child_ = plat::Child::start(arguments, options, why);
    EXPECT_TRUE(child_) << static_cast<int>(why);
  }
  // Also runs for a program that a test has killed already, so a second Kill() has to succeed.
  ~Program() { Kill(); }

  void Kill() {
    child_->kill();
    EXPECT_TRUE(child_->wait());
  }
  /// Waits until it says so, from where the last look ended.
  bool Says(const std::string& line) {
    // Waits at most some 50 seconds, in 5000 steps of 10 milliseconds, and gives up early when the
    // program has ended.
    for (int i = 0; i < 5000; ++i) {
      const auto at = output_.find(line + "\n", seen_);
      if (at != output_.npos) {
        // The next search starts behind the beginning of this line, so the same output can't
        // answer twice.
        seen_ = at + 1;
        return true;
      }
      if (child_->wait(10)) break;
    }
    ADD_FAILURE() << "\"" << line << "\" is missing in\n" << output_;
    return false;
  }

 private:
  std::string output_;
  std::size_t seen_ = 0;
  // Declared last and so destroyed first, while the text that its callback adds to still exists.
  std::unique_ptr<plat::Child> child_;
};

TEST(ExchangeOfPrograms, SurvivesTheDeathOfEither) {
  const ReservedPort one, two;
  const auto start = [&](int node, int value) {
    const auto& own = node == 1 ? one : two;
    const auto& peer = node == 1 ? two : one;
    // The arguments are the program's own node and port, then those of the peer, then the value it
    // offers. 3 - node turns 1 into 2 and 2 into 1.
    return std::make_unique<Program>(
        std::vector<std::string>{std::to_string(node), std::to_string(own.number()), std::to_string(3 - node),
                                 std::to_string(peer.number()), std::to_string(value)});
  };
  auto first = start(1, 11);
  auto second = start(2, 22);
  ASSERT_TRUE(first->Says("value 22 setting 22.0 written 22"));
  ASSERT_TRUE(second->Says("value 11 setting 11.0 written 11"));

  second->Kill();
  ASSERT_TRUE(first->Says("error 905 2"));
  // Comes back with another value, so the line expected next can't stem from the first life of the
  // program.
  second = start(2, 33);
  ASSERT_TRUE(first->Says("value 33 setting 33.0 written 33"));
  // The restarted program has to learn the value of the one that lived on, though that value
  // hasn't changed.
  ASSERT_TRUE(second->Says("value 11 setting 11.0 written 11"));

  // The same with the roles exchanged, as both programs are server and client at once.
  first->Kill();
  ASSERT_TRUE(second->Says("error 905 1"));
  first = start(1, 44);
  ASSERT_TRUE(second->Says("value 44 setting 44.0 written 44"));
  ASSERT_TRUE(first->Says("value 33 setting 33.0 written 33"));
}

}  // namespace
