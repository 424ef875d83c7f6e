#pragma once

#include <array>
#include <cstdint>
#include <mutex>

#include "simulation/devices/boards/board.h"

namespace sim {

/// The simulated IOB184, the board for ink pressure and ink supply. It calls itself "IO184". Its hardware is
/// "02", which has the high-precision pressure sensor; set_hardware("01") makes it the older one without this
/// sensor. Channels count from 1. See Board for versions, written objects and further faults.
///
/// The board has an EEPROM with two banks of ten slots. The banks 0 and 1 are the objects 0x2075 and 0x2076,
/// and the slots are their sub-indexes. The master reads and writes only a copy of the EEPROM. When it writes
/// 2 to sub-index 11 of a bank, the board burns the bank's copy into the EEPROM. With 1 the board loads the
/// copy from the EEPROM again, as it also does when the node is reset. Both banks are erased at first, which
/// means that all bits are set. Firmware before version 107 has none of these objects. A test can make a
/// single slot fail, as with refuse(0x2075, 2).
class PressureBoard : public Board {
 public:
  /// Makes a board with an erased EEPROM. `id` is its node number on the bus.
  explicit PressureBoard(int id);

  /// Sets a digital input. Channels 1 to 8 are on while the main tank of their ink is low. Channels 17 to 20
  /// are further inputs. Channel 19 is on while there is ink in the degasser's vacuum trap. The numbers 9 to
  /// 16 are not used.
  void set_input(int channel, bool on);
  /// Sets the raw value that an analog input reads. Channel 1 is spare, 2 the standard sensor for the ink's
  /// pressure, 3 the feedback of the pressure regulator, 4 the pressure in the tank of compressed air, 5 the
  /// vacuum in the vacuum tank, and 6 the high-precision sensor for the ink's pressure.
  void set_analog_input(int channel, std::uint16_t value);
  /// Returns what the master has switched. Channels 2 to 4 are the valves Vp, Vd and Vn, which put the ink
  /// under pressure, let air in, and put the ink under vacuum. Channel 5 is the valve of the pressure tank, 6
  /// the valve of the vacuum tank, and 7 the air pump. Channels 1 and 8 are spare.
  [[nodiscard]] bool output(int channel) const;
  /// Returns the set point that the master gives to the pressure regulator, as a raw value.
  [[nodiscard]] std::uint16_t set_point() const;
  /// Returns the duty cycle with which the master drives an ink pump, from 0 to 255. The pumps have the
  /// numbers 1 to 8. A result of 0 means that the pump stands.
  [[nodiscard]] std::uint8_t pwm(int pump) const;

  /// Returns the value that a slot of the EEPROM holds. Banks are 0 and 1, slots 1 to 10.
  [[nodiscard]] std::uint32_t eeprom(int bank, int slot) const;
  /// Burns `value` into a slot of the EEPROM. The copy that the master reads gets the value as well.
  void set_eeprom(int bank, int slot, std::uint32_t value);
  /// Burns a valid calibration of the pressure sensor: a raw value, and the pressure in mbar for which it
  /// stands. Slots 1 to 4 of bank 0 get each of the two numbers and, behind it, the number with all bits
  /// inverted.
  void set_calibration(std::uint32_t raw, std::uint32_t mbar);
  /// Sets object 0x207F, by which the board tells the state of its EEPROM. It is 0 at first. The simulation
  /// gives its values no meaning.
  void set_eeprom_status(std::uint8_t status);

 private:
  static constexpr int banks = 2;
  static constexpr int slots = 10;

  /// Copies both banks of the EEPROM into the objects that the master reads and writes.
  void reset() override;
  /// Like Board::admit(), but also refuses the objects of the EEPROM when the firmware is too old for them.
  [[nodiscard]] Abort admit(const Transfer& transfer) override;

  /// Carries out a command that the master has written for a bank: `load` copies the EEPROM into the objects
  /// that the master reads and writes, and `burn` copies these objects into the EEPROM. Refuses any other
  /// command.
  [[nodiscard]] Abort obey(int bank, std::uint8_t command);

  mutable std::mutex eeprom_mutex_;  ///< taken before the node's own lock, never after it
  std::array<std::array<std::uint32_t, slots>, banks> eeprom_{};  ///< the values of the slots
};

}  // namespace sim
