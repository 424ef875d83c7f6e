#include "frameworklib/automation/cycle.h"

#include <algorithm>
#include <utility>

#include "frameworklib/core/log/logger.h"
#include "frameworklib/core/mandate.h"
#include "platform/clock.h"

namespace {

// The lengths of the statistics windows, in ticks.
constexpr std::int64_t firstWindow = 10 * plat::ticks_per_second;
constexpr std::int64_t laterWindow = plat::ticks_per_second;

[[nodiscard]] double Ms(std::int64_t ticks) {
  return static_cast<double>(ticks) / plat::ticks_per_ms;
}
[[nodiscard]] int WholeMs(std::int64_t ticks) {
  return static_cast<int>(ticks / plat::ticks_per_ms);
}

thread_local bool isInCycle = false;  ///< this thread is running a cycle just now

/// Marks its thread as running a cycle, and gives it a mandate for the motions that tasks begin without being
/// asked. It lives for a single cycle, because a stepped cycle shares its thread with other work, and because
/// each cycle takes a new mandate.
struct CycleMark {
  CycleMark() { isInCycle = true; }
  ~CycleMark() { isInCycle = false; }

  const TWFmandate::Scope scope{TWFmandate()};
};

}  // namespace

bool TWFauto::OnCycleThread() {
  return isInCycle;
}

TWFcycle::TWFcycle(TWFauto& automation, std::vector<TWFdrvPtr> drivers,
                   std::vector<TWFauto::CyclicTask> tasks)
    : automation_(automation),
      statistics_(automation.statistics),
      drivers_(std::move(drivers)),
      tasks_(std::move(tasks)),
      timer_(Period(automation.cyclePeriod)),
      wakesOnData_(automation.cyclePeriod == 0),
      windowLength_(firstWindow) {
  window_.driverTx.resize(drivers_.size());
  window_.driverRx.resize(drivers_.size());
  // A cycle that takes more ms than this threshold counts as an overrun. 0 stands for 10 ms.
  if (automation_.overrunThreshold == 0) automation_.overrunThreshold = 10;
  // Only the number of cycles begins anew with each start. All other figures keep their values.
  statistics_.cycles = 0;
  // Some figures are computed for one window of time after the other. The first window begins now.
  BeginWindow(plat::ticks());
}

long TWFcycle::Period(int setting) {
  constexpr long usPerMs = 1000;
  if (setting == 0) return 1 * usPerMs;
  return (setting >= 2 && setting <= 5 ? setting - 1 : 5) * usPerMs;
}

void TWFcycle::Run() {
  while (automation_.running_) {
    Times times;
    if (!RunOnce(times)) return;
    CountCycle(times);
  }
}

bool TWFcycle::Step() {
  Times times;
  BeginCycle(times);
  if (!Work(times)) return false;
  CountCycle(times);
  return true;
}

bool TWFcycle::RunOnce(Times& times) {
  BeginCycle(times);
  // wait_any returns 0 when the timer has ended the wait, and 1 when `pdoEvent` has. When both are ready it
  // returns 0. So 1 means that new data has begun the cycle early.
  constexpr std::size_t byNewData = 1;
  if (!wakesOnData_) {
    timer_.wait();
  } else if (plat::wait_any({&timer_, &TheBus.pdoEvent}) == byNewData) {
    statistics_.eventWakeups.fetch_add(1);
  }
  return Work(times);
}

void TWFcycle::BeginCycle(Times& times) {
  times.begin = plat::ticks();
  TheBus.ClearCycleCounters();
  statistics_.cycles.fetch_add(1);
}

bool TWFcycle::Work(Times& times) {
  // Until this function returns, the calling thread counts as the cycle's thread (see OnCycleThread), and has
  // a mandate for the motions that tasks begin.
  const CycleMark mark;
  times.woken = plat::ticks();
  // ReportPendingError returns false only for an error that ends the cycle, such as the loss of a gateway or
  // of a CAN bus (see ACC_BUS::SetError). After other bus errors, such as the loss of a Modbus PLC, the cycle
  // goes on.
  if (!TheBus.ReceivePDOs() && !ReportPendingError()) return false;
  times.received = plat::ticks();
  RunDrivers(times);
  if (!TheBus.TransmitPDOs() && !ReportPendingError()) return false;
  times.sent = plat::ticks();
  return true;
}

void TWFcycle::RunDrivers(Times& times) {
  // Each step is taken for all drivers before the next one, so every driver works with the present status of
  // the others. CopyAxisOutputs passes on the commands that variables give to the axes. It comes before
  // Process, which carries these commands out. The tasks may change variables that are bound to outputs, so
  // CopyOutputs comes after the tasks.
  for (const TWFdrvPtr& driver : drivers_) driver->ReadProcessData();
  for (const TWFdrvPtr& driver : drivers_) driver->CopyInputs();
  for (const TWFdrvPtr& driver : drivers_) driver->CopyAxisOutputs();
  for (const TWFdrvPtr& driver : drivers_) driver->Process();
  times.processed = plat::ticks();

  // The first cycles run without the tasks, because the tasks act on the devices' inputs, and the first
  // inputs need time to arrive.
  if (warmUp_ > 0) {
    --warmUp_;
  } else {
    for (const auto& task : tasks_) task();
  }
  for (const TWFdrvPtr& driver : drivers_) driver->CopyOutputs();
  for (const TWFdrvPtr& driver : drivers_) driver->WriteProcessData();
  times.written = plat::ticks();
}

bool TWFcycle::ReportPendingError() {
  ACC_ERROR error;
  const bool goesOn = TheBus.ClearError(&error);
  // TransmitPDOs also fails when a device could not send its data but left no error, for example because it
  // has already reported the trouble.
  if (error.code != 0) {
    TWFauto_ReportBusError(error.code, error.sub1, error.sub2, error.sub3, error.text);
  }
  return goesOn;
}

void TWFcycle::CountCycle(const Times& times) {
  // The settings and values of devices (objects) are read and written one by one. The `sdo...` counters hold
  // only what was transferred since this cycle began, so they are added to the totals here.
  const auto& sdo = TheBus.counters;
  const std::int64_t duration = times.sent - times.begin;  // with the wait for the timer or for new data
  statistics_.lastCycle = duration;
  statistics_.maxCycle = std::max<std::int64_t>(statistics_.maxCycle, duration);
  statistics_.txSdoTotal.fetch_add(sdo.sdoWrites);
  statistics_.txSdoBytes.fetch_add(sdo.sdoWriteBytes);
  statistics_.rxSdoTotal.fetch_add(sdo.sdoReads);
  statistics_.rxSdoBytes.fetch_add(sdo.sdoReadBytes);

  // Some figures are computed for one window of time after the other. The first window lasts 10 s, and each
  // later one lasts 1 s.
  if (times.sent - window_.begin > windowLength_) {
    CloseWindow(times.sent);
    BeginWindow(times.sent);
    windowLength_ = laterWindow;
  }

  // `duration` includes the wait at the cycle's beginning, which is normally shorter than the threshold. When
  // the wait alone was longer, the cycle counts both as an overrun and as a sleep overrun.
  const std::int64_t threshold = automation_.overrunThreshold * plat::ticks_per_ms;
  if (duration <= threshold) return;
  statistics_.overruns.fetch_add(1);
  if (times.woken - times.begin > threshold) statistics_.sleepOverruns.fetch_add(1);
  // A driver that reads or writes an object in the cycle waits for the device's answer, which makes the cycle
  // longer. The log tells only of cycles that were too long even without the time of all transfers.
  if (duration - sdo.sdoReadTime - sdo.sdoWriteTime > threshold) LogOverrun(times);
}

void TWFcycle::CloseWindow(std::int64_t now) {
  // `window_` holds the counters as they were when the window began. So each difference is what was counted
  // in the window.
  const std::uint32_t cycles = std::max(1u, statistics_.cycles - window_.cycles);
  statistics_.overrunPercent = (statistics_.overruns - window_.overruns) * 100 / cycles;
  statistics_.eventWakeupPercent = (statistics_.eventWakeups - window_.eventWakeups) * 100 / cycles;
  statistics_.averagePeriod = static_cast<float>(Ms(now - window_.begin) / cycles);
  statistics_.maxAveragePeriod = std::max<float>(statistics_.maxAveragePeriod, statistics_.averagePeriod);
  statistics_.txSdoWindow = statistics_.txSdoTotal - window_.sdoWrites;
  statistics_.rxSdoWindow = statistics_.rxSdoTotal - window_.sdoReads;
  statistics_.txPdoWindow = TheBus.counters.txMessages - window_.txMessages;
  statistics_.rxPdoWindow = TheBus.counters.rxMessages - window_.rxMessages;
  statistics_.offlineTxWindow = TheBus.counters.offlineOutputs - window_.offlineOutputs;
  statistics_.plcInputWindow = TheBus.counters.plcInputs - window_.plcInputs;
  for (std::size_t i = 0; i < drivers_.size(); ++i) {
    const ACC_DEV* const device = drivers_[i]->device.get();
    if (device == nullptr) continue;
    statistics_.driverTxPdo[i] = device->txMessages - window_.driverTx[i];
    statistics_.driverRxPdo[i] = device->rxMessages - window_.driverRx[i];
  }
}

void TWFcycle::BeginWindow(std::int64_t now) {
  window_.begin = now;
  window_.cycles = statistics_.cycles;
  window_.overruns = statistics_.overruns;
  window_.eventWakeups = statistics_.eventWakeups;
  window_.sdoWrites = statistics_.txSdoTotal;
  window_.sdoReads = statistics_.rxSdoTotal;
  window_.txMessages = TheBus.counters.txMessages;
  window_.rxMessages = TheBus.counters.rxMessages;
  window_.offlineOutputs = TheBus.counters.offlineOutputs;
  window_.plcInputs = TheBus.counters.plcInputs;
  for (std::size_t i = 0; i < drivers_.size(); ++i) {
    const ACC_DEV* const device = drivers_[i]->device.get();
    if (device == nullptr) continue;
    window_.driverTx[i] = device->txMessages;
    window_.driverRx[i] = device->rxMessages;
  }
}

void TWFcycle::LogOverrun(const Times& times) const {
  // In the first line "SC" counts the cycles that took too long, and "FL" those that new data has begun
  // early.
  const int channel = automation_.logChannel_;
  const auto& sdo = TheBus.counters;
  TWFlogger::Printf(channel, "Cycle Abs:%dms, MxAbs:%dms, Avg:%.1fms, MxAvg:%.1fms, SC:%d FL:%d",
                    WholeMs(statistics_.lastCycle), WholeMs(statistics_.maxCycle),
                    static_cast<double>(statistics_.averagePeriod),
                    static_cast<double>(statistics_.maxAveragePeriod), static_cast<int>(statistics_.overruns),
                    static_cast<int>(statistics_.eventWakeups));
  if (sdo.sdoReads != 0 || sdo.sdoWrites != 0) {
    TWFlogger::Printf(channel, "TxSdo: %d=%dms, RxSdo: %d=%dms", static_cast<int>(sdo.sdoWrites),
                      WholeMs(sdo.sdoWriteTime), static_cast<int>(sdo.sdoReads), WholeMs(sdo.sdoReadTime));
  }
  // The last line has the time of each step in ms: the wait, taking the devices' data, running the drivers,
  // running the tasks and copying the outputs, and sending.
  TWFlogger::Printf(channel, "Slp: %.3f Rcv: %.3f, Rd+Exc: %.3f, Fnc+Wr: %.3f, Send: %.3f",
                    Ms(times.woken - times.begin), Ms(times.received - times.woken),
                    Ms(times.processed - times.received), Ms(times.written - times.processed),
                    Ms(times.sent - times.written));
}
