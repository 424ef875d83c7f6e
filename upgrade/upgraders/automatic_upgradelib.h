#pragma once

#include <string>

#include "upgrade/upgraders/meteor_upgradelib.h"
#include "upgrade/upgraders/plc_upgradelib.h"
#include "upgrade/upgraders/shell_upgradelib.h"

namespace tw::upgradelib::automatic_upgradelib {

/// Upgrades the soft PLC's project, the kiosk shell and the print engine in one call. A product is upgraded
/// when it has a section in the configuration file and its upgrade is due. The reason why a product with a
/// section is left alone is logged as information, not as an error.
class AutomaticUpgradeLib final : public IUpgradelib {
 public:
  /// Throws when there is no configuration file.
  void init(const tw_upgradelib_config& config) override;
  void cleanup() override { log_ = nullptr; }
  /// Reads the configuration file, checks all products, and then upgrades those that are due. When the
  /// upgrade of one product throws, the products after it are not upgraded.
  void upgrade() override;
  /// Does nothing, because upgrade() does the checks.
  void check() override {}

 private:
  tw_upgradelib_log_callback log_ = nullptr;
  std::string configuration_path_;
  plc_upgradelib::PlcUpgradeLib plc_;
  meteor_upgradelib::MeteorUpgradeLib meteor_;
  shell_upgradelib::ShellUpgradeLib shell_;
};

}  // namespace tw::upgradelib::automatic_upgradelib
