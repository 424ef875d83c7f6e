#pragma once

#include "upgrade/upgraders/file_upgrader.h"

namespace tw::upgradelib::shell_upgradelib {

/// Replaces the kiosk shell of the panel computer by a newer one.
class ShellUpgradeLib final : public FileUpgrader {
 public:
  ShellUpgradeLib() : FileUpgrader("SHELL", "shell_upgrade") {}

 private:
  [[nodiscard]] std::vector<DefaultSetting> defaults() const override {
    return {
        {"install_path", R"(C:\TW-Shell)"},
        {"update_path", R"(C:\Updates)"},
        {"version_name_tag", "InstallerVersion "},
        {.key = "files_to_update", .list = {"TW-Shell.exe"}},
    };
  }

  [[nodiscard]] bool is_due(const utils::Version& offered, const utils::Version& installed) const override {
    return offered > installed;
  }
};

}  // namespace tw::upgradelib::shell_upgradelib
