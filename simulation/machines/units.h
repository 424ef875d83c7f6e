#pragma once

#include <numbers>
#include <string>

#include "simulation/devices/boards/motor_board.h"
#include "simulation/devices/boards/pressure_board.h"
#include "simulation/devices/drives/inverter.h"
#include "simulation/devices/drives/lxm32_drive.h"
#include "simulation/machines/models.h"
#include "simulation/machines/wiring.h"

/// The wiring of each family, and the units that several families have. All lengths are in mm.
namespace sim {

/// Adds the two PLCs of a legacy machine, and the wires between them and the plant.
void wire_legacy(Wiring& wiring, const Build& build);
/// Adds the devices of a VX3, and the wires between them and the plant.
void wire_vx3(Wiring& wiring);
/// Adds the devices of a machine of the VX4 family, and the wires between them and the plant.
void wire_vx4(Wiring& wiring, const Build& build);
/// Adds the devices of a machine of the VXK family, and the wires between them and the plant.
void wire_vxk(Wiring& wiring, const Build& build);

// Drives. The plant's safety relay (`torque_off`) cuts the torque of a servo drive, and the supply of an
// inverter.

inline constexpr double z_counts_per_mm = 100;  ///< encoder counts of the heads' height
/// How far the moving roll goes along the belt in one turn of its motor.
inline constexpr double moving_roll_mm_per_turn = 13.74687;

/// Returns how far the belt moves in one turn of its motor. The belt runs over a roller of this diameter, and
/// `gear` is the number of turns that the motor makes for one of the roller.
[[nodiscard]] constexpr double belt_mm_per_turn(double roller_diameter, double gear) {
  return roller_diameter * std::numbers::pi / gear;
}
/// Adds a servo drive of the class `Make`. `model` is what the drive's constructor takes after the node's
/// number. An Lxm32Drive takes its model there: i, a or m, and i when it is left out. Only the model m has an
/// I/O module, with the digital inputs 10 to 13 and the analog inputs 11 and 12.
template <std::derived_from<Drive> Make>
Make& add_drive(Wiring& wiring, const Slot& slot, auto... model) {
  auto& drive = wiring.add<Make>(slot, model...);
  wiring.to_device(wiring.plant.torque_off, [&drive](double off) { drive.cut_torque(off != 0); });
  return drive;
}
/// Adds a drive whose way has no ends and no switches, such as that of a belt or a roll. No switch uses the
/// drive's digital inputs, so other signals can be wired to them.
Lxm32Drive& add_endless_drive(Wiring& wiring, const Slot& slot, Lxm32Drive::Model model);
/// Adds an inverter of the class `Make`.
template <std::derived_from<Inverter> Make>
Inverter& add_inverter(Wiring& wiring, const Slot& slot) {
  auto& inverter = wiring.add<Make>(slot);
  wiring.to_device(wiring.plant.torque_off, [&inverter](double off) { inverter.cut_supply(off != 0); });
  return inverter;
}
/// Lets the drive move this axis. The drive gets the axis's limit switches, if there are any, and begins at
/// the axis's place. In one turn of the motor the axis moves by `mm_per_turn`.
void wire_axis(Wiring& wiring, Drive& drive, Axis& axis, double mm_per_turn);

// Rolls.

/// A roll, and the loop of media between the roll and the belt or a feeder. A dancer hangs in the loop.
struct RollStand {
  Loop& loop;
  Roll& roll;
};
// These two functions add a loop with one roll to the plant. Loop and roll both get the name `name`. An
// unwinder begins with a full roll, and a winder with a small one.
RollStand add_unwinder(Plant& plant, const std::string& name = "unwinder");
RollStand add_winder(Plant& plant, const std::string& name = "winder");
/// Adds the servo drive that turns `roll`. `gear` is the number of turns that the motor makes for one of the
/// roll.
Lxm32Drive& add_roll_drive(Wiring& wiring, const Slot& slot, Lxm32Drive::Model model, Roll& roll,
                           double gear);
/// Returns a source for the raw value of the sensor of the roll's diameter. This sensor measures how far away
/// the roll's surface is.
[[nodiscard]] Source diameter_sensor(const Roll& roll);

// Ink.

/// Adds the board of a carriage, which has the level sensors and valves of the carriage's ink tanks, and a
/// climate sensor. The second carriage is mounted mirrored, so its board sees the inks in reverse order.
MotorBoard& add_carriage_board(Wiring& wiring, Line line, bool is_second = false);
/// Adds the board of a machine's only carriage, with a motor that lifts the heads. The motor needs the
/// board's input "Ready", which is off in an emergency and while the cover is open.
void add_carriage_with_z(Wiring& wiring, Line line);
/// Adds the board for the air tanks and the ink's pressure. The board also has the ink pumps of the first
/// carriage.
void add_pressure_board(Wiring& wiring, Line line);
/// Lets the board's eight pumps fill the carriage tanks from the index `first_tank` on.
void wire_ink_pumps(Wiring& wiring, PressureBoard& board, std::size_t first_tank);
/// Adds the board that turns the wiper and gives it water.
void add_wiper_board(Wiring& wiring, Line line);
/// Adds the heaters of a UV machine's inks: two controllers with four zones each, on the computer's CAN bus.
void add_uv_heaters(Wiring& wiring);

}  // namespace sim
