#include "corelib/io/paths.h"

#include <algorithm>
#include <string>

#include "platform/files/files.h"

namespace tw::io {

namespace fs = std::filesystem;

namespace {

/// Returns the path by which this computer finds the file. `path` may have a drive letter, backslashes and
/// any letter case. The result is empty, and so names no file, when `path` is empty or its drive does not
/// exist.
Path on_disk(const Path& path) {
  return plat::host_path(path.string());
}

/// Returns the path as on_disk() does, but absolute, without "." and ".." and without a slash at the end. So
/// two such paths can be compared part by part.
fs::path complete(const Path& path) {
  std::error_code error;
  const fs::path result = fs::absolute(on_disk(path), error).lexically_normal();
  return result.has_filename() ? result : result.parent_path();
}

bool is_separator(char c) {
  return c == '/' || c == '\\';
}

}  // namespace

bool exists(const Path& path) {
  return plat::file_status(path.string()).has_value();
}

bool is_directory(const Path& path) {
  return plat::folder_exists(path.string());
}

bool is_regular_file(const Path& path) {
  return plat::file_exists(path.string());
}

bool directory_exists(const Path& path) {
  return io::is_directory(path);
}

Path join_paths(const Path& a, const Path& b) {
  std::string joined = a.string();
  const std::string& rest = b.native();
  const bool both = !joined.empty() && !rest.empty();
  if (both && !is_separator(joined.back()) && !is_separator(rest.front())) joined += '/';
  return joined + rest;
}

bool is_parent_of(const Path& a, const Path& b) {
  const Path parent = complete(a);
  const Path child = complete(b);
  // `parent` is empty when `a` names no place on this computer, such as a drive that does not exist. An empty
  // path would otherwise count as the parent of every path.
  if (parent.empty()) return false;
  return std::mismatch(parent.begin(), parent.end(), child.begin(), child.end()).first == parent.end();
}

bool create_directories(const Path& path) {
  std::error_code error;
  return fs::create_directories(on_disk(path), error);
}

bool create_path(const Path& base, const Path& relative) {
  return relative.empty() || plat::make_folder(join_paths(base, relative).string());
}

bool create_path(const Path& path) {
  return create_path({}, path);
}

bool copy_file(const Path& from, const Path& to, fs::copy_options options) {
  // plat::copy_file replaces an existing file as a whole, so that even a power cut leaves the old or the new
  // content.
  if (options == fs::copy_options::overwrite_existing) return plat::copy_file(from.string(), to.string());
  std::error_code error;
  fs::copy_file(on_disk(from), on_disk(to), options, error);
  return !error;
}

bool rename(const Path& from, const Path& to) {
  return plat::rename_file(from.string(), to.string());
}

bool remove(const Path& path) {
  std::error_code error;
  return fs::remove(on_disk(path), error);
}

bool remove_all(const Path& path) {
  std::error_code error;
  fs::remove_all(on_disk(path), error);
  return !error;
}

bool list_directory(const Path& root, PathList& list, const PathFilter& filter, bool recursive) {
  list.clear();
  const auto append = [&list](const Path& path) {
    list.push_back(path);
    return true;
  };
  return for_each_entry(root, append, filter, recursive);
}

bool for_each_entry(const Path& root, const PathFilter& visitor, const PathFilter& filter, bool recursive) {
  std::error_code error;
  for (fs::directory_iterator entry(on_disk(root), error), end; entry != end; entry.increment(error)) {
    const Path name = entry->path().filename();
    // A name with a backslash can come from another system, such as on a USB stick. In this program a
    // backslash separates folders, so such a path would lead to another place.
    if (name.native().find('\\') != std::string::npos) continue;
    const Path path = join_paths(root, name);
    if ((!filter || filter(path)) && !visitor(path)) return false;
    // Whether the entry is a folder is asked only after the visitor's call, which may have removed the entry.
    // A symbolic link does not count as a folder, so the walk does not go into linked subfolders.
    std::error_code gone;
    const bool is_folder = recursive && fs::is_directory(fs::symlink_status(entry->path(), gone));
    if (is_folder && !for_each_entry(path, visitor, filter, true)) return false;
  }
  return !error;
}

SpaceInfo space(const Path& path) {
  const fs::space_info info = fs::space(on_disk(path));
  // The used space is worked out from two numbers, so it is known only when the system tells both.
  const bool known = info.capacity != SpaceInfo::missing && info.free != SpaceInfo::missing;
  return {info.capacity, info.free, info.available, known ? info.capacity - info.free : SpaceInfo::missing};
}

Path current_path() {
  return plat::working_folder();
}

bool set_current_path(const Path& path) {
  std::error_code error;
  fs::current_path(on_disk(path), error);
  return !error;
}

}  // namespace tw::io
