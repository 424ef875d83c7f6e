#pragma once

#include <cstdint>
#include <string>
#include <vector>

/// Functions that start installers and tell what their exit codes mean. Any thread may call.
namespace tw::upgradelib::utils {

/// Runs a program and waits for its end, however long that takes. `arguments` begins with the program itself.
/// Each argument reaches the program as it is, because no shell is involved. Returns the program's exit code,
/// or the number of `system_code` (errors.h) that says why there is none.
[[nodiscard]] std::uint32_t run_program(const std::vector<std::string>& arguments);
/// Runs a command line as run_program() does. The line is split into arguments at the blanks that are not
/// inside double quotes. The upgraders call run_program() instead, which needs no quotes.
[[nodiscard]] std::uint32_t run_process(const std::wstring& command_line);
/// Returns the path as an installer needs it among its arguments: as an absolute path of this computer. An
/// installer does not know the drive letters that this program uses.
[[nodiscard]] std::string path_argument(const std::string& path);

/// Returns the program and arguments for run_program() that start a setup with `arguments`. Setups are
/// programs for Windows, so the host setting `setup_launcher` can name a program that runs them. Without this
/// setting the setup is started directly.
[[nodiscard]] std::vector<std::string> setup_command(const std::string& setup,
                                                     std::vector<std::string> arguments = {});

/// True when an installer's exit code says that the product is installed, even if a restart is still
/// required.
[[nodiscard]] bool has_installed(std::uint32_t exit_code);
/// Returns the second half of a message, " update failed. Error…". The caller puts the name of the product or
/// driver before it.
[[nodiscard]] std::string failure_text(std::uint32_t exit_code);

/// The outcome of update_network_driver(): either `updated` is true, or `error` is 1.
struct DriverUpdateResult {
  std::int32_t error = 0;
  bool updated = false;
  std::string message = {};  ///< why the driver was not updated
};
/// Installs a driver for a network adapter with the Windows tool `pnputil`. `device` is the adapter's exact
/// name, and `driver` the path of the new driver. Nothing is installed when there is no such adapter, or when
/// no program `pnputil` is on the search path.
[[nodiscard]] DriverUpdateResult update_network_driver(const std::string& device, const std::string& driver);

/// The flags for reboot(), with the values that Windows gives them. Here `exit_shutdown` and `exit_power_off`
/// do the same.
inline constexpr unsigned exit_shutdown = 1;
inline constexpr unsigned exit_restart = 2;
inline constexpr unsigned exit_power_off = 8;
/// Restarts the computer when `flags` contain `exit_restart`. Otherwise switches it off when they contain one
/// of the other two. Returns false when the system refuses that, or when `flags` contain none of the three.
/// The upgraders don't call this function. They only log that a restart is required.
[[nodiscard]] bool reboot(unsigned flags);

}  // namespace tw::upgradelib::utils
