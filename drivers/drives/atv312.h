#pragma once

#include <memory>
#include <string>

#include "drivers/drives/inverter_drive.h"
#include "drivers/timed_state.h"

/// Drives an ATV312 inverter. Speeds are in revolutions per minute. The inverter has 6 digital inputs, one
/// analog input and one analog output. Its digital outputs are 3 relays.
///
/// Keys of SetConfig:
/// - "ConfigFile" {file}: the inverter's dictionary
/// - "Terminal Control" {on}: while this is on, switches at the inverter's own terminals start and stop the
///   motor, and requested jogs wait. The motor then turns at the jog speed that the axis had when the key was
///   given.
class ATV312 : public InverterDrive {
 public:
  static std::shared_ptr<ATV312> Create(std::string_view name, int id, std::string_view address);
  ATV312(std::string_view name, int id, std::string_view address);

  bool SetConfig(std::string_view name, TWFvalues values) override;
  /// Resets the inverter's fault, if it has one. That takes 1 s, for which the caller waits. The panel goes
  /// on repainting meanwhile.
  bool ResetFault() override;

  int InitDevice() override;
  void ReadProcessData() override;
  void Process() override;

 private:
  /// The states of a jog. The monitors show them by name. `power` is left at once, and `waitExec` is never
  /// entered.
  enum class State { idle, power, waitExec, waitRelease, waitEnd, end };

  /// Returns the names of the inverter's parameters.
  [[nodiscard]] static std::span<const TWFsdoName> ObjectNames();
  /// Writes those values of the dictionary that the inverter does not have yet, and has the inverter save
  /// them. Returns a TWFinitResult.
  [[nodiscard]] int DownloadConfigFile();
  void SetTerminalControl(bool on);
  /// Sends the inverter an order to reset its fault, and takes the order back. Takes 1 s.
  void PulseReset();

  /// Does one cycle's work of a jog, from its request until the motor stands.
  void RunJog();
  /// Takes the inverter one step nearer to giving its motor power. The last step starts the jog. Called in
  /// each cycle until then.
  void PowerUp();
  /// Sends the inverter the axis's jog speed, with a sign for the direction.
  void SendJogSpeed();

  // The second objects carry all that the driver uses.
  ACC_IMAGE& status_ = received_[1];
  ACC_IMAGE& commands_ = sent_[1];
  TimedState<State> state_;
  std::string configFile_;
  plat::Shared<bool> hasTerminalControl_ = false;  ///< the value of "Terminal Control", set by any thread
  /// Set by any thread that makes a reset, because a reset writes the control word past the process data. The
  /// cycle then sends its own control word again and clears this.
  plat::Shared<bool> wasControlBypassed_ = false;
};
