#include "upgrade/upgraders/hmi_upgradelib.h"

#include "platform/text.h"
#include "upgrade/errors.h"
#include "upgrade/installer.h"
#include "upgrade/utils.h"
#include "upgrade/versions.h"

namespace tw::upgradelib::hmi_upgradelib {

std::vector<DefaultSetting> HmiUpgradeLib::defaults() const {
  return {
      // This folder lies in the user's home folder, whose path read_settings() puts before it.
      {"install_path", R"(\AppData\Local\Programs\vx-firmware-hmi)"},
      {"install_executable", "vx-firmware.exe"},
      {"update_path", R"(C:\Updates\Hmi)"},
      {.key = "files_to_update", .list = {"TW VXK-hmi-0.0.51-setup.exe"}},
  };
}

void HmiUpgradeLib::read_settings(const Configuration& configuration) {
  // "install_path" and "install_executable" may be missing. When they lead to no program, the program counts
  // as not installed, and its setup is always due.
  std::string folder = configuration.text("install_path");
  // "\AppData\" is a folder in the user's home folder, so the path of the home folder is put before it.
  if (plat::lower(folder).starts_with(R"(\appdata\)")) {
    folder.insert(0, utils::to_narrow(utils::get_user_profile_folder()));
  }
  settings_.executable_path = utils::path_in(folder, configuration.text("install_executable"));

  const std::string update_path = configuration.update_path();
  const std::vector<std::string> files = configuration.files_to_update();  // throws for an empty list
  if (files.size() > 1) {
    throw_error("One single " + name() + " installer is required. Check file: " + configuration.path());
  }
  settings_.setup = utils::path_in(update_path, files.front());
}

void HmiUpgradeLib::require_new_version() {
  if (!utils::is_file(settings_.setup)) throw_missing_file(settings_.setup);
  if (!utils::is_file(settings_.executable_path)) return;  // a first installation is always due
  const std::string installed = installed_version();
  // The setup is an .exe file, and get_msi_file_version() reads the version of such a file.
  const std::string offered = utils::to_narrow(utils::get_msi_file_version(utils::to_wide(settings_.setup)));
  if (offered.empty()) throw_error(name() + ", no version found in " + settings_.setup);
  // When the setup is not newer, this throws.
  conclude(utils::to_version(offered) > utils::to_version(installed), installed);
}

void HmiUpgradeLib::install() {
  const std::uint32_t code = run_installer(utils::setup_command(settings_.setup));
  if (!utils::has_installed(code)) return;  // run_installer() has logged the failure
  // The message ends with the note about the restart, or with a full stop.
  log_success(installed_version(), code == system_code::restart_required ? restart_note : ".");
}

std::string HmiUpgradeLib::installed_version() const {
  return utils::to_narrow(utils::get_product_version(utils::to_wide(settings_.executable_path)));
}

}  // namespace tw::upgradelib::hmi_upgradelib
