#pragma once

#include <memory>

#include "drivers/boards/iob_motor_board.h"

/// The driver of the wiper's motor board. The board has one axis with an encoder and a brake, 3 digital
/// inputs and 2 digital outputs.
///
/// The setting "EncoderRoundUp" makes the axis a rotating one: its value is the counts of one revolution, and
/// its sign the direction. The axis then makes all its moves in this direction. After each successful
/// move the encoder is set to the place that the axis has within one revolution. The setting "Encoder" sets
/// the encoder to a value, and keeps its caller waiting until the cycle has done so.
class IOB196 : public IobMotorBoard {
 public:
  static std::shared_ptr<IOB196> Create(std::string_view name, int id, std::string_view address);
  IOB196(std::string_view name, int id, std::string_view address);

  bool SetConfig(std::string_view name, TWFvalues values) override;
  bool GetInfo(std::string_view name, TWFvalues arguments, TWFanswer& answer) override;
  void ReadProcessData() override;

 private:
  /// Writes the board's settings. Called at each start of the machine.
  int SetUp() override;

  // These functions do what differs between the motor boards IOB183 and IOB196. IobMotorBoard tells when they
  // are called.
  /// Logs the command word when it has changed. Gives the board the brake's override and, when they have
  /// changed, the software limits, which are the positions between which the axis may move.
  void BeginCycle() override;
  /// Begins to set the encoder, which is the only request of this driver's own kind.
  void BeginOwnRequest() override;
  /// Ends the setting of the encoder once the board has taken the value, or once the caller has given up
  /// waiting. Returns true when the encoder was being set in this cycle.
  bool ServeOwnRequest() override;
  /// Does the work of the first states of a homing, and of the state in which the encoder is set after a
  /// move. Called in every cycle in which the axis is in one of these states.
  void RunOwnState() override;
  /// Returns the target of a move. For a rotating axis this can be one revolution further than requested.
  std::int64_t TargetFor(const Request& move) override;
  /// Returns true when the motor loses its power at the end of each motion.
  bool DropsPower() const override { return powerTimeout_ == 0; }
  /// Ends a move. After a successful move of a rotating axis, its encoder is first set to the place that the
  /// axis has within one revolution.
  void EndMove() override;
  /// Logs the code of an error when the board begins to show it.
  void OnBoardError() override;

  /// Does the first step of a homing: gives the board the homing's speeds, and switches the motor on.
  void InitHome();
  /// Ends a move of a rotating axis once the board has taken the new value of the encoder. Called in each
  /// cycle after EndMove has ordered this value.
  void WaitForEncoderReset();
  /// Sets the board's encoder to `value`, for the setting "Encoder", and waits until the board has taken the
  /// value. Returns false when that has failed or taken too long.
  bool SetEncoder(std::int32_t value);
  /// Tells the board to set its encoder to this value.
  void OrderEncoder(std::int64_t value);

  // Values of settings that SetConfig takes.
  /// "PowerTimeout", which is no time in spite of its name. With 0 the motor loses its power at the end of
  /// each motion, at least for a moment. With any other value it keeps its power at the end of a successful
  /// motion. In both cases TWFaxis::power then decides whether the motor has power while the axis stands.
  plat::Shared<std::int32_t> powerTimeout_ = 0;
  /// "EncoderRoundUp": the counts of one revolution, below 0 for an axis that turns in reverse. 0 stands for
  /// an axis that does not rotate.
  plat::Shared<std::int32_t> revolution_ = 0;
  /// "BrakeOverride", which is a bit of the command word. What it does is up to the board's firmware.
  plat::Shared<bool> brakeOverride_ = false;
  bool invertsHomeSwitch_ = false, hasBrake_ = false, isReversed_ = false;

  plat::Shared<std::int32_t> wantedEncoder_ = 0;  ///< the value of the setting "Encoder"
  /// The two speeds of a homing, as they were written into the board last. Speed 1 is the fast one.
  KeptObject homeSpeed1_{motor_board::object::homeSpeed1}, homeSpeed2_{motor_board::object::homeSpeed2};
  std::int64_t loggedCommands_ = 0;  ///< the command word that was logged last
};
