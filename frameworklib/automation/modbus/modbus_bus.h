#pragma once

#include <memory>
#include <string_view>
#include <vector>

#include "frameworklib/automation/bus/fieldbus.h"

class ACC_DEV_MODBUS;

/// The bus of all PLCs that are reached over Modbus/TCP. An address such as "modbus:52" holds the last number
/// of the PLC's IP address.
class MODBUS_BUS : public ACC_FIELDBUS {
 public:
  ~MODBUS_BUS() override { DisconnectModbus(); }

  [[nodiscard]] ACC_DEVptr CreateDevice(std::string_view address) override;
  [[nodiscard]] bool Connect() override { return ConnectModbus(); }
  void Disconnect() override { DisconnectModbus(); }
  void Free() override;

 private:
  /// Connects all PLCs one after the other, and then begins to take their answers. Returns false when a PLC
  /// can't be connected or initialised, or when the program is about to end.
  [[nodiscard]] bool ConnectModbus();
  void DisconnectModbus();

  std::vector<std::shared_ptr<ACC_DEV_MODBUS>> devices_;
};
