#include "corelib/writefilter/volume_path.h"

#include <algorithm>

#include "corelib/io/paths.h"
#include "corelib/text.h"
#include "corelib/writefilter/iwritefilter.h"
#include "platform/files/files.h"

namespace tw::writefilter {

namespace {

/// The result of a search that has found nothing.
constexpr std::size_t nowhere = std::wstring_view::npos;

/// Returns the position of the backslash behind the name of the volume: 2 for "C:\file". Returns `nowhere`
/// when the path has no such backslash.
std::size_t end_of_root(std::wstring_view path) {
  // In a network path, "\\server\share\file", the names of server and share stand for the volume.
  if (path.starts_with(L"\\\\")) {
    const std::size_t end_of_server = path.find(L'\\', 2);
    return end_of_server == nowhere ? nowhere : path.find(L'\\', end_of_server + 1);
  }
  // A path that begins with one backslash names no volume. The absolute paths of Linux, such as "/opt/file",
  // have this form once their slashes are backslashes.
  if (path.starts_with(L'\\')) return 0;
  return path.find(L":\\") == 1 ? 2 : nowhere;
}

}  // namespace

std::wstring make_absolute_path(std::wstring_view path) {
  std::string name = text::wide_to_utf8(path);
  if (plat::is_relative(name)) {
    // Only a slash separates folders on this system, so the backslashes become slashes until the path is
    // complete.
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
