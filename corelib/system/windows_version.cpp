#include "corelib/system/windows_version.h"

#include <sstream>

#include "platform/settings.h"

namespace tw::system {

WindowsVersion get_windows_version() {
  std::istringstream text(plat::setting("system_version", "10.0"));
  WindowsVersion version;
  char point = 0;
  text >> version.major >> point >> version.minor;
  return text && point == '.' ? version : WindowsVersion{};
}

bool is_windows10() {
  return get_windows_version().is_windows10();
}

bool is_windows7() {
  return get_windows_version().is_windows7();
}

}  // namespace tw::system
