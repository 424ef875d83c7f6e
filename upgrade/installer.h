#pragma once

#include <cstdint>
#include <string>
#include <vector>

/// Starts installers and tells what their exit codes mean. Any thread may call.
namespace tw::upgradelib::utils {

/// Runs a program to its end, however long that takes. Each argument reaches it whole; no shell is involved.
/// Answers its exit code, or the `system_code` that says why there is none.
[[nodiscard]] std::uint32_t run_program(const std::vector<std::string>& arguments);
/// The same for a command line, which is parted at blanks outside double quotes.
[[nodiscard]] std::uint32_t run_process(const std::wstring& command_line);
/// A path for an installer's arguments: the absolute one of this computer, since an installer knows nothing
/// of the program's drive letters.
[[nodiscard]] std::string path_argument(const std::string& path);

/// The command that starts a setup. Setups are programs of Windows, so the host setting `setup_launcher` may
/// name a program that runs them.
[[nodiscard]] std::vector<std::string> setup_command(const std::string& setup,
                                                     std::vector<std::string> arguments = {});

/// Whether an installer's exit code says that it has installed, be it that a restart is required.
[[nodiscard]] bool has_installed(std::uint32_t exit_code);
/// " update failed. Error…", to follow the name of what was not installed.
[[nodiscard]] std::string failure_text(std::uint32_t exit_code);

struct DriverUpdateResult {
  std::int32_t error = 0;  ///< 1 when the driver was not updated
  bool updated = false;
  std::string message = {};  ///< why not
};
/// Has the driver store's tool install `driver`, if the network adapter of exactly that name is present.
[[nodiscard]] DriverUpdateResult update_network_driver(const std::string& device, const std::string& driver);

inline constexpr unsigned exit_shutdown = 1;
inline constexpr unsigned exit_restart = 2;
inline constexpr unsigned exit_power_off = 8;
/// Restarts the computer or switches it off. False when that is refused, or the flags ask for neither.
[[nodiscard]] bool reboot(unsigned flags);

}  // namespace tw::upgradelib::utils
