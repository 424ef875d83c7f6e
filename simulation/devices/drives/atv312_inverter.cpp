#include "simulation/devices/drives/atv312_inverter.h"

#include <cmath>
#include <utility>

#include "simulation/devices/bits.h"
#include "simulation/devices/drives/drive_profile.h"

namespace sim {

using profile::Power;

namespace {

constexpr std::uint16_t status_word = 0x6041;
constexpr std::uint16_t target_speed = 0x6042;
constexpr std::uint16_t actual_speed = 0x6044;

constexpr std::uint16_t wires = 0x2016;    ///< the inputs and outputs, in the sub-indexes below
constexpr std::uint8_t logic_word = 0x29;  ///< the digital inputs and the relays
constexpr std::uint8_t analog_in = 0x2b;
constexpr std::uint8_t analog_out = 0x3e;
// The bits of `logic_word`.
constexpr std::uint16_t input_bits = 0x003f;
constexpr std::uint16_t relay_bits = 0x0700;

// Bits of the control word.
constexpr int reset_bit = 7;
constexpr int terminal_bit = 11;  ///< the terminals command the motor, and not the master

/// The objects that a dictionary may write, by the first and the last index of each range.
constexpr std::pair<std::uint16_t, std::uint16_t> dictionary[] = {
    {0x2000, 0x2001}, {0x200e, 0x200e}, {0x2010, 0x2010}, {0x2014, 0x2014}, {0x2028, 0x2029},
    {0x2032, 0x2032}, {0x2036, 0x2037}, {0x203c, 0x203e}, {0x2042, 0x2043}, {0x2046, 0x2046},
    {0x204a, 0x204a}, {0x2050, 0x205a}, {0x2262, 0x2262}, {0x6046, 0x6046}, {0x6048, 0x6049},
};

}  // namespace

/// Defines the objects of this brand and its process data. The control word is the object 0x6040, sub-index
/// 0.
Atv312Inverter::Atv312Inverter(int id) : Inverter(id, 0x6040, 0, reset_bit) {
  set_version(0x5154);  // "V5.1 IE54"
  for (const auto& [first, last] : dictionary) accept_parameters(first, last, /*size=*/2);
  // The order to save the parameters. A master can write only values of two bytes into this object. The other
  // objects of the ranges above take values of any length. Their `size` only says how many zero bytes they
  // read as before the first write.
  define(0x2037, 5, Bytes(2));
  define(status_word, 0, Bytes(2), Access::read_only);
  define(target_speed, 0, Bytes(2));
  define(actual_speed, 0, Bytes(2), Access::read_only);
  define(wires, logic_word, Bytes(2));
  define(wires, analog_in, Bytes(2), Access::read_only);
  define(wires, analog_out, Bytes(2));
  // A master changes only the relays in this word. The inputs stay as they are.
  on_write(wires, logic_word, [this](Bytes& value) {
    relays_ = to_number<std::uint16_t>(value) & relay_bits;
    const int inputs = get<std::uint16_t>(wires, logic_word) & input_bits;
    value = to_bytes(static_cast<std::uint16_t>(inputs | relays_));
    return Abort::none;
  });

  // The inverter has two messages in each direction. Each has its number, its CAN identifier without the node
  // number, and the objects that it carries. The inverter sends its status word in process data 1. The other
  // three messages carry nothing until a master maps objects into them.
  map_sent(1, 0x180, {{status_word, 0, 16}});
  map_received(1, 0x200, {});
  map_sent(6, 0x680, {});
  map_received(6, 0x780, {});
}

void Atv312Inverter::set_analog_input(int /*channel*/, std::int16_t value) {
  set(wires, analog_in, value);
}

bool Atv312Inverter::output(int channel) const {
  constexpr int bit_before_relay_1 = 7;
  return has_bit(relays_, bit_before_relay_1 + channel);
}

std::int16_t Atv312Inverter::analog_output() const {
  return get<std::int16_t>(wires, analog_out);
}

void Atv312Inverter::set_version(std::uint16_t nibbles) {
  define(0x2003, 3, to_bytes(nibbles), Access::read_only);
}

double Atv312Inverter::wanted_rpm(const Condition& condition) const {
  // While the terminals command the motor, input 1 switches it on. Otherwise the control word does.
  const bool runs = has_bit(condition.control, terminal_bit)
                        ? has_bit(condition.inputs, 0)
                        : profile::allowed_by(condition.control) == Power::enabled;
  return runs ? get<std::int16_t>(target_speed) : 0;
}

/// Puts the state of the inverter into the status word, the actual speed and the word of the digital wires.
void Atv312Inverter::tell(const Condition& condition, double rpm) {
  Power power = profile::allowed_by(condition.control);
  if (condition.supply_cut) power = Power::disabled;
  if (condition.fault) power = Power::fault;
  const auto speed = static_cast<std::int16_t>(std::lround(rpm));

  // Bit 4 shows the mains, bit 9 that the master commands, bit 10 that the wanted speed is reached, and bit
  // 15 that the motor turns in reverse.
  const auto status = static_cast<std::uint16_t>(power) | bit_if(4, !condition.supply_cut) |
                      bit_if(9, !has_bit(condition.control, terminal_bit)) |
                      bit_if(10, speed == wanted_rpm(condition)) | bit_if(15, speed < 0);
  set(status_word, 0, static_cast<std::uint16_t>(status));
  set(actual_speed, 0, speed);
  set(wires, logic_word, static_cast<std::uint16_t>((condition.inputs & input_bits) | relays_));
}

}  // namespace sim
