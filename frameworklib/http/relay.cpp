#include "frameworklib/http/relay.h"

#include <charconv>
#include <limits>

#include "platform/blanks.h"
#include "platform/text.h"

namespace {

/// How long the program tries to connect to the other server, in seconds.
constexpr int connectTimeoutS = 3;

/// Returns the number with which a text begins, or 0 when it begins with none. `base` is 10 or 16.
template <class Number>
Number Parse(std::string_view text, int base) {
  text = plat::trimmed_front(text);
  Number number = 0;
  std::from_chars(text.data(), text.data() + text.size(), number, base);
  return number;
}

}  // namespace

bool TWFhttpForward::Matches(std::string_view path, std::string_view ownPrefix) const {
  return prefix == "*" ? !path.starts_with(ownPrefix) : path.starts_with(prefix);
}

TWFhttpRelay::Outcome TWFhttpRelay::Pass(const TWFhttpForward& rule, std::string_view request, bool isHead,
                                         TWFsocket& client) {
  Header header;
  if (!Ask(rule, request, header)) return Outcome::unreachable;
  // The other server can send interim replies first, which have no body. The loop ends with the reply proper.
  for (;;) {
    header.hasBody = header.hasBody && !isHead;
    if (!client.WriteText(header.text) || !PassBody(header, client)) break;
    if (!header.isInterim) return Outcome::answered;
    if (!ReadHeader(header)) break;
  }
  // Only the end of the client's connection can now tell the client that nothing more of the reply follows.
  // So that connection has to end, and the connection to the other server is not needed any more.
  upstream_.Close();
  return Outcome::broken;
}

void TWFhttpRelay::Interrupt() {
  // New connections are forbidden first. Otherwise a call of Pass that is just about to connect would still
  // do so.
  upstream_.KeepClosed(true);
  upstream_.Interrupt();
}

bool TWFhttpRelay::Connect(const TWFhttpForward& rule) {
  if (upstream_.IsConnected()) return true;
  // With `openChannel` the log would tell of each new connection.
  if (!upstream_.Connect("HTTP-Fwd", rule.host, rule.port, connectTimeoutS, /*openChannel=*/false))
    return false;
  // The reader may still hold bytes of the last connection.
  reader_.Restart();
  return true;
}

bool TWFhttpRelay::Ask(const TWFhttpForward& rule, std::string_view request, Header& header) {
  // The connection is kept from the last request, and the other server may have closed it since then. So
  // there is a second attempt. But a server that is connected and stays silent may be carrying out the
  // request, and must not get it twice.
  for (int attempts = 2; attempts > 0 && Connect(rule); --attempts) {
    if (upstream_.WriteText(request) && ReadHeader(header)) return true;
    upstream_.Close();
    if (reader_.HasStalled()) break;
  }
  return false;
}

bool TWFhttpRelay::ReadHeader(Header& header) {
  header = {};
  reader_.BeginMessage();
  std::string line;
  if (!reader_.ReadLine(line)) return false;
  // The first line of a reply reads like "HTTP/1.1 200 OK", so the status follows the first blank.
  const int status = Parse<int>(std::string_view(line).substr(std::min(line.find(' '), line.size())), 10);
  header.isInterim = status >= 100 && status < 200;
  // The statuses 204 and 304 never have a body, even if the header tells a length.
  header.hasBody = !header.isInterim && status != 204 && status != 304;
  for (;;) {
    header.text += line + "\r\n";
    if (line.empty()) return true;
    const std::size_t colon = std::min(line.find(':'), line.size());
    const std::string name = plat::lower(line.substr(0, colon));
    const std::string value = plat::lower(line.substr(std::min(colon + 1, line.size())));
    if (name == "content-length") {
      header.hasLength = true;
      header.contentLength = Parse<std::uint64_t>(value, 10);
    }
    if (name == "transfer-encoding") header.isChunked = value.find("chunked") != std::string::npos;
    if (!reader_.ReadLine(line)) return false;
  }
}

bool TWFhttpRelay::PassBody(const Header& header, TWFsocket& client) {
  if (!header.hasBody) return true;
  if (header.isChunked) return PassChunks(client);
  if (header.hasLength) return PassBytes(header.contentLength, client);
  // The header does not tell where the body ends, so the body ends with the connection. The client also
  // learns only by the end of its connection that the body is complete.
  static_cast<void>(PassBytes(std::numeric_limits<std::uint64_t>::max(), client));
  return false;
}

bool TWFhttpRelay::PassBytes(std::uint64_t count, TWFsocket& client) {
  while (count > 0) {
    const std::string_view piece = reader_.ReadSome(count);
    if (piece.empty() || !client.WriteText(piece)) return false;
    count -= piece.size();
  }
  return true;
}

bool TWFhttpRelay::PassChunks(TWFsocket& client) {
  // Each chunk begins with a line that tells its size in hexadecimal digits, and ends with a line break. A
  // chunk of size 0 is the last.
  constexpr std::uint64_t lineEnd = 2;
  std::string line;
  for (;;) {
    // The reader limits the length of all lines of a message. Here each chunk counts as a message, because a
    // long body has many such lines.
    reader_.BeginMessage();
    if (!reader_.ReadLine(line) || !client.WriteText(line + "\r\n")) return false;
    const auto size = Parse<std::uint64_t>(line, 16);
    if (size == 0) break;
    if (!PassBytes(size + lineEnd, client)) return false;
  }
  // After the last chunk come further header fields, if there are any, and an empty line.
  do {
    if (!reader_.ReadLine(line) || !client.WriteText(line + "\r\n")) return false;
  } while (!line.empty());
  return true;
}
