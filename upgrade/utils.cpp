#include "upgrade/utils.h"

#include <algorithm>
#include <stdexcept>

#include "corelib/text.h"
#include "platform/host.h"
#include "platform/processes/program.h"
#include "platform/text.h"

namespace tw::upgradelib::utils {

namespace {

/// Returns the folder of the running program as this computer writes it, with slashes.
io::Path executable_folder() {
  return io::Path(plat::program_path()).parent_path();
}

}  // namespace

std::wstring to_wide(std::string_view text) {
  return text::ansi_to_wide(text);
}

std::string to_narrow(std::wstring_view text) {
  return text::wide_to_ansi(text);
}

io::Path to_path(std::string_view text) {
  return plat::utf8_from_any(text);
}

std::string path_to_string(const io::Path& path) {
  std::string text = path.string();
  std::ranges::replace(text, '/', '\\');
  return text;
}

std::string path_in(const std::string& folder, std::string_view name) {
  return folder + (folder.ends_with('\\') ? "" : "\\") + std::string(name);
}

bool is_file(const io::Path& path) {
  return io::is_regular_file(path);
}

std::string current_folder() {
  return path_to_string(io::current_path());
}

std::string configuration_file_path() {
  return path_in(current_folder(), "upgrade_configuration.json");
}

std::string get_executable_folder() {
  return path_to_string(executable_folder());
}

std::wstring get_user_profile_folder() {
  const std::string home = plat::home_folder();
  if (home.empty()) throw std::runtime_error("Failed to get user profile path.");
  return to_wide(path_to_string(home));
}

std::string get_test_folder() {
  io::Path above;  // the folders before `part`
  for (const auto& part : executable_folder()) {
    if (part == "bin") return path_to_string(above / test_source_folder_name() / test_folder_name());
    above /= part;
  }
  return {};
}

io::Path test_source_folder_name() {
  return "src";
}

io::Path test_folder_name() {
  return "upgradelib_test";
}

}  // namespace tw::upgradelib::utils
