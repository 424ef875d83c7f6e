#pragma once

#include <cstdint>
#include <exception>
#include <string>

namespace tw::upgradelib {

/// What the entry points answer for every failure of the library's own.
inline constexpr std::int32_t failure_code = -1;

/// Error numbers and installers' exit codes, as Windows counts them.
namespace system_code {
inline constexpr std::uint32_t success = 0;
inline constexpr std::uint32_t file_not_found = 2;
inline constexpr std::uint32_t access_denied = 5;
inline constexpr std::uint32_t invalid_data = 13;
inline constexpr std::uint32_t elevation_required = 740;
inline constexpr std::uint32_t file_invalid = 1006;
inline constexpr std::uint32_t cancelled = 1602;
inline constexpr std::uint32_t unknown_product = 1605;
inline constexpr std::uint32_t resource_not_found = 1813;
inline constexpr std::uint32_t restart_required = 3010;  ///< after a successful installation
inline constexpr std::uint32_t no_exit_code = 0xFFFF'FFFF;
}  // namespace system_code

class UpgradeLibException : public std::exception {
 public:
  UpgradeLibException(const std::string& text, std::int32_t code)
      : code(code), message_("upgradelib: " + text) {}

  [[nodiscard]] const char* what() const noexcept override { return message_.c_str(); }

  std::int32_t code;

 private:
  std::string message_;
};

[[noreturn]] void throw_error(const std::string& text, std::int32_t code = failure_code);
/// With the text of a `system_code`; another number is named in hexadecimal.
[[noreturn]] void throw_system_error(std::uint32_t number, std::int32_t code = failure_code);

/// To the callback of the last tw_upgradelib_init.
void log_error(const char* text);

}  // namespace tw::upgradelib
