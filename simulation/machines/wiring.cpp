#include "simulation/machines/wiring.h"

#include <algorithm>

namespace sim {

Source inverted(const bool& flag) {
  return [&flag] { return !flag; };
}

Source scaled(const double& value, Scale scale) {
  // Raw units for each unit of `value`.
  const double gain = (scale.raw_2 - scale.raw_1) / (scale.value_2 - scale.value_1);
  return [&value, scale, gain] {
    return std::max(std::round(scale.raw_1 + (value - scale.value_1) * gain), 0.0);
  };
}

Plc& Wiring::add_plc(int node, const std::string& role) {
  return *(plcs_[std::to_string(node)] = {std::make_unique<Plc>(node), role}).plc;
}

void Wiring::signals(PlainNode& node, std::initializer_list<Input<std::string>> rows) {
  for (const auto& row : rows) {
    to_device(row.source,
              [&node, name = row.channel](double raw) { node.set_input(name, std::lround(raw)); });
  }
}

void Wiring::work(double seconds) {
  for (const OutputWire& wire : outputs_) {
    std::visit([&]<class T>(T* target) { *target = static_cast<T>(wire.source.read()); }, wire.target);
  }
  plant.advance(seconds);
  // A device is told only a value that has changed. So a test may set the same input on the device itself,
  // and the input stays so until the plant's value changes.
  for (InputWire& wire : inputs_) {
    const double value = wire.source.read();
    if (std::exchange(wire.told, value) != value) wire.terminal(value);
  }
}

}  // namespace sim
