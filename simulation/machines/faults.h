#pragma once

#include <string>
#include <string_view>

#include "simulation/bus/node.h"
#include "simulation/devices/controllers/plc.h"
#include "simulation/plant/plant.h"

/// These functions carry out the lines that somebody types into the simulator, or that a test gives to
/// Machine::command. An example is "fail 0:11 A320", in which "0:11" is the place of a device. Each function
/// returns an empty text, or the reason why it has changed nothing.
namespace sim {

/// Gives this number to a value of the plant. Returns an empty text, or the reason why the value stays as it
/// is. Some values follow from what the devices do, and cannot be set.
[[nodiscard]] std::string change(const Plant::Value& value, std::string_view number);
/// Lets the device fail with one of its own error codes. For a motor board or a legacy unit the code is
/// decimal, as in the error tables of their drivers. For any other device it is hexadecimal. Returns an empty
/// text, or a complaint when `code` is no such number or has too many bits for this device.
[[nodiscard]] std::string fail(Node& device, std::string_view code);
/// Lets the PLC answer each request with this Modbus exception, which is a hexadecimal number. With 0 the PLC
/// works again. Returns an empty text, or a complaint when `code` is no such number.
[[nodiscard]] std::string fail(Plc& plc, std::string_view code);
/// Blocks a motor of the device, or frees it. `motor` names one motor of the legacy motion unit. When `motor`
/// is empty, all motors of that unit are meant, or the only motor of another device. Returns an empty text,
/// or a complaint when there is no such motor.
[[nodiscard]] std::string jam(Node& device, std::string_view motor, bool jammed);

}  // namespace sim
