#include "platform/settings.h"

#include <charconv>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <functional>
#include <iterator>
#include <mutex>

#include "platform/blanks.h"
#include "platform/text.h"

namespace plat {
namespace {

using Values = std::map<std::string, std::string, std::less<>>;

/// Returns the path of the file that holds the host settings.
std::filesystem::path settings_file() {
  // Reading the environment is safe here, because nothing changes it while other threads run.
  if (const char* named = std::getenv("ELKFW_HOST_CONF")) return named;
  std::error_code ignored;
  return std::filesystem::read_symlink("/proc/self/exe", ignored).replace_filename("host.conf");
}

Values read_settings() {
  Values values;
  // read_file() cannot be used here, because it looks up the folder behind a drive letter in these settings.
  std::ifstream file(settings_file());
  const std::string content(std::istreambuf_iterator<char>(file), {});
  for (const std::string& line : text_lines(content)) {
    const std::string_view text = trimmed(line);
    const std::size_t equals = text.find('=');
    if (text.starts_with('#') || equals == std::string_view::npos) continue;
    values.insert_or_assign(std::string(trimmed(text.substr(0, equals))),
                            std::string(trimmed(text.substr(equals + 1))));
  }
  return values;
}

std::mutex values_mutex;

/// Returns all settings, which the first call reads from the file. To be called only with `values_mutex`
/// held.
Values& values() {
  static Values values = read_settings();
  return values;
}

std::optional<std::string> find_setting(std::string_view name) {
  const std::lock_guard lock(values_mutex);
  const auto found = values().find(name);
  if (found == values().end()) return std::nullopt;
  return found->second;
}

}  // namespace

std::string setting(std::string_view name, std::string_view fallback) {
  return find_setting(name).value_or(std::string(fallback));
}

bool setting_is_on(std::string_view name) {
  const std::string value = lower(setting(name));
  return value == "on" || value == "yes" || value == "true" || value == "1";
}

std::map<std::string, std::string> settings_under(std::string_view prefix) {
  std::map<std::string, std::string> result;
  const std::lock_guard lock(values_mutex);
  for (auto i = values().lower_bound(prefix); i != values().end() && i->first.starts_with(prefix); ++i) {
    result.emplace(i->first.substr(prefix.size()), i->second);
  }
  return result;
}

int host_port(int port) {
  const std::string value = setting("port." + std::to_string(port));
  int replacement = 0;
  const char* const end = value.data() + value.size();
  const auto parsed = std::from_chars(value.data(), end, replacement);
  // A value that is no port number counts as if the setting were missing. Port 0 is allowed: whoever listens
  // there gets a free port from the system.
  const bool is_port =
      parsed.ec == std::errc() && parsed.ptr == end && replacement >= 0 && replacement <= 65535;
  return is_port ? replacement : port;
}

std::string host_address(std::string_view address) {
  const std::size_t second_dot = address.find('.', address.find('.') + 1);
  if (second_dot == std::string_view::npos) return std::string(address);
  const std::string_view network = address.substr(0, second_dot);
  return setting("network." + std::string(network), network) + std::string(address.substr(second_dot));
}

SettingOverride::SettingOverride(std::string_view name, std::string_view value)
    : name_(name), previous_(find_setting(name)) {
  const std::lock_guard lock(values_mutex);
  values().insert_or_assign(name_, std::string(value));
}

SettingOverride::~SettingOverride() {
  const std::lock_guard lock(values_mutex);
  if (previous_) {
    values().insert_or_assign(name_, *previous_);
  } else {
    values().erase(name_);
  }
}

}  // namespace plat
