#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <span>

#include "drivers/drives/drive_dictionary.h"
#include "drivers/field_driver.h"

/// The four-zone power controller of the ink heaters. Its only channels are each zone's temperature and set
/// point, and each zone counts as a module: `BindAnalogIn(zone, 0, variable)`.
///
/// The keys "Alarm_1" and "Alarm_2" of SetConfig take a zone and a level. While the controller is connected,
/// SetConfig writes a new "Alarm_2" into it, and waits for that.
class GFX4 : public FieldDriver {
 public:
  static constexpr int zoneCount = 4;

  static std::shared_ptr<GFX4> Create(std::string_view name, int id, std::string_view address);
  GFX4(std::string_view name, int id, std::string_view address);

  bool SetConfig(std::string_view name, TWFvalues values) override;
  using TWFdrv::BindAxisInput;
  void BindAxisInput(int /*axis*/, std::string_view name, TWFflag&) override { IgnoreBinding(name); }
  int InitDevice() override;

 private:
  struct Zone {
    ACC_IMAGE state, commands;
    plat::Shared<std::uint16_t> secondAlarm = 0;  ///< 0: the controller keeps its own at the connect
  };

  [[nodiscard]] static std::span<const TWFsdoName> ObjectNames();
  void SetFirstAlarm(int zone, std::uint16_t level);
  void SetSecondAlarm(int zone, std::uint16_t level);

  std::array<Zone, zoneCount> zones_;
  DriveDictionary dictionary_;
};
