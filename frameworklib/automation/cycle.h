#pragma once

#include <cstdint>
#include <vector>

#include "frameworklib/automation/automation.h"

/// One run of the automation cycle, from its start to its end. Made by the thread that starts it; Run is the
/// body of the cycle's own thread.
class TWFcycle {
 public:
  TWFcycle(TWFauto& automation, std::vector<TWFdrvPtr> drivers, std::vector<TWFauto::CyclicTask> tasks);

  /// Returns when the automation is told to stop, or after an error that ends the cycle.
  void Run();
  /// In place of Run: one cycle, at once. False after an error that ends the cycle.
  bool Step();

  /// When the steps of a cycle were over, on plat::ticks().
  struct Times {
    std::int64_t begin = 0, woken = 0, received = 0, processed = 0, written = 0, sent = 0;
  };
  /// Waits for the next cycle and runs it. False after an error that ends the cycle.
  bool RunOnce(Times& times);

 private:
  /// The counters as they were when the statistics' window began.
  struct Window {
    std::int64_t begin = 0;
    std::uint32_t cycles = 0, overruns = 0, eventWakeups = 0, sdoWrites = 0, sdoReads = 0;
    std::uint32_t txMessages = 0, rxMessages = 0, offlineOutputs = 0, plcInputs = 0;
    std::vector<std::uint32_t> driverTx, driverRx;
  };

  [[nodiscard]] static long Period(int setting);
  void BeginCycle(Times& times);
  /// All that follows the wait.
  bool Work(Times& times);
  void RunDrivers(Times& times);
  /// False when the pending bus error ends the cycle.
  bool ReportPendingError();
  void CountCycle(const Times& times);
  void CloseWindow(std::int64_t now);
  void BeginWindow(std::int64_t now);
  void LogOverrun(const Times& times) const;

  TWFauto& automation_;
  TWFauto::Statistics& statistics_;
  const std::vector<TWFdrvPtr> drivers_;
  const std::vector<TWFauto::CyclicTask> tasks_;

  plat::PeriodicTimer timer_;
  const bool wakesOnData_;
  int warmUp_ = 20;  ///< cycles before the tasks run: the first inputs have to arrive
  std::int64_t windowLength_;
  Window window_;
};
