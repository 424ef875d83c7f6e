#pragma once

#include <cstdint>

/// What the devices that move something share. Their owners lock them.
namespace sim {

/// Cuts the time of plat::clock into steps of a millisecond.
class Steps {
 public:
  static constexpr double seconds = 0.001;

  Steps();
  /// How many have passed since the last call. Of a leap of the clock only the first 100 s count.
  [[nodiscard]] int take();

 private:
  std::int64_t taken_until_ms_;
};

/// Every motion shows as running for so many steps at least, however short its way.
inline constexpr int shortest_motion_steps = 100;

/// Something that speeds up and slows down along ramps, in any unit of length. Each call moves it by one
/// step.
struct Motor {
  /// In units per second squared.
  struct Ramps {
    double up = 0;
    double down = 0;
  };

  void run_at(double wanted_speed, Ramps ramps);
  /// As fast as `top_speed` and the ramps allow. It comes to stand exactly at `target`.
  void run_to(double target, double top_speed, Ramps ramps);
  [[nodiscard]] bool stands_at(double target) const { return speed == 0 && position == target; }

  double position = 0;
  double speed = 0;  ///< units per second
  bool jammed = false;
  // Of a jammed motor.
  double due_speed = 0;  ///< at which it would turn
  double lag = 0;        ///< by how much it is behind
};

}  // namespace sim
