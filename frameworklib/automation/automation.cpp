#include "frameworklib/automation/automation.h"

#include <algorithm>
#include <utility>

#include "frameworklib/automation/cycle.h"
#include "frameworklib/core/app.h"
#include "frameworklib/core/data_files.h"
#include "frameworklib/core/log/logger.h"
#include "frameworklib/core/upward.h"
#include "frameworklib/core/write_filter.h"
#include "platform/clock.h"
#include "platform/files/files.h"

TWFauto* TheAutomation = nullptr;

namespace {

constexpr const char* debugFile = "debug.dat";
constexpr std::uint8_t defaultDebugFlags = 2;  ///< debug level 2, and no data in the log
// The parts of each byte in "debug.dat": the driver's debug level, and whether the data that its device gets
// (Tx) and sends (Rx) are logged.
constexpr std::uint8_t debugLevelBits = 0x07, debugLogTx = 0x10, debugLogRx = 0x20;
/// Only the first 64 drivers have their debug flags loaded and saved. No machine has more drivers than that.
constexpr std::size_t debugDrivers = 64;

}  // namespace

TWFauto::TWFauto() {
  TheAutomation = this;
}

TWFauto::~TWFauto() {
  Stop();
  TheAutomation = nullptr;
}

TWFdrvPtr TWFauto::AddDriver(TWFdrvPtr driver) {
  driver->logChannel = TWFlogger::RegisterChannel(driver->Name());
  if (driver->device != nullptr) driver->device->logChannel = driver->logChannel.load();
  {
    const std::scoped_lock lock(mutex_);
    if (drivers_.size() < maxDrivers) {
      drivers_.push_back(driver);
      return driver;
    }
  }
  TWFlogger::Printf(logChannel_, "no room for driver %s", driver->Name().c_str());
  return driver;
}

void TWFauto::AddTask(Task task, void* argument) {
  {
    const std::scoped_lock lock(mutex_);
    if (std::ranges::find(tasks_, CyclicTask{task, argument}) != tasks_.end()) return;
    if (tasks_.size() < maxTasks) return tasks_.push_back({task, argument});
  }
  TWFlogger::Printf(logChannel_, "no room for another task");
}

TWFdrvPtr TWFauto::GetDriver(int index) const {
  const std::scoped_lock lock(mutex_);
  return index >= 0 && static_cast<std::size_t>(index) < drivers_.size() ? drivers_[index] : nullptr;
}

std::vector<TWFdrvPtr> TWFauto::Drivers() const {
  const std::scoped_lock lock(mutex_);
  return drivers_;
}

bool TWFauto::Start(Pace pace) {
  logChannel_ = TWFlogger::RegisterChannel("A.Loop");
  LoadDebugFlags();
  RegisterBusErrors();

  // This is a copy of the table, because the cycle empties the table when an error ends it during the start.
  const std::vector<TWFdrvPtr> drivers = Drivers();
  if (TheApp->noAutomation) {
    // With "-no_auto" no cycle runs, so a request to an axis would never end and would keep the axis busy.
    // After LeaveCycle the drivers take no requests.
    for (const TWFdrvPtr& driver : drivers) driver->LeaveCycle();
  } else {
    // With "-debug_auto" the cycle runs without any bus.
    if (!TheApp->debugAutomation && !ConnectBuses()) {
      Stop();
      return false;
    }
    StartCycle(pace);
  }

  bool needsRestart = false;
  for (const TWFdrvPtr& driver : drivers) {
    // The panel and the web pages list the versions that the drivers have read while their buses connected.
    if (const std::string version = driver->version.get(); !version.empty()) {
      TheApp->SetVersion(driver->Name(), version);
    }
    // Drivers behind a soft PLC are initialised here, because they need the running cycle for that. All other
    // drivers were initialised while their buses connected.
    if (TheApp->noAutomation || TheApp->debugAutomation) continue;
    if (driver->device == nullptr || driver->device->busType != busSoftPlc) continue;
    const int result = driver->InitDevice();
    if (result == initReady) continue;
    // SetInitError raises the error that the result stands for. initRestartProgram stands for no error and
    // does not end the start. Instead the operator is asked below to switch the machine off and on.
    driver->device->SetInitError(result);
    if (result != initRestartProgram) {
      Stop();
      return false;
    }
    needsRestart = true;
  }
  if (needsRestart) TWFapp::PostPanelUpdate(TWFpanelPost::askForRestart, /*ignored=*/1);
  return true;
}

bool TWFauto::ConnectBuses() {
  while (!TheBus.Connect(TWFauto_SetProgressText)) {
    const ACC_ERROR error = TheBus.PendingError();
    if (error.code != accRestartRequired) {
      // When no error is pending, there is nothing left to report: either the driver whose device has failed
      // has already reported it, or the program is about to end.
      if (error.code != 0) {
        TWFauto_ReportBusError(error.code, error.sub1, error.sub2, error.sub3, error.text);
      }
      return false;
    }
    TWFlogger::Printf(logChannel_, "Acc.Connect: restart required...");
    TheBus.Disconnect();
  }
  return true;
}

void TWFauto::StartCycle(Pace pace) {
  // TheBus.Connect ends by asking all devices for their inputs. They get half a second to send them.
  plat::sleep_ms(500);
  std::shared_ptr<TWFcycle> cycle;
  {
    const std::scoped_lock lock(mutex_);
    cycle = std::make_shared<TWFcycle>(*this, drivers_, tasks_);
  }
  // From now on a thread can wait for an axis. Without a cycle such a wait fails at once.
  for (const TWFdrvPtr& driver : Drivers()) driver->EnterCycle();
  running_ = true;
  stopped_.reset();
  if (pace == Pace::stepped) {
    stepped_ = std::move(cycle);
    return;
  }
  thread_ = plat::Thread("automation", plat::Priority::highest, [this, cycle = std::move(cycle)] {
    cycle->Run();
    EndCycle();
  });
}

bool TWFauto::Step() {
  if (stepped_ == nullptr) return false;
  if (running_ && stepped_->Step()) return true;
  stepped_ = nullptr;
  EndCycle();
  return false;
}

void TWFauto::EndCycle() {
  running_ = false;
  // UnloadDrivers lets go whoever waits for an axis. `stopped_` is set before, so the waiting thread can then
  // see that the cycle has ended.
  stopped_.set();
  UnloadDrivers();
  // What the drivers set while they were unloaded has to reach the devices. Some buses send it on a thread of
  // their own, which gets time for that.
  TheBus.TransmitPDOs();
  plat::sleep_ms(100);
  // After a bus error all buses are disconnected at once. Otherwise a gateway that has lost one node would
  // keep the motors, pumps and heaters of its other nodes going. After any other end Stop disconnects them.
  if (TheBus.PendingError().code != 0) TheBus.Disconnect();
  TWFlogger::Printf(logChannel_, "Automation loop exit OK");
}

void TWFauto::Stop() {
  running_ = false;
  if (thread_.joinable()) thread_.join();
  // A cycle with a thread of its own has called EndCycle there. A stepped cycle that still runs is ended
  // here.
  if (std::exchange(stepped_, nullptr) != nullptr) EndCycle();
  // When the start has failed before the cycle, the drivers are still in their table. A cycle has unloaded
  // them at its end.
  UnloadDrivers();
  TheBus.Disconnect();
  // The drivers are forgotten by now. Free makes the buses forget their devices, too.
  TheBus.Free();
}

void TWFauto::UnloadDrivers() {
  std::vector<TWFdrvPtr> drivers;
  {
    const std::scoped_lock lock(mutex_);
    drivers.swap(drivers_);
    tasks_.clear();
  }
  // All waits for axes end before the first driver is unloaded. So no wait is held up by an Unload that takes
  // time.
  for (const TWFdrvPtr& driver : drivers) driver->LeaveCycle();
  for (const TWFdrvPtr& driver : drivers) driver->Unload();
}

std::uint8_t* TWFauto::DebugFlagsOf(const ACC_DEV& device) {
  const std::size_t line = device.line, node = device.node;
  return line < debugLines && node < debugNodes ? &debugFlags_[line * debugNodes + node] : nullptr;
}

void TWFauto::LoadDebugFlags() {
  const auto files = LockDataFiles();
  const auto saved = plat::read_file(debugFile);
  const std::scoped_lock lock(mutex_);
  // When the file is missing or too short, the bytes that it lacks get the default.
  debugFlags_.fill(defaultDebugFlags);
  if (saved) std::ranges::copy(saved->substr(0, debugFlags_.size()), debugFlags_.begin());

  // The byte of a device also holds the debug level of its driver. A device on CAN line 3, or with a node
  // above 127, would have no byte. The device and its driver would then keep their settings. No machine has
  // more than 64 drivers (`debugDrivers`), so the loop reaches all of them.
  for (std::size_t i = 0; i < std::min(drivers_.size(), debugDrivers); ++i) {
    TWFdrv& driver = *drivers_[i];
    const std::uint8_t* const flags = driver.device != nullptr ? DebugFlagsOf(*driver.device) : nullptr;
    if (flags == nullptr) continue;
    driver.debugLevel = *flags & debugLevelBits;
    driver.device->logTx = (*flags & debugLogTx) != 0;
    driver.device->logRx = (*flags & debugLogRx) != 0;
  }
}

void TWFauto::SaveDebugFlags() {
  const auto files = LockDataFiles();
  std::string content;
  {
    const std::scoped_lock lock(mutex_);
    // No machine has more than 64 drivers (`debugDrivers`), so the loop reaches all of them.
    for (std::size_t i = 0; i < std::min(drivers_.size(), debugDrivers); ++i) {
      const TWFdrv& driver = *drivers_[i];
      std::uint8_t* const flags = driver.device != nullptr ? DebugFlagsOf(*driver.device) : nullptr;
      if (flags == nullptr) continue;
      // Bits that have no meaning here stay as they were in the file.
      const int others = *flags & ~(debugLevelBits | debugLogTx | debugLogRx);
      *flags = static_cast<std::uint8_t>(others | (driver.debugLevel & debugLevelBits) |
                                         (driver.device->logTx ? debugLogTx : 0) |
                                         (driver.device->logRx ? debugLogRx : 0));
    }
    content.assign(debugFlags_.begin(), debugFlags_.end());
  }
  if (!WriteFilter_ReplaceFile(debugFile, content)) {
    TWFlogger::Printf(logChannel_, "%s could not be written", debugFile);
  }
}

void TWFauto_SetProgressText(std::string_view text) {
  if (TheAutomation != nullptr) TheAutomation->SetProgressText(text);
}
