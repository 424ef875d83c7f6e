#pragma once

#include <array>

#include "frameworklib/automation/control/timers.h"
#include "machine/inside/machine_axis.h"
#include "machine/plotter.h"
#include "machine/units/edge.h"

// The VXK family's smaller tasks. Each is made after the drivers that it uses.

/// Reports ink in the traps of the carriages, once it has seen all of them dry.
class VXK_TrapWatchTask final : public UnitTask {
 public:
  VXK_TrapWatchTask(PLOTTER& plotter, int carriages)
      : isArmed_(plotter.vxk.trapWatchArmed), carriages_(carriages) {}
  void Run() override;

 private:
  [[nodiscard]] bool AreAllDry() const;

  TWFflag& isArmed_;
  const int carriages_;
};

/// Watches the supply's phases, the heads' contactor, and the fold switch of a carriage that moves.
class VXK_SafetyWatchTask final : public UnitTask {
 public:
  explicit VXK_SafetyWatchTask(PLOTTER& plotter) : plotter_(plotter) {}
  void Run() override;

 private:
  void WatchPhases();
  void WatchHeadsPower();
  void WatchFold();

  PLOTTER& plotter_;
  const MachineAxis carriage_ = plotter_.XAxis.Axis();
  IntervalTimer phasesTimer_, headsTimer_;
  bool isHeadsPowerReported_ = false;
  Edge fold_;
};

/// Runs the belt's heater and its fans while the belt is in use, and switches it off when it overheats.
class VXK_BeltHeaterTask final : public UnitTask {
 public:
  explicit VXK_BeltHeaterTask(PLOTTER& plotter) : plotter_(plotter) {}
  void Run() override;

 private:
  PLOTTER& plotter_;
  const TWFdrvPtr heater_ = plotter_.BeltHeaterDrv.Get();
  const MachineAxis belt_ = plotter_.YAxis.Axis();
  bool hasBeltMoved_ = true;
  IntervalTimer restTimer_;
  std::array<IntervalTimer, 3> contactTimers_;
};
