#pragma once

#include <concepts>
#include <cstdint>
#include <filesystem>
#include <functional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "corelib/text.h"

/// Operations on folders and files. They take paths as the program writes them: with drive letters, with
/// slashes or backslashes, and in any letter case. An operation tells only by its result that it has failed,
/// unless its comment says otherwise. Any thread may call.
namespace tw::io {

/// A std::filesystem::path that can also be made of any wide text. Its wstring() returns the path as wide
/// text. The standard class can do both only with ASCII characters, because it converts them by the locale
/// "C".
class Path : public std::filesystem::path {
 public:
  Path() = default;
  Path(std::filesystem::path path) : std::filesystem::path(std::move(path)) {}
  template <std::convertible_to<std::string_view> Text>
  Path(const Text& utf8) : std::filesystem::path(std::string_view(utf8)) {}
  template <std::convertible_to<std::wstring_view> Text>
  Path(const Text& wide) : std::filesystem::path(text::wide_to_utf8(wide)) {}

  [[nodiscard]] std::wstring wstring() const { return text::utf8_to_wide(native()); }
  friend Path operator/(const Path& a, const Path& b) {
    return std::filesystem::path(a) / std::filesystem::path(b);
  }
};

/// exists() returns true for files and folders. is_directory() and directory_exists() both return true only
/// for folders.
[[nodiscard]] bool exists(const Path& path);
[[nodiscard]] bool is_directory(const Path& path);
[[nodiscard]] bool is_regular_file(const Path& path);
[[nodiscard]] bool directory_exists(const Path& path);

/// Returns `a` followed by `b`. A slash is put between them unless `a` ends with a slash or backslash, `b`
/// begins with one, or one of the two is empty.
[[nodiscard]] Path join_paths(const Path& a, const Path& b);
/// Returns true when `b` is the folder `a` itself or lies somewhere below it. Symbolic links are not
/// followed, and neither path needs to exist.
[[nodiscard]] bool is_parent_of(const Path& a, const Path& b);

/// Creates the folder, and the folders above it where they are missing. Returns true only when a folder was
/// created, so the result is false for a folder that exists already.
bool create_directories(const Path& path);
/// Creates the folder `relative` below `base`, and the folders above it where they are missing. Returns true
/// when the folder exists afterwards. When `relative` is empty, nothing is created and the result is true.
[[nodiscard]] bool create_path(const Path& base, const Path& relative);
/// Creates the folder `path`, and the folders above it where they are missing. Returns true when the folder
/// exists afterwards, or when `path` is empty.
[[nodiscard]] bool create_path(const Path& path);

/// Copies a file. When the target exists already, `options` say whether it is replaced or kept, and without
/// options the copy fails. Returns true also when the target was kept.
[[nodiscard]] bool copy_file(const Path& from, const Path& to, std::filesystem::copy_options options = {});
/// Renames or moves a file or folder, and replaces a file that has the new name already. Files can also be
/// moved to another disk, but folders cannot.
[[nodiscard]] bool rename(const Path& from, const Path& to);
/// Deletes a file or an empty folder. Returns false when nothing was deleted.
bool remove(const Path& path);
/// Deletes a file, or a folder with all that is in it. Returns true also when there was nothing to delete.
bool remove_all(const Path& path);

using PathList = std::vector<Path>;
/// A function that gets a path and decides about it. A filter returns true for each path that is wanted, and
/// a visitor returns true when the walk through the folder is to go on.
using PathFilter = std::function<bool(const Path&)>;

/// Replaces the content of `list` by the paths of the entries of a folder, in the order in which the system
/// gives them. Only entries for which `filter` returns true get into the list. With `recursive` the entries
/// of all subfolders are listed too, even of those that `filter` rejects. Symbolic links to folders are not
/// followed, and names with a backslash are left out. Returns false after an error, and the list then holds
/// what was found before.
[[nodiscard]] bool list_directory(const Path& root, PathList& list, const PathFilter& filter = {},
                                  bool recursive = false);
/// Walks through a folder like list_directory(), but calls `visitor` with each path instead of adding the
/// path to a list. When `visitor` returns false, the walk ends. Returns false then, and also after an error.
bool for_each_entry(const Path& root, const PathFilter& visitor, const PathFilter& filter = {},
                    bool recursive = false);

/// How much space a drive has, in bytes. A number that the system does not tell is `missing`.
struct SpaceInfo {
  static constexpr std::uint64_t missing = ~std::uint64_t{0};
  std::uint64_t capacity = missing;
  std::uint64_t free = missing;
  std::uint64_t available = missing;  ///< the part of `free` that programs without special rights may use
  std::uint64_t used = missing;
};
/// Returns the space on the drive that holds the path. Throws std::filesystem::filesystem_error on failure.
[[nodiscard]] SpaceInfo space(const Path& path);

/// Returns the working folder of the process, or an empty path on failure.
[[nodiscard]] Path current_path();
bool set_current_path(const Path& path);

/// Remembers the working folder of the process, and goes back there at the end of the guard's life.
class CurrentPathGuard {
 public:
  CurrentPathGuard() = default;
  ~CurrentPathGuard() { set_current_path(saved_); }
  CurrentPathGuard(const CurrentPathGuard&) = delete;
  CurrentPathGuard& operator=(const CurrentPathGuard&) = delete;

 private:
  const Path saved_ = current_path();
};

}  // namespace tw::io
