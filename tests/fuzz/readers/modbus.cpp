// All that a PLC sends over its connection: the answer to the driver's first question, then those of the
// cycle.
#include "drivers/controllers/schneider_plc.h"
#include "fuzz/bus_target.h"
#include "fuzz/peer.h"

namespace {

std::string Answer(char transaction, char function, const std::string& data) {
  return std::string{transaction, 0, 0, 0, 0, static_cast<char>(2 + data.size()), '\xFF', function} + data;
}

std::string Registers(char transaction, std::size_t count) {
  return Answer(transaction, 3, static_cast<char>(2 * count) + std::string(2 * count, 1));
}

class PatientPlc : public SchneiderPLC {
 public:
  explicit PatientPlc(const PeerServer& peer) : SchneiderPLC("Dryer", "modbus:52", ""), peer_(peer) {}

 private:
  int InitDevice() override {
    peer_.AwaitTold();
    return SchneiderPLC::InitDevice();
  }

  const PeerServer& peer_;
};

class Modbus : public BusTarget {
  std::vector<std::string> Seeds() override {
    const std::string alarms = Registers('\xD0', 18);
    return {alarms + Registers('\xE1', 4) + Registers('\xE2', 4) + Registers('\xE3', 1),
            alarms + Answer('\xF1', 16, {0, 100, 0, 4}) + Answer('\xE2', '\x83', {2}) + Registers('\xE1', 6)};
  }

  bool Read(std::string_view bytes) override {
    ResetBus();
    PatientPlc plc(plc_);
    const std::jthread peer = plc_.Tell(std::string(bytes));
    return RunBus() && plc.device->rxPdos[0].latest != 0;
  }

  PeerServer plc_{502};
};

}  // namespace

std::unique_ptr<FuzzTarget> MakeTarget() {
  return std::make_unique<Modbus>();
}
