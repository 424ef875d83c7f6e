#pragma once

#include <cstdint>

#include "frameworklib/automation/control/state_list.h"
#include "frameworklib/automation/control/timers.h"

/// The states of a unit's task, shown by the monitors, with a timer that begins anew in each. Cycle thread.
template <class State>
class TimedStates {
 public:
  TimedStates() = default;
  TimedStates(std::string_view title, std::string_view names) { SetNames(title, names); }
  /// The names in the order of `State`, parted by commas. Before the cycle runs.
  void SetNames(std::string_view title, std::string_view names) { list_.SetStateText(title, names); }

  [[nodiscard]] State Get() const { return list_.GetState<State>(); }
  void Enter(State state) {
    list_.Select(state);
    timer_.Reset();
  }
  /// True once for each such time in this state.
  [[nodiscard]] bool After(std::int64_t ms) { return timer_.Tick(ms); }
  /// The same, counting only a time in which `condition` held throughout.
  [[nodiscard]] bool After(std::int64_t ms, bool condition) { return timer_.TickIfEnabled(condition, ms); }

 private:
  TWFstateList list_;
  IntervalTimer timer_;
};
