#pragma once

#include <vector>

#include "drivers/timed_state.h"
#include "frameworklib/automation/control/timers.h"
#include "machine/unit_task.h"

/// Runs the pump that refills one carriage tank from the ink's main tank. Cycle thread.
class InkPump {
 public:
  /// Tells the pump which one it is. `index` is its place among all pumps. `isOneOfTwo` is true when its ink
  /// has a second pump. To be called once, before the cycle runs.
  void SetUp(int index, bool isOneOfTwo);
  /// Does the work of one cycle: lets the pump run while its tank needs ink.
  void Run();
  /// Stops the pump. Called in place of Run while its ink is not in use.
  void Rest();

 private:
  /// `start`: the pump fills the tank. `stop`: it runs on for a moment. In the last two states the tank is
  /// too full: at first an error is raised, and then the pump stands until the level has fallen.
  enum class State { idle, start, stop, maxLevel, quickStop };

  /// Watches main tank and carriage tank while the pump stands, and starts the pump when it is needed.
  void Idle();
  /// Watches the carriage tank while the pump fills it. Gives the ink up when the filling takes too long.
  void Fill();
  /// Switches the pump. `boost` is added to its usual speed.
  void Drive(bool on, int boost = 0) const;

  int index_ = 0;  ///< the place among all pumps
  int ink_ = 0;
  TimedState<State> state_;
  IntervalTimer boost_;  ///< the time since the pump last ran faster
};

/// Refills the carriage tanks of all inks. To be made when `InkWords::pumpsPerColour` is set.
class INK_PumpTask final : public UnitTask {
 public:
  INK_PumpTask();
  void Run() override;

 private:
  std::vector<InkPump> pumps_;
};
