#pragma once

#include <string>
#include <string_view>

/// The boot loader request was refused: the node runs on as it was.
inline constexpr int VCI3_REFUSED = 1;
inline constexpr int VCI3_DONE = 0;
inline constexpr int VCI3_FAILED = -1;

/// Whether there is a package at `path` that can be sent to a node. The log tells what is wrong with it.
[[nodiscard]] bool VCI3_CanSend(const std::string& path);

/// Replaces the firmware of a node on this computer's own CAN bus by the package at `path`, in plain frames
/// and without the CANopen library, which must have released the interface. With `requestBootLoader` the
/// node's running firmware is first asked to make way; without, the node has to be in its boot loader.
///
/// Takes 10 s and more, and shows its progress under `name`. For one thread at a time, while the bus manager
/// is disconnected. The interface is free again afterwards, whatever the result.
[[nodiscard]] int VCI3_UpdateFirmware(std::string_view name, int node, const std::string& path,
                                      bool requestBootLoader);
