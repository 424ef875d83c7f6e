#include "simulation/devices/motor.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "platform/clock.h"

namespace sim {

Steps::Steps() : taken_until_ms_(plat::ticks_ms()) {}

int Steps::take() {
  constexpr std::int64_t most = 100'000;
  const std::int64_t now = plat::ticks_ms();
  return static_cast<int>(std::clamp<std::int64_t>(now - std::exchange(taken_until_ms_, now), 0, most));
}

void Motor::run_at(double wanted_speed, Ramps ramps) {
  // A motor that has to turn round slows down first.
  const bool slows = std::abs(wanted_speed) < std::abs(speed) || wanted_speed * speed < 0;
  const double change = (slows ? ramps.down : ramps.up) * Steps::seconds;
  // `due_speed` follows the ramps even while the motor is jammed, because `lag` adds up the way that the
  // motor should make at this speed.
  if (!jammed) due_speed = speed;
  due_speed = std::clamp(wanted_speed, due_speed - change, due_speed + change);
  speed = jammed ? 0 : due_speed;
  position += speed * Steps::seconds;
  lag = jammed && wanted_speed != 0 ? lag + std::abs(due_speed) * Steps::seconds : 0;
}

void Motor::run_to(double target, double top_speed, Ramps ramps) {
  const double distance = target - position;
  // `stoppable` is the highest speed at which the motor can make this step and still stop at the target. A
  // motor that stops becomes slower by `loss` with each step. From the speed v its steps have the speeds v,
  // v - loss, v - 2 * loss and so on, down to 0. Together these steps are
  // v² / (2 * ramps.down) + v * Steps::seconds / 2 long. `stoppable` is the speed v at which this length is
  // the distance to the target.
  const double loss = ramps.down * Steps::seconds;
  const double stoppable = std::sqrt(2 * ramps.down * std::abs(distance) + loss * loss / 4) - loss / 2;
  run_at(std::copysign(std::min(top_speed, stoppable), distance), ramps);
  // `lag` is how far a jammed motor is behind. That cannot be further than the target is away.
  lag = std::min(lag, std::abs(distance));

  // The motor has arrived when it has reached or passed the target. A tiny distance is only a rounding error.
  constexpr double no_distance = 1e-9;
  const bool arrived = distance * (target - position) <= 0 || std::abs(target - position) < no_distance;
  // A motor that was never faster than `stoppable` arrives with a speed of `loss` at most, and stops here.
  // The limit of twice that speed leaves some room. A faster motor runs past the target, and comes back.
  if (arrived && std::abs(speed) <= 2 * loss) {
    position = target;
    speed = 0;
  }
}

}  // namespace sim
