#pragma once

#include <numbers>
#include <string>

#include "simulation/devices/boards/motor_board.h"
#include "simulation/devices/boards/pressure_board.h"
#include "simulation/devices/drives/inverter.h"
#include "simulation/devices/drives/lxm32_drive.h"
#include "simulation/machines/models.h"
#include "simulation/machines/wiring.h"

/// The families' wiring tables, and the units that several of them have.
namespace sim {

void wire_legacy(Wiring& wiring, const Build& build);
void wire_vx3(Wiring& wiring);
void wire_vx4(Wiring& wiring, const Build& build);
void wire_vxk(Wiring& wiring, const Build& build);

// Drives. The safety relay takes their torque.

inline constexpr double z_counts_per_mm = 100;
inline constexpr double moving_roll_mm_per_turn = 13.74687;

/// The mm of belt for one turn of its motor.
[[nodiscard]] constexpr double belt_mm_per_turn(double roller_diameter, double gear) {
  return roller_diameter * std::numbers::pi / gear;
}
template <std::derived_from<Drive> Make>
Make& add_drive(Wiring& wiring, const Slot& slot, auto... model) {
  auto& drive = wiring.add<Make>(slot, model...);
  wiring.to_device(wiring.plant.torque_off, [&drive](double off) { drive.cut_torque(off != 0); });
  return drive;
}
/// A drive without switches on its way, whose inputs are all free.
Lxm32Drive& add_endless_drive(Wiring& wiring, const Slot& slot, Lxm32Drive::Model model);
template <std::derived_from<Inverter> Make>
Inverter& add_inverter(Wiring& wiring, const Slot& slot) {
  auto& inverter = wiring.add<Make>(slot);
  wiring.to_device(wiring.plant.torque_off, [&inverter](double off) { inverter.cut_supply(off != 0); });
  return inverter;
}
void wire_axis(Wiring& wiring, Drive& drive, Axis& axis, double mm_per_turn);

// Rolls.

/// The first roll of a new loop, which takes its name.
struct RollStand {
  Loop& loop;
  Roll& roll;
};
RollStand add_unwinder(Plant& plant, const std::string& name = "unwinder");
RollStand add_winder(Plant& plant, const std::string& name = "winder");
Lxm32Drive& add_roll_drive(Wiring& wiring, const Slot& slot, Lxm32Drive::Model model, Roll& roll,
                           double gear);
/// What the sensor that looks at the roll's surface reads.
[[nodiscard]] Source diameter_sensor(const Roll& roll);

// Ink.

/// The board of a carriage, with its tanks, valves and climate. The second carriage is mounted mirrored.
MotorBoard& add_carriage_board(Wiring& wiring, Line line, bool is_second = false);
/// The carriage's board lifts the heads too, while neither the emergency nor the cover stops it.
void add_carriage_with_z(Wiring& wiring, Line line);
/// Air, the meniscus of all inks, and the pumps of the first carriage.
void add_pressure_board(Wiring& wiring, Line line);
void wire_ink_pumps(Wiring& wiring, PressureBoard& board, std::size_t first_tank);
void add_wiper_board(Wiring& wiring, Line line);
void add_uv_heaters(Wiring& wiring);

}  // namespace sim
