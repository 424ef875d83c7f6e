#include "simulation/plant/web.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <utility>

namespace sim {

namespace {

// In mm.
constexpr double media_thickness = 0.2;
constexpr double switch_at = 250;
constexpr double switch_play = 5;

/// Returns the mm of web that the roll has paid out since the last call.
double unwind(Roll& roll, bool has_media) {
  const double turned = roll.turns - std::exchange(roll.turns_before, roll.turns);
  if (!roll.threaded || !has_media) return 0;
  const double before = roll.diameter;
  if (!roll.is_roller) roll.diameter = std::max(before - 2 * media_thickness * turned, Roll::core_diameter);
  return turned * std::numbers::pi * (before + roll.diameter) / 2;
}

}  // namespace

void Loop::advance(double travel, double speed) {
  const double forwards = side == Side::before_belt ? 1 : -1;  // of web that a roll pays out
  double paid = 0;
  for (Roll& roll : rolls) {
    paid += unwind(roll, has_media);
    roll.pulled_rpm = forwards * speed * 60 / (std::numbers::pi * roll.diameter);
  }
  passed = forwards * paid;

  const double taken = forwards * (fed_by ? fed_by->passed : travel);
  dancer = has_media ? std::clamp(dancer + (paid - taken) / 2, 0.0, deepest) : deepest;
  if (std::abs(dancer - switch_at) > switch_play) slack = dancer > switch_at;
}

void Loop::set_media(bool present) {
  if (!std::exchange(has_media, present) && present) dancer = threaded_at;
}

}  // namespace sim
