#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

namespace tw::io {
class JsonManager;
}

namespace tw::upgradelib {

/// A key of an upgrader's settings with its built-in value, which is either a text or a list of texts.
struct DefaultSetting {
  std::string key;
  std::string text = {};
  std::vector<std::string> list = {};
};

/// The settings of one upgrader: its section of "upgrade_configuration.json" in the working folder.
class Configuration {
 public:
  /// Reads the configuration file. When there is no such file, one is created that holds only the section
  /// `section`, with `defaults`. A file that exists is never changed, and a key that it lacks reads as empty,
  /// whatever its default is.
  ///
  /// `product` is the upgrader's name in messages. Throws std::runtime_error when the file cannot be read or
  /// created.
  Configuration(std::string_view product, std::string_view section,
                const std::vector<DefaultSetting>& defaults);
  ~Configuration();

  /// Returns the path of the configuration file.
  [[nodiscard]] const std::string& path() const { return path_; }

  /// Returns the value of a key of this section, or an empty text when the key is missing.
  [[nodiscard]] std::string text(std::string_view key) const;
  /// Returns the value of a key, and throws UpgradeLibException when it is empty. `meaning` is what the
  /// exception's text calls the value.
  [[nodiscard]] std::string required(std::string_view key, std::string_view meaning) const;
  /// Returns the message that a value is empty. The message calls the value `meaning`, and names the file.
  [[nodiscard]] std::string empty_message(std::string_view meaning) const;

  // These functions return the settings that several upgraders need. They throw UpgradeLibException when the
  // setting is missing or empty.

  /// Returns the folder in which the product is installed.
  [[nodiscard]] std::string install_path() const { return required("install_path", "install path"); }
  /// Returns the folder into which somebody puts the new version.
  [[nodiscard]] std::string update_path() const { return required("update_path", "update path"); }
  /// Returns the name or text by which a version is found in a file: the name of the property that holds the
  /// version of an installer package, or the text after which the version stands in any other file.
  [[nodiscard]] std::string version_name_tag() const {
    return required("version_name_tag", "version name tag");
  }
  /// Returns the paths of the new files, relative to the update folder.
  [[nodiscard]] std::vector<std::string> files_to_update() const;

 private:
  std::string product_;
  std::string key_prefix_;  ///< the section's name and a dot, with which each key begins in `document_`
  std::string path_;
  std::unique_ptr<io::JsonManager> document_;
};

}  // namespace tw::upgradelib
