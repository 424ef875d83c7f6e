#include "simulation/devices/drives/m200_inverter.h"

#include <cmath>

#include "simulation/devices/bits.h"
#include "simulation/devices/drives/drive_profile.h"

namespace sim {

namespace {

/// The objects of the inverter's parameters. A parameter has a menu and a number in the menu: its object has
/// the index 0x2000 + menu, and its number is the sub-index.
enum Menu : std::uint16_t {
  references = 0x2001,
  ramps = 0x2002,  ///< also holds the present frequency
  motor_data = 0x2005,
  sequencer = 0x2006,  ///< holds the control word
  analog_wires = 0x2007,
  digital_wires = 0x2008,
  status = 0x200a,
  set_up = 0x200b,       ///< holds the name of the dictionary
  application = 0x2012,  ///< holds the outputs
};

/// Bits of the control word.
enum ControlBit { enable = 0, reverse = 4, run_motor = 5, automatic = 7, reset_fault = 13 };

[[nodiscard]] bool asks_to_run(std::uint16_t control) {
  return has_bit(control, enable) && has_bit(control, automatic) && has_bit(control, run_motor);
}

}  // namespace

/// Defines the objects of this brand and its process data.
M200Inverter::M200Inverter(int id)
    : Inverter(id, sequencer, 42, reset_fault),
      dictionary_name_(*this, {{set_up, 79}, {set_up, 80}, {set_up, 81}, {set_up, 82}}) {
  set_version("V01.04.02.06 CAN");
  set_rating(5000, 28150);  // 50 Hz and 2815 revolutions per minute
  // A dictionary may write the objects of these menus. Most of them have no effect here.
  accept_parameters(references, digital_wires, /*size=*/2);
  accept_parameters(status, set_up, /*size=*/2);

  define(references, 21, Bytes(2));                        // wanted frequency
  define(ramps, 1, Bytes(2), Access::read_only);           // present frequency
  define(analog_wires, 1, Bytes(2), Access::read_only);    // input 1
  define(analog_wires, 2, Bytes(2), Access::read_only);    // input 2
  define(digital_wires, 20, Bytes(2), Access::read_only);  // inputs
  define(digital_wires, 22, Bytes(2));                     // what digital channel 2 is used for
  define(status, 40, Bytes(2), Access::read_only);
  define(application, 11, Bytes(2));  // analog output
  define(application, 31, Bytes(2));  // digital output
  // Objects by which a master sets up the inverter's bus module.
  define(0x2101, 14, Bytes(1));
  define(0x2831, 2, Bytes(4));
  define(0x2831, 3, Bytes(4));

  // A real inverter saves its parameters when a master writes a signature into this object. The simulated
  // inverter only checks the signature.
  define(0x1010, 1, Bytes(4));
  on_write(0x1010, 1, [](Bytes& value) {
    return to_number<std::uint32_t>(value) == profile::save_signature ? Abort::none : Abort::wrong_value;
  });

  // The process data carry nothing until a master maps objects into them.
  map_sent(1, 0x180, {});
  map_received(1, 0x200, {});
  map_sent(3, 0x380, {});
  map_received(3, 0x400, {});
}

void M200Inverter::set_analog_input(int channel, std::int16_t value) {
  set(analog_wires, channel == 1 ? 1 : 2, value);
}

bool M200Inverter::output(int channel) const {
  return has_bit(get<std::uint16_t>(application, 31), channel - 1);
}

std::int16_t M200Inverter::analog_output() const {
  return get<std::int16_t>(application, 11);
}

void M200Inverter::set_version(std::string_view text) {
  define(0x100a, 0, to_bytes(text), Access::read_only);
}

void M200Inverter::set_rating(std::int32_t frequency, std::int32_t speed) {
  set(motor_data, 6, frequency);
  set(motor_data, 8, speed);
}

double M200Inverter::rpm_per_frequency() const {
  const auto frequency = get<std::int32_t>(motor_data, 6);
  // The rated speed is in tenths of a revolution per minute.
  const auto speed = get<std::int32_t>(motor_data, 8);
  // Frequencies are in 0.01 Hz. Without a rating the motor turns 2000 revolutions per minute at 50 Hz, see
  // set_rating().
  return frequency != 0 && speed != 0 ? speed / 10.0 / frequency : 2000.0 / 5000;
}

double M200Inverter::wanted_rpm(const Condition& condition) const {
  if (!asks_to_run(condition.control)) return 0;
  const double rpm = get<std::int16_t>(references, 21) * rpm_per_frequency();
  return has_bit(condition.control, reverse) ? -rpm : rpm;
}

/// Puts the state of the inverter into its status, its present frequency and its digital inputs.
void M200Inverter::tell(const Condition& condition, double rpm) {
  const bool healthy = !condition.fault && !condition.supply_cut;
  const bool runs = healthy && asks_to_run(condition.control);
  const bool at_frequency = runs && std::abs(rpm - wanted_rpm(condition)) < 1;
  // Bit 0 shows "healthy", bit 1 an active motor, bit 2 a motor at rest, bit 5 that the wanted frequency is
  // reached, bit 12 an order to turn in reverse, bit 13 a motor that does so, and bit 14 a lack of mains.
  const auto word = bit_if(0, healthy) | bit_if(1, runs || rpm != 0) | bit_if(2, rpm == 0) |
                    bit_if(5, at_frequency) | bit_if(12, has_bit(condition.control, reverse)) |
                    bit_if(13, rpm < 0) | bit_if(14, condition.supply_cut);
  set(status, 40, static_cast<std::uint16_t>(word));
  set(ramps, 1, static_cast<std::int16_t>(std::lround(rpm / rpm_per_frequency())));
  // In this object input 1 is in bit 1, and bit 0 is free.
  set(digital_wires, 20, static_cast<std::uint16_t>((condition.inputs & 0x0f) << 1));
}

}  // namespace sim
