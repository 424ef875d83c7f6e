#include "upgrade/upgraders/meteor_upgradelib.h"

#include <stdexcept>

#include "upgrade/errors.h"
#include "upgrade/installer.h"
#include "upgrade/utils.h"
#include "upgrade/versions.h"

namespace tw::upgradelib::meteor_upgradelib {

std::vector<DefaultSetting> MeteorUpgradeLib::defaults() const {
  return {
      {"install_path", R"(C:\Program Files\Meteor Inkjet\Meteor)"},
      {"update_path", R"(C:\Updates\Meteor)"},
      {"version_name_tag", "ProductVersion"},
      {.key = "files_to_update", .list = {"PRINTENGINE-SDK-ALL-64-Bit.msi"}},
  };
}

void MeteorUpgradeLib::read_settings(const Configuration& configuration) {
  settings_.library = utils::path_in(configuration.install_path(), "PrintEngine.dll");
  settings_.update_path = configuration.update_path();
  settings_.version_name_tag = configuration.version_name_tag();
  const std::vector<std::string> files = configuration.files_to_update();  // throws for an empty list
  if (files.size() > 1) {
    throw_error(name() +
                " use only one single installer in files to update. Check json configuration file: " +
                configuration.path());
  }
  settings_.package = utils::path_in(settings_.update_path, files.front());
}

void MeteorUpgradeLib::require_new_version() {
  // A missing update folder is created, so that somebody can put the package there.
  io::create_directories(settings_.update_path);
  if (!io::exists(settings_.package)) throw_missing_file(settings_.package);
  const utils::Version offered = utils::to_version(offered_version());
  if (offered == utils::no_version) throw_missing_tag(settings_.version_name_tag, settings_.package);
  const std::string installed = utils::file_version_or_empty(settings_.library);
  // When the package is not newer, this throws.
  conclude(offered > utils::to_version(installed), installed);
}

void MeteorUpgradeLib::install() {
  // "/qb!" shows a progress bar without a button to cancel. "/l*v" writes a full log, here into the working
  // folder.
  const std::uint32_t code = run_installer(
      {"Msiexec", "/i", utils::path_argument(settings_.package), "/qb!", "/l*v", "meteor_install.log"});
  if (!utils::has_installed(code)) return;  // run_installer() has logged the failure
  log_success(utils::get_msi_property(settings_.package, settings_.version_name_tag),
              code == system_code::restart_required ? restart_note : "");
}

std::string MeteorUpgradeLib::offered_version() const {
  try {
    return utils::get_msi_property(settings_.package, settings_.version_name_tag);
  } catch (const std::runtime_error&) {
    return {};
  }
}

}  // namespace tw::upgradelib::meteor_upgradelib
