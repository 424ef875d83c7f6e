/*
 * Keeps the state of the board's wires in the node's object dictionary. The constructor lays out
 * the objects and maps them into process data, so it fixes which words the bus carries. After
 * that, the setters write input words for the master to read, and the getters read output words
 * that the master has written. Both sides find a word by the same arithmetic from position and
 * channel.
 */
#include "simulation/devices/io_board.h"

namespace sim {

namespace {

constexpr std::uint16_t module_types = 0x2000;

/// Each position has one object for its inputs and one for its outputs, of four 16-bit words.
constexpr std::uint16_t inputs = 0x2100;
constexpr std::uint16_t outputs = 0x2110;

struct Identifiers {
  std::uint16_t sent;
  std::uint16_t received;
};
// Position 1 takes the first row. Position 5 goes on with 0x680 and 0x780, because CANopen uses
// 0x580 and 0x600 for access to single objects.
constexpr std::array<Identifiers, 8> identifiers{{
    {0x180, 0x200},
    {0x280, 0x300},
    {0x380, 0x400},
    {0x480, 0x500},
    {0x680, 0x780},
    {0x1c0, 0x240},
    {0x2c0, 0x340},
    {0x3c0, 0x440},
}};

// Positions count from 1, so the inputs of position 1 are in 0x2101 and those of position 8 in
// 0x2108.
[[nodiscard]] std::uint16_t object_at(std::uint16_t first, int position) {
  return static_cast<std::uint16_t>(first + position);
}

struct Bit {
  std::uint8_t word;
  std::uint16_t mask;
};
// Channel 16 gives word 1 with mask 0x8000, and channel 17 gives word 2 with mask 1.
[[nodiscard]] Bit bit_of(int channel) {
  return {static_cast<std::uint8_t>((channel - 1) / 16 + 1),
          static_cast<std::uint16_t>(1u << (channel - 1) % 16)};
}

}  // namespace

IoBoard::IoBoard(int id, const std::vector<Module>& modules) : Node(id), modules_(modules) {
  // A shorter list is filled up with Module::none, and a longer one is cut, so that each position
  // has a row in the identifiers.
  modules_.resize(identifiers.size());
  define(0x1008, 0, to_bytes("IO112"), Access::read_only);
  define(0x1009, 0, to_bytes("01"), Access::read_only);
  define(0x100a, 0, to_bytes("0100"), Access::read_only);
  accept_parameters(0x2001, 0x207f);  // refresh times, filters, thresholds

  for (int position = 1; position <= static_cast<int>(modules_.size()); ++position) {
    const auto index = static_cast<std::size_t>(position - 1);
    define(module_types, static_cast<std::uint8_t>(position),
           to_bytes(static_cast<std::uint8_t>(modules_[index])), Access::read_only);
    const std::uint16_t in = object_at(inputs, position);
    const std::uint16_t out = object_at(outputs, position);
    for (std::uint8_t word = 1; word <= 4; ++word) {
      define(in, word, to_bytes(std::uint16_t{0}), Access::read_only);
      define(out, word, to_bytes(std::uint16_t{0}));
    }
    // An empty position keeps its objects, which read as 0, but gets no process data.
    if (modules_[index] == Module::none) continue;
    // Four words of 16 bits fill the 8 bytes of a CAN frame.
    map_sent(position, identifiers[index].sent, {{in, 1, 16}, {in, 2, 16}, {in, 3, 16}, {in, 4, 16}});
    map_received(position, identifiers[index].received,
                 {{out, 1, 16}, {out, 2, 16}, {out, 3, 16}, {out, 4, 16}});
  }
}

void IoBoard::set_input(int position, int channel, bool on) {
  const auto [word, mask] = bit_of(channel);
  const std::uint16_t object = object_at(inputs, position);
  // The word holds 16 channels, so the other bits have to be kept.
  const auto present = get<std::uint16_t>(object, word);
  set(object, word, static_cast<std::uint16_t>(on ? present | mask : present & ~mask));
}

bool IoBoard::output(int position, int channel) const {
  const auto [word, mask] = bit_of(channel);
  return (get<std::uint16_t>(object_at(outputs, position), word) & mask) != 0;
}

// On a mixed module channel 1 is word 3. A position outside 1 to 8 makes at() throw.
int IoBoard::analog_word(int position, int channel) const {
  return modules_.at(static_cast<std::size_t>(position - 1)) == Module::mixed ? channel + 2 : channel;
}

void IoBoard::set_analog_input(int position, int channel, std::int16_t value) {
  set(object_at(inputs, position), static_cast<std::uint8_t>(analog_word(position, channel)), value);
}

std::int16_t IoBoard::analog_output(int position, int channel) const {
  return get<std::int16_t>(object_at(outputs, position),
                           static_cast<std::uint8_t>(analog_word(position, channel)));
}

}  // namespace sim
