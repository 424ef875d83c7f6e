#pragma once

#include "upgrade/upgraders/product_upgrader.h"
#include "upgrade/versions.h"

namespace tw::upgradelib::rte_upgradelib {

/// Upgrades the soft PLC's runtime with the newest setup in the update folder, and updates the driver of its
/// Ethernet adapter.
///
/// The installed runtime is uninstalled first, by the setup of its own version. So this older setup must lie
/// in the update folder too, and so must the response files "rte_installer.iss" and "rte_uninstaller.iss".
/// They hold the answers to what the setups ask.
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
  /// Uninstalls the present runtime, if there is one. Then runs the newest setup in the update folder, and
  /// after a success updates the driver of the Ethernet adapter.
  void install() override;

  /// Uninstalls the present runtime with the setup of the same version. Throws when this setup or its
  /// response file is missing, but not when the setup fails.
  void uninstall() const;
  /// Updates the driver of the Ethernet adapter. Then logs the version of the runtime that is now installed,
  /// and whether the driver was updated. `needs_restart` says that the runtime's setup has asked for a
  /// restart.
  void update_driver_and_report(bool needs_restart) const;

  // The next five functions throw UpgradeLibException when they don't find what they look for.

  /// Returns only when the update folder holds at least one setup, and throws otherwise.
  void check_update_folder() const;
  /// Returns the version of the newest setup.
  [[nodiscard]] utils::Version find_highest_version() const;
  /// Returns the path of the newest setup.
  [[nodiscard]] std::string find_newest_setup() const;
  /// Returns the path of the setup that has the version of the installed runtime.
  [[nodiscard]] std::string find_installed_setup() const;
  /// Returns the argument that tells a setup its response file. `file` is the file's name in the update
  /// folder, and `role` what the exception's text calls it.
  [[nodiscard]] std::string response_file_argument(const std::string& file, const std::string& role) const;

  /// When the update folder is missing, creates it and throws UpgradeLibException, because there is no setup
  /// in it yet. The exception's text is the folder's path between `before` and `after`.
  void require_update_folder(const std::string& before, const std::string& after) const;
  /// Returns the names of the files and folders in the update folder, sorted.
  [[nodiscard]] std::vector<std::string> entries() const;
  /// Returns all setups in the update folder, sorted by their names.
  [[nodiscard]] std::vector<Setup> setups() const;
  /// Returns the setup with the highest version. Throws when there is no setup.
  [[nodiscard]] Setup newest_setup() const;
  [[noreturn]] void throw_no_setups() const;

  /// Returns the version of the program at `path`, or that of the installed runtime when `path` is empty.
  /// Returns an empty text when there is no version. Throws UpgradeLibException when there is no file at
  /// `path`.
  [[nodiscard]] std::string read_version(const std::string& path = {}) const;

  struct Settings {
    std::string executable_path;         ///< the program whose version counts as the runtime's
    std::string update_path;             ///< the folder of the setups
    std::string ethernet_device_name;    ///< the network adapter whose driver is updated
    std::string ethernet_driver_update;  ///< the path of the new driver
  } settings_;
};

}  // namespace tw::upgradelib::rte_upgradelib
