#pragma once

#include <string>
#include <vector>

#include "simulation/machines/models.h"

/// What the program needs in its folder to run a simulated machine: parameters that fit the plant, the
/// devices' dictionaries and "host.conf". The simulator itself reads no parameter, so one that is wrong shows
/// as it would on a machine.
namespace sim {

struct HostSetting {
  const char* name;
  const char* value;
};
/// The lines of "host.conf".
inline constexpr HostSetting host_settings[] = {
    {"port.80", "8080"},      // 80 needs a privilege
    {"listen", "127.0.0.1"},  // everybody knows the password of the simulated machine's account
    {"network.2.1", "127.1"}, {"can", "unix:can"},           {"port.502", "5020"},
    {"supervised", "on"},     {"servo_access_code", "SIMU"},
};

struct StartFile {
  std::string name;  ///< below the program's folder
  std::string content;
};
[[nodiscard]] std::vector<StartFile> start_files(const Build& build);

/// Writes those that the working folder lacks, and leaves the others as they are. False when one could not be
/// written.
[[nodiscard]] bool prepare(const Build& build);

}  // namespace sim
