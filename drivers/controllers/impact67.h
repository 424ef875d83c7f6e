#pragma once

#include <cstdint>
#include <memory>

#include "drivers/field_driver.h"
#include "frameworklib/automation/control/timers.h"

/// The driver of an I/O module with up to 16 digital inputs and up to 16 digital outputs. The module moves
/// nothing, but "Ready" of the driver's axis 0 tells whether the module is well. The driver raises an error
/// when the module reports one of the known faults by an emergency message, and when the supply of the
/// actuators at its outputs stays too low for 3 s.
///
/// SetConfig has the setting "DI Inhibit Time": the shortest time between two messages of the module about
/// its inputs, and between two about its status, in units of 100 µs. A module with inputs gets this time when
/// it connects.
class IMPACT67 : public FieldDriver {
 public:
  static std::shared_ptr<IMPACT67> Create(std::string_view name, int id, std::string_view address);
  IMPACT67(std::string_view name, int id, std::string_view address);

  bool SetConfig(std::string_view name, TWFvalues values) override;
  bool GetInfo(std::string_view name, TWFvalues arguments, TWFanswer& answer) override;

  /// Tells a module with inputs how to send its inputs and its status.
  int InitDevice() override;
  /// Raises an error when the module has reported a new fault by an emergency message. Also notes the fault
  /// as the error that GetInfo tells.
  void ReadProcessData() override;
  /// Raises an error when the supply of the actuators has been too low for 3 s. Also updates "Ready". Once
  /// the module is well, clears the error and the warning that GetInfo tells.
  void Process() override;

 private:
  ACC_IMAGE inputs_, status_, outputs_;
  std::uint16_t inhibitTime_ = 100;  ///< the setting "DI Inhibit Time", in units of 100 µs

  // The following are codes of emergency messages, in which the module reports its own faults. 0 stands for
  // none.
  /// The present fault. While this is set, no other fault is raised. Process clears the fault in each cycle
  /// in which the supply is not too low, and ReadProcessData sets it again while the emergency lasts.
  int fault_ = 0;
  /// The emergency that was raised last. The emergency stays in `device->emergency` until the module reports
  /// another one or the end of this one. Until then the driver must not raise the emergency again.
  int raisedEmergency_ = 0;
  /// The error and the warning that GetInfo tells.
  plat::Shared<int> shownError_ = 0, shownWarning_ = 0;
  IntervalTimer supplyTimer_;  ///< measures how long the supply has been too low
};
