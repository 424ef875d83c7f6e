#pragma once

#include "upgrade/upgraders/product_upgrader.h"

namespace tw::upgradelib::meteor_upgradelib {

/// Upgrades the print engine, which is another maker's software. Lets the Windows tool "Msiexec" install the
/// engine's package when the package is newer than the engine's installed library.
class MeteorUpgradeLib final : public ProductUpgrader {
 public:
  MeteorUpgradeLib() : ProductUpgrader("METEOR", "meteor_upgrade") {}

 private:
  [[nodiscard]] std::vector<DefaultSetting> defaults() const override;
  void read_settings(const Configuration& configuration) override;
  void forget_settings() override { settings_ = {}; }
  /// Returns only when the package is newer than the installed library, and throws otherwise.
  void require_new_version() override;
  void install() override;

  /// Returns the version of the package, or an empty text when the package cannot be read.
  [[nodiscard]] std::string offered_version() const;

  struct Settings {
    std::string library;      ///< the installed library, whose version counts as that of the print engine
    std::string update_path;  ///< the folder into which somebody puts the package
    std::string version_name_tag;  ///< the package's property that holds its version
    std::string package;           ///< the path of the package
  } settings_;
};

}  // namespace tw::upgradelib::meteor_upgradelib
