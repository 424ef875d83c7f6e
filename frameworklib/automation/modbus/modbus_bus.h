#pragma once

#include <memory>
#include <string_view>
#include <vector>

#include "frameworklib/automation/bus/fieldbus.h"

class ACC_DEV_MODBUS;

/// All PLCs that are reached over Modbus/TCP, as one bus. An address is "modbus:" and the last number of the
/// PLC's network address.
class MODBUS_BUS : public ACC_FIELDBUS {
 public:
  ~MODBUS_BUS() override { DisconnectModbus(); }

  [[nodiscard]] ACC_DEVptr CreateDevice(std::string_view address) override;
  [[nodiscard]] bool Connect() override { return ConnectModbus(); }
  void Disconnect() override { DisconnectModbus(); }
  void Free() override;

 private:
  [[nodiscard]] bool ConnectModbus();
  void DisconnectModbus();

  std::vector<std::shared_ptr<ACC_DEV_MODBUS>> devices_;
};
