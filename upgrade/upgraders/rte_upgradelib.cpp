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

/// An uninstallation goes on for a while after its program has ended.
constexpr int pause_after_uninstall_ms = 10'000;

constexpr const char* copy_setups_note = " created. Copy new and installed setups to procede with upgrade.";

/// No other program in the update folder is ever started.
bool is_setup_name(const std::string& name) {
  return name.starts_with("CODESYS Control RTE") && name.ends_with(".exe");
}

/// A setup's version as the runtime itself writes it: 3.5.1730.0 and 3.5.17.300 are both 3.5.17.30.
std::string normalize_version(const std::string& text) {
  tw::utils::StringVector parts;
  if (tw::utils::split(text, parts, ".") != 4) return "Invalid version format";
  if (parts[2].size() == 4) {
    parts[3] = parts[2].substr(2);
    parts[2].resize(2);
  }
  if (parts[3].size() == 3) parts[3].resize(2);
  return parts[0] + '.' + parts[1] + '.' + parts[2] + '.' + parts[3];
}

}  // namespace

std::vector<DefaultSetting> RteUpgradeLib::defaults() const {
  return {
      {"component_name", "4"},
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
  std::ignore = configuration.version_name_tag();  // required, though versions come from resources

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
  const std::string responses = response_file_argument("rte_installer.iss", "Installer");
  if (utils::is_file(settings_.executable_path)) uninstall();
  const std::uint32_t code = run_installer(utils::setup_command(setup, {responses}));
  if (utils::has_installed(code)) update_driver_and_report(code == system_code::restart_required);
}

void RteUpgradeLib::uninstall() const {
  const std::string setup = find_installed_setup();
  const std::string responses = response_file_argument("rte_uninstaller.iss", "Uninstaller");
  const std::uint32_t code = utils::run_program(utils::setup_command(setup, {"/s", "/x", responses}));
  // The installation is tried whatever came of this.
  if (code == system_code::elevation_required) {
    log(tw_upgradelib_level_error, name() + " administrator rights required.");
  }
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
  const std::string outcome =
      needs_restart ? "not updated: " + driver.message + restart_note : "update failed: " + driver.message;
  log_success(read_version(), ", but ethernet driver " + outcome, tw_upgradelib_level_warning);
}

void RteUpgradeLib::check_update_folder() const {
  require_update_folder(name() + ", ", " created. Add at least one setup to continue.");
  const std::vector<std::string> names = entries();
  if (names.empty()) {
    throw_error(name() + ", " + settings_.update_path +
                "' directory is empty. Add at least one setup to continue.");
  }
  if (std::ranges::none_of(names, is_setup_name)) throw_no_setups();
}

utils::Version RteUpgradeLib::find_highest_version() const {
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
    const std::string text = utils::path_to_string(path);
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
    found.push_back({path, utils::to_version(normalize_version(read_version(path)))});
  }
  return found;
}

RteUpgradeLib::Setup RteUpgradeLib::newest_setup() const {
  const std::vector<Setup> all = setups();
  if (all.empty()) throw_no_setups();
  // From the end: of equal versions the last one counts.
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
