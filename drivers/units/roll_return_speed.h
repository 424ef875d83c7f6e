#pragma once

#include <optional>

#include "drivers/units/roll_frame.h"

/// Tunes the return speed of the moving roll. This is the speed with which the roll goes back while the belt
/// stands between two advances. The roll has to stay within its range over many advances. So it returns
/// faster when it drifts towards the maximum, and slower when it comes near the minimum. Only the cycle uses
/// this class.
class RollReturnSpeed {
 public:
  explicit RollReturnSpeed(RollFrame& frame) : frame_(frame) {}

  /// Notes where the roll is now. Its drift until the next advance is counted from there.
  void BeginHere() { lastStart_ = frame_.Axis().position; }
  /// Does one cycle's work while the roll follows the belt. `isAdvancing` tells that the belt makes an
  /// advance at its usual speed.
  void Tune(bool isAdvancing);

 private:
  /// Changes the return speed by what the roll has drifted since the last advance began. `position` is that
  /// of the roll now.
  void LearnFromDrift(std::int32_t position);
  /// Raises the return speed of a roll near the maximum. `depth` tells how near (see DepthAtMaximum).
  void SpeedUp(std::int64_t depth);
  /// By how much the return speed was lowered, and how near the minimum the roll was then.
  struct Cut {
    int rpm = 0, depth = 0;
  };
  /// Lowers the return speed, and returns by how much. The nearer the roll is to the minimum, the more the
  /// speed is lowered, but by `least` rpm at least. Returns nothing when the roll is not near the minimum, or
  /// when the speed would become too low.
  std::optional<Cut> SlowDown(std::int32_t position, int least);

  RollFrame& frame_;
  std::int32_t lastStart_ = 0;  ///< the roll's position when the last advance began
  // Each rule of Tune acts only once for each occasion. These tell that it has acted. At first a roll may lie
  // near the minimum, which is no occasion to slow it down.
  bool hasLearned_ = false, hasSpedUp_ = false, hasSlowedDown_ = true;
};
