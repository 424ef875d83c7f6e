#pragma once

/// The air and the ink of the simulated plant. Pressures are in mbar. A vacuum is given as a positive number.
namespace sim {

/// The compressed air and the vacuum that the machine uses, each in a tank.
struct Air {
  /// What fills the two tanks. The factory in which the machine stands has compressed air of its own.
  enum class Source {
    pump,              ///< the machine's pump makes the compressed air and the vacuum
    pump_and_factory,  ///< the factory gives the compressed air, and the machine's pump makes the vacuum
    factory,           ///< the factory's compressed air is used for both
  };
  static constexpr double highest_vacuum = 950;
  static constexpr double highest_pressure = 7000;

  /// Lets the tanks fill or leak for the given time.
  void advance(double seconds);

  Source source = Source::pump;

  /// True while there is compressed air from the factory. With Source::pump it tells instead whether the pump
  /// works at all.
  bool supplied = true;
  bool pump_on = false;
  // The valves between the pump and the two tanks.
  bool vacuum_valve = false;
  bool pressure_valve = false;

  double vacuum = 0;    ///< in the vacuum tank
  double pressure = 0;  ///< in the tank of compressed air
};

/// What each colour of ink has for itself: a main tank, and valves that set the pressure above the ink on the
/// carriage. While all three valves are shut, this pressure stays as it is.
struct Ink {
  /// Lets the pressure above the ink follow the valves for the given time.
  void advance(const Air& air, double seconds);

  bool main_tank_filled = true;
  // The valves. Each connects the ink with something: the regulated vacuum, the outer air, or compressed air.
  bool vacuum_valve = false;
  bool vent_valve = false;
  bool pressure_valve = false;
  double set_point = 0;  ///< the vacuum that the regulator behind the vacuum valve is to hold

  /// The vacuum above the ink, which holds the ink's surface in the nozzles. Negative while the ink is under
  /// pressure.
  double meniscus = 0;
};

/// The tank on the carriage for one colour. A pump fills it from the main tank, and the heads take the ink
/// from it.
struct Tank {
  /// Lets ink flow into the tank and out of it for the given time.
  void advance(const Ink& ink, double seconds);
  /// Returns true while pressure drives the tank's ink out through the heads.
  [[nodiscard]] bool drains(const Ink& ink) const;
  /// Returns true while ink drips from the heads, because their inlet is open and no vacuum carries the ink
  /// that stands above them.
  [[nodiscard]] bool drips(const Ink& ink) const;

  bool pump_on = false;
  bool outlet_open = false;  ///< the valve towards the heads, which the program calls valve A

  double level = 60;  ///< %
  // The two level sensors.
  bool low = false;
  bool full = false;

  double dripping_seconds = 0;  ///< for how long the heads have been dripping
};

}  // namespace sim
