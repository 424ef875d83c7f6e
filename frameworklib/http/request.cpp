#include "frameworklib/http/request.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstdlib>
#include <map>
#include <mutex>
#include <optional>
#include <utility>

#include "frameworklib/core/app.h"
#include "frameworklib/core/log/logger.h"
#include "frameworklib/core/socket.h"
#include "frameworklib/http/body.h"
#include "frameworklib/http/reader.h"
#include "frameworklib/http/text.h"
#include "platform/blanks.h"
#include "platform/clock.h"
#include "platform/number.h"
#include "platform/text.h"
#include "platform/threads/mutex.h"
#include "platform/threads/shared.h"

namespace {

/// The longest request line that is accepted, in bytes.
constexpr std::size_t longestRequestLine = 2047;
/// The largest body that is accepted: 64 MiB.
constexpr std::uint64_t largestBody = 64u << 20;
/// How many arguments of a request are kept at most. The largest form, in which somebody chooses what to
/// restore from a backup, has 1024 boxes.
constexpr std::size_t mostArguments = 2048;

/// The check of a wrong password takes at least so many milliseconds, so that its time does not tell whether
/// the account exists.
constexpr int wrongPasswordMs = 100;
/// Milliseconds after which a connection that waits to check a password looks again whether its client has
/// gone.
constexpr int turnPollMs = 100;

/// Returns true when `text` begins with `beginning`. Upper and lower case don't matter.
bool Begins(std::string_view text, std::string_view beginning) {
  return plat::equal_ignoring_case(text.substr(0, beginning.size()), beginning);
}

/// Removes the first word from the text and returns it.
std::string_view TakeWord(std::string_view& text) {
  text = plat::trimmed(text);
  const std::string_view word = text.substr(0, text.find_first_of(" \t"));
  text.remove_prefix(word.size());
  return word;
}

/// Returns the length of a body in bytes. Returns nothing when the text is not a whole number, or is a number
/// above `largestBody`.
std::optional<std::uint64_t> ParseLength(std::string_view text) {
  std::uint64_t length = 0;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), length);
  const bool isWhole = error == std::errc{} && end == text.data() + text.size();
  if (!isWhole || length > largestBody) return std::nullopt;
  return length;
}

/// Returns the text that separates the parts of a multipart body. It stands in the field "Content-Type" after
/// "boundary=", perhaps in quotes. Returns an empty text for any other body.
std::string ParseBoundary(std::string_view contentType) {
  constexpr std::string_view key = "boundary=";
  const std::size_t begin = plat::lower(contentType).find(key);
  if (begin == std::string::npos) return {};
  std::string_view boundary = contentType.substr(begin + key.size());
  if (boundary.starts_with('"')) {
    boundary.remove_prefix(1);
    return std::string(boundary.substr(0, boundary.find('"')));
  }
  return std::string(plat::trimmed(boundary.substr(0, boundary.find(';'))));
}

/// Decodes the value of an argument. The rest of the program needs texts in UTF-8 and without a zero byte, so
/// the value ends before its first zero byte.
std::string DecodedValue(std::string_view value) {
  const std::string decoded = HTTP_UrlDecode(value);
  return plat::utf8_from_any(std::string_view(decoded).substr(0, decoded.find('\0')));
}

/// Returns the lock for passwords that come from `address`. Whoever holds the lock may check one such
/// password. The list drops a lock when nobody holds it or waits for it any more, so the list stays short.
/// The list is never destroyed, because connections may still use it while the process ends.
std::shared_ptr<plat::Mutex> PasswordTurnOf(const std::string& address) {
  static auto& turns = *new plat::Guarded<std::map<std::string, std::weak_ptr<plat::Mutex>>>;
  return turns.with([&](auto& known) {
    std::erase_if(known, [](const auto& turn) { return turn.second.expired(); });
    std::shared_ptr<plat::Mutex> turn = known[address].lock();
    if (!turn) known[address] = turn = std::make_shared<plat::Mutex>();
    return turn;
  });
}

}  // namespace

// Arguments

const TWFhttpRequest::Argument* TWFhttpRequest::Find(std::string_view name) const {
  const auto found = std::ranges::find(arguments, name, &Argument::name);
  return found == arguments.end() ? nullptr : &*found;
}

int TWFhttpRequest::GetInt(std::string_view name, int defaultValue) const {
  const Argument* const argument = Find(name);
  if (!argument) return defaultValue;
  return static_cast<int>(std::clamp<long long>(std::strtoll(argument->value.c_str(), nullptr, 10),
                                                std::numeric_limits<int>::min(),
                                                std::numeric_limits<int>::max()));
}

double TWFhttpRequest::GetDouble(std::string_view name, double defaultValue) const {
  const Argument* const argument = Find(name);
  if (!argument) return defaultValue;
  const double value = std::strtod(argument->value.c_str(), nullptr);
  return std::isfinite(value) ? value : defaultValue;
}

std::string TWFhttpRequest::GetString(std::string_view name, std::string_view defaultValue,
                                      bool stripQuotes) const {
  const Argument* const argument = Find(name);
  std::string_view value = argument ? argument->value : defaultValue;
  if (stripQuotes && value.starts_with('"')) {
    value.remove_prefix(1);
    value = value.substr(0, value.find('"'));
  }
  return std::string(value);
}

void TWFhttpRequest::ParseArguments(std::string_view text, char separator) {
  // The text reads like "a=1&b=2", with `separator` in place of the '&'. A name ends at '=', and a value at
  // the separator or at a line break. Browsers put no line breaks into a form, but other clients may.
  const char valueEnds[] = {separator, '\r', '\n'};
  while (arguments.size() < mostArguments) {
    const std::size_t equals = text.find('=');
    if (equals == std::string_view::npos) return;
    const std::string_view name = text.substr(0, equals);
    text.remove_prefix(equals + 1);

    const std::size_t end = text.find_first_of(std::string_view(valueEnds, sizeof valueEnds));
    arguments.push_back({std::string(name), DecodedValue(text.substr(0, end))});
    if (end == std::string_view::npos) return;

    // After the separator the next name begins at once. After a line break it begins only behind the next '?'
    // or separator, as in an address with a query. So the two lines "a=1" and "/page?b=2" give the arguments
    // a and b.
    std::size_t next = end;
    if (text[end] != separator) {
      const char nameBegins[] = {separator, '?'};
      next = text.find_first_of(std::string_view(nameBegins, sizeof nameBegins), end);
      if (next == std::string_view::npos) return;
    }
    text.remove_prefix(next + 1);
    text = plat::trimmed_front(text);
  }
}

const std::string& TWFhttpRequest::GetBody() const {
  static const std::string none;
  return body_ ? body_->bytes : none;
}

std::string_view TWFhttpRequest::GetPart() const {
  return std::string_view(GetBody()).substr(partBegin_, partSize_);
}

bool TWFhttpRequest::IsMethod(std::string_view name) const {
  return plat::equal_ignoring_case(method, name);
}

bool TWFhttpRequest::IsCalledOff() const {
  return client != nullptr && client->IsStopping();
}

bool TWFhttpRequest::HasClientGone() const {
  return client != nullptr && client->HasPeerClosed();
}

// Reading

bool TWFhttpRequest::Read(TWFhttpReader& reader, const std::function<bool()>& onHeader) {
  // Everything of the last request is dropped, except for the result of the last check of credentials. The
  // next request probably comes with the same credentials.
  Check lastCheck = std::move(lastCheck_);
  *this = {};
  lastCheck_ = std::move(lastCheck);

  reader.AwaitMessage();
  Header header;
  if (!ReadHeader(reader, header)) return false;
  // The client's login has to be known before the body is read, because clients without a login get less
  // memory for their bodies. `onHeader` finds it out.
  if (onHeader && !onHeader()) return false;
  if (header.contentLength > 0 && !ReadBody(reader, header)) return false;

  const std::size_t query = path.find('?');
  if (query != std::string::npos) ParseArguments(std::string_view(path).substr(query + 1), '&');
  if (header.isForm) ParseArguments(GetBody(), '&');
  if (!header.boundary.empty()) FindPart(header.boundary);
  return true;
}

void TWFhttpRequest::DropLogin() {
  userName.clear();
  accessLevel = levelNone;
}

bool TWFhttpRequest::ReadHeader(TWFhttpReader& reader, Header& header) {
  std::string line;
  if (!reader.ReadLine(line) || line.size() > longestRequestLine) return false;
  // An empty line in place of a request line is a whole request, without any fields. Its path is empty, so
  // the answer is usually the status 404. A client that sends an empty line between two requests therefore
  // gets one reply more.
  if (line.empty()) return true;
  std::string_view words = line;
  method = TakeWord(words);
  path = TakeWord(words);

  while (reader.ReadLine(line)) {
    if (line.empty()) return true;
    const std::string_view field = line;
    const std::size_t colon = field.find(':');
    if (colon == std::string_view::npos) continue;
    if (!TakeField(field.substr(0, colon), field.substr(colon + 1), header)) return false;
  }
  return false;
}

bool TWFhttpRequest::TakeField(std::string_view name, std::string_view value, Header& header) {
  const auto is = [name](std::string_view known) { return plat::equal_ignoring_case(name, known); };
  const std::string_view text = plat::trimmed(value);
  if (is("Content-Length")) {
    const auto length = ParseLength(text);
    header.contentLength = length.value_or(0);
    return length.has_value();
  }
  // The server accepts only bodies whose length is known. Without the length it could not tell where the body
  // ends and the next request begins.
  if (is("Transfer-Encoding")) return false;

  if (is("Content-Type")) {
    header.isForm = Begins(text, "application/x-www-form-urlencoded");
    header.boundary = ParseBoundary(text);
  } else if (is("Authorization")) {
    std::string_view words = text;
    // Only the first credentials of a request count, so a request can try only one password.
    if (!credentials_ && Begins(TakeWord(words), "Basic")) credentials_ = TakeWord(words);
  } else if (is("Origin")) {
    // The value keeps its leading blank, because replies repeat the origin exactly as it was sent.
    origin = value;
  } else if (is("Referer")) {
    referer = text;
  } else if (is("Sec-Fetch-Site")) {
    // "same-site" means another origin, too: one with another port or subdomain.
    isFromOtherOrigin = Begins(text, "cross-site") || Begins(text, "same-site");
  } else if (is("Host")) {
    host = text;
  } else if (is("Sec-Fetch-Mode")) {
    isCors = Begins(text, "cors");
  }
  return true;
}

bool TWFhttpRequest::ReadBody(TWFhttpReader& reader, const Header& header) {
  const std::size_t size = header.contentLength;
  // The arguments of a form are a copy of its body. A reader that keeps copies has one more.
  const std::size_t copies = 1 + (header.isForm ? 1 : 0) + (reader.KeepsCopy() ? 1 : 0);
  // Make has to know whether the client has logged in, because half of the memory is kept for such clients.
  auto body = TWFhttpBody::Make(size, copies, accessLevel > levelNone);
  if (!body) {
    TWFlogger::Printf(0, "HTTP: no room for a body of %zu bytes", size);
    return false;
  }
  if (!reader.ReadBody(body->bytes, size)) return false;
  // The body of any other method is read only because the next request begins after it.
  if (IsMethod("POST")) body_ = std::move(body);
  return true;
}

bool TWFhttpRequest::CheckCredentials() {
  if (!credentials_) return true;
  // The result of the last check holds for the same credentials until an account changes.
  const std::uint32_t changes = TheApp->AccountChanges();
  const bool isAlreadyChecked = lastCheck_.encoded == *credentials_ && lastCheck_.accountChanges == changes;
  if (!isAlreadyChecked) {
    const std::string address = client->PeerAddress();
    const std::shared_ptr<plat::Mutex> turn = PasswordTurnOf(address);
    while (!turn->try_lock_for(turnPollMs)) {
      if (HasClientGone() || IsCalledOff()) return false;
    }
    const std::scoped_lock lock(std::adopt_lock, *turn);
    const std::int64_t begin = plat::ticks_ms();

    // The credentials read "name:password".
    const std::string credentials = plat::utf8_from_any(HTTP_Base64Decode(*credentials_));
    const std::size_t colon = std::min(credentials.find(':'), credentials.size());
    std::string name = credentials.substr(0, colon);
    const std::string password = credentials.substr(std::min(colon + 1, credentials.size()));
    // The accounts compare only as much of a name as an account can hold. So a longer name could pass for an
    // existing one, and is refused here.
    const bool canExist = !name.empty() && name.size() < sizeof TWFaccount::name;
    // With `checkName` the password has to be that of the account with this name.
    const int level = canExist ? TheApp->CheckLogin(name, password, /*checkName=*/true) : levelNone;
    // Without a name every login is refused, so nobody can try out passwords in this way. Such a login is
    // neither logged nor delayed.
    if (level == levelNone && !name.empty()) {
      // The name is cut after 64 characters, so that the line of the log has room for the address.
      TWFlogger::Printf(0, "HTTP: access denied to '%.64s' from %s", HTTP_UrlEncode(name).c_str(),
                        address.c_str());
      // A wrong password takes 100 ms, counted from `begin`. The check itself takes time only when the
      // account exists, so an answer without delay would tell which names do exist.
      plat::sleep_ms(begin + wrongPasswordMs - plat::ticks_ms());
      name.clear();
    }
    lastCheck_ = {*credentials_, changes, std::move(name), level};
  }
  userName = lastCheck_.userName;
  accessLevel = lastCheck_.accessLevel;
  return true;
}

void TWFhttpRequest::FindPart(const std::string& boundary) {
  // A part begins with a line of two dashes and the boundary. Then come header lines, an empty line, and the
  // content. When the first line of another part follows the empty line at once, the part before has no
  // content and is skipped.
  constexpr std::size_t dashes = 2;
  std::string_view rest = GetBody();
  while (rest.size() > dashes && rest.substr(dashes).starts_with(boundary)) {
    std::string line;
    do {
      rest = HTTP_CopyLine(rest, line);
    } while (!line.empty());
  }
  // This is 0 for a body without parts, and GetPart then returns an empty text.
  partBegin_ = GetBody().size() - rest.size();
  // The content is followed by a line break, two dashes, the boundary, two more dashes and a line break. Only
  // the boundary and two dashes are taken off. So the content stays whole even if a client leaves out the
  // last line break. The 6 bytes that usually remain do no harm, because only backups are uploaded in this
  // way, and what follows a backup's own data is ignored.
  if (partBegin_ > 0) partSize_ = rest.size() - std::min(rest.size(), boundary.size() + dashes);
}
