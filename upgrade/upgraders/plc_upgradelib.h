#pragma once

#include "upgrade/upgraders/file_upgrader.h"

namespace tw::upgradelib::plc_upgradelib {

/// Replaces the soft PLC's project, with its web visualisation, by one of any other version, an older one
/// too.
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
