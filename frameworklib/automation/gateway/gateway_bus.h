#pragma once

#include <array>
#include <memory>
#include <optional>
#include <string_view>

#include "frameworklib/automation/bus/bus.h"
#include "frameworklib/automation/bus/fieldbus.h"
#include "platform/threads/shared.h"

/// Where a node behind a gateway is.
struct IOB_ADDRESS {
  int gateway = 0, line = 0, node = 0;

  /// Reads an address such as "tarn_iob:1->can0:8"; none when there can be no such gateway or node.
  [[nodiscard]] static std::optional<IOB_ADDRESS> Parse(std::string_view address);
};

/// All IOB204 gateways, as one bus. Each is made by the first device that names it.
class IOB204_BUS : public ACC_FIELDBUS {
 public:
  [[nodiscard]] ACC_DEVptr CreateDevice(std::string_view address) override;
  [[nodiscard]] bool Connect() override { return ConnectGateways(); }
  void Transmit() override { TransmitGatewayPdos(); }
  void Disconnect() override { DisconnectGateways(); }
  void Free() override;

  /// Null when no device named it. Any thread.
  [[nodiscard]] std::shared_ptr<IOB204_GATEWAY> Gateway(int number) const;

 private:
  [[nodiscard]] bool ConnectGateways();
  void TransmitGatewayPdos();
  void DisconnectGateways();

  using Gateways = std::array<std::shared_ptr<IOB204_GATEWAY>, ACC_BUS::maxGateways + 1>;
  Gateways gateways_;                      ///< for the threads that connect and cycle
  plat::Guarded<Gateways> shownGateways_;  ///< the same for all others
};
