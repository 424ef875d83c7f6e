#pragma once

#include <memory>
#include <string>

#include "simulation/bus/node.h"

namespace sim {

/// A CAN line of a gateway or, without a gateway, the computer's own CAN bus.
struct Line {
  int gateway = 0;
  int number = 0;
};
inline constexpr Line can_bus{};
inline constexpr Line line_0{1, 0};
inline constexpr Line line_1{1, 1};

/// A machine's device on its line.
struct Station {
  /// "11" on the CAN bus, "0:11" behind gateway 1, "4:0:1" behind another.
  [[nodiscard]] std::string place() const {
    std::string text = std::to_string(node->id());
    if (line.gateway >= 1) text = std::to_string(line.number) + ':' + text;
    if (line.gateway > 1) text = std::to_string(line.gateway) + ':' + text;
    return text;
  }

  Line line;
  std::shared_ptr<Node> node;
  std::string role;
};

}  // namespace sim
