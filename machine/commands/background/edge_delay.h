#pragma once

#include "frameworklib/automation/control/timers.h"

/// Tells once when a signal has changed to a certain level, either at once or some time later. Only one
/// thread may use an object.
class EdgeDelay {
 public:
  /// The object tells only of changes to `level`.
  explicit EdgeDelay(bool level) : level_(level) {}

  /// Looks at the signal, which has `level` now. Returns true once after each change of the signal to the
  /// level that the constructor was given. It does so when `delayMs` milliseconds have passed since the
  /// change, or earlier if `skip` is true. Further changes while the delay runs are not told of.
  [[nodiscard]] bool Check(bool level, bool skip = false, int delayMs = 0) {
    if (state_ == State::waiting && level != level_) state_ = State::armed;
    if (state_ == State::armed && level == level_) {
      timer_.Start();
      state_ = State::timing;
    }
    if (state_ != State::timing || !(skip || timer_.ElapsedMs() >= delayMs)) return false;
    state_ = State::waiting;
    return true;
  }

 private:
  /// `waiting`: the signal has not left `level_` yet since the last change was told. `armed`: the signal has
  /// left `level_`. `timing`: the signal has come back to `level_`, and the delay runs.
  enum class State { waiting, armed, timing };

  const bool level_;
  State state_ = State::waiting;
  IntervalTimer timer_;
};
