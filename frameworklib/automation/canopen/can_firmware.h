#pragma once

#include <string>
#include <string_view>

/// The results of VCI3_UpdateFirmware. "Refused" means that the node's firmware has not made way for the boot
/// loader, so the node runs on as it was.
inline constexpr int VCI3_REFUSED = 1;
inline constexpr int VCI3_DONE = 0;
inline constexpr int VCI3_FAILED = -1;

/// Returns true when the file at `path` is a package that can be sent to a node. Otherwise the log tells why
/// not.
[[nodiscard]] bool VCI3_CanSend(const std::string& path);

/// Replaces the firmware of a node on the computer's own CAN bus by the package at `path`. The function sends
/// plain CAN frames, without the CANopen library. So the library must have released the interface before: the
/// function is called while all buses are disconnected. With `requestBootLoader` the node's running firmware
/// is first asked to start the boot loader. Without it the boot loader has to be running already.
///
/// Returns VCI3_DONE, VCI3_REFUSED or VCI3_FAILED. An update takes 10 s or more, and shows the operator how
/// far the update of `name` has got. Only one thread at a time may call. The interface is free again
/// afterwards, whatever the result.
[[nodiscard]] int VCI3_UpdateFirmware(std::string_view name, int node, const std::string& path,
                                      bool requestBootLoader);
