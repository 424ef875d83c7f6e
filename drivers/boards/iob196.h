#pragma once

#include <memory>

#include "drivers/boards/iob_motor_board.h"

/// The driver of the wiper's motor board. The board has one axis with an encoder and a brake, 3 digital
/// inputs and 2 digital outputs.
///
/// The setting "EncoderRoundUp" makes the axis a rotating one: its value is the counts of one revolution, and
/// its sign the direction. The axis then makes all its moves in this direction, and afterwards its
/// encoder is set back into one revolution. The setting "Encoder" sets the encoder to a value, and keeps its
/// caller waiting until the cycle has done so.
class IOB196 : public IobMotorBoard {
 public:
  static std::shared_ptr<IOB196> Create(std::string_view name, int id, std::string_view address);
  IOB196(std::string_view name, int id, std::string_view address);

  bool SetConfig(std::string_view name, TWFvalues values) override;
  bool GetInfo(std::string_view name, TWFvalues arguments, TWFanswer& answer) override;
  void ReadProcessData() override;

 private:
  int SetUp() override;

  // The ways in which this board differs from the other motor board; see IobMotorBoard.
  void BeginCycle() override;
  void BeginOwnRequest() override;
  bool ServeOwnRequest() override;
  void RunOwnState() override;
  std::int64_t TargetFor(const Request& move) override;
  bool DropsPower() const override { return powerTimeout_ == 0; }
  void EndMove() override;
  void OnBoardError() override;

  /// Gives the board the speeds of the homing, and switches the motor on.
  void InitHome();
  /// Ends a move once the board has taken the new value of the encoder.
  void WaitForEncoderReset();
  /// Carries out the setting "Encoder". Returns false when the board has not taken the value in time.
  bool SetEncoder(std::int32_t value);
  /// Tells the board to set its encoder to this value.
  void OrderEncoder(std::int64_t value);

  // Settings, by the keys of SetConfig.
  /// "PowerTimeout". With 0 the end of each motion clears the whole command word, so the motor loses its
  /// power at once. After that TWFaxis::power decides whether the motor has power at rest, whatever this
  /// value is.
  plat::Shared<std::int32_t> powerTimeout_ = 0;
  /// "EncoderRoundUp": the counts of one revolution, below 0 for an axis that turns in reverse. 0 stands for
  /// an axis that does not rotate.
  plat::Shared<std::int32_t> revolution_ = 0;
  plat::Shared<bool> brakeOverride_ = false;
  bool invertsHomeSwitch_ = false, hasBrake_ = false, isReversed_ = false;

  plat::Shared<std::int32_t> wantedEncoder_ = 0;  ///< the value of the setting "Encoder"
  KeptObject homeSpeed1_{motor_board::object::homeSpeed1}, homeSpeed2_{motor_board::object::homeSpeed2};
  std::int64_t loggedCommands_ = 0;  ///< the command word that was logged last
};
