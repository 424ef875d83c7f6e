/*
 * Puts simulated I/O boards behind two gateways and gives each board a driver in the automation.
 * The constructor powers on the simulated side, which lasts as long as the object, and notes the
 * boards' addresses. Build makes the drivers and the block from these, and Stop lets go of both,
 * so that the machine can be started again.
 */
#include "support/watched_machine.h"

#include <stdexcept>

WatchedMachine::Driver::Driver(const std::string& name, const std::string& address)
    : TWFdrv(name, 1), states(name, {"SHUT", "OPEN"}), pid(name) {
  static constexpr TWFsdoName objects[] = {{0x2000, 1, "Module 1"}};
  device = TheBus.CreateDevice(name, address, *this);
  device->AddRxPDO(&switches);
  device->AddRxPDO(&measures);
  // This first output object has no image. So speeds and relays are the second and third, txPdo +
  // 2 and + 3 in the tables.
  device->AddTxPDO();
  device->AddTxPDO(&speeds);
  device->AddTxPDO(&relays);
  // The entry without a name skips two bits: Door is bit 0, Lid is bit 3.
  SetIoTable({{TWFio::title, "Inputs"}, {TWFio::rxPdo + 1}, {1, "Door"}, {2}, {1, "Lid"}});
  AddIoTable({{TWFio::rxPdo + 2}, {-16, "Pressure"}, {16, "Level"}});
  AddIoTable({{TWFio::title, "Outputs"}, {TWFio::txPdo + 1}, {64, "Whole"}});
  AddIoTable({{TWFio::txPdo + 2}, {-16, "Speed"}, {8, "Gain"}, {TWFio::txPdo + 3}, {1, "Pump"}});
  AddSdoTable(objects, "ccr");
  AddInputBit(door, switches, 0);
  AddInputWord(pressure, measures, ACC_FIELD::Word(0).Signed());
  AddOutputWord(speeds, ACC_FIELD::Word(0), speed);
  AddOutputBit(relays, 0, pump);
  pid.kp = 0.5;
  pid.SetEnabled(true);
  PID_SetSetPoint(pid, 20);
}

void WatchedMachine::Driver::Process() {
  states.Select(door);
  pid.ComputeSimple(pressure);
}

WatchedMachine::WatchedMachine(int boardsPerGateway) {
  using enum sim::IoBoard::Module;
  for (const int number : {1, 3}) {
    gateways.push_back(std::make_unique<sim::Gateway>(number));
    // Nodes count from 1 behind each gateway. With two boards each, "Board 3" is node 1 of gateway
    // 3.
    for (int node = 1; node <= boardsPerGateway; ++node) {
      boards.push_back(
          std::make_shared<sim::IoBoard>(node, std::vector{digital_inputs, analog, digital_outputs}));
      gateways.back()->attach(0, boards.back());
      addresses_.push_back("tarn_iob:" + std::to_string(number) + "->can0:" + std::to_string(node));
    }
    if (!gateways.back()->power_on()) throw std::runtime_error("a simulated gateway has no port");
  }
}

void WatchedMachine::Build() {
  for (const std::string& address : addresses_) {
    // Numbers go on from the drivers that exist, so "Board 1" needs an empty list.
    drivers.push_back(std::make_shared<Driver>("Board " + std::to_string(drivers.size() + 1), address));
    automation.AddDriver(drivers.back());
  }
  block = std::make_shared<IOB_FB_DELTA>();
  block->Attach(1, "Tension");
  block->BindInput("value1", drivers.front()->GetIoAddress("Pressure"));
}

bool WatchedMachine::Start(TWFauto::Pace pace) {
  Build();
  return automation.Start(pace);
}

void WatchedMachine::Stop() {
  automation.Stop();
  drivers.clear();
  block = nullptr;
}
