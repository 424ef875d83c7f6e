#pragma once

#include <memory>
#include <string>

#include "platform/can/port.h"

namespace plat {

/// A port on a simulated bus: of this process alone with an empty path, else of all processes that name the
/// same path. Throws std::system_error.
///
/// Frames are kept until somebody is there to hear them, as on a real bus, where the sender repeats a frame
/// that nobody acknowledges.
[[nodiscard]] std::unique_ptr<CanPort> open_simulated_can(const std::string& path, CanPort::Access access);

}  // namespace plat
