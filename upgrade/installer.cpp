#include "upgrade/installer.h"

#include <algorithm>
#include <filesystem>

#include "platform/computer.h"
#include "platform/files/files.h"
#include "platform/network/adapters.h"
#include "platform/processes/process.h"
#include "platform/settings.h"
#include "upgrade/errors.h"
#include "upgrade/utils.h"

namespace tw::upgradelib::utils {

std::uint32_t run_program(const std::vector<std::string>& arguments) {
  using Outcome = plat::RunResult::Outcome;
  const plat::RunResult result = plat::run(arguments);
  if (result.outcome == Outcome::not_found) return system_code::file_not_found;
  if (result.outcome == Outcome::not_permitted) return system_code::access_denied;
  if (result.outcome != Outcome::exited) return system_code::no_exit_code;
  return static_cast<std::uint32_t>(result.exit_code);
}

std::uint32_t run_process(const std::wstring& command_line) {
  return run_program(plat::split_command_line(to_narrow(command_line)));
}

std::string path_argument(const std::string& path) {
  // A path on a drive that does not exist has no place on this computer, and is returned as it is.
  std::error_code has_no_place;
  const io::Path absolute = std::filesystem::absolute(plat::host_path(path), has_no_place);
  return has_no_place ? path : absolute.string();
}

std::vector<std::string> setup_command(const std::string& setup, std::vector<std::string> arguments) {
  arguments.insert(arguments.begin(), path_argument(setup));
  const std::string launcher = plat::setting("setup_launcher");
  // The launcher comes before the setup, which is then the launcher's first argument.
  if (!launcher.empty()) arguments.insert(arguments.begin(), launcher);
  return arguments;
}

bool has_installed(std::uint32_t exit_code) {
  return exit_code == system_code::success || exit_code == system_code::restart_required;
}

std::string failure_text(std::uint32_t exit_code) {
  switch (exit_code) {
    case system_code::elevation_required:
      return " update failed. Error: Administrator elevation required.";
    case system_code::cancelled:
      return " update failed. Error: User canceled the installation.";
    case system_code::unknown_product:
      return " update failed. Error: Unknown product.";
    default:
      return " update failed. Error code: " + std::to_string(exit_code);
  }
}

DriverUpdateResult update_network_driver(const std::string& device, const std::string& driver) {
  const auto failure = [](const std::string& message) {
    return DriverUpdateResult{.error = 1, .message = message};
  };
  const auto adapters = plat::list_adapters();
  if (!adapters) return failure("Error: not possible to get the list of network devices");
  if (std::ranges::find(*adapters, device, &plat::Adapter::name) == adapters->end()) {
    return failure("Error: device '" + device + "' not found in the list of network devices");
  }
  // The tool gets only the driver. The adapter's name was needed only for the search above.
  //
  // Only the code 0 counts as a success. For any other code, such as 3010 for "restart required", the message
  // says how the tool has ended.
  const std::uint32_t code = run_program({"pnputil", "/add-driver", path_argument(driver), "/install"});
  if (code != system_code::success) return failure("Driver for device '" + device + "'" + failure_text(code));
  return {.updated = true};
}

bool reboot(unsigned flags) {
  if (flags & exit_restart) return plat::restart_computer();
  return (flags & (exit_shutdown | exit_power_off)) && plat::power_off_computer();
}

}  // namespace tw::upgradelib::utils
