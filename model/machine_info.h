#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

#include "frameworklib/core/system.h"
#include "platform/threads/shared.h"

/// The identity of this machine, which stands in the file "info.dat". Any thread may read it. The automation
/// cycle must not load or save it.
struct MachineInfo {
  static constexpr std::size_t longestText = 15;  ///< in bytes

  std::string manufacturingId;        ///< the web pages call it the serial number
  std::int32_t installationDate = 0;  ///< s since 1970, 0 = not set
  std::string orderNumber;            ///< the panel calls it "Serial/Order number"
};
extern plat::Guarded<MachineInfo> MachineIdentity;

/// Reads MachineIdentity from its file. Without a sound file, MachineIdentity becomes empty. The counters'
/// loading calls this function, so nobody else has to.
void LoadInfo();
/// Returns true when a file with this content can be "info.dat".
[[nodiscard]] bool IsInfoFile(std::string_view content);
/// Writes MachineIdentity into its file. Texts that are too long are cut, also in MachineIdentity. Returns
/// false when the file could not be written.
bool SaveInfo();

/// The data port, which is the network adapter for browsers and other programs. It is the first adapter whose
/// name begins with "DataPort".
inline constexpr const char* dataPortAdapter = "DataPort*";
/// Returns the system ID, a number by which this computer can be told from others. It is made of the hardware
/// address of the data port, and is 0 when there is no such adapter.
[[nodiscard]] inline std::uint32_t SystemId() {
  return SYS_GetAdapterId(dataPortAdapter, /*found=*/nullptr);
}
