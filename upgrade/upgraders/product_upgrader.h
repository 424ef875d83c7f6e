#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "upgrade/configuration.h"
#include "upgrade/iupgradelib.h"

namespace tw::upgradelib {

/// The base of the upgraders of single products. Such an upgrader has a section in the configuration file and
/// a name for messages. Its upgrade() throws unless the last check() has found a new version.
class ProductUpgrader : public IUpgradelib {
 public:
  void init(const tw_upgradelib_config& config) final;
  void cleanup() final;
  void upgrade() final;
  /// Throws when no upgrade is due, or when that cannot be found out.
  void check() final;

  /// Returns the name of the upgrader's section in the configuration file.
  [[nodiscard]] std::string_view section() const { return section_; }

 protected:
  ProductUpgrader(std::string_view name, std::string_view section) : name_(name), section_(section) {}

  /// Returns the settings with which a missing configuration file is created.
  [[nodiscard]] virtual std::vector<DefaultSetting> defaults() const = 0;
  /// Copies what the upgrader needs from the configuration. Throws when a required setting is missing.
  virtual void read_settings(const Configuration& configuration) = 0;
  virtual void forget_settings() = 0;
  /// Returns only when an upgrade is due, and throws otherwise.
  virtual void require_new_version() = 0;
  /// Installs the new version. Is called only after a check that has found one.
  virtual void install() = 0;

  [[nodiscard]] const std::string& name() const { return name_; }
  /// Passes a message to the log callback, if there is one.
  void log(tw_upgradelib_level level, const std::string& text) const;

  /// To be called when a check has compared the versions. Logs that an upgrade is due, or throws an exception
  /// that says that none is.
  void conclude(bool is_due, const std::string& installed_version) const;
  [[noreturn]] void throw_missing_file(const std::string& path) const;
  [[noreturn]] void throw_missing_tag(const std::string& tag, const std::string& path) const;

  /// Runs an installer and returns its exit code. A failed installation is logged here, so the caller only
  /// has to report a successful one.
  [[nodiscard]] std::uint32_t run_installer(const std::vector<std::string>& arguments) const;
  /// Logs "NAME VERSION updated successfully", directly followed by `more`.
  void log_success(const std::string& version, const std::string& more = {},
                   tw_upgradelib_level level = tw_upgradelib_level_info) const;
  /// What log_success() gets as `more` when the installer asks for a restart of the computer.
  static constexpr const char* restart_note = ". A restart is required.";

  /// Makes upgrade() throw until a check has found a new version again.
  void clear_upgrade_due() { upgrade_due_ = false; }

 private:
  const std::string name_;
  const std::string section_;
  tw_upgradelib_log_callback log_ = nullptr;
  bool upgrade_due_ = false;  ///< true when the last check has found a new version
};

}  // namespace tw::upgradelib
