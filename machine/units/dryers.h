#pragma once

#include <cstdint>

#include "frameworklib/automation/control/timers.h"
#include "machine/unit_task.h"
#include "machine/units/edge.h"

class PLOTTER;

/// The heater of the machine's own dryer. It heats only while it is enabled: not after a thermal switch has
/// tripped, and not when the media has stood under it for the stop delay.
class DryerHeater {
 public:
  explicit DryerHeater(PLOTTER& plotter) : plotter_(plotter) {}

  [[nodiscard]] bool IsEnabled() const { return isEnabled_; }
  void Enable() { isEnabled_ = true; }
  void Disable();

  /// Switches the heater on for its power's share of every 30 s, while the dryer is asked for.
  void RunDutyCycle();
  enum class Media { moves, stands, hasStoodTooLong };
  /// Enables the heater while the belt moves, and disables it each time the stop delay has passed.
  Media WatchBelt();

 private:
  PLOTTER& plotter_;
  bool isEnabled_ = true;
  IntervalTimer duty_, standstill_;
};

/// The dryer of the VX3, which runs at a share of its power or holds a temperature.
class VX3_DryerTask final : public UnitTask {
 public:
  VX3_DryerTask(PLOTTER& plotter, bool holdsTemperature)
      : plotter_(plotter), holdsTemperature_(holdsTemperature), heater_(plotter) {}
  void Run() override;

 private:
  void HoldTemperature();
  void Switch(bool on);

  PLOTTER& plotter_;
  const bool holdsTemperature_;
  DryerHeater heater_;
  Edge thermalSwitch_, sensorFailure_, demand_;
  std::int32_t setPoint_ = 0;
  double peak_ = 0, trough_ = 0;  ///< °C, since the heater was switched
};

/// The dryer and the infrared lamps of the VX4 family, as far as the machine has them.
class VX4_DryerIrTask final : public UnitTask {
 public:
  explicit VX4_DryerIrTask(PLOTTER& plotter) : plotter_(plotter), heater_(plotter) {}
  void Run() override;

 private:
  void VX4_DryerTask();
  void VX4_IrLampsTask();

  PLOTTER& plotter_;
  DryerHeater heater_;
  bool isExternalEnabled_ = true;  ///< the external dryer; the thermal switches do not disable it
  Edge fanSwitch_, heaterSwitch_;
  IntervalTimer fanRunOn_, lampsNotOk_, lampsRunOn_;
};
