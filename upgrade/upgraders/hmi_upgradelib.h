#pragma once

#include "upgrade/upgraders/product_upgrader.h"

namespace tw::upgradelib::hmi_upgradelib {

/// Upgrades the separately installed operator program by running its setup. An upgrade is due when the setup
/// is newer than the installed program, or when the program is not installed yet.
///
/// When the setting "install_path" begins with "\AppData\", that folder lies in the user's home folder.
class HmiUpgradeLib final : public ProductUpgrader {
 public:
  HmiUpgradeLib() : ProductUpgrader("HMI", "hmi_upgrade") {}

 private:
  [[nodiscard]] std::vector<DefaultSetting> defaults() const override;
  void read_settings(const Configuration& configuration) override;
  void forget_settings() override { settings_ = {}; }
  /// Returns only when the setup is newer than the installed program, or when the program is not installed.
  /// Throws otherwise.
  void require_new_version() override;
  void install() override;

  /// Returns the version of the installed program. Throws std::runtime_error when it cannot be read.
  [[nodiscard]] std::string installed_version() const;

  struct Settings {
    std::string executable_path;  ///< the installed program
    std::string setup;            ///< the setup program in the update folder
  } settings_;
};

}  // namespace tw::upgradelib::hmi_upgradelib
