#pragma once

#include <memory>
#include <optional>
#include <string>

#include "platform/can/port.h"

namespace plat {

/// Returns the value of the setting `can`, which names the CAN bus of this computer. It is "sim" unless set.
[[nodiscard]] std::string can_channel();
/// Returns the path of the simulated bus that `channel` names. The path is empty for "sim", the bus inside
/// this process. Returns none when `channel` names an interface of the system.
[[nodiscard]] std::optional<std::string> simulated_can_path(const std::string& channel);

/// Opens a port on a simulated bus. With an empty path the bus belongs to this process alone. Otherwise all
/// processes that name the same path share the bus. Throws std::system_error when the port cannot be had.
///
/// A frame that nobody is there to hear stays with its sender until somebody comes. A real bus does the same,
/// because a sender repeats each frame that nobody acknowledges. After a write that finds nobody, the
/// sender's read() returns `unacknowledged` once.
[[nodiscard]] std::unique_ptr<CanPort> open_simulated_can(const std::string& path, CanPort::Access access);

/// What can go wrong on a simulated bus.
enum class CanFault : std::uint8_t {
  disturbed_frame,   ///< read() returns `disturbed` once on every started port
  bus_off,           ///< the port with exclusive access leaves the bus until it is started again
  acknowledge_lost,  ///< from now on no frame gets through, as if the plug had been pulled
  acknowledge_back,  ///< frames get through again, first those that have waited
};
/// Lets something go wrong on the simulated bus that the setting `can` names, in every process that is on
/// this bus now. Any thread may call. Throws std::system_error when this process cannot join the bus, and
/// std::bad_optional_access when the setting names a real bus.
void cause_can_fault(CanFault fault);

}  // namespace plat
