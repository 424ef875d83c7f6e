// The VX3, whose devices are all on the computer's CAN bus. Two inverters turn the rolls. Keys, dryer, vacuum
// plate and wiper are connected to the terminals of these inverters.

#include "simulation/devices/drives/atv312_inverter.h"
#include "simulation/machines/units.h"

namespace sim {

namespace {

// How far the carriage (X) and the belt (Y) go in one turn of their motors.
constexpr double x_mm_per_turn = 57;
constexpr double y_mm_per_turn = 25.55;
constexpr double roll_gear = 40;  // turns of the motor for one of the roll

/// Adds an inverter that turns `roll`.
Inverter& add_roll_inverter(Wiring& wiring, const Slot& slot, Roll& roll) {
  Inverter& inverter = add_inverter<Atv312Inverter>(wiring, slot);
  wiring.to_plant(roll.turns, [&inverter] { return inverter.revolutions() / roll_gear; });
  return inverter;
}

/// Adds the unwinder with its inverter. The dryer, the vacuum plate, and the keys for feed and pause are
/// connected to the same inverter.
void add_unwinder_and_dryer(Wiring& wiring) {
  Plant& plant = wiring.plant;
  const auto [loop, roll] = add_unwinder(plant);
  Heater& dryer = plant.add_heater("dryer");
  Inverter& inverter = add_roll_inverter(wiring, {can_bus, 14, "unwinder and dryer"}, roll);
  wiring.inputs(inverter, {
                              {1, inverted(loop.slack)},  // the dancer's switch: on while the media is tight
                              {2, plant.add_switch("key.unwinder_reverse")},
                              {3, plant.add_switch("key.unwinder_forward")},
                              {5, plant.add_switch("key.feed")},
                              {6, plant.add_switch("key.pause")},
                          });
  // The sensor reads 10,000 at 100 °C.
  wiring.analog_inputs<std::int16_t>(inverter, {{1, scaled(dryer.temperature, {0, 0, 100, 10'000})}});
  wiring.outputs(inverter, {{2, plant.add_load("vacuum_plate")}});
  // The program switches the heater of one kind of dryer by the analog output, and that of any other kind by
  // relay 1.
  wiring.to_plant(dryer.on, [&inverter] { return inverter.output(1) || inverter.analog_output() > 0; });
}

/// Adds the winder with its inverter. The motor, the water and the sensors of the wiper are connected to the
/// same inverter.
void add_winder_and_wiper(Wiring& wiring) {
  Plant& plant = wiring.plant;
  const auto [loop, roll] = add_winder(plant);
  Wiper& wiper = plant.add_wiper();
  Inverter& inverter = add_roll_inverter(wiring, {can_bus, 15, "winder and wiper"}, roll);
  wiring.inputs(inverter, {
                              {1, loop.slack},  // the dancer's switch: on while the media is slack
                              {2, plant.add_switch("key.winder_reverse")},
                              {3, plant.add_switch("key.winder_forward")},
                              {4, wiper.down},
                              {5, plant.add_switch("water_low")},
                              {6, plant.add_switch("waste_full")},
                          });
  wiring.outputs(inverter, {{1, wiper.motor_on}, {2, plant.add_load("wiper.water")}});
}

}  // namespace

void wire_vx3(Wiring& wiring) {
  Plant& plant = wiring.plant;
  add_pressure_board(wiring, can_bus);
  add_carriage_with_z(wiring, can_bus);
  wire_axis(wiring, add_drive<Lxm32Drive>(wiring, {can_bus, 11, "X"}), plant.x, x_mm_per_turn);
  wire_axis(wiring, add_endless_drive(wiring, {can_bus, 12, "belt"}, Lxm32Drive::Model::i), plant.belt,
            y_mm_per_turn);
  add_unwinder_and_dryer(wiring);
  add_winder_and_wiper(wiring);
}

}  // namespace sim
