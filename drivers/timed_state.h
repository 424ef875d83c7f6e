#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "frameworklib/automation/control/state_list.h"
#include "platform/clock.h"

/// The state of a driver or a unit's task, as the monitors show it, with the timer of that state. It begins
/// in the first state. Any thread may look at the state; the rest belongs to the cycle.
template <class State>
class TimedState {
 public:
  TimedState() = default;
  TimedState(std::string_view title, std::string_view names) { SetNames(title, names); }
  /// `names`: parted by commas, in the order of `State`. Before the cycle runs.
  void SetNames(std::string_view title, std::string_view names) { list_.SetStateText(title, names); }

  [[nodiscard]] State Get() const { return list_.GetState<State>(); }
  [[nodiscard]] bool Is(State state) const { return Get() == state; }

  /// Enters a state and resets the timer.
  void Go(State state) {
    Select(state);
    ResetTimer();
  }
  /// Enters a state while the timer runs on.
  void Select(State state) { list_.Select(state); }

  void ResetTimer() { since_.reset(); }
  /// Whether that time has passed since the first call after the timer was reset. A state may ask with
  /// several different times.
  [[nodiscard]] bool HasLasted(std::int64_t ms) {
    const std::int64_t now = plat::ticks();
    if (!since_) since_ = now;
    return now - *since_ >= ms * plat::ticks_per_ms;
  }
  /// True each time that another `ms` have passed in this state; never for the call that starts the timer.
  [[nodiscard]] bool After(std::int64_t ms) {
    const bool wasRunning = since_.has_value();
    if (!HasLasted(ms) || !wasRunning) return false;
    since_ = plat::ticks();
    return true;
  }
  /// Like After(ms), but the time begins anew whenever `condition` is false.
  [[nodiscard]] bool After(std::int64_t ms, bool condition) {
    if (!condition) ResetTimer();
    return condition && After(ms);
  }

 private:
  TWFstateList list_;
  std::optional<std::int64_t> since_;
};
