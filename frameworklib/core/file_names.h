#pragma once

#include <algorithm>
#include <string_view>

/// Returns true when a name from outside can be put behind the name of a folder. The path then leads to a
/// file in that folder and nowhere else. Such a name is not empty, and has no separator and no control
/// character. It also has no dot in front, because ".." leads out of the folder, and because plat::list_files
/// leaves out all files whose names begin with a dot.
[[nodiscard]] constexpr bool IsPlainFileName(std::string_view name) {
  const auto misleads = [](unsigned char c) { return c == '/' || c == '\\' || c < ' ' || c == 0x7F; };
  return !name.empty() && !name.starts_with('.') && std::ranges::none_of(name, misleads);
}

/// Returns true for a plain file name under which the file can also be stored on other computers. Such a name
/// has no colon, because on some computers a colon would name a drive.
[[nodiscard]] constexpr bool IsPortableFileName(std::string_view name) {
  return IsPlainFileName(name) && name.find(':') == name.npos;
}
