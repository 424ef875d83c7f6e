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

/// Folders and files by paths as the program writes them: with drive letters, slashes or backslashes, and in
/// any letter case. Errors show only in the result, unless an operation says otherwise. Any thread may call.
namespace tw::io {

/// std::filesystem::path for any wide text: the standard's own takes and gives only ASCII letters here.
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

[[nodiscard]] bool exists(const Path& path);
[[nodiscard]] bool is_directory(const Path& path);
[[nodiscard]] bool is_regular_file(const Path& path);
[[nodiscard]] bool directory_exists(const Path& path);

/// The first followed by the second, with a slash between them when neither has one there.
[[nodiscard]] Path join_paths(const Path& a, const Path& b);
/// True when `b` is `a` itself or lies below it. Compares names, not what is on disk.
[[nodiscard]] bool is_parent_of(const Path& a, const Path& b);

/// Creates the folder and those above it. True only when something was created: false for a folder that is
/// already there.
bool create_directories(const Path& path);
/// The same below `base`, but true whenever the folder is there afterwards.
[[nodiscard]] bool create_path(const Path& base, const Path& relative);
[[nodiscard]] bool create_path(const Path& path);

/// True also when `options` made it leave an existing target as it is.
[[nodiscard]] bool copy_file(const Path& from, const Path& to, std::filesystem::copy_options options = {});
/// Replaces an existing file. Files also move between drives.
[[nodiscard]] bool rename(const Path& from, const Path& to);
/// Deletes a file or an empty folder. False when there was none.
bool remove(const Path& path);
/// Deletes a folder with all that is in it. True also when there was none.
bool remove_all(const Path& path);

using PathList = std::vector<Path>;
using PathFilter = std::function<bool(const Path&)>;

/// Fills `list` with what `filter` accepts (without one: everything) of the folder's entries, in the system's
/// order. `recursive` also enters subfolders, accepted or not, but follows no links. After an error the list
/// holds what was found before it.
[[nodiscard]] bool list_directory(const Path& root, PathList& list, const PathFilter& filter = {},
                                  bool recursive = false);
/// The same, giving each path to `visitor`; ends with false when that returns false.
bool for_each_entry(const Path& root, const PathFilter& visitor, const PathFilter& filter = {},
                    bool recursive = false);

/// In bytes; all bits set where the system does not say.
struct SpaceInfo {
  static constexpr std::uint64_t missing = ~std::uint64_t{0};
  std::uint64_t capacity = missing;
  std::uint64_t free = missing;
  std::uint64_t available = missing;
  std::uint64_t used = missing;
};
/// Of the volume that holds the path. Throws std::filesystem::filesystem_error.
[[nodiscard]] SpaceInfo space(const Path& path);

/// The working folder of the process; empty on error.
[[nodiscard]] Path current_path();
bool set_current_path(const Path& path);

/// Puts the working folder back at the end of its life.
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
