#pragma once

#include <cstdint>
#include <memory>

#include "drivers/field_driver.h"
#include "frameworklib/automation/control/timers.h"

/// An I/O module with 16 digital inputs and 16 outputs. "Ready" of axis 0 is its health. It raises the
/// module's emergencies, and an actuator supply that stays too low for 3 s.
class IMPACT67 : public FieldDriver {
 public:
  static std::shared_ptr<IMPACT67> Create(std::string_view name, int id, std::string_view address);
  IMPACT67(std::string_view name, int id, std::string_view address);

  bool SetConfig(std::string_view name, TWFvalues values) override;
  bool GetInfo(std::string_view name, TWFvalues arguments, TWFanswer& answer) override;

  int InitDevice() override;
  void ReadProcessData() override;
  void Process() override;

 private:
  ACC_IMAGE inputs_, status_, outputs_;
  std::uint16_t inhibitTime_ = 100;  ///< 100 µs

  // Emergency codes; 0: none.
  int fault_ = 0;            ///< keeps others from being raised while the supply is low
  int raisedEmergency_ = 0;  ///< stays in the device until the module withdraws it
  plat::Shared<int> shownError_ = 0, shownWarning_ = 0;
  IntervalTimer supplyTimer_;
};
