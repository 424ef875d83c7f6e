#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <span>

#include "drivers/drives/drive_dictionary.h"
#include "drivers/field_driver.h"

/// The driver of a controller that heats the ink in four of the carriage's tanks, each with a heating zone of
/// its own. A zone has two analog channels, both in tenths of a degree Celsius: the present temperature is an
/// input, and the set point, which is the temperature that the zone is to have, is an output. Each zone
/// counts as a module, from 1, and its channels have the number 0: `BindAnalogIn(zone, 0, variable)`.
///
/// SetConfig has the settings "ConfigFile", the path of the controller's dictionary, and "Alarm_1" and
/// "Alarm_2". The last two take a zone and the level at which the zone's first or second alarm is raised.
/// Only tests set these levels. The controller's own parameters decide what a level means, and the program
/// only shows the alarms in its monitors. If the controller is connected, a new "Alarm_2" is written at once,
/// and the caller waits meanwhile.
class GFX4 : public FieldDriver {
 public:
  static constexpr int zoneCount = 4;

  static std::shared_ptr<GFX4> Create(std::string_view name, int id, std::string_view address);
  GFX4(std::string_view name, int id, std::string_view address);

  bool SetConfig(std::string_view name, TWFvalues values) override;
  using TWFdrv::BindAxisInput;
  /// Binds nothing and logs that, because the controller has no axis.
  void BindAxisInput(int /*axis*/, std::string_view name, TWFflag&) override { IgnoreBinding(name); }
  /// Writes the levels of the second alarms into the controller, and the dictionary if the controller does
  /// not have it yet.
  int InitDevice() override;

 private:
  struct Zone {
    ACC_IMAGE state, commands;  ///< what the controller sends and what it gets
    /// The level of the second alarm. While this is 0, the controller keeps its own level when it connects.
    plat::Shared<std::uint16_t> secondAlarm = 0;
  };

  /// Returns the names of the controller's parameters, which are objects of the device (gfx4_objects.cpp).
  [[nodiscard]] static std::span<const TWFsdoName> ObjectNames();
  // Zones count from 1.
  /// Sets the level of the zone's first alarm. This level is part of the process data, so the controller gets
  /// it with the next cycle.
  void SetFirstAlarm(int zone, std::uint16_t level);
  /// Sets the level of the zone's second alarm. The level is noted for the next connect. If the
  /// controller is connected already, a new level is also written at once.
  void SetSecondAlarm(int zone, std::uint16_t level);

  std::array<Zone, zoneCount> zones_;
  DriveDictionary dictionary_;
};
