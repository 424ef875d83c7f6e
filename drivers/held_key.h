#pragma once

#include <utility>

#include "frameworklib/automation/control/timers.h"
#include "frameworklib/core/mandate.h"

/// A key that moves something while it is held. A key that is down when a stop comes (an error is enough),
/// when a halt begins or ends, or when the cycle begins, moves nothing until it is released and pressed anew:
/// nothing goes on by itself. Cycle thread.
class HeldKey {
 public:
  HeldKey() = default;
  /// The key moves something in `area` only, so a cover that stops just the other area does not concern it.
  explicit HeldKey(TWFarea area) : area_(area) {}

  /// Whether the key moves something now. To be asked in every cycle.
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
