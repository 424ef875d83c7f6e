#include "simulation/devices/boards/io_board.h"

namespace sim {

namespace {

using Module = IoBoard::Module;

/// The object that tells the kind of each module. Its sub-index is the module's position.
constexpr std::uint16_t module_types = 0x2000;
/// The value of a module's `module_types` object while the module is not ready.
constexpr std::uint8_t not_ready = 0xfe;

/// Settings that each module of one kind has.
struct Settings {
  Module module;
  Board::Objects objects;  ///< for a module in position n, n is added to the index
};
// The numbers in a row are an index, the first and the last sub-index, and the size of each object in bytes.
constexpr Settings settings[] = {
    {Module::digital_inputs, {0x2020, 3, 4, 1}},   // refresh time, filter
    {Module::digital_outputs, {0x2030, 3, 3, 1}},  // refresh time
    {Module::digital_outputs, {0x2030, 4, 5, 2}},  // which outputs an error sets, and to which values
    {Module::mixed, {0x2010, 15, 15, 1}},          // inhibit time
    {Module::mixed, {0x2010, 16, 17, 2}},          // thresholds
    {Module::analog, {0x2040, 9, 10, 1}},          // refresh time, filter
    {Module::analog, {0x2040, 12, 16, 1}},         // inhibit time, thresholds
};

}  // namespace

IoBoard::IoBoard(int id, const std::vector<Module>& modules) : Board(id, "IO112"), modules_(modules) {
  modules_.resize(max_process_data);
  for (int position = 1; position <= max_process_data; ++position) {
    // This call defines the object that tells which kind of module sits here. An empty position also has this
    // object.
    set_ready(position, true);
    if (module_at(position) == Module::none) continue;
    add_inputs(position);
    add_outputs(position);
    // The table has the index of each setting for position 0, and the index grows with the position.
    for (auto [module, objects] : settings) {
      objects.index = static_cast<std::uint16_t>(objects.index + position);
      if (module == module_at(position)) define_objects({&objects, 1});
    }
  }
}

IoBoard::Module IoBoard::module_at(int position) const {
  return modules_.at(static_cast<std::size_t>(position - 1));
}

void IoBoard::set_ready(int position, bool ready) {
  const auto type = static_cast<std::uint8_t>(module_at(position));
  define(module_types, static_cast<std::uint8_t>(position), to_bytes(ready ? type : not_ready),
         Access::read_only);
}

void IoBoard::set_input(int position, int channel, bool on) {
  write_input({position, channel - 1}, on);
}

bool IoBoard::output(int position, int channel) const {
  return read_output({position, channel - 1}) != 0;
}

Board::Field IoBoard::analog_field(int position, int channel) const {
  // Each analog value is a word of 16 bits. The process data of a mixed module begin with a word for its
  // digital channels. The second word is not used, and the analog values follow from the third word on.
  const int word = module_at(position) == Module::mixed ? channel + 1 : channel - 1;
  return {position, 16 * word, 16, true};
}

void IoBoard::set_analog_input(int position, int channel, std::int16_t value) {
  write_input(analog_field(position, channel), value);
}

std::int16_t IoBoard::analog_output(int position, int channel) const {
  return static_cast<std::int16_t>(read_output(analog_field(position, channel)));
}

}  // namespace sim
