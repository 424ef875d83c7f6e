#pragma once

#include <cstdint>
#include <limits>
#include <optional>

#include "simulation/devices/motor.h"

namespace sim {

/// One axis of the MotionUnit, with its motor, encoder and switches. Lengths are in encoder counts, speeds in
/// counts per second. The unit has to hold its lock during each call.
class LegacyAxis {
 public:
  /// The ends of the axis's way. A limit switch is on at its end of the way and beyond. The home switch is on
  /// at all places below 0. At first the way has no ends.
  struct Way {
    double from = -std::numeric_limits<double>::infinity();
    double to = std::numeric_limits<double>::infinity();
  };
  enum class Motion { none, homing, moving, jogging };

  /// Begins a homing. The axis goes to the home switch at `search_speed`, and then off the switch again at
  /// `leave_speed`.
  void home(double search_speed, double leave_speed);
  /// Begins a move until the encoder reads `reading`, or a move by `reading` counts if `relative` is true.
  /// The move already shows as over when the axis is less than `anticipation` away from its target.
  void move(std::int32_t reading, bool relative, double speed, double anticipation);
  /// Begins a jog that lasts until release(), or until the encoder reads `end`. The sign of `speed` tells the
  /// direction.
  void jog(double speed, std::optional<std::int32_t> end);
  /// Changes the speed of a running jog.
  void set_jog_speed(double speed) { speed_ = speed; }
  /// Ends a jog. The axis slows down, and the jog is over when the axis stands.
  void release();
  /// Stops the axis at once, without a ramp.
  void stop();
  /// Moves the axis on by one millisecond. When the motion is over, and has shown for at least 100 ms,
  /// motion() becomes `none`.
  void step();
  /// Puts the axis at this place of its way. The encoder reads 0 there until the next homing.
  void put_at(double position);

  /// Returns the motion that the unit shows to its master. A short motion shows for longer than it takes. A
  /// move can show as over before the axis has arrived, if move() was given an `anticipation`.
  [[nodiscard]] Motion motion() const { return motion_; }
  [[nodiscard]] std::int32_t encoder() const;
  /// Returns the speed that a jog wants to reach. Its sign tells the direction.
  [[nodiscard]] double jog_speed() const { return speed_; }
  /// Returns the highest speed of the last motion.
  [[nodiscard]] double top_speed() const { return top_speed_; }
  [[nodiscard]] bool is_referenced() const { return referenced_; }
  [[nodiscard]] bool is_at_home_switch() const { return motor.position < 0; }
  [[nodiscard]] bool is_at_min() const { return motor.position <= way.from; }
  [[nodiscard]] bool is_at_max() const { return motor.position >= way.to; }

  Way way;
  Motor motor;

 private:
  /// Forgets the previous motion, and begins a new one.
  void begin(Motion motion, double speed);
  /// Moves the axis on by one millisecond of its homing. Returns true once the axis has its reference.
  [[nodiscard]] bool step_homing();

  Motion motion_ = Motion::none;
  std::optional<double> target_;  ///< a place on the axis's way
  double speed_ = 0;              ///< the wanted speed of the motion
  double leave_speed_ = 0;        ///< how fast a homing goes off the home switch
  double anticipation_ = 0;       ///< how far before its target a move already shows as over
  double top_speed_ = 0;
  double zero_ = 0;            ///< the place on the way where the encoder reads 0
  int steps_to_show_ = 0;      ///< the milliseconds for which the motion still has to show as running
  bool found_switch_ = false;  ///< the homing has reached the switch, and now leaves it
  bool released_ = false;      ///< the jog is to end, so the axis slows down
  bool referenced_ = false;
};

}  // namespace sim
