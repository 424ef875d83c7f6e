#pragma once

#include <string>
#include <string_view>

#include "simulation/bus/node.h"
#include "simulation/devices/controllers/plc.h"
#include "simulation/plant/plant.h"

/// What the typed lines do to a device or to the plant. Each returns why it could not be done, or nothing.
namespace sim {

[[nodiscard]] std::string change(const Plant::Value& value, std::string_view number);
[[nodiscard]] std::string fail(Node& device, std::string_view code);
[[nodiscard]] std::string fail(Plc& plc, std::string_view code);
/// `motor` is empty for a device's only motor, or for all that it has.
[[nodiscard]] std::string jam(Node& device, std::string_view motor, bool jammed);

}  // namespace sim
