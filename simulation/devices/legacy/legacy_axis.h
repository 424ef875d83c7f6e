#pragma once

#include <cstdint>
#include <limits>
#include <optional>

#include "simulation/devices/motor.h"

namespace sim {

/// One axis of the MotionUnit, which locks it. Lengths are in encoder counts, speeds in those per second.
class LegacyAxis {
 public:
  /// Limit switches are on from the ends outwards, the home switch below 0. Endless at first.
  struct Way {
    double from = -std::numeric_limits<double>::infinity();
    double to = std::numeric_limits<double>::infinity();
  };
  enum class Motion { none, homing, moving, jogging };

  void home(double search_speed, double leave_speed);
  /// To this reading of the encoder. It shows as over `anticipation` before it is there.
  void move(std::int32_t reading, bool relative, double speed, double anticipation);
  /// Until release(), or until the encoder reads `end`.
  void jog(double speed, std::optional<std::int32_t> end);
  void set_jog_speed(double speed) { speed_ = speed; }
  void release();
  /// At once, without a ramp.
  void stop();
  void step();
  /// The encoder reads 0 there until the next homing.
  void put_at(double position);

  /// What the unit shows.
  [[nodiscard]] Motion motion() const { return motion_; }
  [[nodiscard]] std::int32_t encoder() const;
  [[nodiscard]] double jog_speed() const { return speed_; }
  /// The highest of the last motion.
  [[nodiscard]] double top_speed() const { return top_speed_; }
  [[nodiscard]] bool is_referenced() const { return referenced_; }
  [[nodiscard]] bool is_at_home_switch() const { return motor.position < 0; }
  [[nodiscard]] bool is_at_min() const { return motor.position <= way.from; }
  [[nodiscard]] bool is_at_max() const { return motor.position >= way.to; }

  Way way;
  Motor motor;

 private:
  void begin(Motion motion, double speed);
  /// True once it is over.
  [[nodiscard]] bool step_homing();

  Motion motion_ = Motion::none;
  std::optional<double> target_;
  double speed_ = 0;
  double leave_speed_ = 0;
  double anticipation_ = 0;
  double top_speed_ = 0;
  double zero_ = 0;  ///< where the encoder reads 0
  int steps_to_show_ = 0;
  bool found_switch_ = false;
  bool released_ = false;
  bool referenced_ = false;
};

}  // namespace sim
