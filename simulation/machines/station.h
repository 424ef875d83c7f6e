#pragma once

#include <memory>
#include <string>

#include "simulation/bus/node.h"

namespace sim {

/// A CAN line to which devices are connected. The line belongs to a gateway, or is the computer's own CAN bus
/// when both numbers are 0.
struct Line {
  int gateway = 0;
  int number = 0;
};
inline constexpr Line can_bus{};
/// The two lines of gateway 1.
inline constexpr Line line_0{1, 0};
inline constexpr Line line_1{1, 1};

/// A device of a machine, and the line that the device is connected to.
struct Station {
  /// Returns the device's place, by which tests and the commands of Machine::command() name the device. Node
  /// 11 has the place "11" on the computer's CAN bus, "0:11" on line 0 of gateway 1, and "4:0:11" on line 0
  /// of gateway 4.
  [[nodiscard]] std::string place() const {
    std::string text = std::to_string(node->id());
    if (line.gateway >= 1) text = std::to_string(line.number) + ':' + text;
    if (line.gateway > 1) text = std::to_string(line.gateway) + ':' + text;
    return text;
  }

  Line line;
  std::shared_ptr<Node> node;
  std::string role;  ///< what the device is in the machine, as the command "show" lists it
};

}  // namespace sim
