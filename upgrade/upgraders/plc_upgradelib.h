#pragma once

#include "upgrade/upgraders/file_upgrader.h"

namespace tw::upgradelib::plc_upgradelib {

/// Upgrades the soft PLC's project with its web visualisation. An upgrade is due when the offered version
/// differs from the installed one, so an older project is installed as well.
class PlcUpgradeLib final : public FileUpgrader {
 public:
  PlcUpgradeLib() : FileUpgrader("PLC", "plc_upgrade") {}

 private:
  [[nodiscard]] std::vector<DefaultSetting> defaults() const override;
  void read_settings(const Configuration& configuration) override;
  [[nodiscard]] bool is_due(const utils::Version& offered, const utils::Version& installed) const override {
    return offered != installed;
  }
};

}  // namespace tw::upgradelib::plc_upgradelib
