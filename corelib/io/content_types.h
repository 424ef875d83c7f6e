#pragma once

#include <string_view>

/// The content types (MIME types) that this library knows by itself, such as "text/css", and the extensions
/// of such files' names, such as "css". Both are written in lower case, and extensions without their dot. The
/// functions return an empty text for a type or extension that they don't know.
namespace tw::io {

[[nodiscard]] std::string_view content_type_of(std::string_view extension);
[[nodiscard]] std::string_view extension_of(std::string_view content_type);

}  // namespace tw::io
