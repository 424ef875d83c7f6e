#include "frameworklib/http/connection.h"

#include <fmt/format.h>

#include <algorithm>
#include <fstream>
#include <utility>

#include "frameworklib/core/app.h"
#include "frameworklib/core/log/logger.h"
#include "frameworklib/core/mandate.h"
#include "frameworklib/http/content.h"
#include "frameworklib/http/event_stream.h"
#include "frameworklib/http/origin.h"
#include "frameworklib/http/resource_table.h"
#include "frameworklib/http/text.h"
#include "platform/files/files.h"

namespace {

/// How many connections that follow the event stream are safe from being ended when the server needs room for
/// others. Any further one counts as idle, and can be ended. Otherwise the followers of the stream could take
/// all places of the server.
constexpr std::size_t mostKeptSubscribers = 100;
/// How many bytes of a file are read at once. Each connection that sends a file holds so much memory.
constexpr std::uint64_t filePiece = 64 * 1024;
/// How many bytes of a reply's body are sent together with the header.
constexpr std::size_t sentWithHeader = 32 * 1024;
constexpr std::string_view unauthorised = "401: Unauthorized";

/// Returns the text without its control characters, as the value of a header line. The text may hold what a
/// client has sent, and a line break in it would begin another header line.
std::string HeaderValue(std::string_view text) {
  std::string value(text);
  std::erase_if(value, [](char c) { return (c >= 0 && c < ' ') || c == 0x7f; });
  return value;
}

/// Returns the access level that a path needs at least, whatever its resource says. The event stream "/sse"
/// needs the same level as the data under "/json/", because it tells the same. The parameter behind
/// `xmlAuthDisabled` can open all of these paths to everybody.
int LevelOfPath(std::string_view path) {
  const bool isData = path.starts_with("/xml/") || path.starts_with("/json/") || path == "/sse";
  return isData && TheApp->xmlAuthDisabled == 0 ? levelUser : levelNone;
}

}  // namespace

// Copies the listener for a new connection. The connection keeps the forwarding rule that the listener has at
// this moment, so a later call of SetForward does not concern it.
TWFhttp::TWFhttp(const TWFhttp& listener)
    : TWFsocket(listener), prefix_(listener.prefix_), forward_(listener.forward_.get()) {}

std::unique_ptr<TWFsocket> TWFhttp::Clone() const {
  return std::unique_ptr<TWFhttp>(new TWFhttp(*this));
}

// Ends whatever this object waits for. A connection waits for its client, or for another web server that
// answers a request. The copy of the listener that runs RunAlways waits for the next event of the event
// stream.
void TWFhttp::Interrupt() {
  TWFsocket::Interrupt();
  relay_.Interrupt();
  SSE_WakeSender();
}

// Sends the event stream to all browsers that follow it, until the server is closed.
void TWFhttp::RunAlways() {
  SSE_RunSender([this] { return IsStopping(); });
}

// Tells what the connection is doing, because a server with too many connections ends an idle one first. A
// connection is idle while it waits for its client to begin the next request. Returns nothing for a
// connection that must not be ended.
std::optional<TWFsocket::Use> TWFhttp::CurrentUse() const {
  if (keepsItsPlace_) return std::nullopt;
  if (const auto since = reader_.IdleSince()) return Use{Use::Kind::idle, *since};
  return Use{hasLogin_ ? Use::Kind::busyWithLogin : Use::Kind::busy, busySince_};
}

void TWFhttp::SessionEnd() {
  SSE_Unsubscribe(*this);
}

void TWFhttp::Session() {
  // A client that has vanished without a word would otherwise keep its thread for ever, because the wait for
  // the next request has no time-out.
  if (!SetKeepAlive(true)) return;
  SetNoDelay(true);
  SetSendTimeout(stallTimeoutMs);

  const auto forward = forward_.get();
  // If `httpAuthDisabled` is set when the connection begins, its client may always do what an account of the
  // lowest level may.
  const bool isOpenToUsers = TheApp->httpAuthDisabled != 0;
  TWFhttpRequest request;
  bool isForwarded = false;
  // Called for each request when its header has arrived, but not its body. Finds out who has to answer the
  // request, and what its client may do. Returns false when the connection has to end.
  const auto onHeader = [&] {
    // A server with too many connections ends one of them. It chooses by what CurrentUse tells, such as
    // `busySince_` and `hasLogin_`.
    busySince_ = plat::ticks();
    request.client = this;
    isForwarded = forward && forward->Matches(request.path, prefix_);
    // The credentials of a request that another web server answers are not checked here, because that server
    // has accounts of its own. A request with wrong credentials goes on as one without a login.
    // CheckCredentials returns false only when the client has gone or the server is being closed.
    if (!isForwarded && !request.CheckCredentials()) return false;
    hasLogin_ = request.accessLevel > levelNone;
    return true;
  };
  while (request.Read(reader_, onHeader)) {
    // Each request has a mandate of this moment. So a stop also ends what the request has yet to begin, even
    // when it first has to wait for its turn.
    const TWFmandate::Scope scope{TWFmandate()};
    isHead_ = request.IsMethod("HEAD");
    // A browser adds the login that it keeps for this server even to a request that a page of another site
    // has made. Such a page must not use the login. It may only do what everybody may do without a login.
    if (HTTP_IsForeign(request)) request.DropLogin();
    if (isOpenToUsers) request.accessLevel = std::max(request.accessLevel, levelUser);
    // Another web server gets the request as it came in, of which `reader_` has kept a copy.
    const bool goesOn = isForwarded ? Forward(*forward, reader_.Copy()) : Answer(request);
    if (!goesOn) return;
  }
}

bool TWFhttp::Forward(const TWFhttpForward& rule, std::string_view request) {
  const TWFhttpRelay::Outcome outcome = relay_.Pass(rule, request, isHead_, *this);
  if (outcome == TWFhttpRelay::Outcome::unreachable) return SendNotFound();
  return outcome == TWFhttpRelay::Outcome::answered;
}

bool TWFhttp::Answer(const TWFhttpRequest& request) {
  if (request.isCors && request.IsMethod("OPTIONS")) return SendPreflight(request);
  // A request for "/sse" subscribes this connection to the event stream, unless the connection already is the
  // newest subscriber. A browser that is subscribed sends no further request over the connection, because the
  // reply to the first one has no end.
  if (request.path == "/sse" && !SSE_IsNewest(*this)) return Subscribe(request);
  return AnswerFromResources(request);
}

bool TWFhttp::AnswerFromResources(const TWFhttpRequest& request) {
  // The resources' paths begin with a slash. So the prefix is cut off, but for its last character: with the
  // prefix "/a/" the path "/a/info" becomes "/info". With the prefix "/", which this program uses, nothing is
  // cut off.
  const std::size_t begin = std::min(std::max<std::size_t>(prefix_.size(), 1) - 1, request.path.size());
  const std::string_view path = std::string_view(request.path).substr(begin);

  for (const auto& table : HTTP_ResourceTables()) {
    for (const TWFhttpEntry& entry : table) {
      if (!MatchResource(path, entry)) continue;
      // A page of another site must not change anything here, not even with the login that the browser adds.
      if (entry.resource->ChangesSomething(request) && HTTP_IsCausedByForeignPage(request))
        return SendForbidden();
      const int level = std::max(entry.resource->RequiredLevel(), LevelOfPath(path));
      if (request.accessLevel < level) return SendUnauthorised(request);
      const TWFhttpReply reply = entry.resource->Invoke(request);
      // The resource leaves this request to the next resource that matches.
      if (reply.result == TWFhttpResult::declined) continue;
      const bool goesOn = SendReplyOf(reply, request);
      // Some work has to wait until the reply is sent, such as the end of the program.
      if (reply.afterwards) reply.afterwards();
      return goesOn;
    }
  }
  return SendFile(path);
}

bool TWFhttp::SendReplyOf(const TWFhttpReply& reply, const TWFhttpRequest& request) {
  switch (reply.result) {
    case TWFhttpResult::unauthorised:
      return SendUnauthorised(request);
    case TWFhttpResult::refused:
      return SendRefusal();
    case TWFhttpResult::unprocessable:
      return SendStatus("422 Unprocessable Content",
                        "422: Unprocessable Content. " + HTTP_EscapeHtml(reply.detail));
    case TWFhttpResult::crowded:
      return SendStatus("503 Service Unavailable", "503: Service unavailable", "Retry-After: 10\r\n");
    case TWFhttpResult::calledOff:
      // The client has gone, or the server is being closed. So nobody needs a reply.
      return false;
    case TWFhttpResult::failed:
      // While the server is being closed, a resource can break off its work and return `failed`. In this
      // case there is no error to report.
      if (IsStopping()) return false;
      TWFlogger::Printf(channel(), "HTTP thread failure (TWF_HTTP_ERROR)! '%s'",
                        HTTP_UrlEncodePath(request.path).c_str());
      static_cast<void>(SendStatus("500 Internal Server Error", "500: Internal server error"));
      return false;
    // `declined` does not get here, so only `done` is left.
    default:
      break;
  }
  if (!reply.downloadPath.empty()) return SendAttachment(reply.downloadPath, reply.downloadName);

  std::string lines = fmt::format("Content-Type: {}\r\n", HeaderValue(reply.contentType));
  if (!reply.disposition.empty()) {
    lines += fmt::format("Content-Disposition: {}\r\n", HeaderValue(reply.disposition));
  }
  lines += fmt::format("Access-Control-Allow-Origin: {}\r\n", HTTP_PermittedOrigin(request));
  // After a logout, the first line makes the browser forget its cookies, and the login with them. Browsers
  // obey that line only over an encrypted link, or when they run on the printer's own computer. The other
  // lines keep the browser from storing this reply.
  if (request.path.starts_with("/access_logout")) {
    lines +=
        "Clear-Site-Data: \"cookies\"\r\n"
        "Cache-Control: no-store, no-cache, must-revalidate, max-age=0\r\n"
        "Pragma: no-cache\r\n"
        "Expires: 0\r\n";
  }
  return SendReply(reply.body, lines);
}

bool TWFhttp::SendPreflight(const TWFhttpRequest& request) {
  const std::string_view origin = HTTP_PermittedOrigin(request);
  // For a page whose origin is not permitted, the reply has none of the "Access-Control-Allow" lines below.
  // So the browser does not send the request that it has asked about.
  if (origin.empty()) return SendReply({}, "Allow: GET, POST, DELETE\r\n");
  return SendReply({}, fmt::format("Allow: GET, POST, DELETE\r\n"
                                   "Access-Control-Allow-Origin: {}\r\n"
                                   "Access-Control-Allow-Methods: GET, POST, DELETE\r\n"
                                   "Access-Control-Allow-Headers: Content-Type, authorization\r\n"
                                   "Access-Control-Allow-Credentials: true\r\n"
                                   "Access-Control-Allow-Private-Network: true\r\n",
                                   origin));
}

bool TWFhttp::Subscribe(const TWFhttpRequest& request) {
  if (request.accessLevel < LevelOfPath(request.path)) return SendUnauthorised(request);
  const std::string header = fmt::format(
      "HTTP/1.1 200 OK\r\n"
      "Content-Type: text/event-stream\r\n"
      "Cache-Control: no-cache\r\n"
      "Connection: keep-alive\r\n"
      "Access-Control-Allow-Credentials: true\r\n"
      "Access-Control-Allow-Headers: Content-Type, authorization\r\n"
      "Access-Control-Allow-Origin: {}\r\n\r\n",
      HTTP_PermittedOrigin(request));
  // The header has to be sent first, because events can follow as soon as the connection is subscribed.
  if (!Send(header, {})) return false;
  // When the server needs room, it ends some connections. Those that follow the stream are safe from that,
  // but only up to a certain number.
  keepsItsPlace_ = SSE_Subscribe(*this) <= mostKeptSubscribers;
  return true;
}

// Replies

bool TWFhttp::Send(std::string_view header, std::string_view body) {
  // The beginning of the body is sent with the header, so that a small reply takes only one packet. The rest
  // of a large body is sent from where it lies, without another copy.
  const std::string_view sent = isHead_ ? std::string_view() : body;
  const std::string_view beginning = sent.substr(0, sentWithHeader), rest = sent.substr(beginning.size());
  if (WriteText(std::string(header).append(beginning)) && (rest.empty() || WriteText(rest))) return true;
  // The log shows 1 for a reply without a body, and 2 for one with a body.
  TWFlogger::Printf(0, "HTTP: write error (%d)", body.empty() ? 1 : 2);
  return false;
}

bool TWFhttp::SendReply(std::string_view body, std::string_view lines) {
  return Send(fmt::format("HTTP/1.1 200 OK\r\nContent-Length: {}\r\n{}\r\n", body.size(), lines), body);
}

bool TWFhttp::SendStatus(std::string_view status, std::string_view html, std::string_view lines) {
  const std::string body = fmt::format("<html><body><h1>{}</h1></body></html>\r\n", html);
  return Send(fmt::format("HTTP/1.1 {}\r\n{}Content-Length: {}\r\n\r\n", status, lines, body.size()), body);
}

bool TWFhttp::SendUnauthorised(const TWFhttpRequest& request) {
  if (HTTP_IsForeign(request)) return SendForbidden();
  return SendStatus("401 Unauthorized", unauthorised,
                    "WWW-Authenticate: Basic realm=\"Authentication required\"\r\n");
}

bool TWFhttp::SendRefusal() {
  return SendStatus("401 Unauthorized", unauthorised);
}

bool TWFhttp::SendForbidden() {
  return SendStatus("403 Forbidden", "403: Forbidden");
}

bool TWFhttp::SendNotFound() {
  return SendStatus("404 Not Found", "404: Not found");
}

bool TWFhttp::SendMissing(const std::string& name) {
  TWFlogger::Printf(channel(), "Missing resource '%s'", name.c_str());
  return SendNotFound();
}

bool TWFhttp::SendFile(std::string_view path) {
  const TWFstaticFile file = HTTP_FindStaticFile(path);
  if (!file.path) return SendMissing(file.shownName);
  std::string lines = "Cache-Control: max-age=3600\r\n";
  if (!file.contentType.empty()) lines += fmt::format("Content-Type: {}\r\n", file.contentType);
  return SendContentOf(*file.path, file.shownName, lines);
}

bool TWFhttp::SendAttachment(const std::string& path, std::string_view name) {
  // The name stands between double quotes in the header, so it must not contain any itself.
  std::string fileName = HeaderValue(name);
  std::erase(fileName, '"');
  // The browser may use its own copy of the file for 12 s. After that it asks the server again.
  return SendContentOf(path, HTTP_UrlEncodePath(path),
                       fmt::format("Cache-Control: max-age=12\r\n"
                                   "Content-Type: application/octet-stream\r\n"
                                   "Content-Disposition: attachment; filename=\"{}\"\r\n",
                                   fileName));
}

bool TWFhttp::SendContentOf(const std::string& path, const std::string& shownName, std::string_view lines) {
  std::ifstream file;
  if (plat::file_exists(path)) file.open(plat::host_path(path), std::ios::binary | std::ios::ate);
  if (!file.is_open()) return SendMissing(shownName);
  const auto size = static_cast<std::uint64_t>(file.tellg());
  file.seekg(0);

  std::string header = fmt::format("HTTP/1.1 200 OK\r\nContent-Length: {}\r\n{}\r\n", size, lines);
  std::string piece;
  // The first piece is sent together with the header. A HEAD request gets the header alone.
  std::uint64_t rest = isHead_ ? 0 : size;
  do {
    piece.resize(std::min(rest, filePiece));
    // If the file has become shorter, the rest is missing. The client would wait for it, so the connection
    // has to end.
    if (!file.read(piece.data(), static_cast<std::streamsize>(piece.size()))) return false;
    if (!Send(std::exchange(header, {}), piece)) return false;
    rest -= piece.size();
  } while (rest > 0);
  return true;
}
