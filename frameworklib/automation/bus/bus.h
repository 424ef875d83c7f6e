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
  /// Returns true when the interface board by which the program reaches this address can't be opened. Only
  /// the CANopen interface is such a board. The call may take some seconds, because the program tries to open
  /// the board several times.
  [[nodiscard]] bool ProbeBoard(std::string_view address);

  /// Connects every bus that has a device, and then asks the devices for all their inputs. While a bus
  /// connects, the drivers initialise its devices. Only the drivers of the soft PLC's devices do that later,
  /// because they need the cycle for it. Returns false when the connect has failed. The pending error mostly
  /// tells why. No error is pending when a driver has reported the reason itself, or when `stopRequest` is
  /// set.
  bool Connect(Progress progress);
  /// Asks every device for all its inputs. Connect does so by itself.
  void RequestAllPDOs();
  /// Copies the process data that have arrived to where the drivers read them. Returns false when a bus error
  /// is pending. Cycle thread.
  bool ReceivePDOs();
  /// Sends all outputs that have changed. Returns false when an output could not be sent or a bus error is
  /// pending. Called in each cycle, and once more after the last cycle. When the cycle stands still while the
  /// program ends, another thread calls this to switch the outputs off.
  bool TransmitPDOs();
  /// Disconnects all buses. The devices stay, so Connect may follow.
  void Disconnect();
  /// Forgets all devices. A driver that still holds its device finds the device not connected.
  void Free();
  /// Waits until 3 s have passed since the last disconnect, or until `stopRequest` is set. Connect does so by
  /// itself. To be called before another program, such as the flash tool, connects to the CAN interface.
  void WaitReconnectDelay();

  // The pending error is the one that the cycle reports next. Some errors end the automation cycle: once such
  // an error is reported, no further cycle runs. Any thread may call these functions.
  /// Makes an error the pending one. While another error is pending, the new error is dropped. There is one
  /// exception: when the new error ends the cycle and the pending one does not, the new error waits, and
  /// becomes pending when the other is cleared. Only one error can wait. Returns false when the error was
  /// dropped.
  bool SetError(Kind kind, int code, int sub1 = 0, int sub2 = 0, int sub3 = 0, std::string_view text = {});
  /// Returns the pending error. Its code is 0 when no error is pending.
  [[nodiscard]] ACC_ERROR PendingError() const;
  /// Clears the pending error and returns true. An error that ends the cycle stays pending, and the function
  /// returns false. `pending` gets the error that was pending before.
  bool ClearError(ACC_ERROR* pending = nullptr);
  /// Clears the pending error if it has this code and names this node in `sub2`. A caller does so when it
  /// goes on in spite of the failure, or reports the failure in better words itself.
  void DropError(int code, int node);

  /// Returns all devices. For the cycle's thread, and for the threads that connect the buses or receive data,
  /// because the list changes only while none of these threads runs.
  [[nodiscard]] const std::vector<ACC_DEVptr>& Devices() const { return devices_; }
  /// Returns the devices that a bus of this type has to connect. Leaves out a device whose driver has been
  /// destroyed. Returns none when the program runs without buses ("-debug_auto").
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
  /// Tells which nodes are expected on a line of the gateway, in their order along the line. The gateway
  /// looks for these nodes when it is connected, and logs the line in this order. A 0 marks the gateway's own
  /// place on the line.
  void SetGatewayNodes(int gateway, int line, std::vector<int> nodes);
  [[nodiscard]] const std::vector<int>& GatewayNodes(int gateway, int line) const;
  [[nodiscard]] std::string GatewayName(int gateway) const;
  /// Returns the link to a gateway, which the gateway's first device has made; null when no device is behind
  /// this gateway. Any thread.
  [[nodiscard]] std::shared_ptr<IOB204_GATEWAY> Gateway(int gateway) const;
  /// Returns the links to all gateways that have devices, in the order of their numbers.
  [[nodiscard]] std::vector<std::shared_ptr<IOB204_GATEWAY>> Gateways() const;
  /// Shows the operator this text, by the `progress` that Connect was given.
  void ShowProgress(std::string_view text) const;

  // Settings, which drivers and the machine's configuration change before the first connect.
  /// How many attempts a connect makes to reach a gateway. To reach a soft PLC it makes one attempt more.
  int gatewayAttempts = 10;
  /// The bit rate of the gateways' CAN lines: 1 stands for 125 kbit/s, 2 for 250, 3 for 500 and 4 for 1000. 0
  /// becomes 3.
  int bitrateCode = 0;
  /// The bit rate of the CANopen interface, with the codes of `bitrateCode`. 0 also stands for 500 kbit/s.
  int ixxatBitrateCode = 0;
  /// The time in ms after which a node is asked again whether it lives (node guarding). 0 becomes 500.
  int guardTime = 0;
  /// The number of such questions in a row that may stay unanswered before the node counts as lost. 0
  /// becomes 4.
  int lifeTimeFactor = 0;
  /// Makes the CANopen interface leave its nodes running when it disconnects. Otherwise it stops and resets
  /// them.
  bool keepNodes = false;
  /// Set when the operator chooses "Recovery" in an error's box. From then on a connect of a gateway renews
  /// the firmware of an expected node that does not answer, if there is a package for the node's board. The
  /// first such attempt sets this back to false.
  plat::Shared<bool> recovery = false;

  /// The firmware packages that boards have taken or refused since the program began, each noted together
  /// with its board. A working board does not get such a package again. For the thread that connects.
  std::set<std::string> triedFirmware;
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
    /// that have changed while their device was not connected. These outputs also count as sent.
    plat::Shared<std::uint32_t> rxMessages = 0, txMessages = 0, plcInputs = 0, offlineOutputs = 0;
    /// How long a bus's thread has worked on its last packet, and how long the last TransmitPDOs took.
    plat::Shared<std::int64_t> packetTime = 0, transmitTime = 0;
    // The objects that were read and written since the present cycle began, with their bytes and the time
    // that this took.
    plat::Shared<std::uint32_t> sdoReads = 0, sdoReadBytes = 0, sdoWrites = 0, sdoWriteBytes = 0;
    plat::Shared<std::int64_t> sdoReadTime = 0, sdoWriteTime = 0;
  };
  Counters counters;
  /// Sets the counters that begin with `sdo` to 0. Called at the beginning of each cycle.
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
    Pending fatal;  ///< an error that ends the cycle, and waits behind a `first` that does not end it
  };
  /// Removes the pending error. The error that waits behind it, if any, becomes the pending one.
  void ForgetFirst(Errors& errors);

  std::vector<ACC_DEVptr> devices_;
  unsigned busFlags_ = busNone;        ///< the bus types of all devices
  std::array<ACC_DEV*, 128> nodes_{};  ///< the devices on the CANopen interface, by their node's number
  ACC_DEVptr refused_;                 ///< the first device whose address was refused. It makes Connect fail.
  Progress progress_;
  plat::Shared<int> logChannel_ = 0;
  plat::Shared<std::int64_t> lastDisconnect_ = 0;  ///< on plat::ticks(); 0: never

  plat::Guarded<Errors> errors_;
  plat::Shared<bool> hasError_ = false;  ///< an error is pending. The cycle reads this without the lock.
  /// True once the CANopen interface has reported an error after which all buses are disconnected, until the
  /// next connect begins. When the error comes during a connect, this makes the connect fail.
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
