#pragma once

#include <string>

namespace tw::writefilter {

/// Returns the path as an absolute path with backslashes. A relative path starts at the working folder.
[[nodiscard]] std::wstring make_absolute_path(std::wstring_view path);

/// An absolute path in the two parts that a write filter asks for.
struct VolumePath {
  std::wstring volume;  ///< "C:" or "\\server\share"; empty for a path that begins with one backslash
  std::wstring path;    ///< the rest, which begins with a backslash
};
/// Splits an absolute path with backslashes into its two parts. Throws a WriteFilterException when the path
/// has no root, and so is not absolute.
[[nodiscard]] VolumePath split_volume_path(std::wstring_view path);

}  // namespace tw::writefilter
