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
  /// Enters a state while the timer runs on.
  void Select(State state) { list_.Select(state); }

  /// Stops the timer. The next call of HasLasted or After starts it again.
  void ResetTimer() { since_.reset(); }
  /// Returns true when `ms` have passed since the timer was started. The first call after a reset starts it,
  /// so a state has to call this in every cycle from its beginning. A state may use several different times.
  [[nodiscard]] bool HasLasted(std::int64_t ms) {
    const std::int64_t now = plat::ticks();
    if (!since_) since_ = now;
    return now - *since_ >= ms * plat::ticks_per_ms;
  }
  /// Returns true each time that another `ms` have passed in this state. Always returns false in the call
  /// that starts the timer.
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
