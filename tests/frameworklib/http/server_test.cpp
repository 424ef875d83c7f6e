/*
 * Tests the web server over real connections: which page answers a path, what reply its result
 * becomes, who is let in, and which files and foreign origins are allowed. A test puts up its
 * pages, sends requests through clients and often compares the reply to the byte. The later tests
 * keep connections, replies and handlers open on purpose, to show that clients which stall, vanish
 * or come in great numbers do not shut out the rest. Handlers run on the server's side while the
 * test goes on, so promises and atomics hold the two together where their order matters.
 */
#include "frameworklib/http/server.h"

#include <gmock/gmock.h>

#include <atomic>
#include <filesystem>
#include <future>
#include <stdexcept>
#include <thread>

#include "frameworklib/core/last_log_line.h"
#include "frameworklib/http/event_stream.h"
#include "frameworklib/http/web.h"
#include "platform/settings.h"
#include "support/eventually.h"

using testing::AllOf;
using testing::EndsWith;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

namespace {

// Compared as a whole, so a path that is forbidden must look exactly like one that does not exist.
// The line break at the end is part of the 51 bytes.
const std::string notFound =
    "HTTP/1.1 404 Not Found\r\nContent-Length: 51\r\n\r\n<html><body><h1>404: Not "
    "found</h1></body></html>\r\n";
// The WWW-Authenticate field is what makes a browser ask for a login; the result refused gives the
// same status without it.
const std::string unauthorised =
    "HTTP/1.1 401 Unauthorized\r\nWWW-Authenticate: Basic realm=\"Authentication required\"\r\n"
    "Content-Length: 54\r\n\r\n<html><body><h1>401: Unauthorized</h1></body></html>\r\n";

/// name and password "u2"
const std::string powerUser = "Authorization: Basic dTI6dTI=\r\n";

Page::Handler Returns(TWFhttpResult result) {
  return [result](Page&, const TWFhttpRequest&) { return result; };
}

}  // namespace

TEST_F(Web, TheFirstResourceThatAcceptsAnswers) {
  // Put up first, but in table 1, so the pages of table 0 are asked before it. The path /ab gets
  // here because the page below matches it too and declines.
  Page late("/a*", 0, 1, Says("table 1"));
  Page declining("/a*", 0, 0, Returns(TWFhttpResult::declined));
  // The semicolon parts two paths. The query takes no part in matching, so /a?x=/a/ is still /a.
  Page exact("/a;/b", 0, 0, Says("exact"));
  Page prefix("/a/*", 0, 0, Says("prefix"));
  // Stands for the path / alone; otherwise /c would not be missing below.
  Page root("/", 0, 0, Says("root"));
  const std::pair<const char*, const char*> cases[] = {
      {"/a", "exact"},    {"/a?x=/a/", "exact"}, {"/b", "exact"}, {"/a/b", "prefix"},
      {"/ab", "table 1"}, {"/", "root"},         {"/?q", "root"},
  };
  Client client = Connect();
  for (const auto& [path, answer] : cases) EXPECT_EQ(BodyOf(client.Get(path)), answer) << path;
  EXPECT_EQ(client.Get("/c"), notFound);
}

TEST_F(Web, ResultsBecomeReplies) {
  Page done("/done", 0, 0, [](Page& page, const TWFhttpRequest&) {
    // The line break is taken out of the disposition, so the rest cannot become a header field of
    // its own and stays on the same line.
    page.SetContentType("text/x", "inline\r\nX-Evil: 1");
    page.Printf("%s", "ok");
    return TWFhttpResult::done;
  });
  Page empty("/empty", 0, 0, Says(""));
  // Paths that begin like this get extra fields, which tell the browser to clear its cookies and
  // to keep no copy.
  Page logout("/access_logout*", 0, 0, Says("bye"));
  Page asks("/asks", 0, 0, Returns(TWFhttpResult::unauthorised));
  Page refuses("/refuses", 0, 0, Returns(TWFhttpResult::refused));
  Page wrong("/wrong", 0, 0, [](Page& page, const TWFhttpRequest&) { return page.Unprocessable("<b>?"); });
  Page throws("/throws", 0, 0,
              [](Page&, const TWFhttpRequest&) -> TWFhttpResult { throw std::runtime_error("x"); });

  const std::pair<const char*, std::string> cases[] = {
      {"/done",
       "HTTP/1.1 200 OK\r\nContent-Length: 2\r\nContent-Type: text/x\r\nContent-Disposition: inlineX-Evil: "
       "1\r\n"
       "Access-Control-Allow-Origin: \r\n\r\nok"},
      {"/empty",
       "HTTP/1.1 200 OK\r\nContent-Length: 0\r\nContent-Type: text/html\r\nAccess-Control-Allow-Origin: "
       "\r\n\r\n"},
      {"/access_logout?_=1",
       "HTTP/1.1 200 OK\r\nContent-Length: 3\r\nContent-Type: text/html\r\nAccess-Control-Allow-Origin: \r\n"
       "Clear-Site-Data: \"cookies\"\r\nCache-Control: no-store, no-cache, must-revalidate, max-age=0\r\n"
       "Pragma: no-cache\r\nExpires: 0\r\n\r\nbye"},
      {"/asks", unauthorised},
      {"/refuses",
       "HTTP/1.1 401 Unauthorized\r\nContent-Length: 54\r\n\r\n"
       "<html><body><h1>401: Unauthorized</h1></body></html>\r\n"},
      {"/wrong",
       "HTTP/1.1 422 Unprocessable Content\r\nContent-Length: 75\r\n\r\n"
       "<html><body><h1>422: Unprocessable Content. &lt;b&gt;?</h1></body></html>\r\n"},
      {"/throws",
       "HTTP/1.1 500 Internal Server Error\r\nContent-Length: 63\r\n\r\n"
       "<html><body><h1>500: Internal server error</h1></body></html>\r\n"},
  };
  Client client = Connect();
  for (const auto& [path, reply] : cases) EXPECT_EQ(client.Get(path), reply);
  // The replies before the last one left the connection open; the one after an exception ends it,
  // which is why /throws comes last.
  EXPECT_TRUE(client.HasEnded());

  Client head = Connect();
  // The reply to HEAD gives the length 2 but no body. Had the two bytes been sent, the second
  // reply would not begin right after the header.
  head.Send("HEAD /done HTTP/1.1\r\n\r\nGET /empty HTTP/1.1\r\n\r\n");
  EXPECT_THAT(head.ReadTo("\r\n\r\n"), HasSubstr("Content-Length: 2\r\n"));
  EXPECT_EQ(head.ReadReply(), cases[1].second);
}

TEST_F(Web, LevelsAreChecked) {
  ASSERT_EQ(app.AddAccount(TWFaccounts::users, "u2", "u2", "u2", levelPowerUser), 0);
  Page open("/0", 0, 0, Says("in"));
  // The second argument is the level a client needs, from 0 for everybody to 3 for administrators.
  Page user("/1", 1, 0, Says("in"));
  Page powerUser2("/2", 2, 0, Says("in"));
  Page administrator("/3", 3, 0, Says("in"));
  Page data("/json/x;/xml/x", 0, 0, Says("in"));
  /// The paths that are let in.
  const auto entered = [this](const std::string& credentials) {
    Client client = Connect();
    std::string paths;
    for (const char* path : {"/0", "/1", "/2", "/3", "/json/x", "/xml/x"}) {
      const std::string reply = client.Get(path, credentials);
      if (BodyOf(reply) == "in")
        paths += path;
      else
        EXPECT_EQ(reply, unauthorised);
    }
    return paths;
  };
  EXPECT_EQ(entered(""), "/0/json/x/xml/x");
  EXPECT_EQ(entered(powerUser), "/0/1/2/json/x/xml/x");
  // At 0 the paths under /json/ and /xml/ need a login although their page asks for level 0.
  app.xmlAuthDisabled = 0;
  EXPECT_EQ(entered(""), "/0");
  EXPECT_EQ(entered(powerUser), "/0/1/2/json/x/xml/x");
  // Opens them to strangers again, and pages of level 1 as well, but nothing above that.
  app.httpAuthDisabled = 1;
  EXPECT_EQ(entered(""), "/0/1/json/x/xml/x");
}

TEST_F(Web, OnlyFilesOfTheHttpFoldersAreServed) {
  // Files are looked for in Http and in data/Http. The first has precedence: index.html exists in
  // both, and the reply below holds the text of this one.
  folder.write("Http/index.html", "<html>");
  folder.write("Http/a..b/c d.JS", "a..b");
  folder.write("data/Http/css/x.css", "css");
  folder.write("data/Http/index.html", "the other");
  folder.write("data/secret", "secret");
  folder.write("users.dat", "secret");
  folder.write("HttpX/secret", "secret");
  // The targets are relative to the link, so both lead out of the served folder, and both must
  // count as not found.
  std::filesystem::create_symlink("../users.dat", folder.path() / "Http/link");
  std::filesystem::create_directory_symlink("..", folder.path() / "Http/up");

  Client client = Connect();
  EXPECT_EQ(
      client.Get("/index.html?x=1"),
      "HTTP/1.1 200 OK\r\nContent-Length: 6\r\nCache-Control: max-age=3600\r\nContent-Type: text/html\r\n\r\n"
      "<html>");
  EXPECT_THAT(client.Get("/css/x.css"), EndsWith("Content-Type: text/css\r\n\r\ncss"));

  // Folders, steps upward in plain, coded, doubly coded and overlong spelling, links, and targets
  // that are no path. X/secret would name the folder HttpX if it were simply appended to Http, so
  // a shared beginning must not be enough. Even /index.html fails with a slash or a second
  // question mark after it.
  for (const char* path : {
           "/",
           "/css",
           "/css/",
           "/../users.dat",
           "/../users.dat?",
           "/css/../../secret",
           "/..",
           "/.../users.dat",
           "/..\\users.dat",
           "\\..\\users.dat",
           "/%2e%2e/users.dat",
           "/..%2fusers.dat",
           "/..%5cusers.dat",
           "/%252e%252e/users.dat",
           "/\xc0\xae\xc0\xae/users.dat",
           "//../users.dat",
           "/./../users.dat",
           "/..;/users.dat",
           "/C:/users.dat",
           "/link",
           "/up/users.dat",
           "X/secret",
           "/../HttpX/secret",
           "/index.html?a?b",
           "/index.html/",
           "http://host/index.html",
           "/dev/null",
           "*",
       }) {
    EXPECT_EQ(client.Get(path), notFound) << path;
  }
  // At 1902 characters the target is short enough to be read, but a single name of 1000 is more
  // than common file systems allow. That error must end as a plain 404 too.
  const std::string target = "/" + std::string(1000, 'a') + "/" + std::string(900, '/');
  EXPECT_EQ(client.Get(target), notFound);
}

TEST_F(Web, OtherOriginsGetPermissionOnlyWhenTheyAreKnown) {
  const plat::SettingOverride list("web_origins", "http://office:81 https://planning");
  ASSERT_EQ(app.AddAccount(TWFaccounts::users, "u2", "u2", "u2", levelPowerUser), 0);
  Page page("/x", 0, 0, Says("x"));
  Page lockedPage("/locked", 2, 0, Says("in"));
  Client client = Connect();
  const std::pair<const char*, bool> cases[] = {
      {"http://printer", true},
      {"https://PRINTER:8443", true},
      {"http://localhost:3000", true},
      {"http://127.0.0.1", true},
      {"http://[::1]:80", true},
      {"http://office:81", true},
      {"https://planning", true},
      {"http://office", false},
      {"http://office:81x", false},
      {"http://printer.evil", false},
      {"http://127.0.0.1.evil", false},
      {"null", false},
      {"http://", false},
      {"", false},
  };
  for (const auto& [origin, isPermitted] : cases) {
    const std::string fields = "Host: printer:80\r\nOrigin: " + std::string(origin) + "\r\n";
    const std::string permission = "Access-Control-Allow-Origin:  " + std::string(origin) + "\r\n";
    // Compares two truths: whether permission is expected and whether the reply names the origin.
    // For an empty origin the field searched for would be empty as well, so that case counts as no
    // permission.
    const auto isRight = [&](const std::string& reply) {
      return isPermitted == (reply.find(permission) != std::string::npos && *origin != '\0');
    };
    EXPECT_TRUE(isRight(client.Get("/x", fields))) << origin;
    // Valid credentials do not help a page from an unknown origin, since a browser may add them
    // unasked.
    const std::string locked = client.Get("/locked", fields + powerUser);
    EXPECT_EQ(BodyOf(locked) == "in", isPermitted) << origin;
    EXPECT_THAT(locked, Not(HasSubstr("WWW-Authenticate"))) << "a foreign page must not ask for a login";
    // With Sec-Fetch-Mode: cors the server answers OPTIONS itself; without it, as further below,
    // the request goes to the page.
    const std::string preflight =
        client.Ask("OPTIONS /x HTTP/1.1\r\nSec-Fetch-Mode: cors\r\n" + fields + "\r\n");
    EXPECT_TRUE(isRight(preflight)) << origin;
    EXPECT_EQ(preflight.find("Allow-Credentials") != std::string::npos, isPermitted) << origin;
  }
  EXPECT_EQ(client.Ask("OPTIONS /x HTTP/1.1\r\nHost: a\r\nOrigin: http://a\r\nSec-Fetch-Mode: cors\r\n\r\n"),
            "HTTP/1.1 200 OK\r\nContent-Length: 0\r\nAllow: GET, POST, DELETE\r\n"
            "Access-Control-Allow-Origin:  http://a\r\nAccess-Control-Allow-Methods: GET, POST, DELETE\r\n"
            "Access-Control-Allow-Headers: Content-Type, authorization\r\n"
            "Access-Control-Allow-Credentials: true\r\nAccess-Control-Allow-Private-Network: true\r\n\r\n");
  EXPECT_EQ(BodyOf(client.Ask("OPTIONS /x HTTP/1.1\r\n\r\n")), "x");
  // The stream now needs a login, yet a foreign origin gets 403 and not the 401 that would open a
  // login window.
  app.xmlAuthDisabled = 0;
  EXPECT_THAT(client.Get("/sse", "Origin: http://evil\r\n"),
              AllOf(HasSubstr("403 Forbidden"), Not(HasSubstr("WWW-Authenticate"))));
}

TEST_F(Web, DownloadsAreSentWhole) {
  folder.write("big.bin", std::string(11'000'000, 'b'));
  Page page("/get*", 0, 0, [](Page& self, const TWFhttpRequest& request) {
    // The quotation mark and the line break are dropped from the name, so it cannot end its field
    // early: name.bin is left.
    self.SetDownloadFile(request.GetString("file"), "na\"me\r\n.bin");
    return TWFhttpResult::done;
  });
  Client client = Connect();
  const std::string reply = client.Get("/get?file=big.bin");
  EXPECT_THAT(reply.substr(0, 300),
              StartsWith("HTTP/1.1 200 OK\r\nContent-Length: 11000000\r\nCache-Control: max-age=12\r\n"
                         "Content-Type: application/octet-stream\r\n"
                         "Content-Disposition: attachment; filename=\"name.bin\"\r\n\r\nbbb"));
  EXPECT_EQ(BodyOf(reply).size(), 11'000'000u);
  EXPECT_EQ(client.Get("/get?file=none"), notFound);
  EXPECT_EQ(client.Get("/get?file=data"), notFound);
}

TEST_F(Web, AStalledClientKeepsNobodyWaiting) {
  // Larger than what the system buffers, so the server cannot finish sending to a client that
  // stops reading.
  const std::string picture(12'000'000, 'p');
  Page page("/picture", 0, 0, Says(picture));
  Client stalled = Connect();
  stalled.Send("GET /picture HTTP/1.1\r\n\r\n");
  // One byte shows that the reply has begun; the rest is left unread.
  EXPECT_EQ(stalled.Read(1), "H");
  Client slow = Connect();
  // Half a request is held open while another client is served, and is completed afterwards.
  slow.Send("GET /pic");
  Client client = Connect();
  EXPECT_EQ(BodyOf(client.Get("/picture")), picture);
  slow.Send("ture HTTP/1.1\r\n\r\n");
  EXPECT_EQ(BodyOf(slow.ReadReply()), picture);
}

TEST_F(Web, AtTheLimitTheConnectionThatHasBeenIdleLongestMakesRoom) {
  Page page("/x", 0, 0, Says("x"));
  Client subscriber = Connect();
  subscriber.Send("GET /sse HTTP/1.1\r\n\r\n");
  subscriber.ReadTo("\r\n\r\n");
  Client busy = Connect();
  // Answered once and then left alone, so it becomes the one that has been idle longest. The
  // subscriber is older, but its stream is spared.
  Client forgotten = Connect();
  EXPECT_EQ(BodyOf(forgotten.Get("/x")), "x");

  std::vector<Client> silent;
  // 320 connections exceed the limit. Half of them send the beginning of a request, which must not
  // make them count as busy for good; every fortieth round, busy asks again and so stays among the
  // recent ones.
  for (int i = 0; i < 320; ++i) {
    silent.push_back(Connect());
    if (i % 2 == 1) silent.back().Send("GET /");
    if (i % 40 != 0) continue;
    ASSERT_EQ(BodyOf(Connect().Get("/x")), "x") << i;  // all before it have been accepted
    ASSERT_EQ(BodyOf(busy.Get("/x")), "x") << i;
  }
  ASSERT_EQ(BodyOf(Connect().Get("/x")), "x");
  EXPECT_TRUE(forgotten.HasEnded());
  // The last round was number 319, an odd one, so this client has already sent "GET /" and now
  // completes it to /x.
  EXPECT_EQ(BodyOf(silent.back().Ask("x HTTP/1.1\r\n\r\n")), "x");
  SSE_PublishChannel(0, "still followed");
  EXPECT_THAT(subscriber.ReadTo("still followed"), EndsWith("still followed"));
  SSE_PublishChannel(0, "");
}

TEST_F(Web, FollowersOfTheEventStreamLockNobodyOut) {
  std::vector<Client> subscribers;
  // Nothing but event streams is open here, so sparing them as above cannot go on without end:
  // each new one must still get in.
  for (int i = 0; i < 320; ++i) {
    subscribers.push_back(Connect());
    ASSERT_THAT(subscribers.back().Ask("GET /sse HTTP/1.1\r\n\r\n"), StartsWith("HTTP/1.1 200 OK")) << i;
  }
}

TEST_F(Web, SlowReadersLockNobodyOut) {
  ASSERT_EQ(app.AddAccount(TWFaccounts::users, "u2", "u2", "u2", levelPowerUser), 0);
  constexpr std::size_t size = 8'000'000;  // more than the system keeps for one that does not read
  folder.write("big.bin", std::string(size, 'b'));
  Page page("/get", 0, 0, [](Page& self, const TWFhttpRequest&) {
    self.SetDownloadFile("big.bin", "big.bin");
    return TWFhttpResult::done;
  });
  // Asks for the file and takes a single byte of the reply, which leaves the server in the middle
  // of sending.
  const auto read = [](Client& client, const std::string& login) {
    client.Send("GET /get HTTP/1.1\r\n" + login + "\r\n");
    return client.Read(1);
  };
  Client known = Connect();
  ASSERT_EQ(read(known, powerUser), "H");
  Client uploading = Connect();
  // Half of its body is still to come, so this connection is in the middle of a request while the
  // others arrive.
  uploading.Send("POST /get HTTP/1.1\r\n" + powerUser + "Content-Length: 2\r\n\r\n1");
  std::vector<Client> slow;
  for (int i = 0; i < 320; ++i) {
    slow.push_back(Connect());
    // Each newcomer must be served at once, although none of those before it has finished reading.
    ASSERT_EQ(read(slow.back(), ""), "H") << i;
  }
  // The first slow reader had to make room, so its reply is cut short. The one with a login has
  // waited longer and still gets the whole file.
  EXPECT_LT(BodyOf(slow.front().ReadReply()).size(), size);
  EXPECT_EQ(BodyOf(known.ReadReply()).size(), size);
  uploading.Send("2");
  EXPECT_EQ(BodyOf(uploading.ReadReply()).size(), size) << "it was not idle";
}

TEST_F(Web, RepliesThatNobodyReadsTakeNoMoreThanTheirShare) {
  ASSERT_EQ(app.AddAccount(TWFaccounts::users, "u2", "u2", "u2", levelPowerUser), 0);
  const std::string large(50'000'000, 'l');
  Page page("/large", 0, 0, Says(large));
  Page small("/small", 0, 0, Says("small"));
  // Such a request has done its work by the time its reply proves too large, so asking the client
  // to repeat it is no way out. The override makes the server send the reply regardless of the
  // share.
  class ChangingPage : public Page {
    using Page::Page;
    bool ChangesSomething(const TWFhttpRequest&) const override { return true; }
  } change("/change", 0, 0, Says(large));
  std::vector<Client> readers;
  // Two unread replies of 50 MB use up what strangers may take. Reading one byte makes sure each
  // of them has begun.
  for (int i = 0; i < 2; ++i) {
    readers.push_back(Connect());
    readers.back().Send("GET /large HTTP/1.1\r\n\r\n");
    EXPECT_EQ(readers.back().Read(1), "H");
  }
  Client client = Connect();
  // A third large one is put off with a time to try again, while a small one on the same
  // connection still passes.
  EXPECT_THAT(client.Get("/large"), StartsWith("HTTP/1.1 503 Service Unavailable\r\nRetry-After:"));
  EXPECT_EQ(BodyOf(client.Get("/small")), "small");
  EXPECT_EQ(BodyOf(client.Get("/change")).size(), large.size()) << "a repeat would change it twice";
  EXPECT_EQ(BodyOf(client.Get("/large", powerUser)).size(), large.size())
      << "half is kept for those with a login";

  // Closing one reader gives its share back once the server has noticed, so the same request
  // succeeds after a while.
  readers.erase(readers.begin());
  EXPECT_TRUE(Eventually([&] { return BodyOf(client.Get("/large")).size() == large.size(); }));
}

TEST_F(Web, TurnsGoToThoseWithALoginFirstAndToNoneThatHasGone) {
  ASSERT_EQ(app.AddAccount(TWFaccounts::users, "u2", "u2", "u2", levelPowerUser), 0);
  // On a busy computer some requests come too late to wait for their turn, which proves nothing: then they
  // all get more time.
  const std::vector<int> expected = {levelNone, levelPowerUser, levelNone};
  std::vector<int> levels;
  // The pause grows from 50 to 200, 800 and 3200 ms; the next, 12800, ends the loop, so there are
  // at most four rounds.
  for (auto pause = std::chrono::milliseconds(50); levels != expected && pause < std::chrono::seconds(10);
       pause *= 4) {
    levels.clear();
    std::promise<void> begun, mayEnd;
    Page page("/x", 0, 0, [&](Page& self, const TWFhttpRequest& request) {
      levels.push_back(request.accessLevel);
      // The first call stays here until the test lets it go, so the other requests have to queue
      // meanwhile.
      if (levels.size() == 1) {
        begun.set_value();
        mayEnd.get_future().wait();
      }
      self.SetContent("x");
      return TWFhttpResult::done;
    });
    Client first = Connect();
    first.Send("GET /x HTTP/1.1\r\n\r\n");
    // The others are sent only when the first is inside the handler; otherwise one of them could
    // take its place.
    begun.get_future().wait();
    for (int i = 0; i < 20; ++i) {
      Client gone = Connect();
      gone.Send("GET /x HTTP/1.1\r\n\r\n");
    }
    Client waiting = Connect(), withLogin = Connect();
    waiting.Send("GET /x HTTP/1.1\r\n\r\n");
    withLogin.Send("GET /x HTTP/1.1\r\n" + powerUser + "\r\n");
    std::this_thread::sleep_for(pause);
    mayEnd.set_value();
    EXPECT_EQ(BodyOf(waiting.ReadReply()), "x");
    EXPECT_EQ(BodyOf(withLogin.ReadReply()), "x");
    // With the server stopped, no handler writes to levels while the loop compares it, and the
    // next round starts with an empty queue.
    StopWebServer();
    ASSERT_TRUE(StartWebServer("/", 0));
  }
  EXPECT_EQ(levels, expected);
}

TEST_F(Web, ItsEndWaitsForNothingThatTakesLong) {
  std::promise<void> begun;
  std::atomic<int> count = 0;
  Page page("/long", 0, 0, [&](Page&, const TWFhttpRequest& request) {
    // A promise can be fulfilled once and throws the second time, so only the first call may do
    // it.
    if (++count == 1) begun.set_value();
    while (!request.IsCalledOff()) std::this_thread::sleep_for(std::chrono::milliseconds(1));
    return TWFhttpResult::failed;
  });
  std::vector<Client> clients;
  for (int i = 0; i < 20; ++i) {
    clients.push_back(Connect());
    clients.back().Send("GET /long HTTP/1.1\r\n\r\n");
  }
  begun.get_future().wait();
  // Stopping has to call off the request that is running, or its handler would loop on. The
  // nineteen behind it are dropped without reaching the page, so the count stays at 1.
  StopWebServer();
  EXPECT_EQ(count, 1);
}

TEST_F(Web, APathCannotPassForALineOfTheLog) {
  Page fails("/fails*", 0, 0, Returns(TWFhttpResult::failed));
  Client client = Connect();
  EXPECT_EQ(client.Get("/a/SetError:forged"), notFound);
  // The colon is written as %3A, so a path cannot bring a text like SetError: into the log as it
  // stands.
  EXPECT_EQ(last_log_line(), "Missing resource 'data/Http/a/SetError%3Aforged'");
  // The query is logged as well, with the question mark and the escape character coded.
  client.Get("/fails?SetError:\x1b");
  EXPECT_EQ(last_log_line(), "HTTP thread failure (TWF_HTTP_ERROR)! '/fails%3FSetError%3A%1B'");
}

TEST_F(Web, EndsWhileClientsAreConnected) {
  Client idle = Connect();
  Client torn = Connect();
  // Announces five bytes and sends one, so this request is never complete.
  torn.Send("POST / HTTP/1.1\r\nContent-Length: 5\r\n\r\n1");
  Client subscriber = Connect();
  subscriber.Send("GET /sse HTTP/1.1\r\n\r\n");
  // Reading the header makes sure the stream is open before the server stops.
  EXPECT_THAT(subscriber.ReadTo("\r\n\r\n"), StartsWith("HTTP/1.1 200 OK\r\n"));
  StopWebServer();
  EXPECT_TRUE(idle.HasEnded());
  // The port is 0 while no server runs. Starting again must then work in the same process, with
  // the earlier clients still in existence.
  EXPECT_EQ(WebServerPort(), 0);
  ASSERT_TRUE(StartWebServer("/", 0));
  Client again = Connect();
  EXPECT_EQ(again.Get("/"), notFound);
}
