/*
 * Tests how the bytes of a client become a TWFhttpRequest. Many cases go to a page that uses
 * Describe, which writes what the server understood back as one line, so the reply shows the
 * parsed request. Others look at what surrounds the parsing: sizes that end a connection, memory
 * that bodies share, and password checks that wait for one another. The last two tests convert
 * arguments and code texts directly, without a server.
 */
#include "frameworklib/http/request.h"

#include <gmock/gmock.h>

#include <arpa/inet.h>
#include <malloc.h>
#include <sys/socket.h>

#include <chrono>

#include "frameworklib/core/last_log_line.h"
#include "frameworklib/http/text.h"
#include "frameworklib/http/web.h"
#include "support/eventually.h"

using testing::EndsWith;
using testing::HasSubstr;
using testing::StartsWith;
using namespace std::chrono_literals;

namespace {

/// What the server understood of a request, in one line.
TWFhttpResult Describe(Page& page, const TWFhttpRequest& request) {
  std::string text = request.method + ' ' + request.path;
  for (const auto& [name, value] : request.arguments) text += " <" + name + '|' + value + '>';
  if (!request.GetBody().empty()) text += " body:" + request.GetBody();
  if (!request.GetPart().empty()) text += " part:" + std::string(request.GetPart());
  // Level 0 adds nothing, so a rejected login reads the same as none. A name and its level stand
  // together: anna with level 3 gives anna3.
  if (request.accessLevel > 0) text += " " + request.userName + std::to_string(request.accessLevel);
  page.SetContent(text);
  return TWFhttpResult::done;
}

// Each of the fields must bring its own line break, since the empty line that ends the header
// follows them directly.
std::string PostHeader(std::size_t size, const std::string& fields = {}) {
  return "POST /store HTTP/1.1\r\nContent-Length: " + std::to_string(size) + "\r\n" + fields + "\r\n";
}

class Requests : public Web {
 protected:
  Page page_{"/*", 0, 0, Describe};
};

/// A client at another address of this computer.
Client ConnectFrom(const char* address) {
  plat::Descriptor socket(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
  // bind and connect take the same arguments, so one helper fills in the address for both.
  const auto use = [&](const auto& call, const char* end, int port) {
    sockaddr_in place{};
    place.sin_family = AF_INET;
    place.sin_port = htons(static_cast<std::uint16_t>(port));
    place.sin_addr.s_addr = inet_addr(end);
    EXPECT_EQ(call(socket.get(), reinterpret_cast<const sockaddr*>(&place), sizeof place), 0);
  };
  use(::bind, address, 0);
  use(::connect, "127.0.0.1", WebServerPort());
  return Client(std::make_unique<plat::TcpSocket>(std::move(socket)));
}

}  // namespace

TEST_F(Requests, AreUnderstoodAndLeaveTheNextOneInStep) {
  // An argument without an equals sign is dropped, like c in the third case. Values are decoded
  // and names are not: 1%2B2+3 becomes 1+2 3, but a%20b stays. An incomplete %4 is kept, a lone
  // %E9 gives the same letter as the UTF-8 pair %C3%A9, and %00 ends the value. Arguments from a
  // form follow those of the target, and a repeated name appears twice. The body of a DELETE is
  // read past but not handed on, and a multipart body whose part is incomplete has no part.
  const struct {
    const char* request;
    const char* understood;
  } cases[] = {
      {"GET /a HTTP/1.1\r\n\r\n", "GET /a"},
      {"GET /lf HTTP/1.1\nHost: x\n\n", "GET /lf"},
      {"GET /q?a=1&b=&c HTTP/1.1\r\n\r\n", "GET /q?a=1&b=&c <a|1> <b|>"},
      {"GET /q?x=1%2B2+3&a%20b=%4&& HTTP/1.1\r\n\r\n", "GET /q?x=1%2B2+3&a%20b=%4&& <x|1+2 3> <a%20b|%4>"},
      {"GET /q?a=%E9&b=%C3%A9&c=1%002 HTTP/1.1\r\n\r\n",
       "GET /q?a=%E9&b=%C3%A9&c=1%002 <a|\u00e9> <b|\u00e9> <c|1>"},
      {"POST /f?a=1 HTTP/1.1\r\nContent-Type: application/x-www-form-urlencoded; charset=UTF-8\r\n"
       "Content-Length: 7\r\n\r\na=2&b=3",
       "POST /f?a=1 <a|1> <a|2> <b|3> body:a=2&b=3"},
      {"post /low HTTP/1.1\r\ncontent-length:3\r\ncontent-type:text/plain\r\n\r\na=1", "post /low body:a=1"},
      {"DELETE /d HTTP/1.1\r\nContent-Length: 3\r\n\r\nxyz", "DELETE /d"},
      {"POST /m HTTP/1.1\r\nContent-Type: multipart/form-data; boundary=\"L\"\r\nContent-Length: 10\r\n\r\n"
       "--L\r\nX:\r\n\r",
       "POST /m body:--L\r\nX:\r\n\r"},
      {"\r\n", "<html><body><h1>404: Not found</h1></body></html>\r\n"},
  };
  Client client = Connect();
  for (const auto& [request, understood] : cases) {
    EXPECT_EQ(BodyOf(client.Ask(request)), understood) << request;
  }
  // All at once, and torn into single bytes.
  for (const auto& [request, understood] : cases) client.Send(request);
  // The replies must come in the order of the requests, although these were sent without waiting.
  for (const auto& [request, understood] : cases) {
    EXPECT_EQ(BodyOf(client.ReadReply()), understood) << request;
  }
  // Case 5 is the form, so the single bytes cut through request line, fields and body.
  for (const char letter : std::string_view(cases[5].request)) client.Send({&letter, 1});
  EXPECT_EQ(BodyOf(client.ReadReply()), cases[5].understood);
}

TEST_F(Requests, AnUploadIsTheFirstPartAndSixBytes) {
  // Bytes of 0xff are no valid text in UTF-8, so any conversion on the way would show.
  const std::string data(100'000, '\xff');
  for (const char* header : {"--Line7\r\nContent-Disposition: form-data; name=\"f\"\r\n\r\n",
                             "--Line7\nContent-Disposition: form-data; name=\"f\"\n\n"}) {
    const std::string body = header + data + "\r\n--Line7--\r\n";
    Client client = Connect();
    const std::string answer =
        BodyOf(client.Ask("POST /m HTTP/1.1\r\nContent-Type: multipart/form-data; boundary=Line7\r\n"
                          "Content-Length: " +
                          std::to_string(body.size()) + "\r\n\r\n" + body));
    // The six bytes are the line break after the data, two dashes and the first two letters of the
    // boundary. Comparing the end alone passes over whatever Describe wrote before the part.
    EXPECT_TRUE(answer.ends_with(" part:" + data + "\r\n--Li")) << header;
  }
}

TEST_F(Requests, ThatCannotBeReadEndTheConnection) {
  // Too long a target, a header without end, lengths that are negative, overflowing, too large or
  // no number (the last character of 1O is a letter), and a chunked body. 67108865 is one more
  // than 64 << 20, a length that the test of shared room below still announces.
  const std::string cases[] = {
      "GET /" + std::string(3000, 'a') + " HTTP/1.1\r\n\r\n",
      "GET / HTTP/1.1\r\n" + std::string(200'000, 'a'),
      "POST / HTTP/1.1\r\nContent-Length: -1\r\n\r\n",
      "POST / HTTP/1.1\r\nContent-Length: 99999999999999999999\r\n\r\n",
      "POST / HTTP/1.1\r\nContent-Length: 67108865\r\n\r\n",
      "POST / HTTP/1.1\r\nContent-Length: 1O\r\n\r\n",
      "POST / HTTP/1.1\r\nTransfer-Encoding: chunked\r\n\r\n1\r\na\r\n0\r\n\r\n",
  };
  for (const std::string& request : cases) {
    // Each case needs a new connection, because the server ends the one that brought it.
    Client client = Connect();
    client.Send(request);
    EXPECT_TRUE(client.HasEnded()) << request.substr(0, 60);
  }
}

TEST_F(Web, ABodyThatIsCutOffReachesNoPage) {
  int calls = 0;
  Page page("/store", 0, 0, [&](Page&, const TWFhttpRequest&) {
    ++calls;
    return TWFhttpResult::done;
  });
  Client client = Connect();
  client.Send("POST /store HTTP/1.1\r\nContent-Length: 10\r\n\r\nhalf");
  client.Close();
  // The server is stopped before the count is read, so a late call cannot slip past the check.
  StopWebServer();
  EXPECT_EQ(calls, 0);
}

TEST_F(Web, ABodyLivesNoLongerThanItsReply) {
  Page page("/store", 0, 0, Says("stored"));
  SetWebForward("/other/", "127.0.0.1", 1);  // with a rule every request is copied as well
  const std::string body(16 << 20, 'b');
  // Blocks that malloc takes from mmap are counted in hblkhd and not in uordblks; a body of 16 MiB
  // may lie in either.
  const auto heapInUse = [] { return mallinfo2().uordblks + mallinfo2().hblkhd; };
  const std::size_t before = heapInUse();
  Client client = Connect();
  client.Send(PostHeader(body.size()));
  EXPECT_EQ(BodyOf(client.Ask(body)), "stored");
  // Half a body, 8 MiB, is the allowance for other memory in use: a single copy left behind would
  // exceed it. The server may free the body just after the reply has gone out, hence the wait.
  EXPECT_TRUE(Eventually([&] { return heapInUse() < before + body.size() / 2; }));
}

TEST_F(Web, BodiesShareALimitAndStrangersCannotUseItUp) {
  ASSERT_EQ(app.AddAccount(TWFaccounts::users, "u2", "u2", "u2", levelPowerUser), 0);
  const std::string login = "Authorization: Basic dTI6dTI=\r\n";
  Page page("/store", 0, 0, Says("stored"));
  const auto isTaken = [this](std::size_t size, const std::string& fields) {
    Client client = Connect();
    // The login is part of the header, so the server knows who is sending before the body arrives.
    const std::string reply = client.Ask(PostHeader(size, fields) + std::string(size, 'b'));
    client.Get("/store");  // the body is gone when this is answered
    return BodyOf(reply) == "stored";
  };
  std::vector<Client> uploads;
  // Half of the room is taken by two bodies that are on their way: more is sent than the system buffers.
  const auto takeHalf = [&](const std::string& fields) {
    // Two announced lengths of 64 MiB take 128 MiB, though only 12 MiB of each are sent. The
    // clients stay in uploads, since closing them would free the room.
    for (int i = 0; i < 2; ++i) {
      uploads.push_back(Connect());
      uploads.back().Send(PostHeader(64 << 20, fields) + std::string(12 << 20, 'b'));
    }
  };
  // Strangers have now used up their half: one more of their bodies is refused, while one with a
  // login still finds room.
  takeHalf("");
  EXPECT_FALSE(isTaken(1 << 20, ""));
  EXPECT_TRUE(isTaken(1 << 20, login));
  // With the other half taken too, a login no longer helps. A body of 1000 bytes still gets in.
  takeHalf(login);
  EXPECT_FALSE(isTaken(1 << 20, login));
  EXPECT_TRUE(isTaken(1000, "")) << "a form always finds room";
  uploads.clear();
  // The room comes back when the server has noticed the closed connections, so this may take
  // several tries.
  EXPECT_TRUE(Eventually([&] { return isTaken(1 << 20, ""); }));
}

TEST_F(Requests, SurviveEveryKindOfNoise) {
  Client client = Connect();
  // Gives 2100 arguments, of which 2048 are kept: a0 is the first, so a=2047 is the last one and
  // a=2048 is cut off.
  std::string arguments = "a0=0";
  for (int i = 1; i < 2100; ++i) arguments += "&a=" + std::to_string(i);
  const std::string answer =
      BodyOf(client.Ask("POST / HTTP/1.1\r\nCookie: " + std::string(9000, 'c') +
                        "\r\nNo colon\r\n: \r\nContent-Type: application/x-www-form-urlencoded\r\n"
                        "Content-Length: " +
                        std::to_string(arguments.size()) + "\r\n\r\n" + arguments));
  EXPECT_THAT(answer, HasSubstr("<a|2047>"));
  EXPECT_THAT(answer, testing::Not(HasSubstr("<a|2048>")));
}

TEST_F(Requests, CredentialsGiveTheLevelOfTheAccount) {
  // The password contains a colon itself, so name and password must be parted at the first one.
  ASSERT_EQ(app.AddAccount(TWFaccounts::users, "anna", "s:cret", "s:cret", levelAdministrator), 0);
  const std::string valid = "Authorization: Basic YW5uYTpzOmNyZXQ=\r\n";
  Client client = Connect();
  EXPECT_EQ(BodyOf(client.Get("/", valid)), "GET / anna3");
  EXPECT_EQ(BodyOf(client.Get("/", valid)), "GET / anna3");
  EXPECT_EQ(BodyOf(client.Get("/", "authorization: basic YW5uYTpzOmNyZXQ=\r\n")), "GET / anna3");
  // The page asks for level 0, so failed credentials still get an answer, just without a name. The
  // valid ones must work again afterwards on the same connection.
  for (const char* wrong : {"", "Authorization: Basic YW5uYTpzOmNyZXR4\r\n", "Authorization: Basic\r\n",
                            "Authorization: Basic !!!!\r\n", "Authorization: Bearer YW5uYTpzOmNyZXQ=\r\n"}) {
    EXPECT_EQ(BodyOf(client.Get("/", wrong)), "GET /") << wrong;
  }
  EXPECT_EQ(BodyOf(client.Get("/", valid)), "GET / anna3");
  // Each check takes milliseconds, so a request gets one.
  const std::string guess = "Authorization: Basic YW5uYTpzOmNyZXR4\r\n";
  // The first field decides: a wrong one in front is not made good by the valid one behind it, nor
  // is a valid one spoilt by what follows.
  EXPECT_EQ(BodyOf(client.Get("/", guess + valid)), "GET /");
  EXPECT_EQ(BodyOf(client.Get("/", valid + guess)), "GET / anna3");
  ASSERT_TRUE(app.ChangePassword("anna", "new"));
  // These credentials were accepted on this very connection, but an earlier success must not
  // outlast the password.
  EXPECT_EQ(BodyOf(client.Get("/", valid)), "GET /");
}

TEST_F(Requests, WrongPasswordsOfOneAddressTakeTurns) {
  ASSERT_EQ(app.AddAccount(TWFaccounts::users, "u2", "u2", "u2", levelPowerUser), 0);
  const std::string guess = "GET / HTTP/1.1\r\nAuthorization: Basic dTI6dTM=\r\n\r\n";
  constexpr int guesses = 20;
  const auto begin = std::chrono::steady_clock::now();
  // The count is captured when the lambda is made, so tries() gives the denials since then.
  const auto tries = [before = Denials()] { return Denials() - before; };
  std::vector<Client> clients;
  // Each round leaves one client that waits for its answer and one that is gone at once: forty
  // guesses, half of them without a reader.
  for (int i = 0; i < guesses; ++i) {
    clients.push_back(Connect());
    clients.back().Send(guess);
    Connect().Send(guess);  // and does not wait for the answer
  }
  // A valid login from a second address is answered while the first one's guesses are still
  // queued, which the count below twenty proves.
  EXPECT_EQ(BodyOf(ConnectFrom("127.0.0.2").Get("/", "Authorization: Basic dTI6dTI=\r\n")), "GET / u22");
  EXPECT_LT(tries(), guesses) << "another address had to wait";
  for (Client& client : clients) EXPECT_EQ(BodyOf(client.ReadReply()), "GET /");
  EXPECT_LT(tries(), 2 * guesses) << "whoever has gone keeps others waiting";
  // Checks for one address are about 100 ms apart, and the first need not wait: twenty tries take
  // at least 19 times 99 ms, or 1881 ms.
  EXPECT_GE(std::chrono::steady_clock::now() - begin, (tries() - 1) * 99ms);

  // "' from 1.2.3.4", a line break and sixty times "n"
  const std::string forged =
      "JyBmcm9tIDEuMi4zLjQNCm5ubm5ubm5ubm5ubm5ubm5ubm5ubm5ubm5ubm5ubm5ubm5ubm5ubm5ubm5ubm5ubm5ubm5ubm5ubm5ubj"
      "p4";
  Connect().Get("/", "Authorization: Basic " + forged + "\r\n");
  // The name is coded first and then cut to 64 characters: the text up to the line break takes 26
  // of them, which leaves 38 of the sixty letters.
  EXPECT_EQ(last_log_line(),
            "HTTP: access denied to '%27%20from%201.2.3.4%0D%0A" + std::string(38, 'n') + "' from 127.0.0.1");
}

TEST(RequestArguments, AreConvertedWithDefaults) {
  TWFhttpRequest request;
  // The first n counts, and its number ends at the x. The value of big is held at the largest int.
  // An argument that is present but empty gives 0; the default is for names that are absent, such
  // as N, since case matters. A double that is no number gives the default too.
  request.ParseArguments("n=-12x&big=99999999999&d=1.5&nan=nan&q=\"a b\"c\"&e=&n=7\r\njunk&z=1", '&');
  EXPECT_EQ(request.GetInt("n", 1), -12);
  EXPECT_EQ(request.GetInt("big", 1), 2147483647);
  EXPECT_EQ(request.GetInt("e", 1), 0);
  EXPECT_EQ(request.GetInt("N", 1), 1);
  EXPECT_EQ(request.GetInt("z", 0), 1);
  EXPECT_EQ(request.GetDouble("d", 0), 1.5);
  EXPECT_EQ(request.GetDouble("nan", 2), 2);
  EXPECT_EQ(request.GetString("q"), "\"a b\"c\"");
  // With the third argument true, the text between the first two quotation marks is taken.
  EXPECT_EQ(request.GetString("q", "", true), "a b");
  EXPECT_EQ(request.GetString("missing", "x"), "x");
  EXPECT_TRUE(request.HasArgument("e"));
}

TEST(WebTexts, AreCoded) {
  EXPECT_EQ(HTTP_EscapeHtml("<a href='x'>\"&\u00e9"), "&lt;a href=&#39;x&#39;&gt;&quot;&amp;\u00e9");
  // A character beyond 16 bits becomes a surrogate pair: U+1F600 less 0x10000 is 0xF600, whose
  // upper and lower ten bits give d83d and de00.
  EXPECT_EQ(HTTP_EscapeScript("a1 '</\u00e9\U0001F600"), "a1 \\u0027\\u003c\\u002f\\u00e9\\ud83d\\ude00");
  EXPECT_EQ(HTTP_UrlEncode("a B-_.~/\u00e9"), "a%20B-_.~%2F%C3%A9");
  // Codes that are not two hexadecimal digits stay as they are.
  EXPECT_EQ(HTTP_UrlDecode("a+b%2b%zz%4"), "a b+%zz%4");
  EXPECT_EQ(HTTP_Base64Decode("QWxh"), "Ala");
  // Decoding ends at the padding, so the QW behind it adds nothing.
  EXPECT_EQ(HTTP_Base64Decode("QWxhZA==QW"), "Alad");
}
