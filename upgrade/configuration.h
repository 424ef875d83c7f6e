#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

namespace tw::io {
class JsonManager;
}

namespace tw::upgradelib {

/// A key's built-in value: a list where there is one, else the text.
struct DefaultSetting {
  std::string key;
  std::string text = {};
  std::vector<std::string> list = {};
};

/// One upgrader's section of "upgrade_configuration.json" in the working folder.
class Configuration {
 public:
  /// Where there is no file, one is made that holds this section alone, with the defaults. A present file is
  /// never changed, and what it lacks reads as empty. `product` names the upgrader in messages. Throws
  /// std::runtime_error when the file cannot be read or written.
  Configuration(std::string_view product, std::string_view section,
                const std::vector<DefaultSetting>& defaults);
  ~Configuration();

  [[nodiscard]] const std::string& path() const { return path_; }

  [[nodiscard]] std::string text(std::string_view key) const;
  /// Throws UpgradeLibException when it is empty. `meaning` is what the message calls it.
  [[nodiscard]] std::string required(std::string_view key, std::string_view meaning) const;
  [[nodiscard]] std::string empty_message(std::string_view meaning) const;

  // The keys that several upgraders require.
  [[nodiscard]] std::string install_path() const { return required("install_path", "install path"); }
  [[nodiscard]] std::string update_path() const { return required("update_path", "update path"); }
  [[nodiscard]] std::string version_name_tag() const {
    return required("version_name_tag", "version name tag");
  }
  [[nodiscard]] std::vector<std::string> files_to_update() const;

 private:
  std::string product_;
  std::string key_prefix_;
  std::string path_;
  std::unique_ptr<io::JsonManager> document_;
};

}  // namespace tw::upgradelib
