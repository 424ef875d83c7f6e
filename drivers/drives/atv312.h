#pragma once

#include <memory>
#include <string>

#include "drivers/drives/inverter_drive.h"
#include "drivers/timed_state.h"

/// An ATV312 inverter, with speeds in revolutions per minute. It has 6 digital inputs, 3 relays as its
/// digital outputs ("Relay:1" and so on in the named I/O), one analog input and one analog output.
///
/// While "Terminal Control" is on, jogs wait, and the inverter's own terminals start and stop the motor, at
/// the jog speed that the axis had when it was switched on. ResetFault takes 1 s when there is a fault; the
/// panel stays alive meanwhile.
class ATV312 : public InverterDrive {
 public:
  static std::shared_ptr<ATV312> Create(std::string_view name, int id, std::string_view address);
  ATV312(std::string_view name, int id, std::string_view address);

  bool SetConfig(std::string_view name, TWFvalues values) override;
  bool ResetFault() override;

  int InitDevice() override;
  void ReadProcessData() override;
  void Process() override;

 private:
  enum class State { idle, power, waitExec, waitRelease, waitEnd, end };

  [[nodiscard]] static std::span<const TWFsdoName> ObjectNames();
  [[nodiscard]] int DownloadConfigFile();
  void SetTerminalControl(bool on);
  void PulseReset();

  void RunJog();
  void PowerUp();
  void SendJogSpeed();

  ACC_IMAGE& status_ = received_[1];
  ACC_IMAGE& commands_ = sent_[1];
  TimedState<State> state_;
  std::string configFile_;
  plat::Shared<bool> hasTerminalControl_ = false, wasControlBypassed_ = false;
};
