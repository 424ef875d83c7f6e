#pragma once

#include <array>
#include <memory>

#include "drivers/boards/iob_board.h"

/// The board of ink pressure and ink supply: 8 low levels (digital inputs 1 to 8) and 4 further inputs (17 to
/// 20), 6 analog inputs, 8 digital outputs, the pressure's set point (analog output 1), 8 pumps (2 to 9, of
/// which the low byte counts), and an EEPROM of two banks with ten slots each.
///
/// The keys of the EEPROM transfer objects on the caller's thread. GetInfo "CalibrationData" answers 1 and
/// the two values, or 0 and false when the board has no valid ones. "ReadData" and "ReadFStatus" answer -1
/// when there is nothing to be read.
class IOB184 : public IobBoard {
 public:
  static std::shared_ptr<IOB184> Create(std::string_view name, int id, std::string_view address);
  IOB184(std::string_view name, int id, std::string_view address);

  bool SetConfig(std::string_view name, TWFvalues values) override;
  bool GetInfo(std::string_view name, TWFvalues arguments, TWFanswer& answer) override;
  void BindAnalogOut(int module, int channel, TWFanalog variable) override;
  using TWFdrv::BindAnalogOut;

 private:
  std::optional<std::string> Identify() override;
  bool MayBeUpdated() const override { return true; }
  int SetUp() override;

  void SetThreshold(int input, std::int32_t value);

  // The EEPROM. Slots count from 1; every bank but 0 is bank 1.
  [[nodiscard]] bool HasEeprom() const;
  bool WriteCalibration(std::int32_t first, std::int32_t second);
  bool AnswerCalibration(TWFanswer& answer);
  bool WriteSlot(int bank, int slot, std::int32_t value);
  [[nodiscard]] std::optional<std::int64_t> ReadSlot(int bank, int slot);
  bool BurnBank(int bank);
  bool ReloadBank(int bank);
  [[nodiscard]] std::int64_t ReadEepromStatus();

  ACC_IMAGE inputs_, analogInputs_, pressures_, outputs_, pumps_;
  std::array<plat::Shared<std::int32_t>, 5> thresholds_{};  ///< 0: the board keeps its own
  std::uint8_t pwmOnTime_ = 10, pwmTimeout_ = 20;
  plat::Shared<bool> hasPreciseSensor_ = false;
};
