#pragma once

#include <string_view>

#include "frameworklib/http/request.h"

/// The origin of a request, as sent, when that page may read the reply: a page of this host, whatever its
/// port, of the browser's own computer, or one that the setting "web_origins" lists (parted by blanks). Else
/// empty.
[[nodiscard]] std::string_view HTTP_PermittedOrigin(const TWFhttpRequest& request);
/// Whether the request comes from a page of any other origin.
[[nodiscard]] bool HTTP_IsForeign(const TWFhttpRequest& request);
/// The same for a request that changes something. A page that sends its window here, or asks for a picture,
/// names no origin, so what else the browser tells of it counts too. False when it tells nothing.
[[nodiscard]] bool HTTP_IsCausedByForeignPage(const TWFhttpRequest& request);
