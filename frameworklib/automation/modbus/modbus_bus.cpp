#include "frameworklib/automation/modbus/modbus_bus.h"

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
  const std::vector<ACC_DEVptr> active = TheBus.ActiveDevices(busModbus);
  for (const ACC_DEVptr& device : active) {
    if (TheBus.stopRequest.is_set() || !static_cast<ACC_DEV_MODBUS&>(*device).Connect()) return false;
  }
  // The answers are taken only when all PLCs are connected. Until then nobody polls the first PLCs, so they
  // are silent, and their silence would be taken for a loss.
  for (const ACC_DEVptr& device : active) static_cast<ACC_DEV_MODBUS&>(*device).Listen();
  return true;
}

void MODBUS_BUS::DisconnectModbus() {
  for (const auto& device : devices_) device->Disconnect();
}
