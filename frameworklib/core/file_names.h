#pragma once

#include <algorithm>
#include <string_view>

/// Whether a name from outside can be put behind a folder's: then it leads nowhere else, and the file can be
/// listed. Such a name is not empty, and has no dot in front, no separator and no control character.
[[nodiscard]] constexpr bool IsPlainFileName(std::string_view name) {
  const auto misleads = [](unsigned char c) { return c == '/' || c == '\\' || c < ' ' || c == 0x7F; };
  return !name.empty() && !name.starts_with('.') && std::ranges::none_of(name, misleads);
}

/// Whether the name can also go to other computers, where a colon would name a drive.
[[nodiscard]] constexpr bool IsPortableFileName(std::string_view name) {
  return IsPlainFileName(name) && name.find(':') == name.npos;
}
