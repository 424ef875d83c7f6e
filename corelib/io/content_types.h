#pragma once

#include <string_view>

/// The content types of the files that the program knows. Extensions are written without their dot, and both
/// in lower case. The result is empty for what is not known.
namespace tw::io {

[[nodiscard]] std::string_view content_type_of(std::string_view extension);
[[nodiscard]] std::string_view extension_of(std::string_view content_type);

}  // namespace tw::io
