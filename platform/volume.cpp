#include "platform/volume.h"

#include <cerrno>
#include <filesystem>
#include <fstream>
#include <sstream>
#include <string>

#include "platform/files.h"
#include "platform/settings.h"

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

}  // namespace

bool exists() {
  return !volume_folder().empty();
}

// The state file holds the id of the start during which it was written, and whether the protection was active
// then and will be from the next start on: "ea415c7d-4f88-4877-adb2-d55f129e2178 1 0".
bool query(State& state) {
  if (!folder_exists(volume_folder().string())) return false;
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

}  // namespace plat::volume
