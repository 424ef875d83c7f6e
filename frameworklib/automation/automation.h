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

/// The automation manager, and the base of the machine object. It owns the drivers and the cyclic tasks,
/// connects the buses, and runs the automation cycle on a thread of its own, every 1 to 5 ms.
///
/// Only one thread at a time may start or stop the manager, and nobody else adds drivers or tasks meanwhile.
class TWFauto {
 public:
  static constexpr int maxDrivers = 127;
  static constexpr int maxTasks = 127;
  /// A function of the machine that runs in each cycle.
  using Task = void (*)(void* argument);
  struct CyclicTask {
    Task function = nullptr;
    void* argument = nullptr;

    void operator()() const { function(argument); }
    friend bool operator==(const CyclicTask&, const CyclicTask&) = default;
  };

  TWFauto();
  virtual ~TWFauto();

  /// Called with each error of a driver, bus or task before anybody else sees it. May reword the error, or
  /// drop it by returning false. Called on any thread, also on the cycle's.
  virtual bool OnError(TWFerrorEvent& /*event*/) { return true; }
  /// Shows the operator how far the machine's start has got.
  virtual void SetProgressText(std::string_view /*text*/) {}

  // To be called before Start. A driver or task for which there is no room is left out, with a line in the
  // log.
  /// Adds the driver and returns it. A driver for which there is no room is returned too, but no cycle runs
  /// it.
  TWFdrvPtr AddDriver(TWFdrvPtr driver);
  /// Has each cycle call `task` with `argument`. Does nothing when the same task was already added with the
  /// same argument.
  void AddTask(Task task, void* argument);

  /// Who runs the cycle: a thread of its own, or the caller of Start, who then calls Step for each cycle.
  /// Tests do the latter, to move the clock between two cycles.
  enum class Pace { ownThread, stepped };
  /// Connects the buses, initialises the drivers and starts the cycle. Returns false when a bus or a device
  /// has failed, which is reported, or when the program is about to end. `pace` says who runs the cycle.
  bool Start(Pace pace = Pace::ownThread);
  /// Runs the next cycle at once, for Pace::stepped. Returns false when no cycle runs any more.
  bool Step();
  /// Ends the cycle, and disconnects the buses. The drivers and tasks are forgotten.
  void Stop();

  // Questions, for any thread.
  /// Returns the driver at this place in the order of AddDriver, or null.
  [[nodiscard]] TWFdrvPtr GetDriver(int index) const;
  [[nodiscard]] std::vector<TWFdrvPtr> Drivers() const;
  [[nodiscard]] bool IsRunning() const { return running_; }
  /// Returns true when the caller is a driver or task in the cycle, or was called by one. Such a caller must
  /// not wait.
  [[nodiscard]] static bool OnCycleThread();
  /// Returns an event that is set while no cycle runs. Whoever waits for an axis can wait for this event,
  /// too, and so ends the wait with the cycle.
  [[nodiscard]] plat::Event& StoppedEvent() { return stopped_; }

  // The file "debug.dat" keeps how much each driver logs (its debug level), and which devices have their
  // process data logged.
  /// Reads "debug.dat", and sets the drivers and their devices accordingly.
  void LoadDebugFlags();
  /// Puts the present settings of the drivers and their devices into `debugFlags_`, and writes these bytes
  /// into "debug.dat".
  void SaveDebugFlags();

  // Settings of the machine's configuration, to be made before Start.
  /// A cycle that takes more ms than this, with the wait at its beginning, counts as an overrun. 0 stands for
  /// 10 ms.
  plat::Shared<int> overrunThreshold = 0;
  /// A code for how often the cycle runs. 0: every 1 ms, and at once when new data has arrived. 1: every 5
  /// ms. 2 to 5: every 1 to 4 ms.
  plat::Shared<int> cyclePeriod = 0;

  /// Figures of the cycle for the monitors. Times are in ticks (see platform/clock.h) unless said. Figures
  /// named "Window", percentages and `averagePeriod` are those of the last statistics window. The first
  /// window lasts ten seconds, and all others last one second.
  struct Statistics {
    /// `cycles` counts since the last start of the cycle, and the other three since the program's start.
    /// `overruns` counts the cycles that took longer than `overrunThreshold`. `sleepOverruns` counts those
    /// overruns in which the wait at the cycle's beginning alone was longer than `overrunThreshold`.
    /// `eventWakeups` counts the cycles that new data has begun.
    plat::Shared<std::uint32_t> cycles = 0, overruns = 0, sleepOverruns = 0, eventWakeups = 0;
    plat::Shared<std::uint32_t> overrunPercent = 0, eventWakeupPercent = 0;
    // The maxima are the highest values since the program's start, or since the operator last reset them.
    plat::Shared<std::int64_t> lastCycle = 0, maxCycle = 0;
    plat::Shared<float> averagePeriod = 0, maxAveragePeriod = 0;  ///< ms
    // Transfers of single objects, such as a device's settings: writes (tx) and reads (rx).
    plat::Shared<std::uint32_t> txSdoTotal = 0, txSdoBytes = 0, txSdoWindow = 0;
    plat::Shared<std::uint32_t> rxSdoTotal = 0, rxSdoBytes = 0, rxSdoWindow = 0;
    /// Messages with process data: sent, received, dropped because the device was not connected, and taken
    /// from a soft PLC. The sent messages include the dropped ones.
    plat::Shared<std::uint32_t> txPdoWindow = 0, rxPdoWindow = 0, offlineTxWindow = 0, plcInputWindow = 0;
    /// The sent and received messages of each driver's device, in the last window. The index is that of
    /// GetDriver. The last place stays unused.
    std::array<plat::Shared<std::uint32_t>, maxDrivers + 1> driverTxPdo{}, driverRxPdo{};
  };
  Statistics statistics;

 private:
  friend class TWFcycle;
  /// Registers the texts of bus errors and of failed initialisations.
  static void RegisterBusErrors();
  /// Connects the buses. Connects them anew whenever a device asks for that, as after an update of its
  /// firmware. Returns false when a bus or a device has failed, which is reported, or when the program is
  /// about to end.
  [[nodiscard]] bool ConnectBuses();
  /// Makes the cycle from the drivers and tasks that were added. With Pace::ownThread also starts the thread
  /// that runs the cycle. With Pace::stepped the cycle waits for Step.
  void StartCycle(Pace pace);
  /// Does what is left to do after the last cycle: unloads the drivers, and sends their last outputs.
  void EndCycle();
  /// Empties the tables of drivers and tasks. Ends all waits for the drivers' axes, and then has each driver
  /// give its device the last orders.
  void UnloadDrivers();

  plat::Shared<bool> running_ = false;
  plat::Event stopped_{plat::Event::Reset::manual, true};
  plat::Thread thread_;
  std::shared_ptr<TWFcycle> stepped_;  ///< the cycle that Step runs; null when there is none
  plat::Shared<int> logChannel_ = 0;   ///< the channel "A.Loop"

  mutable plat::Mutex mutex_;  ///< guards the tables and the debug flags; the cycle works on copies
  std::vector<TWFdrvPtr> drivers_;
  std::vector<CyclicTask> tasks_;

  /// The content of "debug.dat", with a byte for each node of the CAN lines 0 to 2. Bits 0 to 2 hold the
  /// driver's debug level. Bit 4 is set when the process data that the device gets are logged, and bit 5
  /// when the process data that the device sends are logged.
  static constexpr std::size_t debugLines = 3, debugNodes = 128;
  std::array<std::uint8_t, debugLines * debugNodes> debugFlags_{};
  /// Returns the device's byte in `debugFlags_`, or null when the device's line or node has none.
  [[nodiscard]] std::uint8_t* DebugFlagsOf(const ACC_DEV& device);
};

/// The automation manager. Null before it is made, and after its end.
extern TWFauto* TheAutomation;

// Errors. Any thread may call these functions.
/// Reports an error that belongs to no driver, such as that of a bus or a task.
void TWFauto_ReportBusError(int code, int sub1, int sub2, int sub3, std::string_view text);
/// Raises an error of a driver, or of its axis `axis` if that is not errorNoAxis. `text` completes the text
/// that is registered for the error. The result is always true, and has no meaning.
bool TWFauto_RaiseDriverError(const TWFerrorUnit& driver, int axis, int code, int sub1, int sub2, int sub3,
                              std::string_view text);
/// Calls TWFauto::SetProgressText of the automation manager, if there is one.
void TWFauto_SetProgressText(std::string_view text);
/// Registers the texts of the errors of TWFdriverError that are the same for all drivers. The core calls this
/// function through the hook `Upward.registerDriverErrors`.
void TWFauto_RegisterDriverErrors();
