#pragma once

#include <string>
#include <vector>

#include "simulation/machines/models.h"

/// The files that the program needs in its folder to run a simulated machine: parameters that fit the plant,
/// the devices' dictionaries, and "host.conf". The simulator itself reads no parameters. So a wrong parameter
/// shows as it would on a real machine.
namespace sim {

struct HostSetting {
  const char* name;
  const char* value;
};
/// The lines of "host.conf", which docs/machine.md explains. The program and the simulator find each other by
/// some of these settings.
inline constexpr HostSetting host_settings[] = {
    {"port.80", "8080"},  // only a program with special rights may open port 80
    // Only this computer may reach the program's servers, because the account of the simulated machine has a
    // password that everybody knows.
    {"listen", "127.0.0.1"},
    // With these three the program finds the simulated gateways, CAN bus and PLCs.
    {"network.2.1", "127.1"},
    {"can", "unix:can"},
    {"port.502", "5020"},
    {"supervised", "on"},           // `./run` starts the program again when another model is chosen
    {"servo_access_code", "SIMU"},  // the code that the simulated drives want
};

/// A start file with its content.
struct StartFile {
  std::string name;  ///< with the path from the program's folder
  std::string content;
};
/// Returns all start files for a machine of this build.
[[nodiscard]] std::vector<StartFile> start_files(const Build& build);

/// Writes the start files into the working folder, except those that are there already. Returns false when
/// one of them could not be written.
[[nodiscard]] bool prepare(const Build& build);

}  // namespace sim
