#include "corelib/writefilter/volume_path.h"

#include <algorithm>

#include "corelib/io/paths.h"
#include "corelib/text.h"
#include "corelib/writefilter/iwritefilter.h"
#include "platform/files/files.h"

namespace tw::writefilter {

namespace {

constexpr std::size_t nowhere = std::wstring_view::npos;

/// Where the backslash that closes the root stands.
std::size_t end_of_root(std::wstring_view path) {
  if (path.starts_with(L"\\\\")) {
    const std::size_t end_of_server = path.find(L'\\', 2);
    return end_of_server == nowhere ? nowhere : path.find(L'\\', end_of_server + 1);
  }
  if (path.starts_with(L'\\')) return 0;
  return path.find(L":\\") == 1 ? 2 : nowhere;
}

}  // namespace

std::wstring make_absolute_path(std::wstring_view path) {
  std::string name = text::wide_to_utf8(path);
  if (plat::is_relative(name)) {
    std::ranges::replace(name, '\\', '/');
    name = io::join_paths(io::current_path(), name).lexically_normal().string();
  }
  std::ranges::replace(name, '/', '\\');
  return text::utf8_to_wide(name);
}

VolumePath split_volume_path(std::wstring_view path) {
  const std::size_t end = end_of_root(path);
  if (end == nowhere)
    throw WriteFilterException("PathSkipRoot failed on path '" + text::wide_to_utf8(path) + "'");
  return {std::wstring(path.substr(0, end)), std::wstring(path.substr(end))};
}

}  // namespace tw::writefilter
