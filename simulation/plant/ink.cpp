#include "simulation/plant/ink.h"

#include <algorithm>

#include "simulation/plant/parts.h"

namespace sim {

namespace {

// How fast the pressure in the tanks of air changes, in mbar a second.
constexpr double vacuum_rate = 100;
constexpr double pressure_rate = 600;
constexpr double leak_rate = 1;

/// The pressure of the factory's compressed air, in mbar.
constexpr double factory_pressure = 6000;

/// The regulator does not quite reach its set point, so that the program's controller has something to do.
constexpr double regulator_gain = 0.98;
/// The highest pressure that the pressure valve puts on the ink, in mbar.
constexpr double purge_pressure = 100;
/// How slowly the pressure above the ink follows the valves, in seconds (see lag()).
constexpr double meniscus_time_constant = 0.5;

// The levels at which the sensors of a tank on the carriage switch, in %.
constexpr double low_level = 40;
constexpr double full_level = 90;
/// How fast such a tank fills or empties, in % a second.
constexpr double flow = 5;
/// The vacuum that carries the ink above the heads, in mbar. The tanks on the carriage are 30 cm above the
/// heads, and each cm of ink needs 1 mbar.
constexpr double carrying_vacuum = 30;

}  // namespace

void Air::advance(double seconds) {
  // Only with Source::pump does `supplied` tell whether the pump works. Otherwise it stands for the factory's
  // compressed air, which the pump does not need.
  const bool pumps = pump_on && (supplied || source != Source::pump);
  // Both tanks leak all the time. A tank fills while the pump runs and its valve is open.
  const auto fill = [&](double& tank, bool valve, double rate, double most) {
    tank = std::clamp(tank + ((pumps && valve ? rate : 0) - leak_rate) * seconds, 0.0, most);
  };
  fill(vacuum, vacuum_valve, vacuum_rate, highest_vacuum);
  fill(pressure, pressure_valve, pressure_rate, highest_pressure);
  // Air from the factory takes the place of what the pump would have made.
  if (source != Source::pump) pressure = supplied ? factory_pressure : 0;
  if (source == Source::factory) vacuum = supplied ? highest_vacuum : 0;
}

void Ink::advance(const Air& air, double seconds) {
  // `goal` is the vacuum to which the open valve leads. If several valves are open, the vent valve decides,
  // or else the pressure valve. A pressure is a negative vacuum. With all valves shut the vacuum stays as it
  // is.
  double goal = meniscus;
  if (vent_valve) {
    goal = 0;
  } else if (pressure_valve) {
    goal = -std::min(purge_pressure, air.pressure);
  } else if (vacuum_valve) {
    // The regulator does not quite reach its set point, so that the program's controller has something to do.
    goal = std::min(regulator_gain * set_point, air.vacuum);
  }
  lag(meniscus, goal, meniscus_time_constant, seconds);
}

void Tank::advance(const Ink& ink, double seconds) {
  const bool fills = pump_on && ink.main_tank_filled;
  level = std::clamp(level + (int{fills} - int{drains(ink)}) * flow * seconds, 0.0, 100.0);
  low = level < low_level;
  full = level > full_level;
  dripping_seconds = drips(ink) ? dripping_seconds + seconds : 0;
}

bool Tank::drains(const Ink& ink) const {
  // After the pressure valve was shut, `meniscus` can stay below 0. But then no more air comes in to drive
  // the ink out.
  return outlet_open && ink.pressure_valve && ink.meniscus < 0;
}

bool Tank::drips(const Ink& ink) const {
  // Ink that the pressure valve presses out does not drip. That is what drains() tells.
  return outlet_open && !ink.pressure_valve && level > 0 && ink.meniscus < carrying_vacuum;
}

}  // namespace sim
