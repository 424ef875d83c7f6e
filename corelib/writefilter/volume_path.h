#pragma once

#include <string>

namespace tw::writefilter {

/// With backslashes; a relative path starts at the working folder.
[[nodiscard]] std::wstring make_absolute_path(std::wstring_view path);

struct VolumePath {
  std::wstring volume;  ///< "C:" or "\\server\share"; empty for the host's own root
  std::wstring path;    ///< on that volume, from its backslash on
};
/// Of a path with backslashes. Throws WriteFilterException for one that has no root.
[[nodiscard]] VolumePath split_volume_path(std::wstring_view path);

}  // namespace tw::writefilter
