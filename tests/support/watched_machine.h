#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "frameworklib/automation/automation.h"
#include "frameworklib/automation/control/pid.h"
#include "frameworklib/automation/control/state_list.h"
#include "frameworklib/automation/gateway/function_block.h"
#include "simulation/bus/gateway.h"
#include "simulation/devices/boards/io_board.h"
#include "support/machine_network.h"

/// A small machine with one of everything that the monitors show: I/O boards behind the simulated gateways 1
/// and 3, each with a driver, a state machine and a controller, and a function block. It needs an
/// application.
class WatchedMachine {
 public:
  /// Its named I/O, by column and row:
  ///
  ///     Inputs, RX1, Door, Lid, RX2, Pressure, Level
  ///     Outputs, TX1, Whole, TX2, Speed, Gain, TX3, Pump
  struct Driver : TWFdrv {
    Driver(const std::string& name, const std::string& address);
    void Process() override;

    ACC_IMAGE switches, measures, speeds, relays;
    TWFflag door, pump;
    plat::Shared<std::int16_t> pressure, speed;
    TWFstateList states;  ///< "SHUT", or "OPEN" with the door
    TWFpid pid;           ///< of the pressure
  };
  /// Positions of the boards' modules.
  static constexpr int digitalIn = 1, analog = 2, digitalOut = 3;

  explicit WatchedMachine(int boardsPerGateway = 1);
  ~WatchedMachine() { Stop(); }

  /// Makes "Board 1" and the other drivers, and the block "Tension", anew.
  void Build();
  /// Builds it first.
  [[nodiscard]] bool Start(TWFauto::Pace pace);
  /// Nothing is left of what Build has made.
  void Stop();

  const MachineNetwork network;
  std::vector<std::shared_ptr<sim::IoBoard>> boards;
  std::vector<std::unique_ptr<sim::Gateway>> gateways;
  TWFauto automation;
  std::vector<std::shared_ptr<Driver>> drivers;
  std::shared_ptr<IOB_FB> block;  ///< gives the pressure of the first board as its result

 private:
  std::vector<std::string> addresses_;
};
