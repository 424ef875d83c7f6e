#include "upgrade/upgraders/product_upgrader.h"

#include "upgrade/errors.h"
#include "upgrade/installer.h"

namespace tw::upgradelib {

void ProductUpgrader::init(const tw_upgradelib_config& config) {
  log_ = config.log;
  try {
    // A missing configuration file is created with the defaults.
    read_settings(Configuration(name_, section_, defaults()));
  } catch (...) {
    // This forgets the log callback, and the settings that were read before the failure.
    cleanup();
    throw;
  }
}

void ProductUpgrader::cleanup() {
  clear_upgrade_due();
  forget_settings();
  log_ = nullptr;
}

void ProductUpgrader::upgrade() {
  if (!upgrade_due_) throw_error(name_ + " is not upgradable");
  install();
}

void ProductUpgrader::check() {
  // An earlier check may have found a new version. That no longer counts when require_new_version() throws.
  clear_upgrade_due();
  require_new_version();
  upgrade_due_ = true;
}

void ProductUpgrader::log(tw_upgradelib_level level, const std::string& text) const {
  if (log_) log_(text.c_str(), level);
}

void ProductUpgrader::conclude(bool is_due, const std::string& installed_version) const {
  const std::string product = name_ + ' ' + installed_version;
  if (!is_due) throw_error("No upgrade to do for " + product);
  log(tw_upgradelib_level_info, "Upgrade to do for " + product);
}

void ProductUpgrader::throw_missing_file(const std::string& path) const {
  throw_error(name_ + ", file " + path + " not exist");
}

void ProductUpgrader::throw_missing_tag(const std::string& tag, const std::string& path) const {
  throw_error(name_ + ", version tag '" + tag + "' not found in '" + path + "' file.");
}

std::uint32_t ProductUpgrader::run_installer(const std::vector<std::string>& arguments) const {
  const std::uint32_t code = utils::run_program(arguments);
  if (!utils::has_installed(code)) log(tw_upgradelib_level_error, name_ + utils::failure_text(code));
  return code;
}

void ProductUpgrader::log_success(const std::string& version, const std::string& more,
                                  tw_upgradelib_level level) const {
  log(level, name_ + ' ' + version + " updated successfully" + more);
}

}  // namespace tw::upgradelib
