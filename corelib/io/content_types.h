#pragma once

#include <string_view>

/// These functions find the content type (MIME type) for the extension of a file's name, such as "text/css"
/// for "css", and the reverse. Types and extensions are written in lower case, and extensions without their
/// dot. The functions know only the few types of their own table, and return an empty text for any other.
namespace tw::io {

[[nodiscard]] std::string_view content_type_of(std::string_view extension);
[[nodiscard]] std::string_view extension_of(std::string_view content_type);

}  // namespace tw::io
