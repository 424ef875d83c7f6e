#pragma once

#include "upgrade/upgraders/product_upgrader.h"
#include "upgrade/versions.h"

namespace tw::upgradelib {

/// Upgrades a product by replacing a list of its files. The first file of the list tells the version: the
/// text that follows a fixed tag in the file. The product is neither stopped before nor started afterwards.
class FileUpgrader : public ProductUpgrader {
 protected:
  using ProductUpgrader::ProductUpgrader;

  /// True when the offered version is to be installed in place of the installed one.
  [[nodiscard]] virtual bool is_due(const utils::Version& offered, const utils::Version& installed) const = 0;
  void read_settings(const Configuration& configuration) override;

 private:
  void forget_settings() final { settings_ = {}; }
  /// Returns only when the version of the new files is due to be installed, and throws otherwise.
  void require_new_version() final;
  void install() final;

  /// Returns the path of the new file for an entry of `files_to_update`. Throws when there is no such file.
  [[nodiscard]] std::string new_file(const std::string& entry) const;
  /// Returns the version that stands in the file behind the tag, or an empty text when there is none.
  [[nodiscard]] std::string version_of(const std::string& path) const;
  /// Returns the version of the installed product, which stands in the first of its files. Returns an empty
  /// text when the product is not installed.
  [[nodiscard]] std::string installed_version() const;

  struct Settings {
    std::string install_path;                  ///< the folder of the installed files
    std::string update_path;                   ///< the folder of the new files
    std::string version_name_tag;              ///< the text after which the version stands in the first file
    std::vector<std::string> files_to_update;  ///< paths that are the same in both folders
  } settings_;
};

}  // namespace tw::upgradelib
