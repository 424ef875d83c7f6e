#pragma once

#include <cstdint>
#include <memory>

#include "drivers/field_driver.h"
#include "frameworklib/automation/control/timers.h"

/// The driver of a sensor that reads its position from a magnetic tape. Axis 0 has the sensor's position, and
/// its speed in mm/s. The sensor sends them as often as `encoderRefresh` of the axis says, which is every 500
/// ms at first. When that value changes, the cycle writes it into the sensor, and waits for the answer.
///
/// "Ready" of the axis is set at the start, unless the sensor then reports an error. An emergency message, in
/// which the sensor reports a fault of its own, clears "Ready". An axis that is not ready becomes ready after
/// 1 s without an emergency.
///
/// SetConfig has two settings with an effect. "Value" makes the present position count as this value, and its
/// caller waits for the sensor meanwhile. "Node_ID" gives the sensor another node number when it connects
/// next. The driver itself keeps its address, so it does not find the sensor under the new number. To go on
/// using the sensor, somebody has to change the address in the code that makes the driver.
class MSA501 : public FieldDriver {
 public:
  static std::shared_ptr<MSA501> Create(std::string_view name, int id, std::string_view address);
  MSA501(std::string_view name, int id, std::string_view address);

  bool SetConfig(std::string_view name, TWFvalues values) override;
  bool GetInfo(std::string_view name, TWFvalues arguments, TWFanswer& answer) override;

  /// Checks that the device is an MSA501 sensor, and writes the settings into the sensor.
  int InitDevice() override;
  /// Takes the sensor's position and speed, and its emergencies. Also tells the sensor when `encoderRefresh`
  /// has changed.
  void ReadProcessData() override;

 private:
  /// Tells the sensor how often to send its position, which is what `encoderRefresh` of the axis says.
  void SendRefresh();
  /// Writes the node number of the setting "Node_ID" into the sensor, if that number is a new one. Returns
  /// true when the sensor has taken the number.
  [[nodiscard]] bool SendNodeId();
  /// Reads whether the sensor has started with an error. If so, the axis is not "Ready" at first. Also reads
  /// the sensor's serial number.
  void ReadState();
  /// Makes the sensor's present position count as `value`.
  void Preset(std::int32_t value);
  /// Raises an error when the sensor reports an emergency. The axis is not "Ready" while the emergency lasts,
  /// and for 1 s after it.
  void WatchEmergency();

  ACC_IMAGE values_;
  std::uint8_t newNodeId_ = 0;    ///< the node number that the sensor is to get; 0: it keeps its own
  std::int32_t sentRefresh_ = 0;  ///< the `encoderRefresh` that the sensor was told last, in ms
  /// True when the sensor has started with an error and this error has not been raised yet.
  bool beganWithError_ = false;
  IntervalTimer readyTimer_;  ///< measures how long there has been no emergency
  plat::Shared<std::int32_t> serial_ = 0;
  /// The code of the emergency that was raised last. 0 while the axis is ready.
  plat::Shared<int> error_ = 0;
};
