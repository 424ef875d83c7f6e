#pragma once

#include <cstdint>

/// What the simulated devices with a motor have in common. These classes have no lock of their own, so the
/// device that owns them has to lock them.
namespace sim {

/// Counts the time that passes on the program's clock (platform/clock.h), in steps of one millisecond.
class Steps {
 public:
  static constexpr double seconds = 0.001;  ///< the length of one step

  Steps();
  /// Returns how many steps have passed since the last call, or since this object was made. Returns 100,000
  /// at most: when the clock leaps by more than these 100 s, the rest is dropped.
  [[nodiscard]] int take();

 private:
  std::int64_t taken_until_ms_;
};

/// The shortest time for which drives show a positioning or homing as running, in steps. Legacy units do
/// the same with every motion, also with a jog. A motion that reaches its end earlier still shows as running
/// until then. So a master that reads the state only every few milliseconds also sees a very short motion.
inline constexpr int shortest_motion_steps = 100;

/// A simulated motor, which speeds up and slows down along ramps. Its owner chooses the unit of length, such
/// as revolutions or encoder counts. Each call of run_at() or run_to() moves the motor by one step of
/// `Steps`.
struct Motor {
  /// How fast the speed can grow and fall, in units per second squared.
  struct Ramps {
    double up = 0;
    double down = 0;
  };

  /// Moves the motor by one step. Its speed changes towards `wanted_speed` as fast as the ramps allow. A
  /// jammed motor stands, and `lag` adds up the way that the motor should have made. With a `wanted_speed` of
  /// 0 the motor is no longer behind, so `lag` is 0 again.
  void run_at(double wanted_speed, Ramps ramps);
  /// Moves the motor by one step towards `target`, as fast as `top_speed` and the ramps allow. The motor
  /// comes to rest exactly at `target`.
  void run_to(double target, double top_speed, Ramps ramps);
  [[nodiscard]] bool stands_at(double target) const { return speed == 0 && position == target; }

  double position = 0;
  double speed = 0;     ///< units per second
  bool jammed = false;  ///< true while something blocks the motor, so that it cannot turn
  /// The speed at which a jammed motor would turn if it were free.
  double due_speed = 0;
  /// How many units a jammed motor is behind the place where it should be. Always 0 for a free motor.
  double lag = 0;
};

}  // namespace sim
