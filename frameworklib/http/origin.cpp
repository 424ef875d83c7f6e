#include "frameworklib/http/origin.h"

#include <string>

#include "platform/settings.h"
#include "platform/socket.h"
#include "platform/text.h"

namespace {

/// Of "host:port", where the host may be "[::1]".
std::string_view WithoutPort(std::string_view text) {
  const std::size_t bracket = text.find(']');
  return text.substr(0, text.find(':', bracket == std::string_view::npos ? 0 : bracket));
}

bool IsLoopback(std::string_view host) {
  constexpr std::uint32_t loopbackNetwork = 127;
  const auto address = plat::Endpoint::parse(std::string(host), 0);
  if (address) return address->address >> 24 == loopbackNetwork;
  return plat::equal_ignoring_case(host, "localhost") || host == "[::1]";
}

bool IsListed(std::string_view origin) {
  const std::string list = ' ' + plat::setting("web_origins") + ' ';
  return list.find(' ' + std::string(origin) + ' ') != std::string::npos;
}

}  // namespace

std::string_view HTTP_PermittedOrigin(const TWFhttpRequest& request) {
  constexpr std::string_view schemeEnd = "://";
  std::string_view origin = request.origin;
  origin.remove_prefix(std::min(origin.find_first_not_of(' '), origin.size()));
  const std::size_t scheme = origin.find(schemeEnd);
  if (scheme == std::string_view::npos) return {};

  const std::string_view host = WithoutPort(origin.substr(scheme + schemeEnd.size()));
  const bool isOurs = !host.empty() && plat::equal_ignoring_case(host, WithoutPort(request.host));
  return isOurs || IsLoopback(host) || IsListed(origin) ? std::string_view(request.origin)
                                                        : std::string_view();
}

bool HTTP_IsForeign(const TWFhttpRequest& request) {
  return !request.origin.empty() && HTTP_PermittedOrigin(request).empty();
}
