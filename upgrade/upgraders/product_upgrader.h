#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "upgrade/configuration.h"
#include "upgrade/iupgradelib.h"

namespace tw::upgradelib {

/// What the upgraders of single products have in common: a section of the configuration file, a name in
/// messages, and that upgrade installs only what the last check has found.
class ProductUpgrader : public IUpgradelib {
 public:
  void init(const tw_upgradelib_config& config) final;
  void cleanup() final;
  void upgrade() final;
  /// Throws also when there is nothing to do.
  void check() final;

  [[nodiscard]] std::string_view section() const { return section_; }

 protected:
  ProductUpgrader(std::string_view name, std::string_view section) : name_(name), section_(section) {}

  [[nodiscard]] virtual std::vector<DefaultSetting> defaults() const = 0;
  virtual void read_settings(const Configuration& configuration) = 0;
  virtual void forget_settings() = 0;
  /// Returns when an upgrade is due, else throws.
  virtual void require_new_version() = 0;
  virtual void install() = 0;

  [[nodiscard]] const std::string& name() const { return name_; }
  void log(tw_upgradelib_level level, const std::string& text) const;

  /// The end of a check: tells that an upgrade is due, or throws that none is.
  void conclude(bool is_due, const std::string& installed_version) const;
  [[noreturn]] void throw_missing_file(const std::string& path) const;
  [[noreturn]] void throw_missing_tag(const std::string& tag, const std::string& path) const;

  /// Runs an installer and answers its exit code. When it has not installed, the log has been told.
  [[nodiscard]] std::uint32_t run_installer(const std::vector<std::string>& arguments) const;
  /// Tells "NAME VERSION updated successfully" and `more`.
  void log_success(const std::string& version, const std::string& more = {},
                   tw_upgradelib_level level = tw_upgradelib_level_info) const;
  static constexpr const char* restart_note = ". A restart is required.";

  /// No upgrade until a check has found one again.
  void clear_upgrade_due() { upgrade_due_ = false; }

 private:
  const std::string name_;
  const std::string section_;
  tw_upgradelib_log_callback log_ = nullptr;
  bool upgrade_due_ = false;
};

}  // namespace tw::upgradelib
