#pragma once

#include <cstdint>
#include <exception>
#include <string>

namespace tw::upgradelib {

/// What the functions of upgradelib.h return after a failure. No exception carries another code.
inline constexpr std::int32_t failure_code = -1;

/// The numbers that Windows and its installers use for errors and outcomes. run_program() and run_process()
/// return them too.
namespace system_code {
inline constexpr std::uint32_t success = 0;
inline constexpr std::uint32_t file_not_found = 2;
inline constexpr std::uint32_t access_denied = 5;
inline constexpr std::uint32_t invalid_data = 13;
inline constexpr std::uint32_t elevation_required = 740;  ///< the installer needs administrator rights
inline constexpr std::uint32_t file_invalid = 1006;
inline constexpr std::uint32_t cancelled = 1602;  ///< the user has cancelled the installation
inline constexpr std::uint32_t unknown_product = 1605;
inline constexpr std::uint32_t resource_not_found = 1813;  ///< the file lacks a resource, such as its version
inline constexpr std::uint32_t restart_required = 3010;    ///< after a successful installation
inline constexpr std::uint32_t no_exit_code = 0xFFFF'FFFF;  ///< the program was killed by a signal
}  // namespace system_code

/// The exception for the failures that the library finds itself. `code` is what the called function of
/// upgradelib.h then returns.
class UpgradeLibException : public std::exception {
 public:
  UpgradeLibException(const std::string& text, std::int32_t code)
      : code(code), message_("upgradelib: " + text) {}

  [[nodiscard]] const char* what() const noexcept override { return message_.c_str(); }

  std::int32_t code;

 private:
  std::string message_;
};

/// Throws an UpgradeLibException.
[[noreturn]] void throw_error(const std::string& text, std::int32_t code = failure_code);
/// Throws an UpgradeLibException with the text that belongs to `number`, one of the values of `system_code`.
/// For any other number the text gives the number in hexadecimal. Nothing in this project calls this
/// function.
[[noreturn]] void throw_system_error(std::uint32_t number, std::int32_t code = failure_code);

/// Passes the text as an error to the log callback that tw_upgradelib_init() has stored, if there is one.
void log_error(const char* text);

}  // namespace tw::upgradelib
