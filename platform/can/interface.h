#pragma once

#include <linux/can.h>

#include <memory>
#include <string>

#include "platform/can/port.h"

namespace plat {

/// Opens a port on a CAN interface of the system, such as "can0". Throws std::system_error when the port
/// cannot be had: with EBUSY when somebody else has exclusive access and this port wants it, too.
[[nodiscard]] std::unique_ptr<CanPort> open_can_interface(const std::string& name, CanPort::Access access);

/// Returns what an error frame means. By such frames the system tells a port of faults on the bus. The result
/// is `disturbed`, `unacknowledged`, `bus_off`, `overrun` when the controller itself has lost frames, or
/// `done` when the controller is back on the bus. It is `empty` when the error frame is no reason to do
/// anything.
[[nodiscard]] CanResult meaning_of_error_frame(const can_frame& system);

}  // namespace plat
