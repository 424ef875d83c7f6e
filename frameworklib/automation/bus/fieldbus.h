#pragma once

#include <memory>
#include <string_view>
#include <vector>

#include "frameworklib/automation/bus/device.h"

/// The base of all kinds of accessory bus. The bus manager (ACC_BUS) makes one object of each kind before
/// `main` begins. So the object must not acquire anything, such as a socket or a thread, until it has a
/// device. The functions from Connect to Disconnect are called only while it has a device.
///
/// ACC_DEV does what is the same on all buses: see its functions Initialize, ReceivePDO, TakeOutput and
/// IsReachable.
class ACC_FIELDBUS {
 public:
  virtual ~ACC_FIELDBUS() = default;

  /// Makes the device at this address, with its bus type and its place on the bus. Returns null when the
  /// address names no such place or the bus has no room left. Called by the thread that builds the machine.
  [[nodiscard]] virtual ACC_DEVptr CreateDevice(std::string_view address) = 0;
  /// Returns true when the bus needs an interface board that is missing.
  [[nodiscard]] virtual bool IsBoardMissing() { return false; }

  /// Brings the bus up, and has the drivers initialise the devices that ACC_BUS::ActiveDevices returns. Only
  /// the soft PLC leaves that to TWFauto::Start, because its drivers need the cycle. Returns false when
  /// something failed. A bus error is then pending, unless a driver has reported the reason or
  /// ACC_BUS::stopRequest is set. A driver may disconnect all buses while it initialises its device, for
  /// example to give the device new firmware. Then this function returns false, too.
  [[nodiscard]] virtual bool Connect() = 0;

  /// Looks for new inputs, on a bus that has no thread for that. Called in each cycle before the devices take
  /// their inputs.
  virtual void Receive() {}
  /// Sends what the devices have handed to the bus, on a bus that collects it. Called in each cycle after
  /// ACC_DEV::TransmitPDOs of all devices.
  virtual void Transmit() {}

  // Shutdown and Disconnect are the two halves of a disconnect. Shutdown comes before the nodes are released,
  // so it can still stop them, and Disconnect closes the bus afterwards. Both must also work after a connect
  // that has failed or has never begun, and when they are called more than once. No thread of the bus itself
  // calls them.
  virtual void Shutdown() {}
  virtual void Disconnect() = 0;

  /// Forgets the bus's devices. Drivers may still hold some of them.
  virtual void Free() {}
};

/// A kind of bus, with the word that stands before the colon in the addresses of its devices.
struct ACC_BUSKIND {
  std::string_view scheme;
  ACC_BUSTYPE type = busNone;
  std::shared_ptr<ACC_FIELDBUS> bus;
};

/// Makes the buses of all kinds that the program knows, and returns them in the order in which they connect.
[[nodiscard]] std::vector<ACC_BUSKIND> ACC_BusKinds();
