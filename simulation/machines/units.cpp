#include "simulation/machines/units.h"

#include <cmath>

#include "simulation/devices/boards/plain_tables.h"

namespace sim {

namespace {

// The diameters that the rolls have at first, in mm. An unwinder begins with a full roll. A winder has
// already wound up some media.
constexpr double full_roll = 300;
constexpr double begun_roll = 120;

}  // namespace

// Drives.

void wire_axis(Wiring& wiring, Drive& drive, Axis& axis, double mm_per_turn) {
  // The belt has no limit switches, and its drive already has a way without ends (see add_endless_drive).
  if (std::isfinite(axis.from)) drive.set_way({.from = axis.from / mm_per_turn, .to = axis.to / mm_per_turn});
  drive.put_at(axis.place / mm_per_turn);
  wiring.to_plant(axis.place, [&drive, mm_per_turn] { return drive.revolutions() * mm_per_turn; });
  wiring.to_plant(axis.speed, [&drive, mm_per_turn] { return drive.rpm() / 60 * mm_per_turn; });
  wiring.to_plant(axis.homing, [&drive] { return drive.is_homing(); });
}

Lxm32Drive& add_endless_drive(Wiring& wiring, const Slot& slot, Lxm32Drive::Model model) {
  // At first the drive's inputs 1 to 3 belong to its two limit switches and its home switch. The input of a
  // limit switch is on until the motor reaches the limit, so on a way without ends it would always be on.
  // With the function "free input" an input shows only what is wired to it. The loop below gives this
  // function to all four inputs that can have a switch.
  constexpr std::uint16_t input_functions = 0x3007;  // an object with a sub-index for each input
  constexpr std::uint16_t free_input = 1;
  auto& drive = add_drive<Lxm32Drive>(wiring, slot, model);
  drive.set_way(Drive::endless);
  drive.put_at(0);  // the motor of a new drive is at revolution 10, but a roll of the plant begins at 0 turns
  for (std::uint8_t input = 1; input <= 4; ++input) drive.set(input_functions, input, free_input);
  return drive;
}

// Rolls.

RollStand add_unwinder(Plant& plant, const std::string& name) {
  Loop& loop = plant.add_loop(name, Loop::Side::before_belt);
  return {loop, plant.add_roll(name, loop, full_roll)};
}

RollStand add_winder(Plant& plant, const std::string& name) {
  Loop& loop = plant.add_loop(name, Loop::Side::behind_belt);
  return {loop, plant.add_roll(name, loop, begun_roll)};
}

Lxm32Drive& add_roll_drive(Wiring& wiring, const Slot& slot, Lxm32Drive::Model model, Roll& roll,
                           double gear) {
  Lxm32Drive& drive = add_endless_drive(wiring, slot, model);
  wiring.to_plant(roll.turns, [&drive, gear] { return drive.revolutions() / gear; });

  // In torque mode the drive only pulls, and the load decides how fast the roll turns. With media in the
  // machine the roll turns as fast as the media pulls it. Without media nothing holds the roll back, so it
  // turns slowly in the direction of the torque. While the motor has no power, the media turns only a roll
  // that yields.
  constexpr double free_rpm = 30;  // of the roll
  const auto load_rpm = [&drive, &roll, &media = wiring.plant.media] {
    if (!drive.is_enabled()) return roll.dragged_rpm;
    if (media) return roll.pulled_rpm;
    const int torque = drive.torque();
    return torque == 0 ? 0 : std::copysign(free_rpm, torque);
  };
  wiring.to_device(load_rpm, [&drive, gear](double rpm) { drive.set_load_rpm(rpm * gear); });
  return drive;
}

Source diameter_sensor(const Roll& roll) {
  // The sensor is 512 mm away from the bare core, which has a diameter of 74 mm, and reads 7876 there. It
  // would read 0 at the surface of a roll of 1098 mm, which would touch it.
  return scaled(roll.diameter, {1098, 0, 74, 7876});
}

// Ink.

MotorBoard& add_carriage_board(Wiring& wiring, Line line, bool is_second) {
  auto& board = wiring.add<MotorBoard>({line, 10, "carriage"}, MotorBoard::Kind::iob183);
  board.set_environment(room_temperature, room_humidity);
  if (is_second) wiring.plant.add_carriage();
  for (int k = 1; k <= 8; ++k) {
    // The second carriage has the tanks 9 to 16. Its mirrored board sees tank 16 first, which has the
    // index 15.
    Tank& tank = wiring.plant.tanks.at(static_cast<std::size_t>(is_second ? 16 - k : k - 1));
    wiring.inputs(board, {{2 * k - 1, tank.low}, {2 * k, tank.full}});
    // Each tank has a valve towards its heads, which the program calls valve A. These eight valves are the
    // outputs 1 to 4 and 9 to 12.
    wiring.outputs(board, {{k <= 4 ? k : k + 4, tank.outlet_open}});
  }
  return board;
}

void add_carriage_with_z(Wiring& wiring, Line line) {
  Plant& plant = wiring.plant;
  MotorBoard& board = add_carriage_board(wiring, line);
  // `counts_per_second` is the speed that the program orders as 1000.
  board.set_way({.from = plant.z.from * z_counts_per_mm,
                 .to = plant.z.to * z_counts_per_mm,
                 .counts_per_second = 4 * z_counts_per_mm});
  board.put_at(plant.z.place * z_counts_per_mm);
  wiring.to_plant(plant.z.place, [&board] { return board.place() / z_counts_per_mm; });
  wiring.to_plant(plant.z.speed, [&board] { return board.speed() / z_counts_per_mm; });
  wiring.to_plant(plant.z.homing, [&board] { return board.motion() == MotorBoard::Motion::homing; });
  wiring.to_device([&plant] { return !plant.emergency && !plant.cover; },
                   [&board](double ready) { board.set_ready(ready != 0); });
}

void add_pressure_board(Wiring& wiring, Line line) {
  Plant& plant = wiring.plant;
  auto& board = wiring.add<PressureBoard>({line, 9, "ink pressure"});
  wiring.outputs(board, {{5, plant.air.pressure_valve}, {6, plant.air.vacuum_valve}, {7, plant.air.pump_on}});

  // One regulator and one set of valves serve all inks, so each ink is wired to the same outputs.
  int channel = 0;
  for (Ink& ink : plant.inks) {
    wiring.outputs(board, {{2, ink.pressure_valve}, {3, ink.vent_valve}, {4, ink.vacuum_valve}});
    // The regulator's set-point 2360 stands for 75 mbar.
    wiring.to_plant(ink.set_point, [&board] { return board.set_point() * 75.0 / 2360; });
    // Each of the inputs 1 to 8 is on while the main tank of one ink is empty.
    wiring.inputs(board, {{++channel, inverted(ink.main_tank_filled)}});
  }

  // Each row has the number of an input, and then two pressures in mbar, each with the raw value that the
  // sensor reads there. Only input 4 measures compressed air. For all other inputs the pressures are given as
  // vacuums, so -100 means 100 mbar of pressure. The inputs 2 and 6 both measure the meniscus. Input 2 is the
  // standard sensor. Input 6 is the high-precision sensor, whose raw value falls while the vacuum grows.
  // Input 3 tells what the regulator itself reads, which here is simply its set point. The pressure is the
  // same above all inks, so only the first ink's pressure is measured.
  const Ink& first = plant.inks.front();
  wiring.analog_inputs<std::uint16_t>(board, {
                                                 {2, scaled(first.meniscus, {0, 992, 100, 1400})},
                                                 {3, scaled(first.set_point, {0, 903, 30.4, 1268})},
                                                 {4, scaled(plant.air.pressure, {0, 185, 4700, 3170})},
                                                 {5, scaled(plant.air.vacuum, {0, 180, 689, 598})},
                                                 {6, scaled(first.meniscus, {-100, 14745, 95.2, 2110})},
                                             });
  wire_ink_pumps(wiring, board, 0);
}

void wire_ink_pumps(Wiring& wiring, PressureBoard& board, std::size_t first_tank) {
  for (int pump = 1; pump <= 8; ++pump) {
    wiring.to_plant(wiring.plant.tanks.at(first_tank++).pump_on, [&board, pump] { return board.pwm(pump); });
  }
}

void add_wiper_board(Wiring& wiring, Line line) {
  constexpr double counts_per_turn = 40'000;
  Plant& plant = wiring.plant;
  auto& board = wiring.add<MotorBoard>({line, 8, "wiper"}, MotorBoard::Kind::iob196);
  // The home switch is on while the wiper is down, once in each turn. `counts_per_second` is the speed that
  // the program orders as 1000.
  board.set_way({.home_from = Wiper::down_from * counts_per_turn,
                 .home_to = Wiper::down_to * counts_per_turn,
                 .turn = counts_per_turn,
                 .counts_per_second = 10'000});
  board.put_at(0);
  wiring.to_plant(plant.add_wiper().turns, [&board] { return board.place() / counts_per_turn; });
  wiring.inputs(board, {{1, plant.add_switch("water_low")}, {2, plant.add_switch("waste_full")}});
  wiring.outputs(board, {{1, plant.add_load("wiper.water")}});
}

void add_uv_heaters(Wiring& wiring) {
  int ink = 0;
  for (const int node : {83, 84}) {
    auto& controller = wiring.add<PlainNode>({can_bus, node, "ink heaters"}, gfx4());
    for (const std::string zone : {":1", ":2", ":3", ":4"}) {
      // A zone heats one ink. The controller counts in tenths of a degree.
      Heater& heater = wiring.plant.add_heater("ink_heater." + std::to_string(++ink));
      wiring.to_plant(heater.set_point,
                      [&controller, name = "SetPoint" + zone] { return controller.output(name) / 10.0; });
      // A zone heats when it has a set point, unless the program has switched the zone off.
      wiring.to_plant(heater.on, [&controller, &heater, name = "Off" + zone] {
        return heater.set_point > 0 && controller.output(name) == 0;
      });
      wiring.signals(controller, {
                                     {"Temp." + zone, scaled(heater.temperature, {0, 0, 100, 1000})},
                                     {"Active set" + zone, scaled(heater.set_point, {0, 0, 100, 1000})},
                                 });
    }
  }
}

}  // namespace sim
