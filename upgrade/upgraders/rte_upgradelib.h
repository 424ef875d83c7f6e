#pragma once

#include "upgrade/upgraders/product_upgrader.h"
#include "upgrade/versions.h"

namespace tw::upgradelib::rte_upgradelib {

/// Replaces the soft PLC's runtime by that of the newest setup in the update folder, and updates the driver
/// of its Ethernet adapter. A runtime is uninstalled by the setup of its own version, which must lie there
/// too, as must the response files "rte_installer.iss" and "rte_uninstaller.iss".
class RteUpgradeLib final : public ProductUpgrader {
 public:
  RteUpgradeLib() : ProductUpgrader("RTE", "rte_upgrade") {}

 private:
  struct Setup {
    std::string path;
    utils::Version version;
  };

  [[nodiscard]] std::vector<DefaultSetting> defaults() const override;
  void read_settings(const Configuration& configuration) override;
  void forget_settings() override { settings_ = {}; }
  void require_new_version() override;
  void install() override;

  void uninstall() const;
  void update_driver_and_report(bool needs_restart) const;

  // These throw when they find nothing.
  void check_update_folder() const;
  [[nodiscard]] utils::Version find_highest_version() const;
  [[nodiscard]] std::string find_newest_setup() const;
  [[nodiscard]] std::string find_installed_setup() const;
  /// The argument that names a response file of the update folder. `role` is what the message calls it.
  [[nodiscard]] std::string response_file_argument(const std::string& file, const std::string& role) const;

  /// A missing folder is created, and its path thrown between `before` and `after`.
  void require_update_folder(const std::string& before, const std::string& after) const;
  /// The names in the update folder, sorted.
  [[nodiscard]] std::vector<std::string> entries() const;
  [[nodiscard]] std::vector<Setup> setups() const;
  [[nodiscard]] Setup newest_setup() const;
  [[noreturn]] void throw_no_setups() const;

  /// Without a path, that of the installed runtime. Empty when there is none.
  [[nodiscard]] std::string read_version(const std::string& path = {}) const;

  struct Settings {
    std::string executable_path;  ///< the program whose version counts as the runtime's
    std::string update_path;
    std::string ethernet_device_name;
    std::string ethernet_driver_update;
  } settings_;
};

}  // namespace tw::upgradelib::rte_upgradelib
