#pragma once

#include <memory>

#include "drivers/boards/iob_motor_board.h"

/// The driver of the board on the print carriage. The board has one motor axis and these channels:
/// - digital inputs 1 to 16: level sensors of eight ink containers, a minimum and a maximum for each
/// - digital inputs 17 to 24: further inputs, such as the axis's home switch
/// - digital outputs: 16 valves
/// - analog inputs 1 and 2: temperature and humidity, from the board's environment sensor
///
/// A homing begins with a search: the driver jogs the axis until it is on the home switch. Then the board
/// carries out its own homing.
class IOB183 : public IobMotorBoard {
 public:
  static std::shared_ptr<IOB183> Create(std::string_view name, int id, std::string_view address);
  IOB183(std::string_view name, int id, std::string_view address);

  bool SetConfig(std::string_view name, TWFvalues values) override;
  /// The questions "D.IN PDO Address", "D.OUT PDO Address" and "ENV Status Address" are answered, in spite of
  /// their names, with what `Inputs`, `Outputs` and `Environment` hold at present. Each answer is one number.
  bool GetInfo(std::string_view name, TWFvalues arguments, TWFanswer& answer) override;
  /// Besides the inputs that TWFdrv binds by name, this binds "Aux In", "Limit H" and "Limit L".
  void BindAxisInput(int axis, std::string_view name, TWFflag& variable) override;
  using TWFdrv::BindAxisInput;
  void ReadProcessData() override;

  // A driver that is made of such boards works with their images directly.
  /// Returns the image of the inputs. Its word 0 has the level sensors.
  [[nodiscard]] const ACC_IMAGE& Inputs() const { return inputs_; }
  /// Returns the image of the outputs. Its word 0 has the valves.
  [[nodiscard]] ACC_IMAGE& Outputs() { return outputs_; }
  /// Returns an image with the temperature in word 0 and the humidity in word 1.
  [[nodiscard]] const ACC_IMAGE& Environment() const { return environment_; }

 private:
  bool MayBeUpdated() const override { return !HasOldFirmware(); }
  int SetUp() override;
  /// Returns true when the firmware version is below 104, or 9999. Such firmware is never updated, and tells
  /// in another input that the motor is ready.
  [[nodiscard]] bool HasOldFirmware() const;
  /// Reads acceleration and deceleration from the board. They become those of each motion for which the axis
  /// has no value yet.
  void TakeRampsOfTheBoard();
  /// Returns the input that is on while the motor is ready.
  [[nodiscard]] ACC_FIELD ReadyInput() const;
  /// Returns the answer to infoWarningMessage. It is empty when there is nothing to warn of.
  [[nodiscard]] const char* Warning() const;

  void WorkAtRest() override;
  void RunOwnState() override;
  void WriteRamps(std::int32_t acceleration, std::int32_t deceleration) override;
  bool DropsPower() const override { return request_.motion == TWFmotion::jog; }

  // The steps of a homing, up to the order to the board.
  /// Gives the board the values of the homing, and switches the motor on.
  void InitHome();
  /// Waits until the jog has brought the axis onto the home switch.
  void SearchHomeSwitch();
  /// Orders the end of the jog.
  void StopSearch();
  /// Waits until the axis stands. Then the board's own homing follows or, after a failed search, the end.
  void EndSearch();

  ACC_IMAGE environment_;
  std::uint16_t analogThreshold_ = 0;  ///< 0: the board keeps the threshold that it has
  plat::Shared<bool> hasOldReadyInput_ = false;
  /// The ramps that the board has now.
  KeptObject acceleration_{motor_board::object::acceleration},
      deceleration_{motor_board::object::deceleration};
};
