#pragma once

#include <string_view>

#include "frameworklib/http/request.h"

// The functions here distinguish foreign pages from the server's own pages and other permitted ones. A
// browser keeps the login for this server, and adds it even to a request that a page of another site has
// made. So a foreign page could otherwise use that login.

/// Returns the request's origin as it was sent, if pages of that origin may read the reply. Else returns an
/// empty text. Three kinds of origins are permitted: this host with any port, the browser's own computer, and
/// those that the setting "web_origins" lists, separated by blanks.
[[nodiscard]] std::string_view HTTP_PermittedOrigin(const TWFhttpRequest& request);
/// Returns true when the request comes from a page whose origin is not permitted.
[[nodiscard]] bool HTTP_IsForeign(const TWFhttpRequest& request);
/// Returns true when a foreign page has caused the request. The server asks this before a request changes
/// something. A browser names no origin when a page leads its user here or shows a picture from here. In that
/// case the address of the page decides, or else what the browser says in "Sec-Fetch-Site". Returns false
/// when the browser tells nothing of the page.
[[nodiscard]] bool HTTP_IsCausedByForeignPage(const TWFhttpRequest& request);
