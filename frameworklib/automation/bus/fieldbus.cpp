#include "frameworklib/automation/bus/fieldbus.h"

#include "frameworklib/automation/gateway/gateway_bus.h"

std::vector<ACC_BUSKIND> ACC_BusKinds() {
  // CANopen before the soft PLC, before the gateways, before Modbus.
  return {
      {"tarn_iob", busGateway, std::make_shared<IOB204_BUS>()},
  };
}
