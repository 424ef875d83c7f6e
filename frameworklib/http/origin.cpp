#include "frameworklib/http/origin.h"

#include <string>

#include "platform/blanks.h"
#include "platform/network/socket.h"
#include "platform/settings.h"
#include "platform/text.h"

namespace {

/// Returns the host of "host:port". An IPv6 address such as "[::1]" has colons of its own, so the port is
/// looked for after the bracket.
std::string_view WithoutPort(std::string_view text) {
  const std::size_t bracket = text.find(']');
  return text.substr(0, text.find(':', bracket == std::string_view::npos ? 0 : bracket));
}

/// Returns true for a name or address by which a computer reaches itself.
bool IsLoopback(std::string_view host) {
  constexpr std::uint32_t loopbackNetwork = 127;
  const auto address = plat::Endpoint::parse(std::string(host), 0);
  if (address) return address->address >> 24 == loopbackNetwork;
  return plat::equal_ignoring_case(host, "localhost") || host == "[::1]";
}

/// Returns true when the setting "web_origins" names the origin.
bool IsListed(std::string_view origin) {
  const std::string list = ' ' + plat::setting("web_origins") + ' ';
  return list.find(' ' + std::string(origin) + ' ') != std::string::npos;
}

/// Returns true when a page may use this server with the login that the browser keeps. These are the pages of
/// this server's host, those that a program on the browser's own computer serves, such as
/// "http://localhost:3000", and those of the sites that the setting "web_origins" lists. `address` is the
/// page's address, or only its origin.
bool IsPermitted(std::string_view address, const TWFhttpRequest& request) {
  constexpr std::string_view schemeEnd = "://";
  address = plat::trimmed_front(address);
  const std::size_t scheme = address.find(schemeEnd);
  if (scheme == std::string_view::npos) return false;

  const std::size_t hostBegin = scheme + schemeEnd.size();
  const std::string_view origin = address.substr(0, address.find_first_of("/?#", hostBegin));
  // The request names the host as the browser knows it, so a page of this server has the same host.
  const std::string_view host = WithoutPort(origin.substr(hostBegin));
  const bool isOurs = !host.empty() && plat::equal_ignoring_case(host, WithoutPort(request.host));
  return isOurs || IsLoopback(host) || IsListed(origin);
}

}  // namespace

std::string_view HTTP_PermittedOrigin(const TWFhttpRequest& request) {
  return IsPermitted(request.origin, request) ? std::string_view(request.origin) : std::string_view();
}

bool HTTP_IsForeign(const TWFhttpRequest& request) {
  return !request.origin.empty() && !IsPermitted(request.origin, request);
}

bool HTTP_IsCausedByForeignPage(const TWFhttpRequest& request) {
  const std::string& page = request.origin.empty() ? request.referer : request.origin;
  return page.empty() ? request.isFromOtherOrigin : !IsPermitted(page, request);
}
