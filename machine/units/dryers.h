#pragma once

#include <cstdint>

#include "frameworklib/automation/control/timers.h"
#include "machine/unit_task.h"
#include "machine/units/edge.h"

class PLOTTER;

/// Measures how long the media has stood under a dryer or under lamps, so that the heat does not burn the
/// media. Cycle thread.
class MediaStandstill {
 public:
  explicit MediaStandstill(const PLOTTER& plotter) : plotter_(plotter) {}

  /// What the media does.
  enum class State {
    moves,
    stands,
    hasStoodTooLong,  ///< the stop delay has just passed, for the first time or once more
  };
  /// Returns what the media does now. `hasStoodTooLong` comes only in the one cycle in which the stop delay
  /// has passed, and never with a stop delay of 0 s. A machine without a belt drive counts as moving. To be
  /// called in each cycle in which the media is watched.
  State Watch();
  /// Begins to measure anew with the next call of Watch.
  void Reset() { timer_.Reset(); }

 private:
  const PLOTTER& plotter_;
  IntervalTimer timer_;  ///< how long the belt has stood
};

/// Switches the heater of the machine's own dryer. The heater goes on only while it is enabled. A thermal
/// switch that has tripped disables the heater, and so does media that has stood under the heater for the
/// stop delay. The heater is enabled again when the belt moves or nobody asks for the dryer. But a thermal
/// switch that is still tripped disables the heater anew in each cycle, before it can go on. Cycle thread.
class DryerHeater {
 public:
  explicit DryerHeater(PLOTTER& plotter) : plotter_(plotter), standstill_(plotter) {}

  [[nodiscard]] bool IsEnabled() const { return isEnabled_; }
  /// Allows the heater to go on.
  void Enable() { isEnabled_ = true; }
  /// Switches the heater off, and keeps it off until it is enabled again.
  void Disable();

  /// Runs the heater at a share of its power: in every 30 s the heater is on for the percentage that
  /// `Plotter.dryer.power` tells. While nobody asks for the dryer the heater is off, but enabled, so that it
  /// can go on with the next request. To be called in each cycle.
  void RunDutyCycle();
  /// Enables the heater while the media moves, and disables it when the media has stood too long. Returns
  /// what the media does. To be called in each cycle.
  MediaStandstill::State WatchMedia();

 private:
  PLOTTER& plotter_;
  MediaStandstill standstill_;
  bool isEnabled_ = true;
  IntervalTimer duty_;  ///< how long the heater has been on or off
};

/// Runs the dryer of the VX3. The machine's settings tell whether the dryer holds a temperature
/// (`holdsTemperature`) or runs at a share of its power.
class VX3_DryerTask final : public UnitTask {
 public:
  VX3_DryerTask(PLOTTER& plotter, bool holdsTemperature)
      : plotter_(plotter), holdsTemperature_(holdsTemperature), heater_(plotter) {}
  void Run() override;

 private:
  /// Switches the heater so that the air keeps the temperature of the set point.
  void HoldTemperature();
  /// Switches the heater, and forgets the highest and the lowest temperature so far.
  void Switch(bool on);

  PLOTTER& plotter_;
  const bool holdsTemperature_;
  DryerHeater heater_;
  /// The last states of the thermal switch, of the temperature sensor's failure, and of the demand for heat.
  Edge thermalSwitch_, sensorFailure_, demand_;
  std::int32_t setPoint_ = 0;  ///< the set point in the last cycle, in °C
  /// The highest and the lowest temperature since the heater was last switched, in °C.
  double peak_ = 0, trough_ = 0;
};

/// Runs the dryer and the infrared lamps of the VX4 family, as far as the machine has them.
class VX4_DryerIrTask final : public UnitTask {
 public:
  explicit VX4_DryerIrTask(PLOTTER& plotter)
      : plotter_(plotter), heater_(plotter), lampsStandstill_(plotter) {}
  void Run() override;

 private:
  /// Runs the dryer's heater and fan, and switches an external dryer.
  void VX4_DryerTask();
  /// Switches the infrared lamps on while the machine prints, if they are asked for and the belt does not
  /// stand for too long. Raises an error when the lamps don't get ready.
  void VX4_IrLampsTask();

  PLOTTER& plotter_;
  DryerHeater heater_;
  /// True while the external dryer may run. Unlike the heater, this dryer is not disabled by a thermal
  /// switch.
  bool isExternalEnabled_ = true;
  Edge fanSwitch_, heaterSwitch_;    ///< the last states of the two thermal switches
  MediaStandstill lampsStandstill_;  ///< watches the media only during a print
  /// False from the moment when the media has stood in a print for the stop delay, until the media moves or
  /// the print ends. The lamps get no power meanwhile.
  bool mayLampsShine_ = true;
  /// How long the heater has been off, how long the enabled lamps have not been ready, and how long ago the
  /// lamps last had power.
  IntervalTimer fanRunOn_, lampsNotOk_, lampsRunOn_;
};
