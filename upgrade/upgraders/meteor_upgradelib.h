#pragma once

#include "upgrade/upgraders/product_upgrader.h"

namespace tw::upgradelib::meteor_upgradelib {

/// Has "Msiexec" install the print engine's package, when that is newer than the installed library.
class MeteorUpgradeLib final : public ProductUpgrader {
 public:
  MeteorUpgradeLib() : ProductUpgrader("METEOR", "meteor_upgrade") {}

 private:
  [[nodiscard]] std::vector<DefaultSetting> defaults() const override;
  void read_settings(const Configuration& configuration) override;
  void forget_settings() override { settings_ = {}; }
  void require_new_version() override;
  void install() override;

  /// Empty when the package cannot be read.
  [[nodiscard]] std::string offered_version() const;

  struct Settings {
    std::string library;  ///< the installed one
    std::string update_path;
    std::string version_name_tag;  ///< the package's property that holds its version
    std::string package;
  } settings_;
};

}  // namespace tw::upgradelib::meteor_upgradelib
