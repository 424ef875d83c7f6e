#pragma once

#include <algorithm>
#include <string_view>

/// For a name from outside that is to be put behind a folder's: it leads nowhere else, and the file can be
/// listed. Not empty, no dot in front, no separator and no control character.
[[nodiscard]] constexpr bool IsPlainFileName(std::string_view name) {
  const auto misleads = [](unsigned char c) { return c == '/' || c == '\\' || c < ' ' || c == 0x7F; };
  return !name.empty() && !name.starts_with('.') && std::ranges::none_of(name, misleads);
}

/// The same for a name that also goes to other computers, where a colon would name a drive.
[[nodiscard]] constexpr bool IsPortableFileName(std::string_view name) {
  return IsPlainFileName(name) && name.find(':') == name.npos;
}
