#include "frameworklib/automation/bus/fieldbus.h"

#include "frameworklib/automation/canopen/xat_bus.h"
#include "frameworklib/automation/gateway/gateway_bus.h"
#include "frameworklib/automation/modbus/modbus_bus.h"
#include "frameworklib/automation/softplc/plc_bus.h"

std::vector<ACC_BUSKIND> ACC_BusKinds() {
  return {
      {"ixxat_can", busCanopen, std::make_shared<XAT_BUS>()},
      {"shm", busSoftPlc, std::make_shared<PLC_BUS>()},
      {"tarn_iob", busGateway, std::make_shared<IOB204_BUS>()},
      {"modbus", busModbus, std::make_shared<MODBUS_BUS>()},
  };
}
