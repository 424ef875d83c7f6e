#pragma once

#include <string>
#include <string_view>

namespace tw::io {

/// The result of find_tagged_value().
struct TaggedValue {
  enum class Failure { none, cannot_open, cannot_read };
  Failure failure = Failure::none;
  std::string text = {};  ///< the value, or empty when the file does not contain the tag
};

/// Searches a file for `tag` and returns the text behind its first occurrence. The file can be of any kind
/// and size, for example an installer in which the version stands behind "InstallerVersion ". The search
/// ignores the case of ASCII letters. The text ends before a slash, backslash, quotation mark, apostrophe,
/// line end, tab or zero byte. Any thread may call.
[[nodiscard]] TaggedValue find_tagged_value(std::string_view path, std::string_view tag);

}  // namespace tw::io
