#include "simulation/plant/ink.h"

#include <algorithm>

#include "simulation/plant/parts.h"

namespace sim {

namespace {

// In mbar a second.
constexpr double vacuum_rate = 100;
constexpr double pressure_rate = 600;
constexpr double leak_rate = 1;

constexpr double works_pressure = 6000;

constexpr double regulator_gain = 0.98;  // leaves the program's controller something to do
constexpr double purge_pressure = 100;
constexpr double meniscus_time_constant = 0.5;

// In per cent, and per cent a second.
constexpr double low_level = 40;
constexpr double full_level = 90;
constexpr double flow = 5;

}  // namespace

void Air::advance(double seconds) {
  const bool pumps = pump_on && (supplied || source != Source::pump);
  const auto fill = [&](double& tank, bool valve, double rate, double most) {
    tank = std::clamp(tank + ((pumps && valve ? rate : 0) - leak_rate) * seconds, 0.0, most);
  };
  fill(vacuum, vacuum_valve, vacuum_rate, highest_vacuum);
  fill(pressure, pressure_valve, pressure_rate, highest_pressure);
  if (source != Source::pump) pressure = supplied ? works_pressure : 0;
  if (source == Source::works) vacuum = supplied ? highest_vacuum : 0;
}

void Ink::advance(const Air& air, double seconds) {
  double goal = meniscus;
  if (vent_valve) {
    goal = 0;
  } else if (pressure_valve) {
    goal = -std::min(purge_pressure, air.pressure);
  } else if (vacuum_valve) {
    goal = std::min(regulator_gain * set_point, air.vacuum);
  }
  lag(meniscus, goal, meniscus_time_constant, seconds);
}

void Tank::advance(const Ink& ink, double seconds) {
  const bool fills = pump_on && ink.main_tank_filled;
  level = std::clamp(level + (int{fills} - int{drains(ink)}) * flow * seconds, 0.0, 100.0);
  low = level < low_level;
  full = level > full_level;
}

bool Tank::drains(const Ink& ink) const {
  return outlet_open && ink.pressure_valve && ink.meniscus < 0;
}

}  // namespace sim
