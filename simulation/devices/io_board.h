#pragma once

#include <cstdint>
#include <vector>

#include "simulation/bus/node.h"

namespace sim {

/// A modular I/O board: up to 8 modules, each with process data of its own in both directions. Positions and
/// channels count from 1.
class IoBoard : public Node {
 public:
  enum class Module : std::uint8_t {
    none = 0,
    digital_inputs = 1,
    digital_outputs = 2,
    mixed = 3,
    analog = 4
  };

  IoBoard(int id, const std::vector<Module>& modules);

  // The wires. Digital channels are 1 to 16, analog ones 1 to 4; on a mixed module the digital ones share
  // the first two words, and analog channels 1 and 2 are the words after them.
  void set_input(int position, int channel, bool on);
  void set_analog_input(int position, int channel, std::int16_t value);
  [[nodiscard]] bool output(int position, int channel) const;
  [[nodiscard]] std::int16_t analog_output(int position, int channel) const;

 private:
  [[nodiscard]] int analog_word(int position, int channel) const;

  std::vector<Module> modules_;
};

}  // namespace sim
