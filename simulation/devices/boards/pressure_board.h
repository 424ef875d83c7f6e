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
  explicit PressureBoard(int id);

  /// Sets a digital input. Channels 1 to 8 are on while the main tank of their ink is low. Channels 17 to 20
  /// are further inputs, of which 19 is the degasser trap.
  void set_input(int channel, bool on);
  /// Sets what an analog input reads. Channel 1 is spare, 2 is "CKD Feeback", 3 the feedback of the pressure
  /// regulator, 4 the pressure in the tank of compressed air, 5 the vacuum in the vacuum tank, and 6 the
  /// high-precision sensor.
  void set_analog_input(int channel, std::uint16_t value);
  /// Returns what the master has switched. Channels 2 to 4 are the valves Vp, Vd and Vn, which put the ink
  /// under pressure, let air in, and put the ink under vacuum. Channel 5 is the valve of the pressure tank, 6
  /// the valve of the vacuum tank, and 7 the air pump. Channels 1 and 8 are spare.
  [[nodiscard]] bool output(int channel) const;
  /// Returns the set point that the master gives to the pressure regulator, as a raw value.
  [[nodiscard]] std::uint16_t set_point() const;
  /// Returns how strongly the master drives an ink pump, 1 to 8. 0 means that the pump stands.
  [[nodiscard]] std::uint8_t pwm(int pump) const;

  /// Returns what is burnt into a slot, 1 to 10.
  [[nodiscard]] std::uint32_t eeprom(int bank, int slot) const;
  /// Burns a slot, and puts the value into the copy as well.
  void set_eeprom(int bank, int slot, std::uint32_t value);
  /// Burns a valid calibration: slots 1 to 4 of bank 0 hold each value and its inverse.
  void set_calibration(std::uint32_t first, std::uint32_t second);
  /// Sets object 0x207F, by which the board tells the state of its EEPROM. It is 0 at first.
  void set_eeprom_status(std::uint8_t status);

 private:
  static constexpr int banks = 2;
  static constexpr int slots = 10;

  void reset() override;
  [[nodiscard]] Abort admit(const Transfer& transfer) override;

  /// Carries out a command that the master has written for a bank. Refuses an unknown one.
  [[nodiscard]] Abort obey(int bank, std::uint8_t command);

  mutable std::mutex eeprom_mutex_;  ///< taken before the node's own lock, never after it
  std::array<std::array<std::uint32_t, slots>, banks> eeprom_{};  ///< what is burnt
};

}  // namespace sim
