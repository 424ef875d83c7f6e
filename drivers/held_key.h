#pragma once

#include <utility>

#include "frameworklib/automation/control/timers.h"
#include "frameworklib/core/mandate.h"

/// A key that moves something while it is held. One that is held when a stop comes, be it only an error, when
/// a halt ends or when the cycle begins, has to be released first, so that nothing goes on by itself. Cycle
/// thread.
class HeldKey {
 public:
  HeldKey() = default;
  /// It moves only what is there, and a cover that stops only the rest is none to it.
  explicit HeldKey(TWFarea area) : area_(area) {}

  /// Whether it counts as pressed. To be asked in every cycle.
  [[nodiscard]] bool Moves(bool isPressed, bool isHalted) {
    // A key looks released until its device has sent its inputs.
    constexpr int firstInputsMs = 200;
    if (isStarting_) isStarting_ = !sinceStart_.Tick(firstInputsMs);
    if (!isPressed) pressMandate_ = TWFmandate().For(area_);
    const bool hasChanged = std::exchange(wasHalted_, isHalted) != isHalted;
    isSpent_ = isPressed && (isSpent_ || isStarting_ || hasChanged || !pressMandate_.Holds());
    return isPressed && !isSpent_;
  }

 private:
  const TWFarea area_ = TWFarea::all;
  TWFmandate pressMandate_;
  IntervalTimer sinceStart_;
  bool isStarting_ = true, wasHalted_ = false, isSpent_ = false;
};
