#include "platform/files/volume.h"

#include <cerrno>
#include <cstdint>
#include <filesystem>
#include <fstream>
#include <sstream>
#include <string>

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

fs::path state_file() {
  return volume_folder() / "state";
}

/// Another one after each start of the computer.
std::string start_id() {
  std::string id;
  std::ifstream("/proc/sys/kernel/random/boot_id") >> id;
  return id;
}

// The library's functions; each returns 0 or a system error number.

std::uint32_t commit_file(const wchar_t* volume, const wchar_t* path) {
  return commit(utf8(volume) + utf8(path));
}

std::uint32_t is_filter_enabled(std::uint32_t* now, std::uint32_t* after_restart) {
  State state;
  if (!query(state)) return EIO;
  *now = state.active_now;
  *after_restart = state.active_after_restart;
  return 0;
}

template <bool on>
std::uint32_t switch_filter() {
  return set_active_after_restart(on);
}

/// This volume keeps no list of the files that wait for a commit, so none can be found or taken back.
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

// The state file holds the id of the start during which it was written, and whether the protection was active
// then and will be from the next start on: "ea415c7d-4f88-4877-adb2-d55f129e2178 1 0".
bool query(State& state) {
  if (!is_reachable()) return false;
  if (!file_exists(state_file().string())) {  // never switched on
    state = {};
    return true;
  }
  std::istringstream text(read_file(state_file().string()).value_or(""));
  std::string written_in;
  State then;
  if (!(text >> written_in >> then.active_now >> then.active_after_restart)) return false;
  if (written_in != start_id()) then.active_now = then.active_after_restart;
  state = then;
  return true;
}

int set_active_after_restart(bool on) {
  State state;
  if (!query(state)) return EIO;
  std::ostringstream text;
  text << start_id() << ' ' << state.active_now << ' ' << on << '\n';
  return replace_file(state_file().string(), text.str()) ? 0 : EIO;
}

int commit(std::string_view path) {
  if (!exists()) return 0;
  State state;
  if (!query(state)) return EIO;
  if (!state.active_now) return 0;

  std::error_code no_drive;
  const fs::path file = fs::absolute(host_path(path), no_drive).lexically_normal();
  const fs::path copy = volume_folder() / "committed" / file.relative_path();
  if (!file_exists(file.string())) {
    remove_file(copy.string());
    return ENOENT;
  }
  return make_folder(copy.parent_path().string()) && copy_file(file.string(), copy.string()) ? 0 : EIO;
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
