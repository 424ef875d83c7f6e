#pragma once

#include <optional>

#include "drivers/units/roll_frame.h"

/// Tunes the speed with which the moving roll returns while it follows the belt, so that over many advances
/// it stays within its range: faster when it drifts towards the maximum, slower near the minimum. Cycle
/// thread.
class RollReturnSpeed {
 public:
  explicit RollReturnSpeed(RollFrame& frame) : frame_(frame) {}

  /// Drift counts from where the roll is now.
  void BeginHere() { lastStart_ = frame_.Axis().position; }
  /// `isAdvancing`: the belt makes an advance at its usual speed.
  void Tune(bool isAdvancing);

 private:
  void LearnFromDrift(std::int32_t position);
  void SpeedUp(std::int64_t depth);
  struct Cut {
    int rpm = 0, depth = 0;
  };
  /// Lowers the return speed by at least `least`, and tells how much. None when the roll is not near the
  /// minimum, or the speed would become too low.
  std::optional<Cut> SlowDown(std::int32_t position, int least);

  RollFrame& frame_;
  std::int32_t lastStart_ = 0;  ///< of the roll, when the belt's last advance began
  // Each rule acts once, until its occasion is over.
  bool hasLearned_ = false, hasSpedUp_ = false, hasSlowedDown_ = true;
};
