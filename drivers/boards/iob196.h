#pragma once

#include <memory>

#include "drivers/boards/iob_motor_board.h"

/// The motor board of the wiper: one axis with an encoder and a brake, 3 digital inputs and 2 outputs.
///
/// With "EncoderRoundUp" the axis rotates: it always turns the same way to its target, and its encoder is
/// then set back into one revolution. The key "Encoder" sets the encoder and waits for the cycle to do so.
class IOB196 : public IobMotorBoard {
 public:
  static std::shared_ptr<IOB196> Create(std::string_view name, int id, std::string_view address);
  IOB196(std::string_view name, int id, std::string_view address);

  bool SetConfig(std::string_view name, TWFvalues values) override;
  bool GetInfo(std::string_view name, TWFvalues arguments, TWFanswer& answer) override;
  void ReadProcessData() override;

 private:
  int SetUp() override;

  void BeginCycle() override;
  void BeginOwnRequest() override;
  bool ServeOwnRequest() override;
  void RunOwnState() override;
  std::int64_t TargetFor(const Request& move) override;
  bool DropsPower() const override { return powerTimeout_ == 0; }
  void EndMove() override;
  void OnBoardError() override;

  void InitHome();
  void WaitForEncoderReset();
  bool SetEncoder(std::int32_t value);
  void OrderEncoder(std::int64_t value);

  // Settings.
  plat::Shared<std::int32_t> powerTimeout_ = 0;  ///< only whether it is 0 counts
  plat::Shared<std::int32_t> revolution_ = 0;    ///< counts, with the sign of the way; 0: a linear axis
  plat::Shared<bool> brakeOverride_ = false;
  bool invertsHomeSwitch_ = false, hasBrake_ = false, isReversed_ = false;

  plat::Shared<std::int32_t> wantedEncoder_ = 0;
  KeptObject homeSpeed1_{motor_board::object::homeSpeed1}, homeSpeed2_{motor_board::object::homeSpeed2};
  std::int64_t loggedCommands_ = 0;
};
