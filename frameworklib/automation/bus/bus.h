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

/// An error of a bus, as it waits until the cycle reports it.
struct ACC_ERROR {
  int code = 0;                      ///< of ACC_ERRORCODE; 0: no error
  int sub1 = 0, sub2 = 0, sub3 = 0;  ///< details, whose meaning depends on the code
  std::string text;                  ///< what the message says besides the code's own text
};

/// The manager of all accessory buses, to which the machine's field devices are connected. It makes the
/// devices that the drivers ask for, connects the buses, moves the process data of all devices once in each
/// cycle, and keeps the error that the cycle has to report next. The buses are connected and freed only while
/// no cycle runs.
class ACC_BUS {
 public:
  /// Tells SetError which kind of bus reports an error. kindNone is for errors that no bus in particular
  /// reports, kindCanopen for the computer's own CAN bus. Only errors use these numbers; for all else the
  /// types of ACC_BUSTYPE stand for the buses.
  enum Kind { kindNone = 0, kindCanopen = 1, kindGateway = 2, kindModbus = 3, kindSoftPlc = 4 };
  /// Returns the kind with which errors of a bus of this type are reported.
  [[nodiscard]] static Kind KindOf(ACC_BUSTYPE type);
  /// Shows the operator what the start of the buses is just doing.
  using Progress = std::function<void(std::string_view text)>;

  explicit ACC_BUS(std::vector<ACC_BUSKIND> kinds = ACC_BusKinds());
  ~ACC_BUS();

  /// Makes the device at an address such as "tarn_iob:1->can0:8" or "virtual_can:can0:8", and returns it.
  /// When no bus takes the address, or there is no room for another device, the driver gets a device that
  /// never gets connected. Connect then fails.
  ACC_DEVptr CreateDevice(std::string_view name, std::string_view address, TWFdrv& driver);
  /// Returns true when the interface board that this address leads to is missing. May take some seconds,
  /// because the program tries to open the board several times.
  [[nodiscard]] bool ProbeBoard(std::string_view address);

  /// Connects every bus that has a device, and asks for all inputs. On the way the drivers initialise their
  /// devices, except those of the soft PLC, which need the cycle for it. Returns false when that failed. The
  /// pending error mostly tells why. There is none when a driver has reported the reason itself, or when
  /// `stopRequest` is set.
  bool Connect(Progress progress);
  /// Asks every device for all its inputs.
  void RequestAllPDOs();
  /// Takes the process data that have arrived into the drivers' images. Returns false when a bus error is
  /// pending. Cycle thread.
  bool ReceivePDOs();
  /// Sends all outputs that have changed. Returns false when that failed or a bus error is pending. Called by
  /// the cycle, and once more by whoever ends the cycle or stands in for a cycle that hangs.
  bool TransmitPDOs();
  /// Disconnects all buses. The devices stay, so Connect may follow.
  void Disconnect();
  /// Forgets all devices. A driver that still holds its device finds the device not connected.
  void Free();
  /// Waits until 3 s have passed since the last disconnect, or until `stopRequest` is set.
  void WaitReconnectDelay();

  // The pending error is the one that the cycle reports next. Any thread may call these functions.
  /// Makes an error the pending one. While another error is pending the new one is dropped, unless it ends
  /// the cycle and the pending one does not: then the new error waits, and becomes pending when the other is
  /// cleared. Returns false when the error was dropped.
  bool SetError(Kind kind, int code, int sub1 = 0, int sub2 = 0, int sub3 = 0, std::string_view text = {});
  [[nodiscard]] ACC_ERROR PendingError() const;
  /// Clears the pending error and returns true. An error that ends the cycle stays pending, and the function
  /// returns false. `pending` gets the error that was pending before.
  bool ClearError(ACC_ERROR* pending = nullptr);
  /// Clears the pending error if it has this code and names this node in `sub2`. For callers that go on after
  /// such a failure, or report the failure in better words.
  void DropError(int code, int node);

  /// All devices. For the threads that connect, cycle or receive, because the list changes only while none of
  /// them runs.
  [[nodiscard]] const std::vector<ACC_DEVptr>& Devices() const { return devices_; }
  /// Returns the devices that a bus of this type has to connect. These are online and have a driver.
  [[nodiscard]] std::vector<ACC_DEVptr> ActiveDevices(ACC_BUSTYPE type) const;
  /// Returns the device of a node on the CANopen interface; null when the node has no device.
  [[nodiscard]] ACC_DEV* Node(int node) const;
  /// Returns the device of a node on a CAN line of a gateway; null when the node has no device.
  [[nodiscard]] ACC_DEV* GatewayNode(int gateway, int line, int node) const;

  /// Returns the bus whose class is `Bus`, such as IOB204_BUS; null when there is none. Any thread.
  template <class Bus>
  [[nodiscard]] Bus* Find() const {
    for (const ACC_BUSKIND& kind : kinds_) {
      if (auto* const bus = dynamic_cast<Bus*>(kind.bus.get())) return bus;
    }
    return nullptr;
  }

  // Gateways have the numbers 1 to 32. Each leads to nodes on its CAN lines.
  static constexpr int maxGateways = 32;
  void SetGatewayName(int gateway, std::string_view name);
  /// Tells which nodes are expected on a line of the gateway, in their order along the line. A 0 stands for
  /// the gateway itself. The gateway looks for these nodes when it is connected.
  void SetGatewayNodes(int gateway, int line, std::vector<int> nodes);
  [[nodiscard]] const std::vector<int>& GatewayNodes(int gateway, int line) const;
  [[nodiscard]] std::string GatewayName(int gateway) const;
  /// Returns the link to a gateway, which the gateway's first device has made; null when no device is behind
  /// this gateway. Any thread.
  [[nodiscard]] std::shared_ptr<IOB204_GATEWAY> Gateway(int gateway) const;
  /// Returns the links to all gateways that have devices, in the order of their numbers.
  [[nodiscard]] std::vector<std::shared_ptr<IOB204_GATEWAY>> Gateways() const;
  /// Calls the `progress` that Connect was given.
  void ShowProgress(std::string_view text) const;

  // Settings, which drivers and the machine's configuration change before the first connect.
  /// How often a connect tries to reach a gateway. The soft PLC gets one attempt more.
  int gatewayAttempts = 10;
  /// The bit rate of the gateways' CAN lines: 1 stands for 125 kbit/s, 2 for 250, 3 for 500 and 4 for 1000. 0
  /// becomes 3.
  int bitrateCode = 0;
  int ixxatBitrateCode = 0;  ///< the bit rate of the CANopen interface, with the same codes
  /// The time in ms after which a node is asked again whether it lives (node guarding). 0 becomes 500.
  int guardTime = 0;
  /// The number of such questions in a row that may stay unanswered before the node counts as lost. 0
  /// becomes 4.
  int lifeTimeFactor = 0;
  /// Makes the CANopen interface leave its nodes running when it disconnects.
  bool keepNodes = false;
  /// Set when the operator chooses "Recovery" in an error's box. From then on a connect of a gateway renews
  /// the firmware of an expected node that does not answer, if there is a package for the node's board. The
  /// first such attempt sets this back to false.
  plat::Shared<bool> recovery = false;

  /// Firmware packages that an ordinary update does not send again, each with its board. The board has taken
  /// or refused the package since the program began. For the thread that connects.
  std::set<std::string> installedFirmware;
  /// The number of boards that are getting their firmware just now. A program that ends gives them time,
  /// because a board that is cut off would have no firmware left. Any thread.
  plat::Shared<int> firmwareUpdates = 0;

  /// Set when the program is about to end. Connect then waits for no board any more, and fails without an
  /// error.
  plat::Event stopRequest{plat::Event::Reset::manual};

  /// Set whenever new input data have arrived, so that the cycle can begin earlier. Also set by an error
  /// after which all buses are disconnected.
  plat::Event pdoEvent;

  /// Counters of all buses together, for the monitors. Times are in ticks (see platform/clock.h).
  struct Counters {
    /// Messages with process data that were received and sent, changed inputs of the soft PLC, and outputs
    /// that have changed while their device was not connected.
    plat::Shared<std::uint32_t> rxMessages = 0, txMessages = 0, plcInputs = 0, offlineOutputs = 0;
    /// How long a bus's thread has worked on its last packet, and how long the last TransmitPDOs took.
    plat::Shared<std::int64_t> packetTime = 0, transmitTime = 0;
    // The objects that were read and written since the present cycle began, with their bytes and the time
    // that this took.
    plat::Shared<std::uint32_t> sdoReads = 0, sdoReadBytes = 0, sdoWrites = 0, sdoWriteBytes = 0;
    plat::Shared<std::int64_t> sdoReadTime = 0, sdoWriteTime = 0;
  };
  Counters counters;
  /// Sets the counters of objects to 0. Called at the beginning of each cycle.
  void ClearCycleCounters();

  [[nodiscard]] int LogChannel() const { return logChannel_; }

 private:
  /// Makes the device for an address; null when no bus takes the address or there is no room.
  [[nodiscard]] ACC_DEVptr MakeDevice(std::string_view address);
  /// Returns true when at least one device is on this bus.
  [[nodiscard]] bool IsInUse(const ACC_BUSKIND& kind) const { return (busFlags_ & kind.type) != 0; }

  struct Pending : ACC_ERROR {
    bool endsCycle = false;
  };
  struct Errors {
    Pending first;  ///< the pending error
    Pending fatal;  ///< an error that ends the cycle and came while `first`, which does not, was pending
  };
  /// Removes the pending error. The error that waits behind it, if any, becomes the pending one.
  void ForgetFirst(Errors& errors);

  std::vector<ACC_DEVptr> devices_;
  unsigned busFlags_ = busNone;        ///< the bus types of all devices
  std::array<ACC_DEV*, 128> nodes_{};  ///< the devices on the CANopen interface, by their node's number
  ACC_DEVptr refused_;                 ///< the first device whose address was refused
  Progress progress_;
  plat::Shared<int> logChannel_ = 0;
  plat::Shared<std::int64_t> lastDisconnect_ = 0;  ///< on plat::ticks(); 0: never

  plat::Guarded<Errors> errors_;
  plat::Shared<bool> hasError_ = false;  ///< an error is pending. The cycle reads this without the lock.
  /// True once the CANopen interface has reported an error after which all buses are disconnected, until the
  /// next connect begins. A connect that is still under way then fails.
  plat::Shared<bool> areBusesLost_ = false;

  std::array<std::string, maxGateways + 1> gatewayNames_;
  std::map<std::pair<int, int>, std::vector<int>> gatewayNodes_;  ///< by gateway and line

  /// The last member, so that it is destroyed first: the buses' threads use all members above.
  const std::vector<ACC_BUSKIND> kinds_;
};

extern ACC_BUS TheBus;

/// Returns the number that follows `key` in a device's address, or 0 when no number follows. Returns nothing
/// when the address does not contain `key`.
[[nodiscard]] std::optional<int> ACC_NumberAfter(std::string_view address, std::string_view key);
