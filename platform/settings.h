#pragma once

#include <map>
#include <optional>
#include <string>
#include <string_view>

/// What the program must know about the computer it runs on: `name = value` lines of the file named
/// by the environment variable ELKFW_HOST_CONF, else of "host.conf" beside the program. Read once, on
/// first use; any thread may ask.
namespace plat {

/// The setting's value, or `fallback` when it is not set.
[[nodiscard]] std::string setting(std::string_view name, std::string_view fallback = {});

/// True for "on", "yes", "true" and "1".
[[nodiscard]] bool setting_is_on(std::string_view name);

/// All settings whose names begin with `prefix`, by the rest of their names.
[[nodiscard]] std::map<std::string, std::string> settings_under(std::string_view prefix);

/// The port to use in place of `port` (setting "port.N").
[[nodiscard]] int host_port(int port);

/// The address to use in place of `address` ("a.b.c.d"; setting "network.a.b" replaces its first two bytes).
[[nodiscard]] std::string host_address(std::string_view address);

/// Gives a setting another value while the object lives. For tests, before other threads run.
class SettingOverride {
 public:
  SettingOverride(std::string_view name, std::string_view value);
  ~SettingOverride();
  SettingOverride(const SettingOverride&) = delete;
  SettingOverride& operator=(const SettingOverride&) = delete;

 private:
  std::string name_;
  std::optional<std::string> previous_;
};

}  // namespace plat
