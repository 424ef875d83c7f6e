#pragma once

/// The cyclic work of one unit, with its timers and state machines. Each start of the machine makes its tasks
/// anew (PLOTTER::AddUnitTask), before the cycle runs; the next start or the program's end destroys them.
/// What has to outlive a restart, and what other threads look at, lies in the unit's words.
class UnitTask {
 public:
  UnitTask() = default;
  UnitTask(const UnitTask&) = delete;
  UnitTask& operator=(const UnitTask&) = delete;
  virtual ~UnitTask() = default;

  /// Once in every cycle, between the copy of the inputs and that of the outputs. Allocates nothing and waits
  /// for nobody.
  virtual void Run() = 0;
};
