#pragma once

#include <cstdint>
#include <vector>

#include "frameworklib/automation/automation.h"

/// The automation cycle from its start to its end. The thread that starts the cycle makes this object, and
/// the cycle's own thread then calls Run.
class TWFcycle {
 public:
  /// Makes a cycle that runs these drivers and tasks. `automation.cyclePeriod` tells how often the cycle
  /// runs. With 0 it runs every 1 ms, and also at once when new data has arrived. The cycle's figures go into
  /// `automation.statistics`.
  TWFcycle(TWFauto& automation, std::vector<TWFdrvPtr> drivers, std::vector<TWFauto::CyclicTask> tasks);

  /// Runs one cycle after the other, until the automation is told to stop or an error allows no further
  /// cycle.
  void Run();
  /// Runs a single cycle at once. To be called in place of Run. Returns false when an error allows no further
  /// cycle.
  bool Step();

  /// When a cycle has begun, and when each of its steps was over. In ticks of plat::ticks().
  struct Times {
    std::int64_t begin = 0, woken = 0, received = 0, processed = 0, written = 0, sent = 0;
  };
  /// Waits until the next cycle is due, and runs it. `times` gets the time of each step. Returns false when
  /// an error allows no further cycle. Run calls this function for each cycle. Benchmarks call it themselves,
  /// to get the times.
  bool RunOnce(Times& times);

 private:
  /// The values of the counters when the present statistics window began. The window's figures are what has
  /// been counted since then.
  struct Window {
    std::int64_t begin = 0;
    std::uint32_t cycles = 0, overruns = 0, eventWakeups = 0, sdoWrites = 0, sdoReads = 0;
    std::uint32_t txMessages = 0, rxMessages = 0, offlineOutputs = 0, plcInputs = 0;
    std::vector<std::uint32_t> driverTx, driverRx;
  };

  /// Returns the period in microseconds for a value of TWFauto::cyclePeriod. The values 2 to 5 stand for 1 to
  /// 4 ms, 0 stands for 1 ms, and any other value for 5 ms.
  [[nodiscard]] static long Period(int setting);
  /// Notes the time, counts the cycle, and clears the buses' counters of the objects that were transferred in
  /// the last cycle.
  void BeginCycle(Times& times);
  /// Does all that a cycle does after the wait: takes the devices' data, runs drivers and tasks, and sends
  /// the outputs. Returns false when an error allows no further cycle.
  bool Work(Times& times);
  /// Runs the drivers and the tasks, and copies between the devices' data and the bound variables. The first
  /// cycles run without the tasks (see `warmUp_`).
  void RunDrivers(Times& times);
  /// Reports the pending bus error, and clears it. Returns false when the error allows no further cycle. Such
  /// an error stays pending, so that TWFauto::EndCycle sees it and disconnects all buses.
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
  const bool wakesOnData_;  ///< true when new process data begins a cycle before the timer does
  /// The number of cycles that still run without the tasks. The first cycles give the devices' first inputs
  /// time to arrive, because the tasks act on them.
  int warmUp_ = 20;
  std::int64_t windowLength_;  ///< how long the present statistics window lasts, in ticks
  Window window_;
};
