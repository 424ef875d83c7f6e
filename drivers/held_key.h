#pragma once

#include <utility>

/// A key that moves something while it is held. One that is held when a stop begins or ends has to be
/// released first, so that nothing goes on by itself. Cycle thread.
class HeldKey {
 public:
  /// Whether it counts as pressed. To be asked in every cycle.
  [[nodiscard]] bool Moves(bool isPressed, bool isStopped) {
    const bool hasChanged = std::exchange(wasStopped_, isStopped) != isStopped;
    isSpent_ = isPressed && (isSpent_ || hasChanged);
    return isPressed && !isSpent_;
  }

 private:
  bool wasStopped_ = false, isSpent_ = false;
};
