#pragma once

#include <memory>

#include "drivers/boards/iob_motor_board.h"

/// The driver of the board on the print carriage. The board has one motor axis, which sets the carriage's
/// height on some machines, and these channels:
/// - digital inputs 1 to 16: level sensors of eight ink containers, a minimum and a maximum for each
/// - digital inputs 17 to 24: further inputs, such as the axis's home switch
/// - digital outputs: 16 valves
/// - analog inputs 1 and 2: temperature and humidity, from the board's environment sensor
///
/// A homing finds the place from which the axis counts its positions. The homing begins with a search: the
/// driver jogs the axis until it is on the home switch. An axis that is on the switch already needs no
/// search. Then the board carries out its own homing.
class IOB183 : public IobMotorBoard {
 public:
  static std::shared_ptr<IOB183> Create(std::string_view name, int id, std::string_view address);
  IOB183(std::string_view name, int id, std::string_view address);

  bool SetConfig(std::string_view name, TWFvalues values) override;
  /// The questions "D.IN PDO Address", "D.OUT PDO Address" and "ENV Status Address" ask for the present
  /// content of the images that `Inputs`, `Outputs` and `Environment` return. Each answer is one number.
  bool GetInfo(std::string_view name, TWFvalues arguments, TWFanswer& answer) override;
  /// Besides the inputs that TWFdrv binds by name, this binds "Aux In", "Limit H" and "Limit L".
  void BindAxisInput(int axis, std::string_view name, TWFflag& variable) override;
  using TWFdrv::BindAxisInput;
  void ReadProcessData() override;

  // The driver of two print carriages, each with such a board, uses these images directly
  // (DualCarriageBoard).
  /// Returns the image of the inputs. Its word 0 has the level sensors.
  [[nodiscard]] const ACC_IMAGE& Inputs() const { return inputs_; }
  /// Returns the image of the outputs. Its word 0 has the valves.
  [[nodiscard]] ACC_IMAGE& Outputs() { return outputs_; }
  /// Returns an image with the temperature in word 0 and the humidity in word 1.
  [[nodiscard]] const ACC_IMAGE& Environment() const { return environment_; }

 private:
  bool MayBeUpdated() const override { return !HasOldFirmware(); }
  /// Writes the board's settings. Called at each start of the machine.
  int SetUp() override;
  /// Returns true for old firmware, which has a version below 104, and for the special version 9999. Such a
  /// board is never updated, and has its input "Ready" where newer firmware has "Aux In".
  [[nodiscard]] bool HasOldFirmware() const;
  /// Reads acceleration and deceleration from the board. Jogs, moves and homings use these values when the
  /// machine's configuration has given none.
  void TakeRampsOfTheBoard();
  /// Returns the input that is on while the motor is ready.
  [[nodiscard]] ACC_FIELD ReadyInput() const;
  /// Returns the answer to infoWarningMessage. It is empty when there is nothing to warn of.
  [[nodiscard]] const char* Warning() const;

  // These functions do what differs between the motor boards IOB183 and IOB196. IobMotorBoard tells when they
  // are called.
  void WorkAtRest() override;
  /// Does the work of the present state of a homing, which finds the place from which the axis counts its
  /// positions. Called in every cycle of a homing, until the board's own homing is ordered. Before that order
  /// the driver jogs the axis onto its home switch, unless the axis is there already.
  void RunOwnState() override;
  void WriteRamps(std::int32_t acceleration, std::int32_t deceleration) override;
  /// Returns true for a jog, so the motor loses its power at the end of each jog, at least for a moment. Once
  /// the axis stands, TWFaxis::power decides whether the motor has power, as after any other motion.
  bool DropsPower() const override { return request_.motion == TWFmotion::jog; }

  // The steps of a homing until the board's own homing begins.
  /// Does the first step of a homing: gives the board the homing's speeds and ramps, and switches the motor
  /// on.
  void InitHome();
  /// Called in each cycle after the driver has ordered a jog towards the home switch. Ends the jog once the
  /// axis is on the switch. If the axis does not reach the switch in time, the homing fails.
  void SearchHomeSwitch();
  /// Tells the board to end the jog that searches for the home switch. This order stays in the command word
  /// until the board's own homing is ordered, or until the homing ends or is given up.
  void StopSearch();
  /// Called in each cycle after StopSearch, until the board has ended the jog towards the home switch. Then
  /// the board's own homing begins or, if the search has failed, the homing ends.
  void EndSearch();

  ACC_IMAGE environment_;
  /// The setting "AI Threshold", a threshold for all analog inputs together. What it does is up to the
  /// board's firmware. With 0 the board keeps the threshold that it has.
  std::uint16_t analogThreshold_ = 0;
  /// True when the board has old firmware, with the input "Ready" in another place (ReadyInput).
  plat::Shared<bool> hasOldReadyInput_ = false;
  /// The ramps that the board has now.
  KeptObject acceleration_{motor_board::object::acceleration},
      deceleration_{motor_board::object::deceleration};
};
