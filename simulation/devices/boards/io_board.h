#pragma once

#include <cstdint>
#include <vector>

#include "simulation/devices/boards/board.h"

namespace sim {

/// The simulated IOB112, a modular I/O board. It has up to 8 modules, and each module has its own process
/// data in both directions. The positions of the modules and the channels count from 1. Object 0x2000 tells
/// which module sits in each position. Each position has only the settings of its kind of module. The comment
/// of Board names the functions that set versions, tell what the master has written, and cause faults such as
/// a pulled cable.
class IoBoard : public Board {
 public:
  enum class Module : std::uint8_t {
    none = 0,
    digital_inputs = 1,   ///< IOB106
    digital_outputs = 2,  ///< IOB105
    mixed = 3,            ///< IOB107
    analog = 4            ///< IOB131
  };

  /// `modules` names the module in each position, beginning with position 1. Positions without a module are
  /// empty. Like the other IOB boards, this one leaves out the "B" when it tells its master its name:
  /// "IO112".
  IoBoard(int id, const std::vector<Module>& modules);

  // These functions stand for the wires to the modules. They set what a module measures, and return what it
  // puts out. `position` is the position of the module. Digital channels are 1 to 16, analog channels 1 to 4.
  // A mixed module has only the analog channels 1 and 2.
  void set_input(int position, int channel, bool on);
  void set_analog_input(int position, int channel, std::int16_t value);
  [[nodiscard]] bool output(int position, int channel) const;
  [[nodiscard]] std::int16_t analog_output(int position, int channel) const;

  /// Makes the module in this position ready or not. All are ready at first. While a module is not ready,
  /// object 0x2000 gives 0xFE in place of its kind.
  void set_ready(int position, bool ready);

 private:
  [[nodiscard]] Module module_at(int position) const;
  /// Returns where the value of an analog channel lies in the process data of its module.
  [[nodiscard]] Field analog_field(int position, int channel) const;

  std::vector<Module> modules_;  ///< the module in each position, beginning with position 1
};

}  // namespace sim
