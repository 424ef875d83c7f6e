#pragma once

/// Does the cyclic work of one unit, with the timers and state machines that this needs. Each start of the
/// machine makes the tasks anew (PLOTTER::AddUnitTask), before the cycle runs. The next start or the
/// program's end destroys them. What has to outlive a restart, and what other threads look at, lies in the
/// unit's words.
class UnitTask {
 public:
  UnitTask() = default;
  UnitTask(const UnitTask&) = delete;
  UnitTask& operator=(const UnitTask&) = delete;
  virtual ~UnitTask() = default;

  /// Does the work of one cycle. Called in every cycle, after the inputs were copied into the words and
  /// before the outputs are copied from them. Should allocate nothing and wait for nobody, otherwise the
  /// whole cycle would be late.
  virtual void Run() = 0;
};
