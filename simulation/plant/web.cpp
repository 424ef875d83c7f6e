#include "simulation/plant/web.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <utility>

namespace sim {

namespace {

// These lengths are in mm.
constexpr double media_thickness = 0.2;
// The dancer's switch changes at `switch_at`, but only once the dancer is `switch_play` beyond it.
constexpr double switch_at = 250;
constexpr double switch_play = 5;
/// While the dancer is higher than this, the web is tight enough to turn a roll that yields.
constexpr double tight_at = 20;

/// Returns how many mm of web the roll has paid out since the last call. The result is negative when the roll
/// has taken web up. Also changes the roll's diameter accordingly.
double unwind(Roll& roll, bool has_media) {
  const double turned = roll.turns - std::exchange(roll.turns_before, roll.turns);
  if (!roll.threaded || !has_media) return 0;
  const double before = roll.diameter;
  // Each turn takes one layer off the roll, or puts one on. A layer counts twice in the diameter.
  if (!roll.is_roller) roll.diameter = std::max(before - 2 * media_thickness * turned, Roll::core_diameter);
  // The diameter has changed on the way, so the average counts.
  return turned * std::numbers::pi * (before + roll.diameter) / 2;
}

}  // namespace

void Loop::advance(double travel, double speed) {
  // `forwards` is 1 when web that a roll pays out moves forwards through the machine, as it does before the
  // belt. Behind the belt the web runs towards the roll. So web that this roll pays out moves backwards,
  // and `forwards` is -1.
  const double forwards = side == Side::before_belt ? 1 : -1;
  // How many mm of web the rolls have paid out into this loop. Negative when they have taken web up.
  double paid = 0;
  for (Roll& roll : rolls) {
    paid += unwind(roll, has_media);
    roll.pulled_rpm = forwards * speed * 60 / (std::numbers::pi * roll.diameter);
  }
  passed = forwards * paid;  // how many mm of web the rolls have moved forwards

  // A loop has its own rolls at one end. At its other end is the belt, or the roller of the loop `fed_by`,
  // which is the next loop towards the belt. `taken` is how many mm of web have left the loop at this other
  // end. Before the belt, web that moves forwards leaves the loop there. Behind the belt it comes in there,
  // so `taken` is negative.
  const double taken = forwards * (fed_by ? fed_by->passed : travel);
  // The dancer hangs in a bend of the web, so it moves by half of what the loop gains or loses. For example,
  // the belt moves 10 mm of web forwards, and a winder behind it takes these 10 mm up. Then `paid` and
  // `taken` are both -10, and the dancer stays where it is.
  dancer = has_media ? std::clamp(dancer + (paid - taken) / 2, 0.0, deepest) : deepest;
  if (std::abs(dancer - switch_at) > switch_play) slack = dancer > switch_at;
  for (Roll& roll : rolls) {
    // Web can only be pulled off a roll. It can't push the roll back.
    roll.dragged_rpm = roll.yields && dancer < tight_at ? std::max(roll.pulled_rpm, 0.0) : 0;
  }
}

void Loop::set_media(bool present) {
  if (!std::exchange(has_media, present) && present) dancer = threaded_at;
}

}  // namespace sim
