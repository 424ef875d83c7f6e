#pragma once

#include <memory>
#include <string_view>
#include <vector>

#include "frameworklib/automation/bus/device.h"

/// One kind of accessory bus as the bus manager drives it, with all that the devices on it share. It is made
/// with the manager, before `main`, so it acquires nothing until it has a device. From Connect to Disconnect
/// it is called only while it has one.
///
/// What all buses do alike is in ACC_DEV: Initialize, ReceivePDO, TakeOutput and IsReachable.
class ACC_FIELDBUS {
 public:
  virtual ~ACC_FIELDBUS() = default;

  /// A device with its bus type and its place on the bus; null when the address names none or there is no
  /// room. The thread that builds the machine.
  [[nodiscard]] virtual ACC_DEVptr CreateDevice(std::string_view address) = 0;
  /// Whether the bus's interface board is missing.
  [[nodiscard]] virtual bool IsBoardMissing() { return false; }

  /// Brings the bus up and initialises each of ACC_BUS::ActiveDevices. False when that failed, with a pending
  /// bus error unless a driver has reported why or ACC_BUS::stopRequest is set. A driver may disconnect all
  /// buses while it is initialised, and then does not answer that it is ready.
  [[nodiscard]] virtual bool Connect() = 0;

  /// Cycle thread, before the devices take their inputs: for a bus that has no thread to receive them.
  virtual void Receive() {}
  /// Cycle thread, after ACC_DEV::TransmitPDOs of all devices: for a bus that collects what they send.
  virtual void Transmit() {}

  // The two halves of a disconnect, before and after the nodes are released. They also come after a Connect
  // that failed or never was, and more than once; never on a thread of the bus itself.
  virtual void Shutdown() {}
  virtual void Disconnect() = 0;

  /// Forgets its devices. They may live on with their drivers.
  virtual void Free() {}
};

/// A kind of bus, and the word before the colon in the addresses of its devices.
struct ACC_BUSKIND {
  std::string_view scheme;
  ACC_BUSTYPE type = busNone;
  std::shared_ptr<ACC_FIELDBUS> bus;
};

/// All kinds that the program knows, in the order in which they connect.
[[nodiscard]] std::vector<ACC_BUSKIND> ACC_BusKinds();
