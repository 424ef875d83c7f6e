#pragma once

#include <vector>

#include "drivers/timed_state.h"
#include "frameworklib/automation/control/timers.h"
#include "machine/unit_task.h"

/// The pump between an ink's main tank and one carriage tank.
class InkPump {
 public:
  /// `index`: the pump's place among all. `isOneOfTwo`: its ink has another pump too. Before the cycle runs.
  void SetUp(int index, bool isOneOfTwo);
  void Run();
  /// Stops the pump. Called in place of Run while its ink is not in use.
  void Rest();

 private:
  enum class State { idle, start, stop, maxLevel, quickStop };

  void Idle();
  void Fill();
  void Drive(bool on, int boost = 0) const;

  int index_ = 0, ink_ = 0;
  TimedState<State> state_;
  IntervalTimer boost_;
};

/// Refills the carriage tanks from the main tanks. Made when the number of pumps for each colour is known.
class INK_PumpTask final : public UnitTask {
 public:
  INK_PumpTask();
  void Run() override;

 private:
  std::vector<InkPump> pumps_;
};
