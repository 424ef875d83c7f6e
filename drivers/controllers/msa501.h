#pragma once

#include <cstdint>
#include <memory>

#include "drivers/field_driver.h"
#include "frameworklib/automation/control/timers.h"

/// A position sensor on a magnetic tape. Axis 0 has its position and speed, and is "Ready" once it has been
/// without an emergency for 1 s. The sensor sends as often as that axis's `encoderRefresh` says, 500 ms at
/// first; the cycle writes a change to it.
///
/// "Value" presets the position at once, on the caller's thread. "Node_ID" gives the sensor another id at the
/// next connect.
class MSA501 : public FieldDriver {
 public:
  static std::shared_ptr<MSA501> Create(std::string_view name, int id, std::string_view address);
  MSA501(std::string_view name, int id, std::string_view address);

  bool SetConfig(std::string_view name, TWFvalues values) override;
  bool GetInfo(std::string_view name, TWFvalues arguments, TWFanswer& answer) override;

  int InitDevice() override;
  void ReadProcessData() override;

 private:
  void SendRefresh();
  [[nodiscard]] bool SendNodeId();
  void ReadState();
  void Preset(std::int32_t value);
  void WatchEmergency();

  ACC_IMAGE values_;
  std::uint8_t newNodeId_ = 0;    ///< 0: it keeps its own
  std::int32_t sentRefresh_ = 0;  ///< ms
  bool beganWithError_ = false;   ///< which has not been raised yet
  IntervalTimer readyTimer_;
  plat::Shared<std::int32_t> serial_ = 0;
  plat::Shared<int> error_ = 0;  ///< the emergency that took "Ready" away
};
