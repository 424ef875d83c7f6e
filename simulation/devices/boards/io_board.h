#pragma once

#include <cstdint>
#include <vector>

#include "simulation/devices/boards/board.h"

namespace sim {

/// The IOB112, a modular I/O board: up to 8 modules, each with process data of its own in both directions.
/// Positions and channels count from 1. 0x2000 tells what sits in each position; a position has the settings
/// of that kind of module and no others. See Board for versions, written objects and more faults.
class IoBoard : public Board {
 public:
  enum class Module : std::uint8_t {
    none = 0,
    digital_inputs = 1,   ///< IOB106
    digital_outputs = 2,  ///< IOB105
    mixed = 3,            ///< IOB107
    analog = 4            ///< IOB131
  };

  IoBoard(int id, const std::vector<Module>& modules);

  // The wires. Digital channels are 1 to 16, analog ones 1 to 4; on a mixed module the digital ones share
  // the first two words, and analog channels 1 and 2 are the words after them.
  void set_input(int position, int channel, bool on);
  void set_analog_input(int position, int channel, std::int16_t value);
  [[nodiscard]] bool output(int position, int channel) const;
  [[nodiscard]] std::int16_t analog_output(int position, int channel) const;

  /// While a position is not ready, it answers 0xFE in place of its module. All are ready at first.
  void set_ready(int position, bool ready);

 private:
  [[nodiscard]] Module module_at(int position) const;
  [[nodiscard]] Field analog_field(int position, int channel) const;

  std::vector<Module> modules_;
};

}  // namespace sim
