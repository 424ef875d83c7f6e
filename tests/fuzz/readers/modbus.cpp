// All that a PLC sends over its connection: the answer to the driver's first question, then those of the
// cycle.
#include "drivers/controllers/schneider_plc.h"
#include "frameworklib/automation/modbus/modbus_device.h"
#include "fuzz/bus_target.h"

// Lets a PLC driver connect to a peer that answers with the fuzzed bytes, and then runs its
// receive loop on what is left. The answers have to be prepared before Connect, which already asks
// the first question.
void RunThread(ACC_DEV_MODBUS&);
// An explicit instantiation may name a member function whatever its access.
template struct ThreadOf<ACC_DEV_MODBUS, &ACC_DEV_MODBUS::ReceiveThread>;

namespace {

std::string Answer(char transaction, char function, const std::string& data) {
  // The length counts the unit, the function and the data: 18 registers make 1 + 36 data bytes, so
  // it is 39. Its high byte is fixed at 0, so the data may have at most 253 bytes.
  return std::string{transaction, 0, 0, 0, 0, static_cast<char>(2 + data.size()), '\xFF', function} + data;
}

std::string Registers(char transaction, std::size_t count) {
  return Answer(transaction, 3, static_cast<char>(2 * count) + std::string(2 * count, 1));
}

class Modbus : public BusTarget {
  std::vector<std::string> Seeds() override {
    const std::string alarms = Registers('\xD0', 18);
    // Function 0x83 is the Modbus exception reply to function 3.
    return {alarms + Registers('\xE1', 4) + Registers('\xE2', 4) + Registers('\xE3', 1),
            alarms + Answer('\xF1', 16, {0, 100, 0, 4}) + Answer('\xE2', '\x83', {2}) + Registers('\xE1', 6)};
  }

  bool Read(std::string_view bytes) override {
    ResetBus();
    SchneiderPLC plc("Dryer", "modbus:52", "");
    plc_.Prepare(bytes);
    auto& device = static_cast<ACC_DEV_MODBUS&>(*plc.device);
    const bool connected = device.Connect();
    if (connected) RunThread(device);
    EndBus();
    return connected && device.rxPdos[0].latest != 0;
  }

  FieldDevice plc_{502};
};

}  // namespace

std::unique_ptr<FuzzTarget> MakeTarget() {
  return std::make_unique<Modbus>();
}
