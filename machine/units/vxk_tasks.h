#pragma once

#include <array>

#include "frameworklib/automation/control/timers.h"
#include "machine/inside/machine_axis.h"
#include "machine/plotter.h"
#include "machine/units/edge.h"

// The VXK family's smaller tasks. The automation cycle runs them. Each task has to be made after the drivers
// that it uses, because it takes them from their slots when it is made.

/// Raises an error when there is ink in one of the carriages' traps. A trap catches ink that has got into a
/// vacuum line. Each carriage has two traps: one for the degasser, and one for the carriage tanks. The model
/// Corvina has two carriages. Until a carriage's board has sent its inputs, its traps read as if there were
/// ink in them. So the task reports ink only after it has seen all traps dry.
class VXK_TrapWatchTask final : public UnitTask {
 public:
  VXK_TrapWatchTask(PLOTTER& plotter, int carriages)
      : isArmed_(plotter.vxk.trapWatchArmed), carriages_(carriages) {}
  void Run() override;

 private:
  /// Returns true when no trap of any carriage has ink in it.
  [[nodiscard]] bool AreAllDry() const;

  TWFflag& isArmed_;  ///< set when all traps have once been dry; this word outlasts a restart of the machine
  const int carriages_;
};

/// Raises an error when the phases of the power supply are wrong, when the heads get no power, or when the
/// fold switch on the carriage finds a fold.
class VXK_SafetyWatchTask final : public UnitTask {
 public:
  explicit VXK_SafetyWatchTask(PLOTTER& plotter) : plotter_(plotter) {}
  void Run() override;

 private:
  void WatchPhases();
  /// Raises an error when the heads' power is switched on but their contactor does not answer.
  void WatchHeadsPower();
  /// Stops a moving carriage that meets a fold.
  void WatchFold();

  PLOTTER& plotter_;
  const MachineAxis carriage_ = plotter_.XAxis.Axis();
  IntervalTimer phasesTimer_, headsTimer_;
  /// True when the error was raised since the heads' power was last switched on.
  bool isHeadsPowerReported_ = false;
  Edge fold_;  ///< tells when a moving carriage meets a fold
};

/// Runs the belt's heater and its fans while the belt is in use, and switches the heater off when it gets too
/// hot. Only a machine with such a heater has this task.
class VXK_BeltHeaterTask final : public UnitTask {
 public:
  explicit VXK_BeltHeaterTask(PLOTTER& plotter) : plotter_(plotter) {}
  void Run() override;

 private:
  PLOTTER& plotter_;
  const TWFdrvPtr heater_ = plotter_.BeltHeaterDrv.Get();
  const MachineAxis belt_ = plotter_.YAxis.Axis();
  /// Set when the belt moves, and cleared when it has stood for some time. The heater may run only while this
  /// is true. A new task begins as if the belt had just moved.
  bool isBeltInUse_ = true;
  IntervalTimer restTimer_;
  std::array<IntervalTimer, 3> contactTimers_;  ///< one for each thermal contact
};
