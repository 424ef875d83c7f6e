/*
 * Tests the event stream as the bytes that arrive at clients which asked for /sse. Subscribe
 * checks the reply header, after which a new subscriber gets one event for each of nine channels.
 * A test has to read that round, built by AllEmpty, before it can expect events of its own. The
 * test of timing does without the fixture: it sets up clock, folder, app and server itself, with
 * the clock first.
 */
#include "frameworklib/http/event_stream.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <atomic>
#include <mutex>
#include <vector>

#include "frameworklib/core/upward.h"
#include "frameworklib/http/web.h"
#include "platform/clock.h"
#include "support/eventually.h"

using testing::ElementsAre;
using testing::HasSubstr;

namespace {

class EventStream : public Web {
 protected:
  Client Subscribe() {
    Client client = Connect();
    client.Send("GET /sse HTTP/1.1\r\nHost: a\r\nOrigin: http://a\r\n\r\n");
    EXPECT_EQ(client.ReadTo("\r\n\r\n"),
              "HTTP/1.1 200 OK\r\nContent-Type: text/event-stream\r\nCache-Control: no-cache\r\n"
              "Connection: keep-alive\r\nAccess-Control-Allow-Credentials: true\r\n"
              "Access-Control-Allow-Headers: Content-Type, authorization\r\n"
              "Access-Control-Allow-Origin:  http://a\r\n\r\n");
    return client;
  }

  // The names stand in the order of the channel numbers: text published to 0 arrives as Status, to
  // 6 as Media.
  static std::string AllEmpty() {
    std::string events;
    for (const char* name : {"Status", "Widgets", "Parameters", "Environment", "InksStatus", "HeadsStatus",
                             "Media", "log", "BackupFiles"}) {
      events += "event: " + std::string(name) + "\ndata: \n\n";
    }
    return events;
  }
  // Reads exactly as many bytes as the round has, so that whatever follows stays for the next
  // read.
  static void ExpectAllEmpty(Client& client) { EXPECT_EQ(client.Read(AllEmpty().size()), AllEmpty()); }
};

}  // namespace

TEST_F(EventStream, SendsEveryChannelWhenSomebodySubscribesAndThenWhatChanges) {
  // The callback stays installed when the test is over, so its counter must not live on the stack.
  static std::atomic<int> changes;
  SSE_OnSubscribers = [] { ++changes; };
  EXPECT_FALSE(SSE_HasSubscribers());
  {
    Client first = Subscribe();
    ExpectAllEmpty(first);
    Client second = Subscribe();
    ExpectAllEmpty(second);
    // The second subscription brings the first client another round of the nine events.
    ExpectAllEmpty(first);
    // Two subscriptions are one change: the callback marks the step from nobody to somebody, and
    // later the step back.
    EXPECT_EQ(changes, 1);
    EXPECT_TRUE(SSE_HasSubscribers());

    // Three of these four calls send nothing: channel 0 is empty already, 9 lies beyond the
    // channels 0 to 8, and the repeated text for 6 is no change. An event too many would turn up
    // in the reads below.
    SSE_PublishChannel(0, "");
    SSE_PublishChannel(9, "no channel");
    SSE_PublishChannel(6, "two\nlines");
    SSE_PublishChannel(6, "two\nlines");
    // An empty line ends an event, so each line of the text gets a data field of its own.
    EXPECT_EQ(first.ReadTo("\n\n"), "event: Media\ndata: two\ndata: lines\n\n");
    SSE_PublishChannel(0, "ready");
    EXPECT_EQ(first.ReadTo("\n\n"), "event: Status\ndata: ready\n\n");
    EXPECT_EQ(second.ReadTo("\n\n"), "event: Media\ndata: two\ndata: lines\n\n");
  }
  // The server notices the closed connections some time after the block has ended, hence the wait.
  EXPECT_TRUE(Eventually([] { return changes == 2; }));
  EXPECT_FALSE(SSE_HasSubscribers());
}

TEST(EventStreamInTime, KeepsConnectionsAliveAndAsksTheProducerAtMostTenTimesASecond) {
  plat::TestClock clock;
  TemporaryFolder folder;
  TWFapp app;
  app.xmlAuthDisabled = 1;
  std::mutex mutex;
  std::vector<std::string> asked;
  const auto timesAsked = [&](std::string_view name) {
    const std::scoped_lock lock(mutex);
    return std::ranges::count(asked, name);
  };
  // The page is asked with the name of a channel as its path. For log it publishes a text that
  // grows with the number of questions.
  Page producer("/sse", 0, 1, [&](Page&, const TWFhttpRequest& request) {
    const std::scoped_lock lock(mutex);
    asked.push_back(request.path);
    if (request.path == "log") SSE_PublishChannel(sseLog, std::to_string(asked.size()));
    return TWFhttpResult::done;
  });
  ASSERT_TRUE(StartWebServer("/", 0));
  // Nobody is subscribed yet, and this notice must not add to the one question for Status expected
  // below.
  SSE_NotifyChannel(0);
  Client client(WebServerPort());
  client.Send("GET /sse HTTP/1.1\r\n\r\n");
  client.ReadTo("event: BackupFiles\ndata: \n\n");
  EXPECT_TRUE(Eventually([&] { return timesAsked("Status") == 1 && timesAsked("log") == 1; }));

  // The clock goes to 50 ms for two notices, to 90 ms, where Status must still have been asked
  // once, and to 110 ms, where the tenth of a second is over and the second question may come.
  clock.advance_ms(50);
  SSE_NotifyChannel(0);
  SSE_NotifyChannel(0);
  clock.advance_ms(40);
  EXPECT_EQ(timesAsked("Status"), 1);
  clock.advance_ms(20);
  EXPECT_TRUE(Eventually([&] { return timesAsked("Status") == 2; }));

  clock.advance_ms(31'000);
  EXPECT_THAT(client.ReadTo("keep-alive\n\n"), HasSubstr("keep-alive\n\n"));
  StopWebServer();
}

TEST_F(EventStream, ASubscriberThatStallsIsPutOffAndDelaysNobody) {
  Client stalled = Subscribe();
  ExpectAllEmpty(stalled);
  Client reading = Subscribe();
  ExpectAllEmpty(reading);
  // Ten texts of 3 MB are far more than the system buffers for a client that does not read.
  const std::string large(3'000'000, 'x');
  for (int i = 0; i < 10; ++i) {
    const std::string text = std::to_string(i) + large;
    SSE_PublishChannel(0, text);
    // The first may follow on a second round of empty ones.
    ASSERT_TRUE(reading.ReadTo(text + "\n\n").ends_with("event: Status\ndata: " + text + "\n\n")) << i;
  }
  // Its end follows on what it had got by then.
  const std::size_t everything = 10 * large.size();
  // The limit leaves out the event fields, so a stream delivered whole would reach it. Getting
  // less shows that the connection was ended early.
  EXPECT_LT(stalled.Read(everything).size(), everything);
}
