#pragma once

#include <linux/can.h>

#include <memory>
#include <string>

#include "platform/can/port.h"

namespace plat {

/// A port on a CAN interface of the system, as "can0". Throws std::system_error.
[[nodiscard]] std::unique_ptr<CanPort> open_can_interface(const std::string& name, CanPort::Access access);

/// What an error frame of the system says: disturbed, unacknowledged, bus_off, overrun (of the controller),
/// or done when the controller is back on the bus. Empty when it is of no concern.
[[nodiscard]] CanResult meaning_of_error_frame(const can_frame& system);

}  // namespace plat
