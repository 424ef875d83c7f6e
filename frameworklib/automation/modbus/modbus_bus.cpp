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

// Connects one PLC after the other, and then begins to take their answers. When a PLC can't be connected,
// those before it stay connected until DisconnectModbus is called.
bool MODBUS_BUS::ConnectModbus() {
  DisconnectModbus();  // Each PLC gets a new connection, so any earlier one is closed.
  const std::vector<ACC_DEVptr> active = TheBus.ActiveDevices(busModbus);
  for (const ACC_DEVptr& device : active) {
    if (TheBus.stopRequest.is_set() || !static_cast<ACC_DEV_MODBUS&>(*device).Connect()) return false;
  }
  // The program listens to the PLCs only when all of them are connected. Until then nobody polls those that
  // were connected first, so they are silent, and their silence would be taken for a loss.
  for (const ACC_DEVptr& device : active) static_cast<ACC_DEV_MODBUS&>(*device).Listen();
  return true;
}

void MODBUS_BUS::DisconnectModbus() {
  for (const auto& device : devices_) device->Disconnect();
}
