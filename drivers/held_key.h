#pragma once

#include <utility>

#include "frameworklib/automation/control/timers.h"
#include "frameworklib/core/mandate.h"

/// Decides whether a key that moves something while it is held may do so. A key that is already down when a
/// stop comes, when a halt begins or ends, or when the cycle begins, moves nothing. It first has to be
/// released and pressed anew, so that no motion goes on or begins by itself. An emergency, a cover, an error
/// and the halt key are stops. Cycle thread.
class HeldKey {
 public:
  HeldKey() = default;
  /// `area` is the only part of the machine in which the key moves something. A cover that stops just the
  /// other area then does not concern the key.
  explicit HeldKey(TWFarea area) : area_(area) {}

  /// Returns true while the key may move something. To be called in every cycle, also while the key is
  /// released. `isHalted` tells whether the machine is halted. A key that is down when this changes has to be
  /// released first.
  [[nodiscard]] bool Moves(bool isPressed, bool isHalted) {
    // A key looks released until its device has sent its inputs, even if it is down. So a key that shows as
    // pressed in this time after the start counts as held since before the start.
    constexpr int firstInputsMs = 200;
    if (isStarting_) isStarting_ = !sinceStart_.Tick(firstInputsMs);
    // While the key is released, each cycle takes a new mandate. So a press has the mandate of the cycle
    // before it, and that mandate ends with the next stop.
    if (!isPressed) pressMandate_ = TWFmandate().For(area_);
    const bool hasChanged = std::exchange(wasHalted_, isHalted) != isHalted;
    // A spent press moves nothing any more, and stays spent until the key is released.
    isSpent_ = isPressed && (isSpent_ || isStarting_ || hasChanged || !pressMandate_.Holds());
    return isPressed && !isSpent_;
  }

 private:
  const TWFarea area_ = TWFarea::all;
  TWFmandate pressMandate_;
  IntervalTimer sinceStart_;
  /// `isStarting_`: the key's device may not have sent its inputs yet. `isSpent_`: the present press moves
  /// nothing.
  bool isStarting_ = true, wasHalted_ = false, isSpent_ = false;
};
