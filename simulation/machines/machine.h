#pragma once

#include <map>
#include <memory>
#include <mutex>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "platform/threads/thread.h"
#include "platform/threads/wait.h"
#include "simulation/bus/can_node.h"
#include "simulation/bus/gateway.h"
#include "simulation/devices/controllers/plc.h"
#include "simulation/devices/motor.h"
#include "simulation/machines/models.h"
#include "simulation/machines/station.h"

namespace sim {

class Wiring;

/// A whole machine of one model: its devices on their buses, and the plant that they move. It starts capped
/// and unreferenced, with media threaded, and follows plat::clock. Any thread may call.
///
/// A test that runs the program against it, in one process:
///
///     TemporaryFolder folder;
///     MachineNetwork network;                     // free ports; `can` stays "sim"
///     plat::SettingOverride code("servo_access_code", "SIMU");
///     plat::TestClock clock;                      // before the machine
///     const sim::Build build(11);                 // or (11, sim::Variant::big_roll): models.h
///     ASSERT_TRUE(sim::prepare(build));           // parameter files and dictionaries: start_files.h
///     sim::Machine machine(build);
///     ASSERT_EQ(machine.power_on(), "");
///     sim::Stepper time(clock, machine, cycles);  // moves the clock: stepper.h
///     time.start();                               // so that the test may call what waits
///     ...                                         // start the program, let it home
///     EXPECT_TRUE(machine.is_on("capped"));
///     ASSERT_TRUE(machine.command("set emergency 1").done);
///     EXPECT_TRUE(time.pass_until([&] { return machine.value("belt.speed") == 0; }, 2000));
///     EXPECT_THAT(machine.damage(), IsEmpty());
///
/// A test of drivers and tasks alone needs neither sockets nor threads: see tests/support/rig_machine.h.
///
/// The plant's values, all of which "show" lists for a model; * marks those that "set" changes:
/// - Everywhere: emergency*, cover*, quick_relay*, torque_off, media*, air*, capped; x, z and belt in mm,
///   each with .speed; vacuum* and pressure* in mbar; for each ink main_tank.N* (0: empty), meniscus.N in
///   mbar and tank.N* in % (9 to 16 on Corvina's second carriage); wiper.down, vacuum_plate, key.feed* and
///   key.pause*.
/// - Where the model has them: rear_cover*, fold*, water_low*, waste_full* and more keys*; unwinder and
///   winder in turns, each with .diameter* and .dancer* in mm (0 tight, 500 slack); moving_roll and z2 in mm;
///   wiper in turns; capping.up, washer.up, blade.up and pressure_roll.down; dryer*, belt_heater*,
///   roll_heater* and ink_heater.N* in °C, each with .on; dryer_link.speed; heads_power and other loads.
///
/// A device's place is its node on the CAN bus ("11"), line and node behind gateway 1 ("0:11"), or gateway,
/// line and node behind another ("4:0:1"). A Modbus PLC's is its node ("52").
class Machine {
 public:
  explicit Machine(const Build& build);
  ~Machine();

  /// Puts the devices onto their buses, where the host settings say, and lets the plant run by itself. Once.
  /// Returns what stood in the way, or nothing. Until then only turn() moves devices and plant, and a test
  /// may play the master of any device().
  [[nodiscard]] std::string power_on();
  /// Buses, devices and plant catch up with the clock, on the caller's thread.
  void turn();
  /// The plant alone does, for whoever runs the devices of stations() on buses of their own.
  void run_plant();

  // What happens. A name or a place that the model lacks throws std::out_of_range.

  [[nodiscard]] double value(std::string_view name) const;
  [[nodiscard]] bool is_on(std::string_view name) const { return value(name) != 0; }
  /// What would have harmed a real machine, each once: an axis on a limit switch outside a homing, X moving
  /// with the heads lowered, a full tank, a dancer at 0.
  [[nodiscard]] std::vector<std::string> damage() const;

  /// For all that no line does: `machine.device<sim::Lxm32Drive>("0:11").cut_supply(true)`. Another kind of
  /// device throws std::bad_cast.
  template <class Device = Node>
  [[nodiscard]] Device& device(std::string_view place) const {
    return dynamic_cast<Device&>(node(place));
  }
  [[nodiscard]] const std::vector<Station>& stations() const;
  [[nodiscard]] Gateway& gateway(int number) const { return *gateways_.at(number); }
  [[nodiscard]] Plc& plc(std::string_view place) const;

  // What the operator does, and what goes wrong.

  struct Reply {
    bool done = false;
    std::string text;  ///< lines for whoever typed it
  };
  /// - "show" lists the plant's values and the devices, "show tank" the values that begin so.
  /// - "set emergency 1" changes a value.
  /// - "fail 0:11 A320" gives a device one of its own error codes: decimal for a motor board or a legacy
  ///   unit, else hexadecimal. PLCs, and boards without a fault reset, keep it until "fail 0:7 0".
  /// - "jam 0:12" blocks a motor, "unjam 0:12" frees it. Of the motion unit: "jam 103 x", y, z, s or wiper.
  /// - "unplug 0:9" or "unplug gateway1" pulls a cable, "plug" puts it back. A gateway's connections end at
  ///   once, and its devices stop.
  /// Any other line gets this list.
  Reply command(std::string_view line);

 private:
  // Null when there is none.
  [[nodiscard]] Node* find(std::string_view place) const;
  [[nodiscard]] Plc* find_plc(std::string_view place) const;

  [[nodiscard]] Node& node(std::string_view place) const;
  // These two want bus_mutex_ held, and return what stood in the way.
  [[nodiscard]] std::string connect(int gateway);
  [[nodiscard]] std::string connect(Plc& plc);

  void run_devices_without_bus();

  [[nodiscard]] Reply show(std::string_view beginning) const;
  [[nodiscard]] Reply set(std::string_view name, std::string_view number);
  [[nodiscard]] Reply plug(std::string_view place, bool plugged);

  const std::unique_ptr<Wiring> wiring_;  ///< its devices never change
  mutable std::mutex plant_mutex_;        ///< for its plant and wires
  Steps steps_;

  std::map<int, std::unique_ptr<Gateway>> gateways_;
  std::mutex bus_mutex_;  ///< for what follows; never held together with the other
  std::unique_ptr<CanNodes> can_;
  std::set<int> connected_;  ///< the gateways that run their devices; 0 is the CAN bus
  std::set<const Plc*> connected_plcs_;

  plat::Event end_{plat::Event::Reset::manual};
  plat::Thread thread_;
};

}  // namespace sim
