#pragma once

#include <cstdint>
#include <vector>

#include "frameworklib/automation/automation.h"

/// The automation cycle from its start to its end. The thread that starts the cycle makes this object, and
/// the cycle's own thread then calls Run.
class TWFcycle {
 public:
  TWFcycle(TWFauto& automation, std::vector<TWFdrvPtr> drivers, std::vector<TWFauto::CyclicTask> tasks);

  /// Runs one cycle after the other, until the automation is told to stop or an error ends the cycle.
  void Run();
  /// Runs a single cycle at once. To be called in place of Run. Returns false after an error that ends the
  /// cycle.
  bool Step();

  /// When a cycle has begun, and when each of its steps was over. In ticks of plat::ticks().
  struct Times {
    std::int64_t begin = 0, woken = 0, received = 0, processed = 0, written = 0, sent = 0;
  };
  /// Waits until the next cycle is due, and runs it. Returns false after an error that ends the cycle.
  bool RunOnce(Times& times);

 private:
  /// What the counters had reached when the present statistics window began. The window's own figures are the
  /// differences to that.
  struct Window {
    std::int64_t begin = 0;
    std::uint32_t cycles = 0, overruns = 0, eventWakeups = 0, sdoWrites = 0, sdoReads = 0;
    std::uint32_t txMessages = 0, rxMessages = 0, offlineOutputs = 0, plcInputs = 0;
    std::vector<std::uint32_t> driverTx, driverRx;
  };

  /// Returns the period in microseconds for a value of TWFauto::cyclePeriod.
  [[nodiscard]] static long Period(int setting);
  void BeginCycle(Times& times);
  /// Does all that a cycle does after the wait. Returns false after an error that ends the cycle.
  bool Work(Times& times);
  /// Runs the drivers and the tasks, and copies between the devices' data and the bound variables.
  void RunDrivers(Times& times);
  /// Reports the pending bus error, and clears it. Returns false for an error that ends the cycle, which
  /// stays pending.
  bool ReportPendingError();
  /// Adds the cycle to the statistics, and logs a cycle that took too long.
  void CountCycle(const Times& times);
  /// Computes the figures of the statistics window that ends `now`.
  void CloseWindow(std::int64_t now);
  /// Begins a statistics window, and notes the counters for it.
  void BeginWindow(std::int64_t now);
  /// Logs how long the cycle took, and each of its steps.
  void LogOverrun(const Times& times) const;

  TWFauto& automation_;
  TWFauto::Statistics& statistics_;
  const std::vector<TWFdrvPtr> drivers_;
  const std::vector<TWFauto::CyclicTask> tasks_;

  plat::PeriodicTimer timer_;
  const bool wakesOnData_;  ///< new process data begins a cycle before the timer does
  /// The number of cycles that still run without the tasks, because the first inputs have to arrive before.
  int warmUp_ = 20;
  std::int64_t windowLength_;  ///< in ticks
  Window window_;
};
