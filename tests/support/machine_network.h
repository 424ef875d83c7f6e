#pragma once

#include <string>

#include "platform/settings.h"
#include "support/host/reserved_port.h"

/// While it lives, the machine's network 2.1.x.x lies on this computer and its gateways and PLCs are at
/// ports that no other test uses.
class MachineNetwork {
 private:
  ReservedPort commands_;
  ReservedPort process_data_;
  ReservedPort modbus_;
  plat::SettingOverride network_{"network.2.1", "127.1"};
  plat::SettingOverride command_port_{"port.50000", std::to_string(commands_.number())};
  plat::SettingOverride process_port_{"port.50001", std::to_string(process_data_.number())};
  plat::SettingOverride modbus_port_{"port.502", std::to_string(modbus_.number())};
};
