#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "frameworklib/automation/control/state_list.h"
#include "platform/clock.h"

/// Holds the present state of a state machine, which the monitors show, and measures how long the state has
/// lasted. The state machine begins in the first state of `State`. Any thread may ask for the state; all else
/// is for the cycle thread.
template <class State>
class TimedState {
 public:
  TimedState() = default;
  TimedState(std::string_view title, std::string_view names) { SetNames(title, names); }
  /// Gives the state machine its title and the names of its states for the monitors. `names` has a name for
  /// each value of `State`, in this order and separated by commas. To be called before the cycle runs.
  void SetNames(std::string_view title, std::string_view names) { list_.SetStateText(title, names); }

  [[nodiscard]] State Get() const { return list_.GetState<State>(); }
  [[nodiscard]] bool Is(State state) const { return Get() == state; }

  /// Enters a state and resets the timer.
  void Go(State state) {
    Select(state);
    ResetTimer();
  }
  /// Enters a state without resetting the timer.
  void Select(State state) { list_.Select(state); }

  /// Stops the timer. The next call of HasLasted or After starts it again.
  void ResetTimer() { since_.reset(); }
  /// Returns true when `ms` have passed since the timer was started. The first call after a reset starts the
  /// timer, so a state has to call this function in every cycle from the state's beginning. The same state
  /// may ask for several different times.
  [[nodiscard]] bool HasLasted(std::int64_t ms) {
    const std::int64_t now = plat::ticks();
    if (!since_) since_ = now;
    return now - *since_ >= ms * plat::ticks_per_ms;
  }
  /// Returns true when `ms` have passed since the timer was started, and then begins the time anew. So this
  /// function returns true once in every `ms`. A call that finds the timer stopped starts it, and returns
  /// false.
  [[nodiscard]] bool After(std::int64_t ms) {
    const bool wasRunning = since_.has_value();
    if (!HasLasted(ms) || !wasRunning) return false;
    since_ = plat::ticks();
    return true;
  }
  /// Does the same as After(ms), but begins the time anew whenever `condition` is false.
  [[nodiscard]] bool After(std::int64_t ms, bool condition) {
    if (!condition) ResetTimer();
    return condition && After(ms);
  }

 private:
  TWFstateList list_;
  std::optional<std::int64_t> since_;  ///< when the timer was started, on plat::ticks()
};
