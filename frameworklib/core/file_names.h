#pragma once

#include <algorithm>
#include <string_view>

/// Returns true when a name from outside can be put behind the name of a folder. The path then leads to a
/// file in that folder and nowhere else, and the file appears in lists of files. Such a name is not empty. It
/// has no dot in front, no separator and no control character.
[[nodiscard]] constexpr bool IsPlainFileName(std::string_view name) {
  const auto misleads = [](unsigned char c) { return c == '/' || c == '\\' || c < ' ' || c == 0x7F; };
  return !name.empty() && !name.starts_with('.') && std::ranges::none_of(name, misleads);
}

/// Returns true when the file can also go to other computers under this name. There a colon would name a
/// drive.
[[nodiscard]] constexpr bool IsPortableFileName(std::string_view name) {
  return IsPlainFileName(name) && name.find(':') == name.npos;
}
