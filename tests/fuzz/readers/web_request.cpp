// All that a client sends to the web server over one connection.
#include "frameworklib/core/app.h"
#include "frameworklib/http/connection.h"
#include "frameworklib/http/resource.h"
#include "fuzz/fuzz_target.h"
#include "fuzz/peer.h"

namespace {

/// Reads a request in every way that pages do, and answers with what it read.
class Echo : public TWFhttpresource {
  // A change is told by the argument alone and not by the method, so GET /page?set=1 counts as one
  // just as a POST with set=1 in its body does.
  bool ChangesSomething(const TWFhttpRequest& request) const override { return request.HasArgument("set"); }

  // The text is read before any branch, so all the answers carry it. The tests run in order:
  // refuse wins over save, and save over the path, so /xml/echo?text=a%26b&save=1 becomes a
  // download and not XML.
  TWFhttpResult Handle(const TWFhttpRequest& request) override {
    const std::string text = request.GetString("text", "none", true);
    if (request.HasArgument("refuse")) return Unprocessable(text);
    if (request.HasArgument("save")) {
      SetDownloadFile("Http/index.html", text);
    } else if (request.path.starts_with("/page")) {
      SetTitle(text);
      Alert("danger", request.userName, request.GetPart());
      EndHtml();
    } else {
      SetContentTypeByPath(request);
      BeginObject("echo");
      WriteText("text", text);
      // Both number readers get the same argument, so a text like -1.5e3 also meets the one for
      // whole numbers.
      WriteInt("whole", request.GetInt("number", 0));
      WriteDouble("real", request.GetDouble("number", 0));
      EndNode();
    }
    return TWFhttpResult::done;
  }
};

/// The server's end of a connection. It is served on our thread, as to change threads costs more than to read
/// a request.
class Connection : public TWFhttp {
 public:
  Connection() : TWFhttp("/") {}
  void Serve() {
    // The browser reads afterwards.
    constexpr int room = 16 << 20;
    // Must come before Session(). The thread that would empty the socket is this one, and it reads
    // only after Serve() has returned, so an answer that found no room (16 << 20 is 16 MiB) would
    // wait for ever.
    SetWriteBuffers(room);
    Session();
    SessionEnd();
    Close();
  }
};

class WebRequest : public FuzzTarget {
 public:
  WebRequest() {
    folder.write("Http/index.html", "<html></html>");
    folder.write("data/Http/css/style.css", "body {}");
    // This lies beside the data folder and not in it, so its content can reach an answer only if a
    // path climbs out of the pages' folders.
    folder.write("users.txt", secret);
    app_.dataFolder = "data";
    app_.xmlAuthDisabled = 1;
    app_.AddAccount(TWFaccounts::users, "anna", "secret", "secret", levelUser);
    open_.Register("/page*;/json/echo*;/xml/echo*", levelNone, 0);
    guarded_.Register("/access_logout;/guarded*", levelUser, 1);
  }

 private:
  /// Longer than any input, so that no client can have it echoed.
  const std::string secret = std::string(100'000, '~');

  // Each seed is the whole traffic of one connection, often several requests in a row.
  // Content-Length must match the body to the byte when one is edited: set=1&text= is 11, \xE9
  // one, \r\n two and &a=bc five, which makes 19.
  std::vector<std::string> Seeds() override {
    return {
        "GET /index.html HTTP/1.1\r\nHost: printer\r\n\r\nHEAD /css/style.css?v=1 HTTP/1.1\r\n\r\n"
        "GET /css/%2e%2e/../../users.txt HTTP/1.1\r\n\r\n",
        "GET /json/echo?text=%22caf%C3%A9+%3C%22&number=-1.5e3 HTTP/1.1\r\n\r\n"
        "GET /xml/echo?text=a%26b&save=1 HTTP/1.1\n\nGET /xml/echo?refuse=1 HTTP/1.1\n\n",
        "GET /access_logout HTTP/1.1\r\nAuthorization: Basic YW5uYTpzZWNyZXQ=\r\n\r\n"
        "GET /guarded HTTP/1.1\r\nHost: printer\r\nOrigin: http://elsewhere\r\n\r\n"
        "GET /page?set=1 HTTP/1.1\r\nSec-Fetch-Site: cross-site\r\n\r\n",
        "POST /xml/echo HTTP/1.1\r\nHost: 10.0.0.1:80\r\nReferer: http://10.0.0.1:80/page\r\n"
        "Content-Type: application/x-www-form-urlencoded\r\nContent-Length: "
        "19\r\n\r\nset=1&text=\xE9\r\n&a=bc",
        "POST /page HTTP/1.1\r\nContent-Type: multipart/form-data; boundary=\"ab\"\r\nContent-Length: "
        "29\r\n\r\n"
        "--ab\r\nA: b\r\n\r\nfile.\r\n--ab--\r\n",
        "OPTIONS /json/echo HTTP/1.1\r\nHost: printer\r\nOrigin: http://printer:3000\r\nSec-Fetch-Mode: "
        "cors\r\n"
        "Sec-Fetch-Site: same-site\r\n\r\n",
        "GET /sse HTTP/1.1\r\n\r\n"};
  }

  // The input is sent in full before the server starts. The result depends on the first answer
  // only, so a seed must open with a request that succeeds; later ones may be refused.
  bool Read(std::string_view bytes) override {
    Connection connection;
    Require(connection.Connect("browser", "127.0.0.1", browser_.Port(), 1, false) && browser_.Tell(bytes),
            "the browser connects");
    connection.Serve();
    const std::string answer = browser_.Heard();
    Require(answer.find(secret) == answer.npos, "no file outside the pages' folders is sent");
    return answer.starts_with("HTTP/1.1 200");
  }

  // These serve all inputs, and only the connection is new for each. The resources are built after
  // the application and destroyed before it.
  TWFapp app_;
  Echo open_, guarded_;
  Peer browser_;
};

}  // namespace

std::unique_ptr<FuzzTarget> MakeTarget() {
  return std::make_unique<WebRequest>();
}
