#pragma once

#include "upgrade/upgraders/product_upgrader.h"

namespace tw::upgradelib::hmi_upgradelib {

/// Runs the setup of the separately installed operator program, when that is newer than the program or there
/// is no program yet. An install path that begins with "\AppData\" lies in the user's own folder.
class HmiUpgradeLib final : public ProductUpgrader {
 public:
  HmiUpgradeLib() : ProductUpgrader("HMI", "hmi_upgrade") {}

 private:
  [[nodiscard]] std::vector<DefaultSetting> defaults() const override;
  void read_settings(const Configuration& configuration) override;
  void forget_settings() override { settings_ = {}; }
  void require_new_version() override;
  void install() override;

  /// Throws std::runtime_error when it cannot be read.
  [[nodiscard]] std::string installed_version() const;

  struct Settings {
    std::string executable_path;  ///< the installed program
    std::string setup;
  } settings_;
};

}  // namespace tw::upgradelib::hmi_upgradelib
