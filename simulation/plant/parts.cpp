#include "simulation/plant/parts.h"

#include <algorithm>
#include <cmath>

namespace sim {

void lag(double& value, double goal, double time_constant, double seconds) {
  value = goal + (value - goal) * std::exp(-seconds / time_constant);
}

void Cylinder::advance(double seconds) {
  travel = std::clamp(travel + (wanted ? seconds : -seconds) / stroke_seconds, 0.0, 1.0);
  // The sensors keep their last value during the stroke.
  if (travel == (wanted ? 1 : 0)) out = wanted;
}

void Heater::advance(double seconds) {
  constexpr double time_constant = 20;  // seconds, as lag() takes them
  lag(temperature, on ? std::max(set_point, room_temperature) : room_temperature, time_constant, seconds);
}

void Wiper::advance(double seconds) {
  constexpr double seconds_per_turn = 3;
  // The motor turns the shaft backwards, so `turns` falls.
  if (motor_on) turns -= seconds / seconds_per_turn;
  const double from_home = turns - std::round(turns);
  down = down_from <= from_home && from_home < down_to;
}

}  // namespace sim
