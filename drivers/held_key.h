#pragma once

#include <utility>

#include "frameworklib/automation/control/timers.h"
#include "frameworklib/core/mandate.h"

/// Decides whether a key that moves something while it is held may do so. A key that is already down when the
/// cycle begins, or when a stop comes, moves nothing. It first has to be released and pressed anew, so that
/// no motion goes on or begins by itself. An emergency, a cover, an error and the halt key are stops. Only
/// the cycle thread may use this class.
class HeldKey {
 public:
  HeldKey() = default;
  /// `area` is the only part of the machine in which the key moves something. For example, a cover that stops
  /// only the carriage does not concern a key that moves the media.
  explicit HeldKey(TWFarea area) : area_(area) {}

  /// Returns true while the key may move something. To be called in every cycle, also while the key is
  /// released.
  ///
  /// A stop counts only at the moment when it comes. `isHalted` is for what lasts, such as a cover that is
  /// still open. Each caller decides what counts as such a halt. A key that is down when a halt begins or
  /// ends has to be released first. So a key that is held while somebody shuts the cover sets nothing in
  /// motion. But as long as the halt lasts, this function does not hold back a key that was pressed during
  /// the halt. A caller that wants no motion then has to test for the halt itself.
  [[nodiscard]] bool MayMove(bool isPressed, bool isHalted) {
    // A key looks released until its device has sent its inputs, even if it is down. So a key that shows as
    // pressed in this time after the first call counts as held since before that call.
    constexpr int firstInputsMs = 200;
    if (isStarting_) isStarting_ = !sinceStart_.Tick(firstInputsMs);
    // While the key is released, each cycle takes a new mandate. So a press has the mandate of the cycle
    // before it, and that mandate ends with the next stop.
    if (!isPressed) pressMandate_ = TWFmandate().For(area_);
    const bool haltHasChanged = std::exchange(wasHalted_, isHalted) != isHalted;
    // A spent press moves nothing any more, and stays spent until the key is released.
    isSpent_ = isPressed && (isSpent_ || isStarting_ || haltHasChanged || !pressMandate_.Holds());
    return isPressed && !isSpent_;
  }

 private:
  const TWFarea area_ = TWFarea::all;
  TWFmandate pressMandate_;
  IntervalTimer sinceStart_;
  /// `isStarting_`: the key's device may not have sent its inputs yet. `wasHalted_`: the last call of MayMove
  /// was during a halt. `isSpent_`: the present press moves nothing.
  bool isStarting_ = true, wasHalted_ = false, isSpent_ = false;
};
