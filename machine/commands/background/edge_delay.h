#pragma once

#include "frameworklib/automation/control/timers.h"

/// Tells once that a signal has gone to a level, at once or some time later. One thread.
class EdgeDelay {
 public:
  explicit EdgeDelay(bool level) : level_(level) {}

  /// `skip` ends the delay.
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
  enum class State { waiting, armed, timing };

  const bool level_;
  State state_ = State::waiting;
  IntervalTimer timer_;
};
