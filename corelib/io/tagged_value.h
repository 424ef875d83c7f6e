#pragma once

#include <string>
#include <string_view>

namespace tw::io {

struct TaggedValue {
  enum class Failure { none, cannot_open, cannot_read };
  Failure failure = Failure::none;
  std::string text = {};  ///< empty when the tag is not in the file
};

/// What follows the first place of `tag` in a file of any kind and size, such as the version after
/// "InstallerVersion ". The case of ASCII letters is ignored. The value ends before a slash, backslash,
/// quote, apostrophe, line end, tab or NUL. Any thread may call.
[[nodiscard]] TaggedValue find_tagged_value(std::string_view path, std::string_view tag);

}  // namespace tw::io
