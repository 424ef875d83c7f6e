#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "frameworklib/automation/bus/bus_errors.h"
#include "frameworklib/automation/bus/device.h"
#include "frameworklib/automation/bus/fieldbus.h"
#include "platform/threads/mutex.h"
#include "platform/threads/shared.h"
#include "platform/threads/wait.h"

class IOB204_GATEWAY;

/// A bus error as the buses report it.
struct ACC_ERROR {
  int code = 0;  ///< 0: none
  int sub1 = 0, sub2 = 0, sub3 = 0;
  std::string text;
};

/// The manager of all accessory buses: makes the drivers' devices, connects the buses, moves their process
/// data once per automation cycle, and keeps the one pending bus error. Connecting and freeing happen while
/// no cycle runs.
class ACC_BUS {
 public:
  enum Kind { kindNone = 0, kindCanopen = 1, kindGateway = 2, kindModbus = 3, kindSoftPlc = 4 };
  [[nodiscard]] static Kind KindOf(ACC_BUSTYPE type);
  using Progress = std::function<void(std::string_view text)>;

  explicit ACC_BUS(std::vector<ACC_BUSKIND> kinds = ACC_BusKinds());
  ~ACC_BUS();

  /// The device for an address such as "tarn_iob:1->can0:8" or "virtual_can:can0:8". Where there is no such
  /// bus or no room, it is a device that is never connected and makes Connect fail.
  ACC_DEVptr CreateDevice(std::string_view name, std::string_view address, TWFdrv& driver);
  /// Whether the interface board that an address leads to is missing. Tries for some seconds.
  [[nodiscard]] bool ProbeBoard(std::string_view address);

  /// Connects every bus that has a device, initialises the drivers of its devices and asks for all inputs.
  /// False when that failed: mostly, but not always, with a pending error.
  bool Connect(Progress progress);
  /// Asks every device for all its inputs.
  void RequestAllPDOs();
  /// Cycle thread. False when a bus error is pending.
  bool ReceivePDOs();
  bool TransmitPDOs();
  void Disconnect();
  /// Forgets all devices. Drivers that still hold theirs find them not connected.
  void Free();
  /// Returns 3 s after the last disconnect.
  void WaitReconnectDelay();

  // The pending error, which the cycle reports. Any thread.
  /// The first error wins, but the first that ends the cycle waits behind it. False when the error was
  /// dropped.
  bool SetError(Kind kind, int code, int sub1 = 0, int sub2 = 0, int sub3 = 0, std::string_view text = {});
  [[nodiscard]] ACC_ERROR PendingError() const;
  /// False for an error that ends the cycle: it stays. `pending`: what was pending before.
  bool ClearError(ACC_ERROR* pending = nullptr);
  /// Takes back an error of a node that the caller reports in better words.
  void DropError(int code, int node);

  // For the threads that connect, cycle and receive: the devices change only while none of them runs.
  [[nodiscard]] const std::vector<ACC_DEVptr>& Devices() const { return devices_; }
  /// The devices that a bus has to connect: they are online and have a driver.
  [[nodiscard]] std::vector<ACC_DEVptr> ActiveDevices(ACC_BUSTYPE type) const;
  /// The device of a node on the CANopen interface; null when there is none.
  [[nodiscard]] ACC_DEV* Node(int node) const;
  /// The same behind a gateway.
  [[nodiscard]] ACC_DEV* GatewayNode(int gateway, int line, int node) const;

  /// The bus of that class; null when there is none. Any thread.
  template <class Bus>
  [[nodiscard]] Bus* Find() const {
    for (const ACC_BUSKIND& kind : kinds_) {
      if (auto* const bus = dynamic_cast<Bus*>(kind.bus.get())) return bus;
    }
    return nullptr;
  }

  // Gateways, 1 to 32.
  static constexpr int maxGateways = 32;
  void SetGatewayName(int gateway, std::string_view name);
  /// The nodes expected on a line, in their order on it; 0 stands for the gateway itself.
  void SetGatewayNodes(int gateway, int line, std::vector<int> nodes);
  [[nodiscard]] const std::vector<int>& GatewayNodes(int gateway, int line) const;
  [[nodiscard]] std::string GatewayName(int gateway) const;
  /// Made by its first device; null when no device named it. Any thread.
  [[nodiscard]] std::shared_ptr<IOB204_GATEWAY> Gateway(int gateway) const;
  /// All gateways, in the order of their numbers.
  [[nodiscard]] std::vector<std::shared_ptr<IOB204_GATEWAY>> Gateways() const;
  void ShowProgress(std::string_view text) const;

  // Settings of the machine's configuration, before the first connect. 0: the default.
  int gatewayAttempts = 10;
  int bitrateCode = 0;       ///< of the gateways' lines: 1 125, 2 250, 3 500, 4 1000 kbit/s
  int ixxatBitrateCode = 0;  ///< the same of the CANopen interface
  int guardTime = 0;         ///< ms; default 500
  int lifeTimeFactor = 0;    ///< default 4
  bool keepNodes = false;    ///< the CANopen interface leaves its nodes running when it disconnects
  /// The operator asked to bring the firmware of silent nodes back.
  plat::Shared<bool> recovery = false;

  /// Which board was given which package since the program began, whether it took it or not. The thread that
  /// connects.
  std::set<std::string> installedFirmware;
  /// How many boards are getting their firmware just now. Whoever cuts that off leaves a board without any.
  /// Any thread.
  plat::Shared<int> firmwareUpdates = 0;

  /// Set by whoever ends the program: Connect then waits for no board any more, and fails without an error.
  plat::Event stopRequest{plat::Event::Reset::manual};

  /// Set whenever new input data arrived.
  plat::Event pdoEvent;

  /// Counted by all buses; ticks where a time is meant.
  struct Counters {
    plat::Shared<std::uint32_t> rxMessages = 0, txMessages = 0, plcInputs = 0, offlineOutputs = 0;
    /// How long a bus's thread worked on its last packet, and how long the last TransmitPDOs took.
    plat::Shared<std::int64_t> packetTime = 0, transmitTime = 0;
    // Objects read and written since the cycle began.
    plat::Shared<std::uint32_t> sdoReads = 0, sdoReadBytes = 0, sdoWrites = 0, sdoWriteBytes = 0;
    plat::Shared<std::int64_t> sdoReadTime = 0, sdoWriteTime = 0;
  };
  Counters counters;
  void ClearCycleCounters();

  [[nodiscard]] int LogChannel() const { return logChannel_; }

 private:
  /// Null for an address that is refused.
  [[nodiscard]] ACC_DEVptr MakeDevice(std::string_view address);
  [[nodiscard]] bool IsInUse(const ACC_BUSKIND& kind) const { return (busFlags_ & kind.type) != 0; }

  struct Pending : ACC_ERROR {
    bool endsCycle = false;
  };
  struct Errors {
    Pending first;
    Pending fatal;  ///< came after `first` and ends the cycle
  };
  void ForgetFirst(Errors& errors);

  std::vector<ACC_DEVptr> devices_;
  unsigned busFlags_ = busNone;        ///< the bus types of all devices
  std::array<ACC_DEV*, 128> nodes_{};  ///< of the CANopen interface, by id
  ACC_DEVptr refused_;                 ///< the first device whose address was refused
  Progress progress_;
  plat::Shared<int> logChannel_ = 0;
  plat::Shared<std::int64_t> lastDisconnect_ = 0;  ///< on plat::ticks(); 0: never

  plat::Guarded<Errors> errors_;
  plat::Shared<bool> hasError_ = false;  ///< an error is pending; the cycle looks here without the lock
  /// Set when the CANopen interface reports what it cannot recover from, until the next connect. The cycle
  /// ends then, and disconnects the buses once its drivers have given their last orders.
  plat::Shared<bool> areBusesLost_ = false;

  std::array<std::string, maxGateways + 1> gatewayNames_;
  std::map<std::pair<int, int>, std::vector<int>> gatewayNodes_;  ///< by gateway and line

  /// The last member, and so the first to be destroyed: the buses' threads use all of the above.
  const std::vector<ACC_BUSKIND> kinds_;
};

extern ACC_BUS TheBus;

/// The number after `key` in a device's address, 0 when none follows; none without the key.
[[nodiscard]] std::optional<int> ACC_NumberAfter(std::string_view address, std::string_view key);
