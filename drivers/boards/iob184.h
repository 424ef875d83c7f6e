#pragma once

#include <array>
#include <memory>

#include "drivers/boards/iob_board.h"

/// The driver of the board for ink pressure and ink supply. The board has these channels:
/// - digital inputs 1 to 8: sensors that tell a low level of ink
/// - digital inputs 17 to 20: four further inputs
/// - analog inputs 1 to 6: pressures and other measured values
/// - digital outputs 1 to 8: valves and an air pump
/// - analog output 1: the set point of the pressure
/// - analog outputs 2 to 9: the speeds of eight pumps; only the low byte of each value counts
///
/// The board also has an EEPROM with two banks of ten slots, in which the machine keeps the calibration of
/// its pressure sensor. Whoever uses the settings and questions about the EEPROM waits for the board. The
/// question "CalibrationData" is answered by 1 and the two values of the calibration, or by 0 when the board
/// has no valid one. "ReadData" and "ReadFStatus" are answered by -1 when nothing can be read.
class IOB184 : public IobBoard {
 public:
  static std::shared_ptr<IOB184> Create(std::string_view name, int id, std::string_view address);
  IOB184(std::string_view name, int id, std::string_view address);

  bool SetConfig(std::string_view name, TWFvalues values) override;
  bool GetInfo(std::string_view name, TWFvalues arguments, TWFanswer& answer) override;
  void BindAnalogOut(int module, int channel, TWFanalog variable) override;
  using TWFdrv::BindAnalogOut;

 private:
  /// Returns the board's name with its hardware version, such as "IOB184-02", or nothing when another device
  /// has this address. Also notes whether the board has the precise pressure sensor.
  std::optional<std::string> Identify() override;
  /// This board gets updates whatever version it reports. Most other boards keep their firmware when they
  /// report the version 999 (`pinnedVersion`).
  bool MayBeUpdated() const override { return true; }
  /// Writes the board's settings. Called at each start of the machine.
  int SetUp() override;

  /// Notes the threshold of an analog input. The board gets it when it starts the next time.
  void SetThreshold(int input, std::int32_t value);

  // The EEPROM. Slots count from 1. Bank 0 is the first bank, any other number means the second. Most of
  // these functions log their failures. WriteSlot, BurnBank and ReloadBank do not ask HasEeprom: they try to
  // write, and return false when that fails.
  /// Returns true when the firmware is new enough for the EEPROM.
  [[nodiscard]] bool HasEeprom() const;
  /// Stores a calibration of the pressure sensor in the EEPROM: a raw value, and the pressure for which the
  /// sensor gives it.
  bool WriteCalibration(std::int32_t raw, std::int32_t mbar);
  /// Answers the question "CalibrationData" with 1, the raw value and the pressure in mbar. When the EEPROM
  /// has no valid calibration, the answer is 0 and the function returns false.
  bool AnswerCalibration(TWFanswer& answer);
  /// Writes a value into a slot. BurnBank then stores it for good.
  bool WriteSlot(int bank, int slot, std::int32_t value);
  /// Returns the value in a slot, or nothing when it can't be read.
  [[nodiscard]] std::optional<std::int64_t> ReadSlot(int bank, int slot);
  /// Tells the board to write the slots of a bank into the EEPROM.
  bool BurnBank(int bank);
  /// Tells the board to read the slots of a bank from the EEPROM again.
  bool ReloadBank(int bank);
  /// Returns the status byte of the EEPROM, for the question "ReadFStatus". The byte's values are the board's
  /// own.
  [[nodiscard]] std::int64_t ReadEepromStatus();

  ACC_IMAGE inputs_, analogInputs_, pressures_, outputs_, pumps_;
  /// The thresholds of the analog inputs 1 to 5. The board reports an input when its value has changed by so
  /// much. With 0 the board keeps the threshold that it has.
  std::array<plat::Shared<std::int32_t>, 5> thresholds_{};
  /// The settings "PWM On Time" and "PWM Timeout" for the outputs that drive the pumps, in the board's units.
  std::uint8_t pwmOnTime_ = 10, pwmTimeout_ = 20;
  plat::Shared<bool> hasPreciseSensor_ = false;
};
