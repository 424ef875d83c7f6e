#pragma once

#include <array>
#include <cstdint>
#include <mutex>

#include "simulation/devices/boards/board.h"

namespace sim {

/// The IOB184, the board of ink pressure and ink supply. Its name is "IO184" and its hardware "02", which has
/// the high-precision sensor; set_hardware("01") makes it the older one. Channels count from 1. See Board for
/// versions, written objects and faults: refuse(0x2075, 2) lets one slot of the EEPROM fail.
///
/// The EEPROM has the banks 0 and 1 (0x2075, 0x2076) of ten slots. A master reads and writes a copy; the
/// bank's command (sub-index 11) burns the copy with 2 and loads it again with 1, as a reset of the node
/// does. Both are erased at first: all bits set. Firmware before 107 has none of these objects.
class PressureBoard : public Board {
 public:
  explicit PressureBoard(int id);

  /// 1 to 8 are the low levels, 17 to 20 further inputs (19 is the degasser trap).
  void set_input(int channel, bool on);
  /// 1 is spare, 2 "CKD Feeback", 3 the regulator's feedback, 4 and 5 the positive and the negative tank, 6
  /// the high-precision sensor.
  void set_analog_input(int channel, std::uint16_t value);
  /// 1 to 8: spare, Vp, Vd, Vn, the valves of the positive and the negative tank, the air pump, spare.
  [[nodiscard]] bool output(int channel) const;
  /// Of the pressure regulator.
  [[nodiscard]] std::uint16_t set_point() const;
  /// Pumps 1 to 8.
  [[nodiscard]] std::uint8_t pwm(int pump) const;

  /// What is burnt into slot 1 to 10.
  [[nodiscard]] std::uint32_t eeprom(int bank, int slot) const;
  /// Burns a slot, and puts the value into the copy as well.
  void set_eeprom(int bank, int slot, std::uint32_t value);
  /// Burns a valid calibration: slots 1 to 4 of bank 0 hold each value and its inverse.
  void set_calibration(std::uint32_t first, std::uint32_t second);
  /// 0x207F; 0 at first.
  void set_eeprom_status(std::uint8_t status);

 private:
  static constexpr int banks = 2;
  static constexpr int slots = 10;

  void reset() override;
  [[nodiscard]] Abort admit(const Transfer& transfer) override;

  [[nodiscard]] Abort obey(int bank, std::uint8_t command);

  mutable std::mutex eeprom_mutex_;  ///< taken before the node's own lock, never after it
  std::array<std::array<std::uint32_t, slots>, banks> eeprom_{};
};

}  // namespace sim
