#include "frameworklib/automation/modbus/modbus_bus.h"

#include <algorithm>

#include "frameworklib/automation/bus/bus.h"
#include "frameworklib/automation/modbus/modbus_device.h"

ACC_DEVptr MODBUS_BUS::CreateDevice(std::string_view address) {
  constexpr std::size_t maxPlcs = 32;
  constexpr int maxNode = 255;
  const int node = ACC_NumberAfter(address, "modbus:").value_or(0);
  if (node < 1 || node > maxNode || devices_.size() == maxPlcs) return nullptr;
  return devices_.emplace_back(std::make_shared<ACC_DEV_MODBUS>(node));
}

void MODBUS_BUS::Free() {
  DisconnectModbus();
  devices_.clear();
}

bool MODBUS_BUS::ConnectModbus() {
  DisconnectModbus();
  return std::ranges::all_of(TheBus.ActiveDevices(busModbus), [](const ACC_DEVptr& device) {
    return !TheBus.stopRequest.is_set() && static_cast<ACC_DEV_MODBUS&>(*device).Connect();
  });
}

void MODBUS_BUS::DisconnectModbus() {
  for (const auto& device : devices_) device->Disconnect();
}
