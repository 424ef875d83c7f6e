#pragma once

#include <cstdint>
#include <memory>

#include "drivers/field_driver.h"
#include "frameworklib/automation/control/timers.h"

/// The driver of a sensor that reads its position from a magnetic tape. Axis 0 has the sensor's position, and
/// its speed in mm/s. The sensor sends them as often as `encoderRefresh` of the axis says, which is every 500
/// ms at first. When that value changes, the cycle writes it into the sensor.
///
/// "Ready" of the axis is set at the start, unless the sensor then reports an error. An emergency message of
/// the sensor clears "Ready", until there has been no emergency for 1 s.
///
/// SetConfig has two keys with an effect. "Value" makes the present position count as this value, and its
/// caller waits for the sensor meanwhile. "Node_ID" gives the sensor another node number when it connects
/// next. The driver itself keeps its address, so it does not find the sensor under the new number.
class MSA501 : public FieldDriver {
 public:
  static std::shared_ptr<MSA501> Create(std::string_view name, int id, std::string_view address);
  MSA501(std::string_view name, int id, std::string_view address);

  bool SetConfig(std::string_view name, TWFvalues values) override;
  bool GetInfo(std::string_view name, TWFvalues arguments, TWFanswer& answer) override;

  int InitDevice() override;
  void ReadProcessData() override;

 private:
  /// Tells the sensor how often to send its position.
  void SendRefresh();
  /// Writes the new node number into the sensor, if there is one. Returns true when the sensor has taken it.
  [[nodiscard]] bool SendNodeId();
  /// Reads whether the sensor has begun with an error, and its serial number.
  void ReadState();
  /// Makes the sensor's present position count as `value`.
  void Preset(std::int32_t value);
  /// Raises an error for an emergency of the sensor, and updates "Ready".
  void WatchEmergency();

  ACC_IMAGE values_;
  std::uint8_t newNodeId_ = 0;    ///< the node number that the sensor is to get; 0: it keeps its own
  std::int32_t sentRefresh_ = 0;  ///< the `encoderRefresh` that the sensor was told last, in ms
  /// True when the sensor has begun with an error and this error has not been raised yet.
  bool beganWithError_ = false;
  IntervalTimer readyTimer_;  ///< measures how long there has been no emergency
  plat::Shared<std::int32_t> serial_ = 0;
  /// The code of the emergency that was raised last. 0 while the axis is ready.
  plat::Shared<int> error_ = 0;
};
