#pragma once

#include <string_view>

#include "frameworklib/http/request.h"

/// The origin of a request, as sent, when that page may read the reply: a page of this host, whatever its
/// port, of the browser's own computer, or one that the setting "web_origins" lists (parted by blanks). Else
/// empty.
[[nodiscard]] std::string_view HTTP_PermittedOrigin(const TWFhttpRequest& request);
/// Whether the request comes from a foreign page: one of an origin that is not permitted.
[[nodiscard]] bool HTTP_IsForeign(const TWFhttpRequest& request);
/// Whether a foreign page has caused the request. To be asked for requests that change something. When a page
/// sends its window here, or asks for a picture, the browser names no origin, so what else it tells of the
/// page counts too. False when it tells nothing.
[[nodiscard]] bool HTTP_IsCausedByForeignPage(const TWFhttpRequest& request);
