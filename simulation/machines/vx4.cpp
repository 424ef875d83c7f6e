// The VX4 family. Its devices are usually behind gateway 1: a modular I/O board, boards for ink and wiper,
// and a servo drive for the carriage, the belt and each roll. Of each model only the narrow machine is
// simulated. A wide one has other gears and one more output module.

#include "simulation/devices/boards/io_board.h"
#include "simulation/machines/units.h"

namespace sim {

namespace {

using Module = IoBoard::Module;
using Model = Lxm32Drive::Model;

constexpr double x_mm_per_turn = 40;
constexpr double belt_roller_diameter = 125;  // mm
// Turns of a motor for one of the roller or roll that it turns.
constexpr double belt_gear = 115;
constexpr double unwinder_gear = 40;
constexpr double winder_gear = 30;
constexpr double big_roll_gear = 45;
constexpr double feeder_gear = 30;

// A roll module is special equipment that has rolls with drives of its own: the big rolls, or the dual
// unwinder. These are the raw values that the dancers of such modules read while the media is tight.
constexpr double unwinder_tight = 9500;
constexpr double winder_tight = 9200;  // the feeder's dancer reads the same

// The positions of the I/O board's modules.
constexpr int input_module = 1;
constexpr int analog_module = 2;
constexpr int output_module = 3;

/// Adds the I/O board, with the machine's keys, lamps and switched loads.
IoBoard& add_io_board(Wiring& wiring, Line line) {
  Plant& plant = wiring.plant;
  auto& board =
      wiring.add<IoBoard>({line, 1, "inputs and outputs"},
                          std::vector{Module::digital_inputs, Module::analog, Module::digital_outputs});
  const Wiring::Input<int> inputs[] = {
      {1, plant.add_switch("key.feed")},
      {2, plant.add_switch("key.pause")},
      {3, plant.add_switch("key.unwinder_forward")},
      {4, plant.add_switch("key.unwinder_reverse")},
      {5, plant.add_switch("key.winder_forward")},
      {6, plant.add_switch("key.winder_reverse")},
      {7, plant.add_switch("key.restore")},
      {8, inverted(plant.add_switch("key.halt"))},  // this key opens its contact
      {14, plant.emergency},
      {15, plant.add_switch("phases_ok", true)},
      {16, plant.add_switch("ir_lamps.ok", true)},
  };
  const Wiring::Output<int> outputs[] = {
      {1, plant.add_load("vacuum_plate")}, {5, plant.add_load("heads_power")},
      {6, plant.add_load("ir_lamps")},     {7, plant.add_load("exhauster")},
      {13, plant.add_load("dryer.fan")},   {14, plant.add_heater("dryer").on},
      {16, plant.add_load("lamp.feed")},
  };
  // This board needs the position of a module besides the number of a channel. So the wires are added one by
  // one, and not by Wiring::inputs() and Wiring::outputs().
  for (const auto& row : inputs) {
    wiring.to_device(row.source, [&board, channel = row.channel](double on) {
      board.set_input(input_module, channel, on != 0);
    });
  }
  for (const auto& row : outputs) {
    wiring.to_plant(row.flag,
                    [&board, channel = row.channel] { return board.output(output_module, channel); });
  }
  return board;
}

/// Connects a dancer to an input of the I/O board. The sensor's raw value uses all 16 bits, so the board's
/// signed number is negative in the upper half of the range.
void wire_dancer(Wiring& wiring, IoBoard& board, int channel, const Loop& loop) {
  wiring.to_device(scaled(loop.dancer, {0, 0, Loop::deepest, 65'535}), [&board, channel](double raw) {
    board.set_analog_input(analog_module, channel, static_cast<std::int16_t>(std::lround(raw)));
  });
}

// These functions add the usual rolls, whose dancers are connected to the I/O board.

void add_usual_unwinder(Wiring& wiring, Line line, IoBoard& board) {
  const auto [loop, roll] = add_unwinder(wiring.plant);
  add_roll_drive(wiring, {line, 14, "unwinder"}, Model::i, roll, unwinder_gear);
  wire_dancer(wiring, board, 1, loop);
}

RollStand add_usual_winder(Wiring& wiring, Line line, IoBoard& board) {
  const RollStand winder = add_winder(wiring.plant);
  add_roll_drive(wiring, {line, 15, "winder"}, Model::i, winder.roll, winder_gear);
  wire_dancer(wiring, board, 2, winder.loop);
  return winder;
}

// The following functions add the roll modules and the front winder, which are on line 1 of the gateway. The
// keys and sensors of a module are connected to the module's drives.

/// Adds the drive of a big roll, with the sensor of the roll's diameter.
Lxm32Drive& add_big_roll(Wiring& wiring, int node, const std::string& role, Roll& roll) {
  Lxm32Drive& drive = add_roll_drive(wiring, {line_1, node, role}, Model::m, roll, big_roll_gear);
  wiring.analog_inputs<std::int16_t>(drive, {{12, diameter_sensor(roll)}});
  return drive;
}

/// Connects a dancer to the drive. The raw value is `raw_when_tight` while the media is tight, and 0 when the
/// dancer is at its deepest.
void wire_module_dancer(Wiring& wiring, Lxm32Drive& drive, const Loop& loop, double raw_when_tight) {
  wiring.analog_inputs<std::int16_t>(drive,
                                     {{11, scaled(loop.dancer, {0, raw_when_tight, Loop::deepest, 0})}});
}

/// Adds two keys. Connects the first key to the input `first_channel` of the drive, and the second key to the
/// next input.
void wire_module_keys(Wiring& wiring, Lxm32Drive& drive, int first_channel, const std::string& first,
                      const std::string& second) {
  wiring.inputs(drive, {
                           {first_channel, wiring.plant.add_switch("key." + first)},
                           {first_channel + 1, wiring.plant.add_switch("key." + second)},
                       });
}

/// Adds an unwinder and a winder for big rolls, and the feeder between the belt and the winder.
void add_big_rolls(Wiring& wiring) {
  Plant& plant = wiring.plant;
  const RollStand unwinder = add_unwinder(plant);
  Lxm32Drive& unwinder_drive = add_big_roll(wiring, 14, "unwinder", unwinder.roll);
  wire_module_dancer(wiring, unwinder_drive, unwinder.loop, unwinder_tight);
  wire_module_keys(wiring, unwinder_drive, 10, "module_unwinder_forward", "module_unwinder_reverse");

  // The feeder is a roller that takes the media off the belt and hands it to the winder. Its loop is added
  // before the winder's, because the plant moves the loops in the order in which they were added. So the
  // winder's loop gets what the feeder has passed on in the same call of Plant::advance(). The feeder is as
  // thick as the belt's roller.
  Loop& feeder_loop = plant.add_loop("feeder", Loop::Side::behind_belt);
  Roll& feeder = plant.add_roll("feeder", feeder_loop, belt_roller_diameter);
  feeder.is_roller = true;
  Lxm32Drive& feeder_drive = add_roll_drive(wiring, {line_1, 16, "feeder"}, Model::m, feeder, feeder_gear);
  wire_module_dancer(wiring, feeder_drive, feeder_loop, winder_tight);
  wire_module_keys(wiring, feeder_drive, 12, "module_feed", "module_pause");

  const RollStand winder = add_winder(plant);
  winder.loop.fed_by = &feeder_loop;
  Lxm32Drive& winder_drive = add_big_roll(wiring, 15, "winder", winder.roll);
  wire_module_dancer(wiring, winder_drive, winder.loop, winder_tight);
  wire_module_keys(wiring, winder_drive, 10, "module_winder_forward", "module_winder_reverse");
}

/// Adds two unwinders that share one dancer. The operator's selector decides which of them has the media.
void add_dual_unwinder(Wiring& wiring) {
  Plant& plant = wiring.plant;
  const auto [loop, first] = add_unwinder(plant);
  Roll& second = plant.add_roll("second_unwinder", loop, first.diameter);
  const bool& uses_second = plant.add_switch("key.second_unwinder");
  wiring.to_plant(first.threaded, inverted(uses_second));
  wiring.to_plant(second.threaded, uses_second);

  Lxm32Drive& first_drive = add_big_roll(wiring, 14, "unwinder", first);
  wire_module_dancer(wiring, first_drive, loop, unwinder_tight);
  wiring.inputs(first_drive, {{10, inverted(uses_second)}});  // the selector: on for the first unwinder
  wire_module_keys(wiring, first_drive, 12, "module_feed", "module_pause");
  // These keys are connected to the second drive, but they turn whichever unwinder is selected.
  wire_module_keys(wiring, add_big_roll(wiring, 15, "second unwinder", second), 10, "module_unwinder_forward",
                   "module_unwinder_reverse");
}

/// Adds a second winder, which shares the dancer of the usual winder. Only one of the two winders has the
/// media: the front winder while "front_winder.threaded" is on.
void add_front_winder(Wiring& wiring, const RollStand& winder) {
  Roll& front = wiring.plant.add_roll("front_winder", winder.loop, winder.roll.diameter);
  const bool& threaded = wiring.plant.add_switch("front_winder.threaded", true);
  wiring.to_plant(front.threaded, threaded);
  wiring.to_plant(winder.roll.threaded, inverted(threaded));
  // The front winder has the key for reverse on the first input. The big rolls have the key for forward
  // first.
  wire_module_keys(wiring, add_roll_drive(wiring, {line_1, 16, "front winder"}, Model::i, front, winder_gear),
                   1, "front_winder_reverse", "front_winder_forward");
}

}  // namespace

void wire_vx4(Wiring& wiring, const Build& build) {
  Plant& plant = wiring.plant;
  // With `usb2can` the devices of line 0 are on the computer's own CAN bus instead.
  const Line line = build.variant == Variant::usb2can ? can_bus : line_0;
  IoBoard& board = add_io_board(wiring, line);
  add_wiper_board(wiring, line);
  add_pressure_board(wiring, line);
  add_carriage_with_z(wiring, line);
  wire_axis(wiring, add_drive<Lxm32Drive>(wiring, {line, 11, "X"}, Model::m), plant.x, x_mm_per_turn);
  wire_axis(wiring, add_endless_drive(wiring, {line, 12, "belt"}, Model::i), plant.belt,
            belt_mm_per_turn(belt_roller_diameter, belt_gear));

  // Big rolls take the place of both usual rolls, and a dual unwinder only that of the usual unwinder.
  if (build.variant == Variant::big_roll) return add_big_rolls(wiring);
  if (build.variant == Variant::dual_unwinder) {
    add_dual_unwinder(wiring);
  } else {
    add_usual_unwinder(wiring, line, board);
  }
  const RollStand winder = add_usual_winder(wiring, line, board);
  if (build.variant == Variant::front_winder) add_front_winder(wiring, winder);
}

}  // namespace sim
