#pragma once

#include "upgrade/upgraders/product_upgrader.h"
#include "upgrade/versions.h"

namespace tw::upgradelib {

/// Upgrades a product by replacing a list of files, of which the first holds the version after a tag. The
/// product is neither stopped nor started.
class FileUpgrader : public ProductUpgrader {
 protected:
  using ProductUpgrader::ProductUpgrader;

  [[nodiscard]] virtual bool is_due(const utils::Version& offered, const utils::Version& installed) const = 0;
  void read_settings(const Configuration& configuration) override;

 private:
  void forget_settings() final { settings_ = {}; }
  void require_new_version() final;
  void install() final;

  /// Throws when it does not exist.
  [[nodiscard]] std::string new_file(const std::string& entry) const;
  [[nodiscard]] std::string version_of(const std::string& path) const;
  [[nodiscard]] std::string installed_version() const;

  struct Settings {
    std::string install_path;
    std::string update_path;
    std::string version_name_tag;
    std::vector<std::string> files_to_update;  ///< relative to both folders
  } settings_;
};

}  // namespace tw::upgradelib
