#include "platform/files/volume.h"

#include <linux/magic.h>
#include <sys/stat.h>
#include <sys/vfs.h>

#include <algorithm>
#include <cerrno>
#include <cstdint>
#include <filesystem>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

#include "platform/files/file_stream.h"
#include "platform/files/files.h"
#include "platform/processes/module.h"
#include "platform/settings.h"
#include "platform/text.h"

namespace fs = std::filesystem;

namespace plat::volume {

namespace {

fs::path volume_folder() {
  return setting("volume");
}

/// True when what is written into the folder is gone after the computer's next start. The folder's file
/// system is then an overlay over the protected disk, or lies in memory.
bool is_volatile(const fs::path& folder) {
  struct statfs system {};
  if (::statfs(folder.c_str(), &system) != 0) return false;
  const auto kind = static_cast<std::uint32_t>(system.f_type);
  return kind == OVERLAYFS_SUPER_MAGIC || kind == TMPFS_MAGIC || kind == RAMFS_MAGIC;
}

/// Returns the topmost folder of the file system that holds `folder`.
fs::path mount_point(fs::path folder) {
  const auto device = [](const fs::path& path) {
    struct stat status {};
    return ::stat(path.c_str(), &status) == 0 ? status.st_dev : 0;
  };
  while (folder.has_relative_path() && device(folder.parent_path()) == device(folder))
    folder = folder.parent_path();
  return folder;
}

/// Returns the path under which the file can be written on the protected disk itself, below the folder of the
/// setting "volume".
fs::path place_of(const fs::path& file) {
  const fs::path mounted = mount_point(file.parent_path());
  // The setting's folder, such as /mnt/disk, shows either the whole disk, or only the part that is mounted at
  // `mounted`. When that is /data, the file /data/a.par is /mnt/disk/data/a.par on the whole disk, but
  // /mnt/disk/a.par in the part. An existing folder /mnt/disk/data is taken as the sign of the whole disk.
  const bool is_whole_disk = folder_exists((volume_folder() / mounted.relative_path()).string());
  return volume_folder() / (is_whole_disk ? file.relative_path() : file.lexically_relative(mounted));
}

/// Writes those records of `file` that differ from the file `place`, which is its copy on the protected disk.
/// `size` is the size of a record in bytes. Returns false when the whole file has to be written instead. One
/// reason is that many records differ: `place` then holds another file, and a power cut between two records
/// would leave a mixture of both.
bool put_new_records(const std::string& file, const std::string& place, std::size_t size) {
  // Usually one record is new. There are more after commits that have failed.
  constexpr std::size_t most_new_records = 4;
  const auto source = FileStream::open(file, "rb"), target = FileStream::open(place, "rb");
  if (!source || !target) return false;

  std::vector<std::pair<std::uint64_t, std::string>> news;
  std::string record(size, '\0'), known(size, '\0');
  for (std::uint64_t index = 0;; ++index) {
    const std::size_t count = source->read(record.data(), size);
    const std::size_t known_count = target->read(known.data(), size);
    if (count == 0 && known_count == 0) break;
    if (count == size && known_count == size && record == known) continue;
    // When `count` differs from `size`, the file is shorter than its copy, or ends with a torn record.
    if (count != size || news.size() == most_new_records) return false;
    news.emplace_back(index, record);
  }
  return std::ranges::all_of(news,
                             [&](const auto& one) { return write_record(place, one.first, one.second); });
}

// The functions of the module "fbwflib.dll", see offer_library(). Each returns 0 or a system error number.

/// Commits one file. `volume` is the file's drive, such as "C:", and `path` is the rest of its path.
std::uint32_t commit_file(const wchar_t* volume, const wchar_t* path) {
  return commit(utf8(volume) + utf8(path));
}

std::uint32_t is_filter_enabled(std::uint32_t* now, std::uint32_t* after_restart) {
  *now = query().active_now;
  *after_restart = query().active_after_restart;
  return 0;
}

template <bool on>
std::uint32_t switch_filter() {
  return set_active_after_restart(on);
}

/// Takes the place of four functions that would list the files without a commit, or undo their changes.
/// Nobody calls them, but a module that lacks them is refused as incomplete. So this function only fails.
std::uint32_t not_supported() {
  return ENOTSUP;
}

}  // namespace

bool exists() {
  return !volume_folder().empty();
}

bool is_reachable() {
  return folder_exists(volume_folder().string());
}

State query() {
  const bool is_active = exists() && is_volatile(".");
  // The program cannot switch the protection, so it takes for granted that the next start does not change it.
  return {is_active, is_active};
}

int set_active_after_restart(bool /*on*/) {
  return ENOTSUP;
}

int commit(std::string_view path, std::size_t record_size) {
  if (!exists()) return 0;
  const fs::path name = host_path(path);
  std::error_code error;
  // Symbolic links are resolved first, because they may lead to another disk.
  const fs::path file = fs::weakly_canonical(fs::absolute(name, error), error);
  if (name.empty() || !folder_exists(file.parent_path().string())) return ENOENT;
  if (!is_volatile(file.parent_path())) return 0;
  // When the protected disk is not mounted, its folder may still exist. What is written there would be lost
  // as well.
  if (!is_reachable() || is_volatile(volume_folder())) return ENODEV;

  // Only one commit runs at a time. Otherwise two commits of the same file could overtake each other, and
  // leave the older content on the disk.
  static std::mutex one_at_a_time;
  const std::scoped_lock lock(one_at_a_time);
  const std::string place = place_of(file).string();
  const std::string folder = fs::path(place).parent_path().string();
  if (file_exists(file.string())) {
    if (record_size != 0 && put_new_records(file.string(), place, record_size)) return 0;
    return make_folder(folder) && copy_file(file.string(), place) ? 0 : EIO;
  }
  // The file was removed, so it is removed from the disk too. When the disk does not have the file either,
  // there is nothing to commit, and the call fails.
  if (!file_exists(place)) return ENOENT;
  if (!remove_file(place)) return EIO;
  flush_names(folder);
  return 0;
}

void offer_library() {
  constexpr std::string_view name = "fbwflib.dll";
  if (!exists()) return Module::remove_builtin(name);
  const auto address = [](auto* function) { return reinterpret_cast<void*>(function); };
  Module::add_builtin(name, {
                                {"FbwfCommitFile", address(commit_file)},
                                {"FbwfIsFilterEnabled", address(is_filter_enabled)},
                                {"FbwfEnableFilter", address(switch_filter<true>)},
                                {"FbwfDisableFilter", address(switch_filter<false>)},
                                // Nobody calls these four, but the module must have them.
                                {"FbwfRestoreFile", address(not_supported)},
                                {"FbwfFindFirst", address(not_supported)},
                                {"FbwfFindNext", address(not_supported)},
                                {"FbwfFindClose", address(not_supported)},
                            });
}

}  // namespace plat::volume
