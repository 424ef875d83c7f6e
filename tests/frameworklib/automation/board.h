#pragma once

// A simulated board and its driver, for the tests of the buses that carry CANopen nodes.

#include <atomic>
#include <functional>
#include <string>
#include <string_view>

#include "frameworklib/automation/automation.h"
#include "simulation/bus/node.h"

inline constexpr std::uint16_t inputObject = 0x6100, outputObject = 0x6300;

/// 64 bits in, 64 bits out.
struct Board : sim::Node {
  explicit Board(int id) : Node(id) {
    define(0x1000, 0, sim::to_bytes(std::uint32_t{0x191}), Access::read_only);
    define(0x1008, 0, sim::to_bytes("IO224"), Access::read_only);
    for (std::uint8_t sub = 1; sub <= 2; ++sub) {
      define(inputObject, sub, sim::to_bytes(std::uint32_t{0}));
      define(outputObject, sub, sim::to_bytes(std::uint32_t{0}));
    }
    map_sent(1, 0x180, {{inputObject, 1, 32}, {inputObject, 2, 32}});
    map_received(1, 0x200, {{outputObject, 1, 32}, {outputObject, 2, 32}});
  }

  /// It has a new input and an emergency in each of its turns: as much traffic as its bus keeps up with.
  std::atomic<bool> isTalkative = false;

 private:
  void work() override {
    if (!isTalkative) return;
    set(inputObject, 1, get<std::uint32_t>(inputObject, 1) + 1);
    raise({});
  }
};

struct BoardDriver : TWFdrv {
  BoardDriver(std::string_view name, std::string_view address) : TWFdrv(name, 7) {
    device = TheBus.CreateDevice(name, address, *this);
    device->AddRxPDO(&input);
    device->AddTxPDO(&output);
    device->nodeOptions = ACC_DEV::nodeGuarding;
    device->firmwareName = "IOB224";
    SetIoTable({{TWFio::rxPdo + 1, ""}, {32, "A.IN:1"}, {TWFio::txPdo + 1, ""}, {32, "A.OUT:1"}});
  }
  int InitDevice() override { return init ? init() : initReady; }

  std::function<int()> init;
  ACC_IMAGE input, output;
};

/// A driver whose first input and output bit are bound to variables of the machine.
struct SwitchDriver : BoardDriver {
  using BoardDriver::BoardDriver;
  void Bind() {
    AddInputBit(in, input, 0);
    AddOutputBit(output, 0, out);
  }
  plat::Shared<std::uint8_t> in = 0, out = 0;
};

/// The pending one, as "code,sub1,sub2,sub3" and its text.
inline std::string Error() {
  const ACC_ERROR error = TheBus.PendingError();
  return std::to_string(error.code) + "," + std::to_string(error.sub1) + "," + std::to_string(error.sub2) +
         "," + std::to_string(error.sub3) + error.text;
}
