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

/// A whole simulated machine of one model: its devices, and the plant that they move. At first the heads rest
/// in the capping, media is threaded, and no axis has been homed. The machine's time is that of
/// platform/clock.h. Any thread may call.
///
/// A test can run the program against the simulated machine, in one process:
///
///     TemporaryFolder folder;                     // the working folder, which gets the start files
///     MachineNetwork network;                     // free ports for gateways and PLCs
///     plat::SettingOverride code("servo_access_code", "SIMU");  // as the simulated drives want it
///     plat::TestClock clock;                      // has to be there before the machine
///     const sim::Build build(11);                 // or (11, sim::Variant::big_roll): models.h
///     ASSERT_TRUE(sim::prepare(build));           // parameter files and dictionaries: start_files.h
///     sim::Machine machine(build);
///     ASSERT_EQ(machine.power_on(), "");
///     sim::Stepper time(clock, machine, cycles);  // moves the clock: stepper.h
///     time.start();                               // on a thread, so that the test may call what waits
///     ...                                         // start the program, let it home
///     EXPECT_TRUE(machine.is_on("capped"));
///     ASSERT_TRUE(machine.command("set emergency 1").done);
///     EXPECT_TRUE(time.pass_until([&] { return machine.value("belt.speed") == 0; }, 2000));
///     EXPECT_THAT(machine.damage(), IsEmpty());
///
/// A test of drivers and tasks alone needs neither sockets nor threads: see tests/support/rig_machine.h.
///
/// The plant's values have names. The typed line "show" lists the values of the machine, and "set" changes
/// those that are marked with a * below (see command()). On is 1 and off is 0. Every model has:
/// - emergency*, cover* (1: open), media* and capped
/// - air* (0: compressed air has failed), and vacuum* and pressure* of the two air tanks in mbar
/// - torque_off: the safety relay has cut the drives' torque. It does so a second after the beginning of
///   an emergency. While quick_relay* is 1, it does so at once, and for an open cover as well.
/// - x, z and belt in mm, each with .speed in mm/s
/// - for each ink N main_tank.N* (0: empty), meniscus.N in mbar, and tank.N* in %, which is the ink's tank
///   on the carriage. Tanks 9 to 16 are on the second carriage of the model Corvina.
/// - wiper.down, vacuum_plate (1: it holds the media), key.feed* and key.pause*
///
/// Some models also have:
/// - rear_cover*, fold*, water_low*, waste_full* and more keys*
/// - unwinder and winder in turns, each with .diameter* and .dancer* in mm (0 tight, 500 slack)
/// - moving_roll in mm, z2 in mm (the second end of Corvina's beam), and wiper in turns
/// - capping.up, washer.up, blade.up and pressure_roll.down
/// - dryer*, belt_heater*, roll_heater* and ink_heater.N* in °C, each with .on
/// - dryer_link.speed, which is the belt's speed as the dryer's PLC is told
/// - heads_power and other outputs that switch something on
///
/// A device is named by its place: its node on the CAN bus ("11"), line and node behind gateway 1 ("0:11"),
/// or gateway, line and node behind another gateway ("4:0:1"). The place of a PLC is its node ("52").
class Machine {
 public:
  /// Makes the devices and the plant of this machine. The devices cannot be reached from outside before
  /// power_on().
  explicit Machine(const Build& build);
  ~Machine();

  /// Connects the devices to their buses, and opens gateways and PLCs to the network at the addresses that
  /// the host settings give. From now on the plant runs by itself, on a thread. Returns an empty text, or
  /// what stood in the way. To be called once at most. Before this call nothing moves by itself, and a test
  /// may play the master of any device().
  [[nodiscard]] std::string power_on();
  /// Lets buses, devices and plant catch up with the clock, on the caller's thread. A Stepper calls this
  /// function after each step of a test's clock.
  void turn();
  /// Lets only the plant catch up with the clock, and exchanges values between plant and devices. This is
  /// for a caller that runs the devices of stations() on buses of its own.
  void run_plant();

  // What a test can ask. A name or a place that the model does not have throws std::out_of_range.

  /// Returns one of the plant's values, which are listed above.
  [[nodiscard]] double value(std::string_view name) const;
  [[nodiscard]] bool is_on(std::string_view name) const { return value(name) != 0; }
  /// Returns what would have harmed a real machine, such as an axis on a limit switch outside a homing, X
  /// moving with the heads lowered, a belt that runs back against the raised washer, a full tank, heads that
  /// drip, or media that tears because its dancer is at 0. The same damage is listed only once.
  [[nodiscard]] std::vector<std::string> damage() const;

  /// Returns the device at this place. With the device a test can do what no typed line does, as in
  /// `machine.device<sim::Lxm32Drive>("0:11").cut_supply(true)`. Throws std::bad_cast when the device is of
  /// another kind.
  template <class Device = Node>
  [[nodiscard]] Device& device(std::string_view place) const {
    return dynamic_cast<Device&>(node(place));
  }
  /// Returns all devices except the PLCs.
  [[nodiscard]] const std::vector<Station>& stations() const;
  [[nodiscard]] Gateway& gateway(int number) const { return *gateways_.at(number); }
  [[nodiscard]] Plc& plc(std::string_view place) const;

  // With typed lines a test or a person does what the operator would do, and makes devices fail.

  struct Reply {
    bool done = false;  ///< false: the line was not obeyed, and `text` says why
    std::string text;   ///< lines for whoever typed it
  };
  /// Obeys a typed line:
  /// - "show" lists the plant's values and the devices, "show tank" the values whose names begin with
  ///   "tank".
  /// - "set emergency 1" changes a value.
  /// - "fail 0:11 A320" gives a device one of its own error codes. The code is decimal for a motor board or
  ///   a legacy unit, and hexadecimal for any other device. PLCs, and boards without a fault reset, keep the
  ///   error until "fail 0:7 0".
  /// - "jam 0:12" blocks a motor, and "unjam 0:12" frees it. The legacy motion unit has several motors: "jam
  ///   103 x", y, z, s or wiper.
  /// - "unplug 0:9" pulls the cable of a device and "unplug gateway1" that of a gateway, and "plug" puts the
  ///   cable back. An unplugged gateway loses its connections at once, and its devices stop.
  /// - Any other line is answered with a list of these commands.
  Reply command(std::string_view line);

 private:
  /// Returns the device at this place, or null when there is none. Does not find a PLC.
  [[nodiscard]] Node* find(std::string_view place) const;
  /// Returns the PLC at this place, or null when there is none.
  [[nodiscard]] Plc* find_plc(std::string_view place) const;
  /// Returns the device at this place, or throws std::out_of_range when there is none. Does not find a PLC.
  [[nodiscard]] Node& node(std::string_view place) const;

  /// Opens the gateway with this number to the network, unless that gateway is open already. Returns an empty
  /// text, or what stood in the way. The caller has to hold bus_mutex_.
  [[nodiscard]] std::string connect(int gateway);
  /// Opens the PLC to the network, unless it is open already. Returns an empty text, or what stood in the
  /// way. The caller has to hold bus_mutex_.
  [[nodiscard]] std::string connect(Plc& plc);

  /// Runs the devices that no bus runs now: all of them before power_on(), and later those of an unplugged
  /// gateway. Otherwise time would stand still for these devices.
  void run_devices_without_bus();

  /// Obeys the typed line "show": lists the plant's values whose names begin with `beginning`. When
  /// `beginning` is empty, lists all values, the devices and the damage.
  [[nodiscard]] Reply show(std::string_view beginning) const;
  /// Obeys the typed line "set": gives this number to the plant's value with this name.
  [[nodiscard]] Reply set(std::string_view name, std::string_view number);
  /// Obeys the typed lines "plug" and "unplug": puts the cable of a device, PLC or gateway back, or pulls it
  /// when `plugged` is false.
  [[nodiscard]] Reply plug(std::string_view place, bool plugged);

  const std::unique_ptr<Wiring> wiring_;  ///< its lists of devices never change, so they need no lock
  mutable std::mutex plant_mutex_;        ///< guards the plant, its wires, and `steps_`
  Steps steps_;                           ///< the time that the plant has not caught up with yet

  std::map<int, std::unique_ptr<Gateway>> gateways_;
  /// Guards `can_` and the two lists of what is connected. Never held together with plant_mutex_.
  std::mutex bus_mutex_;
  std::unique_ptr<CanNodes> can_;
  std::set<int> connected_;  ///< the gateways that run their devices now; 0 stands for the CAN bus
  std::set<const Plc*> connected_plcs_;  ///< the PLCs that are open to the network now

  plat::Event end_{plat::Event::Reset::manual};  ///< ends `thread_`
  plat::Thread thread_;                          ///< runs the plant after power_on()
};

}  // namespace sim
