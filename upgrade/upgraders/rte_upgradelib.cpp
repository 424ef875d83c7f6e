#include "upgrade/upgraders/rte_upgradelib.h"

#include <algorithm>
#include <stdexcept>
#include <tuple>

#include "corelib/utils.h"
#include "platform/clock.h"
#include "platform/text.h"
#include "upgrade/errors.h"
#include "upgrade/installer.h"
#include "upgrade/utils.h"

namespace tw::upgradelib::rte_upgradelib {

namespace {

/// The pause between the uninstallation and the installation. The uninstallation may still be at work when
/// its program has ended.
constexpr int pause_after_uninstall_ms = 10'000;

constexpr const char* copy_setups_note = " created. Copy new and installed setups to procede with upgrade.";

/// True when the name is that of a runtime's setup. Other files in the update folder are never started.
bool is_setup_name(const std::string& name) {
  return name.starts_with("CODESYS Control RTE") && name.ends_with(".exe");
}

/// Converts the version of a setup into the form in which the installed runtime tells the same version.
/// Setups write 3.5.17.30 as 3.5.1730.0 or 3.5.17.300. A text that does not have four parts becomes one that
/// utils::to_version() reads as `no_version`.
std::string normalize_version(const std::string& text) {
  tw::utils::StringVector parts;
  if (tw::utils::split(text, parts, ".") != 4) return "Invalid version format";
  if (parts[2].size() == 4) {  // such as 3.5.1730.0
    parts[3] = parts[2].substr(2);
    parts[2].resize(2);
  }
  if (parts[3].size() == 3) parts[3].resize(2);  // such as 3.5.17.300
  return parts[0] + '.' + parts[1] + '.' + parts[2] + '.' + parts[3];
}

}  // namespace

std::vector<DefaultSetting> RteUpgradeLib::defaults() const {
  return {
      {"component_name", "4"},  // the upgrade does not depend on this setting
      {"install_path", R"(C:\Program Files\CODESYS\CODESYS Control RTE3)"},
      {"executable_version_check", "CODESYSControlRTESysTray.exe"},
      {"update_path", R"(C:\Updates\Rte)"},
      {"version_name_tag", "KernelVersion"},
      {"ethernet_device_name", "CODESYS EtherExpress GB Ethernet Adapter"},
      {"ethernet_driver_update", R"(C:\Program Files\CODESYS\CODESYS Control RTE3\CmpEt1000MPD)"},
  };
}

void RteUpgradeLib::read_settings(const Configuration& configuration) {
  const std::string install_path = configuration.install_path();
  settings_.executable_path = utils::path_in(
      install_path, configuration.required("executable_version_check", "executable name for version check"));
  settings_.update_path = configuration.update_path();
  // This setting only has to be there. The versions are read from the programs' version resources, for which
  // no tag is needed.
  std::ignore = configuration.version_name_tag();

  // Without these two settings the runtime is upgraded all the same, but not the driver.
  const auto optional = [&](std::string_view key, std::string_view meaning) {
    std::string value = configuration.text(key);
    if (value.empty()) {
      log(tw_upgradelib_level_info,
          configuration.empty_message(meaning) + ". Ethernet driver will not updated.");
    }
    return value;
  };
  settings_.ethernet_driver_update = optional("ethernet_driver_update", "ethernet driver update path");
  settings_.ethernet_device_name = optional("ethernet_device_name", "ethernet device name");
}

void RteUpgradeLib::require_new_version() {
  check_update_folder();
  const utils::Version offered = find_highest_version();
  const std::string installed = read_version();
  conclude(offered > utils::to_version(installed), installed);
}

void RteUpgradeLib::install() {
  const std::string setup = find_newest_setup();
  // This throws when the file is missing, so it comes before anything is uninstalled.
  const std::string responses = response_file_argument("rte_installer.iss", "Installer");
  if (utils::is_file(settings_.executable_path)) uninstall();
  // The setup runs without "/s", so it may still ask the user something. This call waits for its end, however
  // long that takes.
  const std::uint32_t code = run_installer(utils::setup_command(setup, {responses}));
  if (utils::has_installed(code)) update_driver_and_report(code == system_code::restart_required);
}

void RteUpgradeLib::uninstall() const {
  const std::string setup = find_installed_setup();
  const std::string responses = response_file_argument("rte_uninstaller.iss", "Uninstaller");
  // "/s" keeps the setup from asking anything, and "/x" makes it uninstall.
  const std::uint32_t code = utils::run_program(utils::setup_command(setup, {"/s", "/x", responses}));
  // A failure is not thrown, because the new version is installed whatever came of the uninstallation. Only
  // missing rights are logged.
  if (code == system_code::elevation_required) {
    log(tw_upgradelib_level_error, name() + " administrator rights required.");
  }
  // The uninstallation may still be at work when its program has ended.
  plat::sleep_ms(pause_after_uninstall_ms);
}

void RteUpgradeLib::update_driver_and_report(bool needs_restart) const {
  const utils::DriverUpdateResult driver =
      utils::update_network_driver(settings_.ethernet_device_name, settings_.ethernet_driver_update);
  if (driver.updated) {
    log_success(read_version(),
                std::string(" and ethernet driver updated") + (needs_restart ? restart_note : "."));
    return;
  }
  // Both texts mean that the driver was not updated. Only their wording differs.
  const std::string outcome =
      needs_restart ? "not updated: " + driver.message + restart_note : "update failed: " + driver.message;
  log_success(read_version(), ", but ethernet driver " + outcome, tw_upgradelib_level_warning);
}

void RteUpgradeLib::check_update_folder() const {
  // When the folder is missing, this creates it and throws. The folder's path stands between the two texts.
  require_update_folder(name() + ", ", " created. Add at least one setup to continue.");
  const std::vector<std::string> names = entries();
  if (names.empty()) {
    // In this text an apostrophe stands only behind the path. A test expects exactly this text.
    throw_error(name() + ", " + settings_.update_path +
                "' directory is empty. Add at least one setup to continue.");
  }
  if (std::ranges::none_of(names, is_setup_name)) throw_no_setups();
}

utils::Version RteUpgradeLib::find_highest_version() const {
  // Somebody may have removed the folder since check_update_folder() has found it. The last word of this
  // message is misspelt, so the message is not the same as `copy_setups_note`.
  require_update_folder("", " created. Copy new and installed setups to procede with upgade.");
  return newest_setup().version;
}

std::string RteUpgradeLib::find_newest_setup() const {
  require_update_folder("", copy_setups_note);
  return newest_setup().path;
}

std::string RteUpgradeLib::find_installed_setup() const {
  require_update_folder("", copy_setups_note);
  const std::string installed = read_version();
  for (const Setup& setup : setups()) {
    if (setup.version == utils::to_version(installed)) return setup.path;
  }
  throw_error("Setup to Uninstall the current '" + installed + "' version not presente in '" +
              settings_.update_path + "' directory.");
}

std::string RteUpgradeLib::response_file_argument(const std::string& file, const std::string& role) const {
  const std::string path = utils::path_in(settings_.update_path, file);
  if (!io::exists(path)) {
    throw_error(name() + " update failed. " + role + " response file '" + path + "' not found.");
  }
  return "/f1" + utils::path_argument(path);
}

void RteUpgradeLib::require_update_folder(const std::string& before, const std::string& after) const {
  if (io::exists(settings_.update_path)) return;
  io::create_directories(settings_.update_path);
  throw_error(before + settings_.update_path + after);
}

std::vector<std::string> RteUpgradeLib::entries() const {
  io::PathList paths;
  if (!io::list_directory(settings_.update_path, paths)) {
    throw std::runtime_error("Failed to list directory: " + settings_.update_path);
  }
  std::vector<std::string> names;
  for (const io::Path& path : paths) {
    const std::string text = utils::path_to_string(path);  // with backslashes
    names.push_back(plat::utf8_from_any(text.substr(text.rfind('\\') + 1)));
  }
  std::ranges::sort(names, plat::less_ignoring_case);
  return names;
}

std::vector<RteUpgradeLib::Setup> RteUpgradeLib::setups() const {
  std::vector<Setup> found;
  for (const std::string& entry : entries()) {
    if (!is_setup_name(entry)) continue;
    const std::string path = utils::path_in(settings_.update_path, entry);
    // A setup can write its version in another form than the installed runtime.
    found.push_back({path, utils::to_version(normalize_version(read_version(path)))});
  }
  return found;
}

RteUpgradeLib::Setup RteUpgradeLib::newest_setup() const {
  const std::vector<Setup> all = setups();
  if (all.empty()) throw_no_setups();
  // The search begins at the end, so of several setups with the highest version the last one is taken.
  return *std::ranges::max_element(all.rbegin(), all.rend(), {}, &Setup::version);
}

void RteUpgradeLib::throw_no_setups() const {
  throw_error("'" + settings_.update_path + "' directory must contain valid setup files.");
}

std::string RteUpgradeLib::read_version(const std::string& path) const {
  if (!path.empty() && !io::exists(path)) throw_error("'" + path + "' file not exist.");
  return utils::file_version_or_empty(path.empty() ? settings_.executable_path : path);
}

}  // namespace tw::upgradelib::rte_upgradelib
