#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <string_view>
#include <vector>

#include "frameworklib/automation/bus/bus.h"
#include "frameworklib/automation/driver/driver.h"
#include "frameworklib/core/errors.h"
#include "platform/threads/mutex.h"
#include "platform/threads/shared.h"
#include "platform/threads/thread.h"
#include "platform/threads/wait.h"

class TWFcycle;

/// The automation manager, the base of the machine object: owns the tables of drivers and cyclic tasks,
/// brings the buses up and runs the automation cycle on a thread of its own, every 1 to 5 ms.
///
/// Start and Stop belong to the machine's restart thread, and nobody else changes the tables meanwhile.
class TWFauto {
 public:
  static constexpr int maxDrivers = 127;
  static constexpr int maxTasks = 127;
  using Task = void (*)(void* argument);
  struct CyclicTask {
    Task function = nullptr;
    void* argument = nullptr;

    void operator()() const { function(argument); }
    friend bool operator==(const CyclicTask&, const CyclicTask&) = default;
  };

  TWFauto();
  virtual ~TWFauto();

  /// Sees every error of a driver, bus or task first, and may reword it; false drops it. Any thread, also the
  /// cycle.
  virtual bool OnError(TWFerrorEvent& /*event*/) { return true; }
  virtual void SetProgressText(std::string_view /*text*/) {}

  // Before Start.
  TWFdrvPtr AddDriver(TWFdrvPtr driver);
  void AddTask(Task task, void* argument);

  /// Who runs the cycle: a thread of its own, or a caller that moves the clock itself.
  enum class Pace { ownThread, stepped };
  /// Connects the buses and starts the cycle. False when a bus or a device failed, which was reported.
  bool Start(Pace pace = Pace::ownThread);
  /// Runs a stepped cycle once, without waiting for its time. False when it has ended.
  bool Step();
  void Stop();

  /// Any thread.
  [[nodiscard]] TWFdrvPtr GetDriver(int index) const;
  [[nodiscard]] std::vector<TWFdrvPtr> Drivers() const;
  [[nodiscard]] bool IsRunning() const { return running_; }
  /// Whether the caller is a driver or a task in the cycle, or was called by one: then it must not wait.
  [[nodiscard]] static bool OnCycleThread();
  /// Set while no cycle runs, so that whoever waits for an axis can end.
  [[nodiscard]] plat::Event& StoppedEvent() { return stopped_; }

  // The drivers' debug levels, in "debug.dat".
  void LoadDebugFlags();
  void SaveDebugFlags();

  // Settings of the machine's configuration, before Start.
  plat::Shared<int> overrunThreshold = 0;  ///< ms; 0: 10
  plat::Shared<int> cyclePeriod = 0;       ///< 0: 1 ms and on new data; 1: 5 ms; 2 to 5: one less in ms

  /// What the monitors show. Times are ticks (see platform/clock.h); a window is one second.
  struct Statistics {
    plat::Shared<std::uint32_t> cycles = 0, overruns = 0, sleepOverruns = 0, eventWakeups = 0;
    plat::Shared<std::uint32_t> overrunPercent = 0, eventWakeupPercent = 0;
    plat::Shared<std::int64_t> lastCycle = 0, maxCycle = 0;
    plat::Shared<float> averagePeriod = 0, maxAveragePeriod = 0;  ///< ms
    plat::Shared<std::uint32_t> txSdoTotal = 0, txSdoBytes = 0, txSdoWindow = 0;
    plat::Shared<std::uint32_t> rxSdoTotal = 0, rxSdoBytes = 0, rxSdoWindow = 0;
    plat::Shared<std::uint32_t> txPdoWindow = 0, rxPdoWindow = 0, offlineTxWindow = 0, plcInputWindow = 0;
    std::array<plat::Shared<std::uint32_t>, maxDrivers + 1> driverTxPdo{}, driverRxPdo{};
  };
  Statistics statistics;

 private:
  friend class TWFcycle;
  /// Registers the texts of bus errors and of failed initialisations.
  static void RegisterBusErrors();
  [[nodiscard]] bool ConnectBuses();
  void StartCycle(Pace pace);
  void EndCycle();
  /// Empties both tables and tells the drivers that no cycle runs them any more.
  void UnloadDrivers();

  plat::Shared<bool> running_ = false;
  plat::Event stopped_{plat::Event::Reset::manual, true};
  plat::Thread thread_;
  std::shared_ptr<TWFcycle> stepped_;
  plat::Shared<int> logChannel_ = 0;

  mutable plat::Mutex mutex_;  ///< for the tables; the cycle works on copies
  std::vector<TWFdrvPtr> drivers_;
  std::vector<CyclicTask> tasks_;

  /// A byte for each node of the CAN lines 0 to 2: bits 0 to 2 the driver's debug level, 4 and 5 whether the
  /// device's transmitted and received data are logged.
  static constexpr std::size_t debugLines = 3, debugNodes = 128;
  std::array<std::uint8_t, debugLines * debugNodes> debugFlags_{};
  [[nodiscard]] std::uint8_t* DebugFlagsOf(const ACC_DEV& device);
};

/// The automation; null before it is made.
extern TWFauto* TheAutomation;

// Errors. Any thread.
/// Reports an error of a bus or a task.
void TWFauto_ReportBusError(int code, int sub1, int sub2, int sub3, std::string_view text);
/// Raises an error of a driver; with an axis from 0 on, of that axis.
bool TWFauto_RaiseDriverError(const TWFerrorUnit& driver, int axis, int code, int sub1, int sub2, int sub3,
                              std::string_view text);
void TWFauto_SetProgressText(std::string_view text);
/// The texts that every driver has for a TWFdriverError; for `Upward.registerDriverErrors`.
void TWFauto_RegisterDriverErrors();
