#include "simulation/devices/boards/pressure_board.h"

namespace sim {

namespace {

// The objects of the EEPROM's two banks. Sub-indexes 1 to 10 are the slots, and the master writes its
// commands to the sub-index `bank_command`.
constexpr std::uint16_t first_bank = 0x2075;
constexpr std::uint16_t second_bank = 0x2076;
constexpr std::uint16_t eeprom_status = 0x207f;
constexpr std::uint8_t bank_command = 11;
/// The commands for a bank. `load` copies the EEPROM into the objects, and `burn` the objects into the
/// EEPROM.
enum : std::uint8_t { load = 1, burn = 2 };
constexpr std::uint32_t erased = 0xffff'ffff;
constexpr int first_version_with_eeprom = 107;

// A row has an index, the first and the last sub-index, and the size of each object in bytes. Its first value
// and the master's access may follow.
constexpr Board::Objects objects[] = {
    {0x2011, 16, 17, 2},  // thresholds of the analog inputs 1 and 2
    {0x2011, 33, 35, 2},  // thresholds of the analog inputs 3 to 5
    {0x2011, 36, 37, 1},  // on time and time-out of the pumps
    {first_bank, bank_command, bank_command, 1},
    {second_bank, bank_command, bank_command, 1},
    {eeprom_status, 0, 0, 1, 0, Node::Access::read_only},
};

[[nodiscard]] std::uint16_t object_of(int bank) {
  return bank == 0 ? first_bank : second_bank;
}

}  // namespace

PressureBoard::PressureBoard(int id) : Board(id, "IO184") {
  set_hardware("02");  // the hardware with the high-precision pressure sensor
  define_objects(objects);
  // The board sends process data 1 to 3, and receives process data 1 and 2.
  for (const int number : {1, 2, 3}) add_inputs(number);
  for (const int number : {1, 2}) add_outputs(number);
  for (int bank = 0; bank < banks; ++bank) {
    // This also makes the slots' objects, which the table `objects` lacks.
    for (int slot = 1; slot <= slots; ++slot) set_eeprom(bank, slot, erased);
    on_write(object_of(bank), bank_command, [this, bank](Bytes& value) { return obey(bank, value.front()); });
  }
}

void PressureBoard::set_input(int channel, bool on) {
  write_input({1, channel - 1}, on);
}

void PressureBoard::set_analog_input(int channel, std::uint16_t value) {
  // The first two channels are sent in process data 2, the other four in process data 3.
  write_input(channel <= 2 ? Field{2, 16 * (channel - 1), 16} : Field{3, 16 * (channel - 3), 16}, value);
}

bool PressureBoard::output(int channel) const {
  // The outputs are the fourth byte. The first two bytes are the set point.
  return read_output({1, 24 + channel - 1}) != 0;
}

std::uint16_t PressureBoard::set_point() const {
  return static_cast<std::uint16_t>(read_output({1, 0, 16}));
}

std::uint8_t PressureBoard::pwm(int pump) const {
  return static_cast<std::uint8_t>(read_output({2, 8 * (pump - 1), 8}));
}

// The EEPROM.

std::uint32_t PressureBoard::eeprom(int bank, int slot) const {
  const std::scoped_lock lock(eeprom_mutex_);
  return eeprom_.at(static_cast<std::size_t>(bank)).at(static_cast<std::size_t>(slot - 1));
}

void PressureBoard::set_eeprom(int bank, int slot, std::uint32_t value) {
  const std::scoped_lock lock(eeprom_mutex_);
  eeprom_.at(static_cast<std::size_t>(bank)).at(static_cast<std::size_t>(slot - 1)) = value;
  set(object_of(bank), static_cast<std::uint8_t>(slot), value);
}

void PressureBoard::set_calibration(std::uint32_t raw, std::uint32_t mbar) {
  int slot = 0;
  for (const std::uint32_t value : {raw, ~raw, mbar, ~mbar}) set_eeprom(0, ++slot, value);
}

void PressureBoard::set_eeprom_status(std::uint8_t status) {
  set(eeprom_status, 0, status);
}

Abort PressureBoard::obey(int bank, std::uint8_t command) {
  if (command != load && command != burn) return Abort::wrong_value;
  // set_eeprom() writes a value both into the EEPROM and into the master's copy. So the two commands differ
  // only in where the value comes from.
  for (std::uint8_t slot = 1; slot <= slots; ++slot) {
    set_eeprom(bank, slot, command == burn ? get<std::uint32_t>(object_of(bank), slot) : eeprom(bank, slot));
  }
  return Abort::none;
}

void PressureBoard::reset() {
  for (int bank = 0; bank < banks; ++bank) static_cast<void>(obey(bank, load));
}

Abort PressureBoard::admit(const Transfer& transfer) {
  const Abort verdict = Board::admit(transfer);
  const bool is_eeprom =
      transfer.index == first_bank || transfer.index == second_bank || transfer.index == eeprom_status;
  // Older firmware has none of the EEPROM's objects. In any other case the verdict of Board::admit() holds.
  return is_eeprom && version() < first_version_with_eeprom ? Abort::no_object : verdict;
}

}  // namespace sim
