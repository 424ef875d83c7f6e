#pragma once

#include <vector>

#include "drivers/timed_state.h"
#include "frameworklib/automation/control/timers.h"
#include "machine/unit_task.h"

/// Runs the pump that refills one carriage tank from the ink's main tank. Cycle thread.
class InkPump {
 public:
  /// Gives the pump its ink, and its name on the monitors. `index` is the pump's place among all pumps.
  /// `isOneOfTwo` is true when its ink has a second pump. To be called once, before the cycle runs.
  void SetUp(int index, bool isOneOfTwo);
  /// Does the work of one cycle: lets the pump run while its tank needs ink.
  void Run();
  /// Stops the pump. The task also calls this function, in place of Run, while the pump's ink is not in use.
  void Rest();

 private:
  /// In `start` the pump fills the tank. In `stop` the tank is no longer low, and the pump runs on for a
  /// moment. In the last two states the tank is too full: `maxLevel` raises an error, and in `quickStop` the
  /// pump stands until the level has fallen.
  enum class State { idle, start, stop, maxLevel, quickStop };

  /// Watches main tank and carriage tank while the pump stands, and starts the pump when it is needed.
  void Idle();
  /// Watches the carriage tank while the pump fills it. When that takes too long, for example because the
  /// main tank has run empty meanwhile, stops the pump, switches the ink's refill off, and raises an error.
  void Fill();
  /// Switches the pump. `boost` is added to its usual speed.
  void Drive(bool on, int boost = 0) const;

  /// The place of this pump among all pumps, and also that of its carriage tank among all carriage tanks. Two
  /// pumps of the same ink have a carriage tank each, but share the main tank.
  int carriageTank_ = 0;
  int ink_ = 0;
  TimedState<State> state_;
  /// The time since the pump last ran a little faster, which it does every 5 s while it fills the tank.
  IntervalTimer boost_;
};

/// Refills the carriage tanks of all inks. To be made only after `InkWords::pumpsPerColour` has been set,
/// because this number tells how many pumps there are.
class INK_PumpTask final : public UnitTask {
 public:
  INK_PumpTask();
  void Run() override;

 private:
  std::vector<InkPump> pumps_;
};
