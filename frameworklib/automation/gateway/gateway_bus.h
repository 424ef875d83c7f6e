#pragma once

#include <array>
#include <memory>
#include <optional>
#include <string_view>

#include "frameworklib/automation/bus/bus.h"
#include "frameworklib/automation/bus/fieldbus.h"
#include "platform/threads/shared.h"

/// The place of a node behind a gateway. A gateway has the CAN lines 0 and 1. An address may also name a line
/// 3, but the program does not configure such a node, and asks for no process data of it.
struct IOB_ADDRESS {
  int gateway = 0, line = 0, node = 0;

  /// Reads an address such as "tarn_iob:1->can0:8". Returns nothing when the gateway's or the node's number
  /// is out of range.
  [[nodiscard]] static std::optional<IOB_ADDRESS> Parse(std::string_view address);
};

/// The bus that consists of all IOB204 gateways. The first device whose address names a gateway creates the
/// link to this gateway.
class IOB204_BUS : public ACC_FIELDBUS {
 public:
  [[nodiscard]] ACC_DEVptr CreateDevice(std::string_view address) override;
  [[nodiscard]] bool Connect() override { return ConnectGateways(); }
  void Transmit() override { TransmitGatewayPdos(); }
  void Disconnect() override { DisconnectGateways(); }
  void Free() override;

  /// Returns the link to a gateway, or null when no device's address has named that gateway. Any thread may
  /// ask.
  [[nodiscard]] std::shared_ptr<IOB204_GATEWAY> Gateway(int number) const;

 private:
  /// Brings up all gateways one after the other, and then tells all of them to exchange process data with
  /// their nodes. Returns false as soon as a gateway has failed, or needs the buses to connect again.
  [[nodiscard]] bool ConnectGateways();
  /// Sends each gateway the process data of this cycle.
  void TransmitGatewayPdos();
  /// Ends the heartbeats and the connections of all gateways.
  void DisconnectGateways();

  /// The links by the gateways' numbers. Place 0 stays empty.
  using Gateways = std::array<std::shared_ptr<IOB204_GATEWAY>, ACC_BUS::maxGateways + 1>;
  /// Only for the threads that build the machine, connect the buses and run the automation cycle.
  Gateways gateways_;
  plat::Guarded<Gateways> shownGateways_;  ///< a copy of gateways_ for all other threads
};
