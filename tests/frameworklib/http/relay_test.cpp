/*
 * Tests how the web server passes requests on to another server and brings back the replies. The
 * test plays that other server: other_ listens, SetWebForward directs paths under /other/ to it,
 * and Accept takes the connection the relay opens. Bytes then go by hand from client to upstream
 * and back, and are compared as they arrive. The page own_ is answered by the server itself and
 * shows that the client's connection is still in step.
 */
#include "frameworklib/http/relay.h"

#include <gmock/gmock.h>

#include "frameworklib/http/web.h"
#include "support/host/reserved_port.h"

using testing::HasSubstr;
using testing::StartsWith;

namespace {

/// The server beside another one, which the test plays.
class Forward : public Web {
 protected:
  void SetUp() override {
    Web::SetUp();
    // Port 0 lets the system choose, so the rule can be set only after listening has begun.
    ASSERT_EQ(other_.listen(0, 5), plat::TcpListener::Failure::none);
    SetWebForward("/other/", "127.0.0.1", other_.local_endpoint().port);
  }

  Client Accept() { return Client(other_.accept()); }

  plat::TcpListener other_;
  Page own_{"/own", 0, 0, Says("own")};
};

constexpr std::string_view request = "GET /other/a HTTP/1.1\r\nhost: A\r\n\r\n";

}  // namespace

TEST_F(Forward, PassesRequestsAndRepliesUnchanged) {
  Client client = Connect();
  EXPECT_EQ(BodyOf(client.Get("/own")), "own");
  const std::string post =
      "POST /other/p HTTP/1.1\r\nX:  y\r\nAuthorization: Basic dTI6dTI=\r\nContent-Length: 4\r\n\r\nbody";
  const int denials = Denials();
  client.Send(post);
  Client upstream = Accept();
  EXPECT_EQ(upstream.ReadReply(), post);
  EXPECT_EQ(Denials(), denials) << "a login of the other server is no try here";

  // Each reply shows its end in another way, and the relay has to find it: by a length in either
  // spelling, by the status 304, which has no body whatever its length says, by the final reply
  // after a 100, or by chunks with an extension, a hexadecimal size (A for ten bytes) and a
  // trailer.
  const std::string replies[] = {
      "HTTP/1.1 200 OK\r\nX-Own:  1\r\nContent-Length: 3\r\n\r\nabc",
      "HTTP/1.1 200 OK\r\ncontent-length: 0\r\n\r\n",
      "HTTP/1.1 304 Not Modified\r\nContent-Length: 700\r\n\r\n",
      "HTTP/1.1 100 Continue\r\n\r\nHTTP/1.1 200 OK\r\nContent-Length: 1\r\n\r\nx",
      "HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n3;x=y\r\nabc\r\nA\r\n0123456789\r\n0\r\nX: "
      "y\r\n\r\n",
      "HTTP/1.1 200 OK\r\nContent-Length: 5\r\n\r\n12345",
  };
  for (const std::string& reply : replies) {
    upstream.Send(reply);
    EXPECT_EQ(client.Read(reply.size()), reply);
    // If the relay had misjudged the end of the reply, this request would not arrive next on the
    // same connection.
    client.Send(request);
    EXPECT_EQ(upstream.ReadTo("\r\n\r\n"), request);
  }
  // Answers the request that the last round left open; a 204 has no body and needs no length.
  upstream.Send("HTTP/1.1 204 No Content\r\n\r\n");
  client.ReadTo("\r\n\r\n");
  EXPECT_EQ(BodyOf(client.Get("/own")), "own");
}

TEST_F(Forward, ConnectsAgainWhenTheOtherServerClosed) {
  Client client = Connect();
  client.Send(request);
  {
    // Closes at the end of the block, so the next request needs a new connection.
    Client upstream = Accept();
    upstream.ReadTo("\r\n\r\n");
    upstream.Send("HTTP/1.1 200 OK\r\nContent-Length: 1\r\n\r\n1");
    EXPECT_EQ(BodyOf(client.ReadReply()), "1");
  }
  client.Send(request);
  {
    Client upstream = Accept();
    EXPECT_EQ(upstream.ReadTo("\r\n\r\n"), request);
    upstream.Send("HTTP/1.1 200 OK\r\nContent-Length: 1\r\n\r\n2");
    EXPECT_EQ(BodyOf(client.ReadReply()), "2");
  }
  client.Send(request);
  // The temporary reads the request and closes without a reply, which the client gets as 404.
  Accept().ReadTo("\r\n\r\n");
  EXPECT_THAT(client.ReadReply(), StartsWith("HTTP/1.1 404 Not Found\r\n"));
}

TEST_F(Forward, AReplyThatEndsWithItsConnectionEndsTheClientsToo) {
  // The first reply has no length and ends only with its connection; the second promises 99 bytes
  // and brings four.
  for (const char* reply :
       {"HTTP/1.0 200 OK\r\n\r\nto the end", "HTTP/1.1 200 OK\r\nContent-Length: 99\r\n\r\ntorn"}) {
    Client client = Connect();
    client.Send(request);
    {
      Client upstream = Accept();
      upstream.ReadTo("\r\n\r\n");
      upstream.Send(reply);
    }
    // Asks for more than there is, so it returns at the end of the connection.
    EXPECT_EQ(client.Read(1000), reply);
    EXPECT_TRUE(client.HasEnded());
  }
}

TEST_F(Forward, NobodyThereIsNotFound) {
  const ReservedPort nobody;
  SetWebForward("*", "127.0.0.1", nobody.number());
  Client client = Connect();
  EXPECT_EQ(BodyOf(client.Get("/own")), "own");
  // The rule * takes even a target without a slash, while /own above still reaches its page.
  EXPECT_THAT(client.Get("elsewhere"), StartsWith("HTTP/1.1 404 Not Found\r\n"));
}

TEST_F(Forward, TheServerEndsWhileTheOtherOneIsBusy) {
  Client client = Connect();
  client.Send(request);
  Client upstream = Accept();
  upstream.ReadTo("\r\n\r\n");
  // The reply from upstream never comes, so stopping must give up that connection instead of
  // waiting for it.
  StopWebServer();
  EXPECT_TRUE(upstream.HasEnded());
}
