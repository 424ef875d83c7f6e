#pragma once

#include <string>

#include "upgrade/upgraders/meteor_upgradelib.h"
#include "upgrade/upgraders/plc_upgradelib.h"
#include "upgrade/upgraders/shell_upgradelib.h"

namespace tw::upgradelib::automatic_upgradelib {

/// Upgrades the soft PLC's project, the kiosk shell and the print engine in one call, each if it has a
/// section in the configuration file and is due. Why one of them is left alone is told as information.
class AutomaticUpgradeLib final : public IUpgradelib {
 public:
  /// Throws when there is no configuration file.
  void init(const tw_upgradelib_config& config) override;
  void cleanup() override { log_ = nullptr; }
  /// Reads the file anew. After a product whose upgrade throws, the others are not upgraded.
  void upgrade() override;
  /// The checks are part of upgrade.
  void check() override {}

 private:
  tw_upgradelib_log_callback log_ = nullptr;
  std::string configuration_path_;
  plc_upgradelib::PlcUpgradeLib plc_;
  meteor_upgradelib::MeteorUpgradeLib meteor_;
  shell_upgradelib::ShellUpgradeLib shell_;
};

}  // namespace tw::upgradelib::automatic_upgradelib
