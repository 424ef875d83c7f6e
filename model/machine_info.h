#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

#include "frameworklib/core/system.h"
#include "platform/threads/shared.h"

/// Which machine this is ("info.dat"). Any thread; loading and saving are not for the automation cycle.
struct MachineInfo {
  static constexpr std::size_t longestText = 15;  ///< bytes

  std::string manufacturingId;        ///< the web's serial number
  std::int32_t installationDate = 0;  ///< s since 1970, 0 = not set
  std::string orderNumber;            ///< the panel's "Serial/Order number"
};
extern plat::Guarded<MachineInfo> MachineIdentity;

/// LoadCounters calls it.
void LoadInfo();
[[nodiscard]] bool IsInfoFile(std::string_view content);
/// Longer texts are cut, in MachineIdentity too.
bool SaveInfo();

/// The network adapter over which jobs come.
inline constexpr const char* dataPortAdapter = "DataPort*";
/// Made of that adapter's hardware address; 0 without one.
[[nodiscard]] inline std::uint32_t SystemId() {
  return SYS_GetAdapterId(dataPortAdapter, nullptr);
}
