// The three cycle operations of each driver, against its simulated device: they are to take under 1 us in the
// median while it is idle and under 3 us in motion, and to allocate nothing. The machine's time stands still
// meanwhile, so the driver stays in its state.

#include <benchmark/benchmark.h>

#include <string>
#include <utility>
#include <vector>

#include "drivers/boards/iob112.h"
#include "drivers/boards/iob183.h"
#include "drivers/boards/iob184.h"
#include "drivers/boards/iob196.h"
#include "drivers/boards/iob224.h"
#include "drivers/boards/iob231.h"
#include "drivers/boards/iob238.h"
#include "drivers/controllers/flexi.h"
#include "drivers/controllers/gfx4.h"
#include "drivers/controllers/impact67.h"
#include "drivers/controllers/msa501.h"
#include "drivers/drives/atv312.h"
#include "drivers/drives/lxm32.h"
#include "drivers/drives/m200.h"
#include "drivers/drives/mkt.h"
#include "drivers/legacy/ink_supply_plc.h"
#include "drivers/legacy/legacy_washer_unit.h"
#include "drivers/legacy/motion_plc.h"
#include "drivers/units/unit_devices.h"
#include "frameworklib/automation/allocations.h"
#include "model/parameters.h"
#include "model/words/machine_state.h"
#include "simulation/devices/boards/io_board.h"
#include "simulation/devices/boards/motor_board.h"
#include "simulation/devices/boards/plain_tables.h"
#include "simulation/devices/boards/pressure_board.h"
#include "simulation/devices/drives/atv312_inverter.h"
#include "simulation/devices/drives/lxm32_drive.h"
#include "simulation/devices/drives/m200_inverter.h"
#include "simulation/devices/drives/mkt_drive.h"
#include "simulation/devices/legacy/ink_unit.h"
#include "simulation/devices/legacy/motion_unit.h"
#include "support/rig.h"
#include "timings.h"

namespace {

constexpr int node = 8;
constexpr const char* address = "ixxat_can:8";

/// One driver with one simulated node, which is made of its id and the arguments.
template <class Driver, class Model>
TWFdrvPtr Pair(Rig& rig, const auto&... arguments) {
  rig.Attach(address, std::make_shared<Model>(node, arguments...));
  return rig.Add(Driver::Create("Driver", 1, address));
}

template <class Driver, class Model>
TWFdrvPtr LegacyPair(Rig& rig, std::string_view kind) {
  rig.Attach(address, std::make_shared<Model>(node));
  return rig.Add(Driver::Create(kind, "Driver", 1, address));
}

void Jog(TWFdrv& driver) {
  driver.Jog(true, directionForward, 100, 100, 100);
}

/// The driver keeps its devices alive.
template <class Devices, class Pointer>
TWFdrvPtr Unit(Rig& rig, Pointer Devices::*driver) {
  const auto devices = std::make_shared<Devices>(rig);
  return {devices, (*devices.*driver).get()};
}

/// Brings the roll into the mode in which it has most to do. The rig runs while this waits.
void FollowBelt(TWFdrv& roll) {
  MachineState = MachineStateCode::ready;
  roll.Home(0, keepValue, keepValue);
  plat::sleep_ms(3000);
  Plotter.buttons.rollAuto = Plotter.introduction.pressureRoll = 1;
  plat::sleep_ms(2000);
  const TWFdrvPtr belt = TheAutomation->Drivers().front();
  belt->Move(moveRelative, 1'000'000'000, 1000, 20'000, 20'000, 0);
}

struct Row {
  const char* name;
  TWFdrvPtr (*build)(Rig& rig);
  void (*move)(TWFdrv& driver) = nullptr;  ///< asks for a motion that lasts; null: it has none
  bool bringsParameters = false;
};

using MotorKind = sim::MotorBoard::Kind;

constexpr Row rows[] = {
    // Boards
    {"IOB112",
     [](Rig& rig) -> TWFdrvPtr {
       rig.Attach(address, std::make_shared<sim::IoBoard>(node, std::vector{sim::IoBoard::Module::analog}));
       return rig.Add(IOB112::Create("Driver", 1, address, "1:131"));
     }},
    {"IOB183", [](Rig& rig) { return Pair<IOB183, sim::MotorBoard>(rig, MotorKind::iob183); }, Jog},
    {"IOB184", [](Rig& rig) { return Pair<IOB184, sim::PressureBoard>(rig); }},
    {"IOB196", [](Rig& rig) { return Pair<IOB196, sim::MotorBoard>(rig, MotorKind::iob196); }, Jog},
    {"IOB224", [](Rig& rig) { return Pair<IOB224, sim::PlainNode>(rig, sim::iob224()); }},
    {"IOB231", [](Rig& rig) { return Pair<IOB231, sim::PlainNode>(rig, sim::iob231()); }},
    {"IOB238", [](Rig& rig) { return Pair<IOB238, sim::PlainNode>(rig, sim::iob238()); }},

    // Drives
    {"LXM32",
     [](Rig& rig) -> TWFdrvPtr {
       rig.Attach(address, std::make_shared<sim::Lxm32Drive>(node));
       return rig.Add(LXM32::CreateLXM32i("Driver", 1, address, "EnableAnticipation"));
     },
     Jog},
    {"MKT", [](Rig& rig) { return Pair<MKT, sim::MktDrive>(rig); }, Jog},
    {"ATV312", [](Rig& rig) { return Pair<ATV312, sim::Atv312Inverter>(rig); }, Jog},
    {"M200", [](Rig& rig) { return Pair<M200, sim::M200Inverter>(rig); }, Jog},

    // Controllers; the Modbus PLC has no cycle operation of its own.
    {"FLEXI", [](Rig& rig) { return Pair<FLEXI, sim::PlainNode>(rig, sim::flexi()); }},
    {"GFX4", [](Rig& rig) { return Pair<GFX4, sim::PlainNode>(rig, sim::gfx4()); }},
    {"IMPACT67", [](Rig& rig) { return Pair<IMPACT67, sim::PlainNode>(rig, sim::impact67()); }},
    {"MSA501", [](Rig& rig) { return Pair<MSA501, sim::PlainNode>(rig, sim::msa501()); }},

    // Units; their parts are measured above.
    {"DualCarriageBoard", [](Rig& rig) { return Unit(rig, &CarriageDevices::carriages); }, nullptr, true},
    {"DualZaxis", [](Rig& rig) { return Unit(rig, &BeamDevices::beam); }, Jog, true},
    {"MovingRoll", [](Rig& rig) { return Unit(rig, &RollDevices::roll); }, FollowBelt, true},
    {"WasherUnit", [](Rig& rig) { return Unit(rig, &WasherDevices::washer); },
     [](TWFdrv& driver) { driver.Move(moveAbsolute, 1, 0, 0, 0, 0); }, true},

    // Legacy units
    {"Legacy_Motion_PLC",
     [](Rig& rig) { return LegacyPair<Legacy_Motion_PLC, sim::MotionUnit>(rig, "Motion3"); }, Jog},
    {"Legacy_InkSupply_PLC",
     [](Rig& rig) { return LegacyPair<Legacy_InkSupply_PLC, sim::InkUnit>(rig, "InkSupply"); }},
    {"Legacy_WasherUnit",
     [](Rig& rig) -> TWFdrvPtr { return rig.Add(std::make_shared<Legacy_WasherUnit>("Washer", 0)); },
     [](TWFdrv& driver) { driver.Move(moveAbsolute, 1, 0, 0, 0, 0); }},
};

void Measure(benchmark::State& state, const Row& row, bool inMotion) {
  constexpr int settleMs = 1000;
  Rig rig;
  const auto parameters = row.bringsParameters ? nullptr : std::make_unique<ParameterCatalogue>();
  const TWFdrvPtr driver = row.build(rig);
  if (!rig.Start()) return state.SkipWithError("it does not start");
  rig.RunFor(settleMs);
  if (inMotion) {
    row.move(*driver);
    rig.RunFor(settleMs);
    if (driver->GetAxisState() <= axisIdle && !driver->IsJogging())
      return state.SkipWithError("it does not move");
  }

  long allocations = 0;
  for (auto _ : state) {
    const long before = Allocations();
    driver->ReadProcessData();
    driver->Process();
    driver->WriteProcessData();
    allocations += Allocations() - before;
  }
  if (allocations != 0) state.SkipWithError("it allocates");
}

}  // namespace

int main(int argc, char** argv) {
  std::vector<std::pair<std::string, Limit>> measured;
  const auto add = [&](const Row& row, bool inMotion) {
    const std::string name = std::string(row.name) + (inMotion ? " in motion" : " idle");
    benchmark::RegisterBenchmark(name.c_str(), Measure, row, inMotion);
    measured.emplace_back(name, Limit{Limit::under, inMotion ? 3.0 : 1.0});
  };
  for (const Row& row : rows) {
    add(row, false);
    if (row.move != nullptr) add(row, true);
  }
  const Timings times(argc, argv);
  for (const auto& [name, limit] : measured) Report(name, times.Us(name), "us", limit);
}
