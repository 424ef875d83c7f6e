// The function log_error() is in upgradelib.cpp, where the log callback is stored.
#include "upgrade/errors.h"

#include <fmt/format.h>

#include <utility>

namespace tw::upgradelib {

namespace {

/// The messages of throw_system_error().
constexpr std::pair<std::uint32_t, const char*> system_texts[] = {
    {system_code::success, "No error."},
    {system_code::file_not_found, "The file does not exist."},
    {system_code::access_denied, "Access is denied."},
    {system_code::invalid_data, "The data is damaged."},
    {system_code::elevation_required, "Administrator rights are required."},
    {system_code::file_invalid, "The file is not valid."},
    {system_code::cancelled, "The installation was canceled."},
    {system_code::unknown_product, "The product is not installed."},
    {system_code::resource_not_found, "The file holds no such resource."},
    {system_code::restart_required, "A restart is required."},
};

}  // namespace

void throw_error(const std::string& text, std::int32_t code) {
  throw UpgradeLibException(text, code);
}

void throw_system_error(std::uint32_t number, std::int32_t code) {
  for (const auto& [known, text] : system_texts) {
    if (known == number) throw_error(text, code);
  }
  throw_error(fmt::format("system error 0x{:04x}", number), code);
}

}  // namespace tw::upgradelib
