#pragma once

#include <memory>
#include <optional>
#include <string>

#include "platform/can/port.h"

namespace plat {

/// The setting `can`.
[[nodiscard]] std::string can_channel();
/// The path of the simulated bus that a channel names; none for an interface of the system.
[[nodiscard]] std::optional<std::string> simulated_can_path(const std::string& channel);

/// A port on a simulated bus: of this process alone with an empty path, else of all processes that name the
/// same path. Throws std::system_error.
///
/// Frames are kept until somebody is there to hear them, as on a real bus, where the sender repeats a frame
/// that nobody acknowledges. The sender's port reads `unacknowledged` for each frame that has to wait.
[[nodiscard]] std::unique_ptr<CanPort> open_simulated_can(const std::string& path, CanPort::Access access);

enum class CanFault : std::uint8_t {
  disturbed_frame,   ///< every started port reads `disturbed` once
  bus_off,           ///< the exclusive port leaves the bus, until it is started again
  acknowledge_lost,  ///< no frame gets through, as with a pulled plug
  acknowledge_back,
};
/// Lets something happen to the simulated bus of the setting `can`, in every process that is on it now. Any
/// thread may call. Throws std::system_error, and std::bad_optional_access when that bus is a real one.
void cause_can_fault(CanFault fault);

}  // namespace plat
