#pragma once

#include <memory>
#include <string>

#include "drivers/drives/inverter_drive.h"
#include "drivers/timed_state.h"

/// Drives an ATV312 inverter. Speeds are in revolutions per minute. The inverter has 6 digital inputs, one
/// analog input and one analog output. Its digital outputs are 3 relays.
///
/// An inverter that fails during a jog does not end the jog. The driver raises the inverter's error, and the
/// jog lasts until it is released.
///
/// SetConfig has these settings:
/// - "ConfigFile" {file}: the inverter's dictionary
/// - "Terminal Control" {on}: while this is on, switches at the inverter's own terminals start and stop the
///   motor, and requested jogs wait. On a VX3 these are the switches of the rolls' dancers. The motor then
///   turns at the jog speed that the axis had when this setting was switched on. When the setting is switched
///   off, the motor stops, unless a jog is requested.
class ATV312 : public InverterDrive {
 public:
  static std::shared_ptr<ATV312> Create(std::string_view name, int id, std::string_view address);
  ATV312(std::string_view name, int id, std::string_view address);

  bool SetConfig(std::string_view name, TWFvalues values) override;
  /// Resets the inverter's fault, if it has one. That takes 1 s, for which the caller waits. The panel goes
  /// on repainting meanwhile. Always returns true.
  bool ResetFault() override;

  /// Resets the inverter's fault, sets up its process data and brings its dictionary up to date. Returns a
  /// TWFinitResult.
  int InitDevice() override;
  /// Copies speed, readiness and fault of the inverter into the words of axis 0.
  void ReadProcessData() override;
  /// Does one cycle's work: carries out a requested jog, or leaves the motor to the inverter's own terminals
  /// while "Terminal Control" is on.
  void Process() override;

 private:
  /// The states of a jog, which the monitors show by name. In `waitRelease` the motor runs, and in `waitEnd`
  /// it slows down after the release. `power` is left in the cycle that enters it. `waitExec` is never
  /// entered. It is here only because the constructor's list of names has a name for it.
  enum class State { idle, power, waitExec, waitRelease, waitEnd, end };

  /// Returns the names of the inverter's parameters, for dumps and error messages.
  [[nodiscard]] static std::span<const TWFsdoName> ObjectNames();
  /// Writes those values of the dictionary that the inverter does not have yet, and has the inverter save
  /// them. Returns a TWFinitResult.
  [[nodiscard]] int DownloadConfigFile();
  /// Carries out the setting "Terminal Control": while it is `on`, switches at the inverter's own terminals
  /// start and stop the motor.
  void SetTerminalControl(bool on);
  /// Orders the inverter to reset its fault, and then takes the order back. The caller waits 1 s for that.
  void PulseReset();

  /// Does one cycle's work of a jog, from its request until the motor stands after the release. Called in
  /// each cycle, but not while the setting "Terminal Control" leaves the motor to switches at the inverter. A
  /// jog that was under way then waits, and goes on here afterwards.
  void RunJog();
  /// Takes the inverter one step nearer to giving its motor power. The last step starts the jog, and ends the
  /// state `idle`. Called in each cycle from the request of a jog until the jog has started.
  void PowerUp();
  /// Sends the inverter the axis's jog speed, with a sign for the direction.
  void SendJogSpeed();

  // There are two objects of process data in each direction, and the driver uses only the second ones:
  // `status_` comes from the inverter, and `commands_` goes to the inverter.
  ACC_IMAGE& status_ = received_[1];
  ACC_IMAGE& commands_ = sent_[1];
  TimedState<State> state_;
  std::string configFile_;
  plat::Shared<bool> hasTerminalControl_ = false;  ///< the value of "Terminal Control", set by any thread
  /// True after a reset, which any thread may make. A reset writes the control word directly into the
  /// inverter, and not with the process data. So the cycle has to send its own control word again, and then
  /// clears this flag.
  plat::Shared<bool> wasControlBypassed_ = false;
};
