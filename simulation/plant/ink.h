#pragma once

/// Air and ink. Pressures are in mbar; a vacuum, and so the meniscus, counts as positive.
namespace sim {

/// A tank of compressed air and one of vacuum.
struct Air {
  enum class Source {
    pump,            ///< one pump fills both
    pump_and_works,  ///< the works' air keeps the pressure up
    works,           ///< and makes the vacuum too
  };
  static constexpr double highest_vacuum = 950;
  static constexpr double highest_pressure = 7000;

  void advance(double seconds);

  Source source = Source::pump;

  bool supplied = true;  ///< the works' air is there; where the machine takes none, the pump delivers
  bool pump_on = false;
  bool vacuum_valve = false;
  bool pressure_valve = false;

  double vacuum = 0;
  double pressure = 0;
};

/// One colour: its main tank, and the air above the ink on the carriage, which stays as it is while all three
/// valves are shut.
struct Ink {
  void advance(const Air& air, double seconds);

  bool main_tank_filled = true;
  bool vacuum_valve = false;
  bool vent_valve = false;
  bool pressure_valve = false;
  double set_point = 0;  ///< of the regulator behind the vacuum valve

  double meniscus = 0;
};

/// A tank on the carriage.
struct Tank {
  void advance(const Ink& ink, double seconds);
  /// Ink is pressed out through the heads.
  [[nodiscard]] bool drains(const Ink& ink) const;

  bool pump_on = false;
  bool outlet_open = false;  ///< valve A, towards the heads

  double level = 60;  ///< %
  bool low = false;
  bool full = false;
};

}  // namespace sim
