#include "simulation/plant/web.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <utility>

namespace sim {

namespace {

// In mm.
constexpr double media_thickness = 0.2;
// The dancer's switch changes at `switch_at`, but only once the dancer is `switch_play` beyond it.
constexpr double switch_at = 250;
constexpr double switch_play = 5;

/// Returns how many mm of web the roll has paid out since the last call. Negative when it has taken web up.
/// Also changes the roll's diameter accordingly.
double unwind(Roll& roll, bool has_media) {
  const double turned = roll.turns - std::exchange(roll.turns_before, roll.turns);
  if (!roll.threaded || !has_media) return 0;
  const double before = roll.diameter;
  if (!roll.is_roller) roll.diameter = std::max(before - 2 * media_thickness * turned, Roll::core_diameter);
  // The diameter has changed on the way, so the average counts.
  return turned * std::numbers::pi * (before + roll.diameter) / 2;
}

}  // namespace

void Loop::advance(double travel, double speed) {
  // Before the belt the web moves forwards when a roll pays web out, and behind the belt when a roll takes it
  // up.
  const double forwards = side == Side::before_belt ? 1 : -1;
  double paid = 0;
  for (Roll& roll : rolls) {
    paid += unwind(roll, has_media);
    roll.pulled_rpm = forwards * speed * 60 / (std::numbers::pi * roll.diameter);
  }
  passed = forwards * paid;

  // `taken` is the web that leaves the loop at its other end, towards the belt. It is negative behind the
  // belt, where web arrives from the belt or from the roller of `fed_by`. The dancer hangs in a bend of the
  // web, so it moves by half of what the loop gains or loses.
  const double taken = forwards * (fed_by ? fed_by->passed : travel);
  dancer = has_media ? std::clamp(dancer + (paid - taken) / 2, 0.0, deepest) : deepest;
  if (std::abs(dancer - switch_at) > switch_play) slack = dancer > switch_at;
}

void Loop::set_media(bool present) {
  if (!std::exchange(has_media, present) && present) dancer = threaded_at;
}

}  // namespace sim
