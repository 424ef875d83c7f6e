#pragma once

#include <linux/can.h>

#include <memory>
#include <string>

#include "platform/can/port.h"

namespace plat {

/// A port on a CAN interface of the system, as "can0". Throws std::system_error.
[[nodiscard]] std::unique_ptr<CanPort> open_can_interface(const std::string& name, CanPort::Access access);

/// A frame as the system writes it.
[[nodiscard]] can_frame to_system(const CanFrame& frame);
[[nodiscard]] CanFrame from_system(const can_frame& system);

}  // namespace plat
