#pragma once

#include <map>
#include <optional>
#include <string>
#include <string_view>

/// The host settings: what the program must know about the computer that it runs on. They are lines
/// `name = value` in the file that the environment variable ELKFW_HOST_CONF names, or else in "host.conf"
/// beside the program. The file is read once, when somebody asks for the first setting. Any thread may ask.
namespace plat {

/// Returns the setting's value, or `fallback` when it is not set.
[[nodiscard]] std::string setting(std::string_view name, std::string_view fallback = {});

/// True when the setting's value is "on", "yes", "true" or "1".
[[nodiscard]] bool setting_is_on(std::string_view name);

/// Returns the values of all settings whose names begin with `prefix`. In the map, the names lack the prefix.
[[nodiscard]] std::map<std::string, std::string> settings_under(std::string_view prefix);

/// Returns the port that the program has to use in place of `port`, for instance because a customer's network
/// asks for another one. The setting "port.N" names it for port N; without that setting `port` itself is
/// returned.
[[nodiscard]] int host_port(int port);

/// Returns the address that the program has to use in place of `address`, which has the form "a.b.c.d". The
/// setting "network.a.b" replaces the first two bytes, for instance by those of simulated devices.
[[nodiscard]] std::string host_address(std::string_view address);

/// Gives a setting another value while the object lives, for tests. Make this object before the threads that
/// read the setting, because nobody tells them of the change.
class SettingOverride {
 public:
  SettingOverride(std::string_view name, std::string_view value);
  ~SettingOverride();
  SettingOverride(const SettingOverride&) = delete;
  SettingOverride& operator=(const SettingOverride&) = delete;

 private:
  std::string name_;
  std::optional<std::string> previous_;  ///< none when the setting was not set
};

}  // namespace plat
