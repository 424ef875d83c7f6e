#pragma once

#include <utility>

#include "frameworklib/core/mandate.h"

/// A key that moves something while it is held. One that is held when a stop comes, be it only an error, or
/// when a halt ends, has to be released first, so that nothing goes on by itself. Cycle thread.
class HeldKey {
 public:
  /// Whether it counts as pressed. To be asked in every cycle.
  [[nodiscard]] bool Moves(bool isPressed, bool isHalted) {
    if (!isPressed) ofPress_ = TWFmandate();
    const bool hasChanged = std::exchange(wasHalted_, isHalted) != isHalted;
    isSpent_ = isPressed && (isSpent_ || hasChanged || !ofPress_.Holds());
    return isPressed && !isSpent_;
  }

 private:
  TWFmandate ofPress_;
  bool wasHalted_ = false, isSpent_ = false;
};
