#include "simulation/devices/legacy/legacy_axis.h"

#include <algorithm>
#include <cmath>

namespace sim {

namespace {

/// How fast an axis speeds up and slows down, in counts per second squared. An axis reaches 250,000 counts
/// per second in a quarter of a second.
constexpr Motor::Ramps ramps{.up = 1'000'000, .down = 1'000'000};

}  // namespace

void LegacyAxis::begin(Motion motion, double speed) {
  motion_ = motion;
  speed_ = speed;
  target_.reset();
  top_speed_ = 0;
  steps_to_show_ = shortest_motion_steps;
  found_switch_ = released_ = false;
}

void LegacyAxis::home(double search_speed, double leave_speed) {
  begin(Motion::homing, search_speed);
  leave_speed_ = leave_speed;
  referenced_ = false;
}

void LegacyAxis::move(std::int32_t reading, bool relative, double speed, double anticipation) {
  // A move with an anticipation shows as over before the axis has arrived. A relative move that the master
  // orders meanwhile counts from the old target, so that the rest of the way is not lost.
  const double origin = relative ? target_.value_or(motor.position) : zero_;
  begin(Motion::moving, speed);
  target_ = origin + reading;
  anticipation_ = anticipation;
}

void LegacyAxis::jog(double speed, std::optional<std::int32_t> end) {
  begin(Motion::jogging, speed);
  if (!end) return;
  // An axis that is already beyond the end stays where it is, so its present place becomes the target.
  const bool is_beyond = (zero_ + *end - motor.position) * speed < 0;
  target_ = is_beyond ? motor.position : zero_ + *end;
}

void LegacyAxis::release() {
  released_ = true;
  target_.reset();
}

void LegacyAxis::stop() {
  motion_ = Motion::none;
  target_.reset();
  motor.speed = 0;
}

void LegacyAxis::put_at(double position) {
  stop();
  motor.position = zero_ = position;
  referenced_ = false;
}

std::int32_t LegacyAxis::encoder() const {
  return static_cast<std::int32_t>(std::llround(motor.position - zero_));
}

void LegacyAxis::step() {
  bool is_over = false;
  if (motion_ == Motion::homing) {
    is_over = step_homing();
  } else if (target_) {
    // Moves come here, and also jogs with an end. When such a jog is released, release() removes the end, and
    // the axis slows down as after any other jog.
    motor.run_to(*target_, std::abs(speed_), ramps);
    const bool is_near = motion_ == Motion::moving && std::abs(*target_ - motor.position) < anticipation_;
    is_over = is_near || motor.stands_at(*target_);
    // A move with an anticipation shows as over before the axis has arrived. So the target stays until the
    // axis has gone on to it, without showing a motion.
    if (motion_ == Motion::none && motor.stands_at(*target_)) target_.reset();
  } else if (motion_ == Motion::jogging) {
    // A jog lasts until it is released and the axis has come to rest.
    motor.run_at(released_ ? 0 : speed_, ramps);
    is_over = released_ && motor.speed == 0;
  }
  top_speed_ = std::max(top_speed_, std::abs(motor.speed));
  steps_to_show_ = std::max(steps_to_show_ - 1, 0);
  // Every motion shows as running for a while, however short it is.
  if (is_over && steps_to_show_ == 0) motion_ = Motion::none;
}

/// The axis first runs backwards until it is on the home switch, and then off the switch again. The edge of
/// the switch is the reference, where the encoder reads 0.
bool LegacyAxis::step_homing() {
  // The axis has its reference, but the homing still has to show as running for a while.
  if (referenced_) return true;
  found_switch_ = found_switch_ || is_at_home_switch();
  motor.run_at(found_switch_ ? leave_speed_ : -speed_, ramps);
  if (found_switch_ && !is_at_home_switch()) {
    motor.position = motor.speed = zero_ = 0;
    referenced_ = true;
  }
  return referenced_;
}

}  // namespace sim
