#pragma once

#include <memory>

#include "drivers/boards/iob_motor_board.h"

/// The board of the print carriage: one axis, the level sensors of eight ink containers (digital inputs 1 to
/// 16, minimum and maximum in turn), further inputs (17 to 24), 16 valves, and an environment sensor (analog
/// inputs 1, temperature, and 2, humidity). To home, the driver first jogs the axis onto its switch.
class IOB183 : public IobMotorBoard {
 public:
  static std::shared_ptr<IOB183> Create(std::string_view name, int id, std::string_view address);
  IOB183(std::string_view name, int id, std::string_view address);

  bool SetConfig(std::string_view name, TWFvalues values) override;
  /// "D.IN PDO Address", "D.OUT PDO Address" and "ENV Status Address" answer what the three images below hold
  /// at present, each as one number.
  bool GetInfo(std::string_view name, TWFvalues arguments, TWFanswer& answer) override;
  /// Also "Aux In", "Limit H" and "Limit L".
  void BindAxisInput(int axis, std::string_view name, TWFflag& variable) override;
  using TWFdrv::BindAxisInput;
  void ReadProcessData() override;

  // For a driver that is made of such boards.
  /// Word 0: the level sensors.
  [[nodiscard]] const ACC_IMAGE& Inputs() const { return inputs_; }
  /// Word 0: the valves.
  [[nodiscard]] ACC_IMAGE& Outputs() { return outputs_; }
  /// Word 0: the temperature, word 1: the humidity.
  [[nodiscard]] const ACC_IMAGE& Environment() const { return environment_; }

 private:
  bool MayBeUpdated() const override { return !HasOldFirmware(); }
  int SetUp() override;
  [[nodiscard]] bool HasOldFirmware() const;
  void TakeRampsOfTheBoard();
  [[nodiscard]] ACC_FIELD ReadyInput() const;
  [[nodiscard]] const char* Warning() const;

  void Rest() override;
  void RunOwnState() override;
  void WriteRamps(std::int32_t acceleration, std::int32_t deceleration) override;
  bool DropsPower() const override { return request_.motion == TWFmotion::jog; }

  void InitHome();
  void SearchHomeSwitch();
  void StopSearch();
  void EndSearch();

  ACC_IMAGE environment_;
  std::uint16_t analogThreshold_ = 0;  ///< 0: the board keeps its own
  plat::Shared<bool> hasOldReadyInput_ = false;
  KeptObject acceleration_{motor_board::object::acceleration},
      deceleration_{motor_board::object::deceleration};
};
