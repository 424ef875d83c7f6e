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

/// Further followers of the event stream count as idle, or they could take every place.
constexpr std::size_t mostKeptSubscribers = 100;
/// How much of a file is read at once. Each connection may hold one such piece.
constexpr std::uint64_t filePiece = 64 * 1024;
constexpr std::size_t sentWithHeader = 32 * 1024;
constexpr std::string_view unauthorised = "401: Unauthorized";

/// A value that pages made, possibly of what a client sent: it must not begin another header line.
std::string HeaderValue(std::string_view text) {
  std::string value(text);
  std::erase_if(value, [](char c) { return (c >= 0 && c < ' ') || c == 0x7f; });
  return value;
}

/// The level that a path needs whatever its resource says. The event stream tells what "/json/" tells.
int LevelOfPath(std::string_view path) {
  const bool isData = path.starts_with("/xml/") || path.starts_with("/json/") || path == "/sse";
  return isData && TheApp->xmlAuthDisabled == 0 ? levelUser : levelNone;
}

}  // namespace

TWFhttp::TWFhttp(const TWFhttp& listener)
    : TWFsocket(listener), prefix_(listener.prefix_), forward_(listener.forward_.get()) {}

std::unique_ptr<TWFsocket> TWFhttp::Clone() const {
  return std::unique_ptr<TWFhttp>(new TWFhttp(*this));
}

void TWFhttp::Interrupt() {
  TWFsocket::Interrupt();
  relay_.Interrupt();
  SSE_WakeSender();
}

void TWFhttp::RunAlways() {
  SSE_RunSender([this] { return IsStopping(); });
}

std::optional<TWFsocket::Use> TWFhttp::CurrentUse() const {
  if (keepsItsPlace_) return std::nullopt;
  if (const auto since = reader_.IdleSince()) return Use{Use::Kind::idle, *since};
  return Use{hasLogin_ ? Use::Kind::busyWithLogin : Use::Kind::busy, busySince_};
}

void TWFhttp::SessionEnd() {
  SSE_Unsubscribe(*this);
}

void TWFhttp::Session() {
  // A client that vanished without a word would otherwise keep its thread for ever.
  if (!SetKeepAlive(true)) return;
  SetNoDelay(true);
  SetSendTimeout(stallTimeoutMs);

  const auto forward = forward_.get();
  const bool isOpenToUsers = TheApp->httpAuthDisabled != 0;
  TWFhttpRequest request;
  bool isForwarded = false;
  const auto onHeader = [&] {
    busySince_ = plat::ticks();
    request.client = this;
    isForwarded = forward && forward->Matches(request.path, prefix_);
    // The other server has accounts of its own.
    if (!isForwarded && !request.CheckCredentials()) return false;
    hasLogin_ = request.accessLevel > levelNone;
    return true;
  };
  while (request.Read(reader_, onHeader)) {
    const TWFmandate::Scope scope{TWFmandate()};  // whatever a command from the web has to wait for
    isHead_ = request.IsMethod("HEAD");
    // A browser adds the login that it keeps even to what a foreign page sends here.
    if (HTTP_IsForeign(request)) request.DropLogin();
    if (isOpenToUsers) request.accessLevel = std::max(request.accessLevel, levelUser);
    if (!(isForwarded ? Forward(*forward, reader_.Copy()) : Answer(request))) return;
  }
}

bool TWFhttp::Forward(const TWFhttpForward& rule, std::string_view request) {
  const TWFhttpRelay::Outcome outcome = relay_.Pass(rule, request, isHead_, *this);
  if (outcome == TWFhttpRelay::Outcome::unreachable) return SendNotFound();
  return outcome == TWFhttpRelay::Outcome::answered;
}

bool TWFhttp::Answer(const TWFhttpRequest& request) {
  if (request.isCors && request.IsMethod("OPTIONS")) return SendPreflight(request);
  if (request.path == "/sse" && !SSE_IsNewest(*this)) return Subscribe(request);
  return AnswerFromResources(request);
}

bool TWFhttp::AnswerFromResources(const TWFhttpRequest& request) {
  // The last character of the prefix is the first of the path.
  const std::size_t begin = std::min(std::max<std::size_t>(prefix_.size(), 1) - 1, request.path.size());
  const std::string_view path = std::string_view(request.path).substr(begin);

  for (const auto& table : HTTP_ResourceTables()) {
    for (const TWFhttpEntry& entry : table) {
      if (!MatchResource(path, entry)) continue;
      if (entry.resource->ChangesSomething(request) && HTTP_IsCausedByForeignPage(request))
        return SendForbidden();
      const int level = std::max(entry.resource->RequiredLevel(), LevelOfPath(path));
      if (request.accessLevel < level) return SendUnauthorised(request);
      const TWFhttpReply reply = entry.resource->Invoke(request);
      if (reply.result == TWFhttpResult::declined) continue;
      const bool goesOn = SendReplyOf(reply, request);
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
      return false;
    case TWFhttpResult::failed:
      if (IsStopping()) return false;
      TWFlogger::Printf(channel(), "HTTP thread failure (TWF_HTTP_ERROR)! '%s'",
                        HTTP_UrlEncodePath(request.path).c_str());
      static_cast<void>(SendStatus("500 Internal Server Error", "500: Internal server error"));
      return false;
    default:
      break;
  }
  if (!reply.downloadPath.empty()) return SendAttachment(reply.downloadPath, reply.downloadName);

  std::string lines = fmt::format("Content-Type: {}\r\n", HeaderValue(reply.contentType));
  if (!reply.disposition.empty()) {
    lines += fmt::format("Content-Disposition: {}\r\n", HeaderValue(reply.disposition));
  }
  lines += fmt::format("Access-Control-Allow-Origin: {}\r\n", HTTP_PermittedOrigin(request));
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
  if (!Send(header, {})) return false;
  keepsItsPlace_ = SSE_Subscribe(*this) <= mostKeptSubscribers;
  return true;
}

// Replies

bool TWFhttp::Send(std::string_view header, std::string_view body) {
  // The body's beginning goes with the header, so that a small reply costs one packet. The rest is not
  // copied.
  const std::string_view sent = isHead_ ? std::string_view() : body;
  const std::string_view beginning = sent.substr(0, sentWithHeader), rest = sent.substr(beginning.size());
  if (WriteText(std::string(header).append(beginning)) && (rest.empty() || WriteText(rest))) return true;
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
  std::string fileName = HeaderValue(name);
  std::erase(fileName, '"');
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
  std::uint64_t rest = isHead_ ? 0 : size;
  do {
    piece.resize(std::min(rest, filePiece));
    // If the file became shorter, the client would wait for more, so the connection ends.
    if (!file.read(piece.data(), static_cast<std::streamsize>(piece.size()))) return false;
    if (!Send(std::exchange(header, {}), piece)) return false;
    rest -= piece.size();
  } while (rest > 0);
  return true;
}
