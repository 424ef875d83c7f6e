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

/// Whether what is written into the folder is gone after the next start.
bool is_volatile(const fs::path& folder) {
  struct statfs system {};
  if (::statfs(folder.c_str(), &system) != 0) return false;
  const auto kind = static_cast<std::uint32_t>(system.f_type);
  return kind == OVERLAYFS_SUPER_MAGIC || kind == TMPFS_MAGIC || kind == RAMFS_MAGIC;
}

/// Where the file system that holds the folder begins.
fs::path mount_point(fs::path folder) {
  const auto device = [](const fs::path& path) {
    struct stat status {};
    return ::stat(path.c_str(), &status) == 0 ? status.st_dev : 0;
  };
  while (folder.has_relative_path() && device(folder.parent_path()) == device(folder))
    folder = folder.parent_path();
  return folder;
}

/// The file's own place on the disk.
fs::path place_of(const fs::path& file) {
  const fs::path mounted = mount_point(file.parent_path());
  const bool has_all = folder_exists((volume_folder() / mounted.relative_path()).string());
  return volume_folder() / (has_all ? file.relative_path() : file.lexically_relative(mounted));
}

/// Writes the records that the file's place on the disk does not have yet. False where that place has another
/// file, or none: then the file is to be written whole, or a power cut would leave a mixture of both.
bool put_new_records(const std::string& file, const std::string& place, std::size_t size) {
  constexpr std::size_t at_most = 4;  // new records; usually there is one, and more after failed commits
  const auto source = FileStream::open(file, "rb"), target = FileStream::open(place, "rb");
  if (!source || !target) return false;

  std::vector<std::pair<std::uint64_t, std::string>> news;
  std::string record(size, '\0'), known(size, '\0');
  for (std::uint64_t index = 0;; ++index) {
    const std::size_t count = source->read(record.data(), size);
    const std::size_t known_count = target->read(known.data(), size);
    if (count == 0 && known_count == 0) break;
    if (count == size && known_count == size && record == known) continue;
    if (count != size || news.size() == at_most) return false;
    news.emplace_back(index, record);
  }
  return std::ranges::all_of(news,
                             [&](const auto& one) { return write_record(place, one.first, one.second); });
}

// The library's functions; each returns 0 or a system error number.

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

/// Nobody keeps a list of the files that wait for a commit, so none can be found or taken back.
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
  return {is_active, is_active};
}

int set_active_after_restart(bool /*on*/) {
  return ENOTSUP;
}

int commit(std::string_view path, std::size_t record_size) {
  if (!exists()) return 0;
  const fs::path name = host_path(path);
  std::error_code error;
  // Without symbolic links, which may lead to another disk.
  const fs::path file = fs::weakly_canonical(fs::absolute(name, error), error);
  if (name.empty() || !folder_exists(file.parent_path().string())) return ENOENT;
  if (!is_volatile(file.parent_path())) return 0;
  // Where the disk is not mounted there may be an empty folder, which is lost too.
  if (!is_reachable() || is_volatile(volume_folder())) return ENODEV;

  // One at a time, so that of two commits of one file the later one has the later content.
  static std::mutex one_at_a_time;
  const std::scoped_lock lock(one_at_a_time);
  const std::string place = place_of(file).string();
  const std::string folder = fs::path(place).parent_path().string();
  if (file_exists(file.string())) {
    if (record_size != 0 && put_new_records(file.string(), place, record_size)) return 0;
    return make_folder(folder) && copy_file(file.string(), place) ? 0 : EIO;
  }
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
                                {"FbwfRestoreFile", address(not_supported)},
                                {"FbwfFindFirst", address(not_supported)},
                                {"FbwfFindNext", address(not_supported)},
                                {"FbwfFindClose", address(not_supported)},
                            });
}

}  // namespace plat::volume
