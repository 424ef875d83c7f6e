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
  /// Does one cycle's work while the roll follows the belt. The roll goes forward with each advance of the
  /// belt, and back at the return speed between two advances. This function changes the return speed when the
  /// roll drifts or comes near an end of its range. `isAdvancing` tells that the belt makes an advance at its
  /// usual speed.
  void Tune(bool isAdvancing);

 private:
  /// Changes the return speed by how far the roll has drifted since the last advance began. A roll that has
  /// drifted towards the maximum has gone back too little, so it has to return faster. After a drift towards
  /// the minimum it has to return slower. `position` is where the roll is now.
  void LearnFromDrift(std::int32_t position);
  /// Raises the return speed of a roll near the maximum. `depth` tells how near (see DepthAtMaximum).
  void SpeedUp(std::int64_t depth);
  /// `rpm` tells by how much the return speed was lowered, and `depth` how near the roll was to the minimum
  /// (see DepthAtMinimum).
  struct Cut {
    int rpm = 0, depth = 0;
  };
  /// Lowers the return speed of a roll that is near the minimum of its range, and returns by how much. The
  /// nearer the roll is to the minimum, the more the speed is lowered, but by `least` rpm at least. Returns
  /// nothing when the roll is not near the minimum, or when the speed would become too low.
  std::optional<Cut> SlowDown(std::int32_t position, int least);

  RollFrame& frame_;
  std::int32_t lastStart_ = 0;  ///< the roll's position when the last advance began
  // Tune has three rules that change the return speed. Each rule acts only once in an advance, or while the
  // roll stays near an end of its range. These words tell that a rule has acted. `hasSlowedDown_` begins as
  // true, so its rule first acts after the roll has once been away from the minimum.
  bool hasLearned_ = false, hasSpedUp_ = false, hasSlowedDown_ = true;
};
