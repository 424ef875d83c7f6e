// The VXK family: Corvina and VXK'20. Most of their devices are on the two lines of gateway 1. A safety
// controller watches the emergency buttons and covers. Of each model only the narrow machine is simulated. A
// wide VXK'20 has another gear at its belt.

#include "simulation/devices/boards/plain_tables.h"
#include "simulation/devices/drives/m200_inverter.h"
#include "simulation/devices/drives/mkt_drive.h"
#include "simulation/machines/units.h"

namespace sim {

namespace {

using Model = Lxm32Drive::Model;

constexpr double x_mm_per_turn = 40;
constexpr double z_mm_per_turn = 125 / z_counts_per_mm;  // one turn of a Z motor is 125 counts
constexpr double belt_roller_diameter = 393;             // mm
// Turns of a motor for one of the roll that it turns.
constexpr double unwinder_gear = 10;
constexpr double external_roll_gear = 28;
constexpr double blade_stroke_seconds = 0.3;

/// The scale of the temperature boards, which count in tenths of a degree.
constexpr Scale tenths{0, 0, 1, 10};

/// Adds the safety controller, which also switches some of the machine's loads. At first no emergency button
/// is pressed, all covers are closed, and nothing is wrong with the controller's buses.
PlainNode& add_safety_controller(Wiring& wiring) {
  constexpr int last_guard = 27;  // emergency buttons and covers: their inputs are on while all is well
  constexpr int chains = 7;       // safety chains: a status of 1 shows that a chain is sound
  Plant& plant = wiring.plant;
  // With this switch the controller tells a version that the program does not know.
  const bool& outdated = plant.add_switch("safety_outdated");
  auto& safety = wiring.add<PlainNode>({line_0, 16, "safety controller"}, flexi());
  for (int input = 1; input <= last_guard; ++input) safety.set_input(input, true);
  for (int chain = 1; chain <= chains; ++chain) safety.set_input("FlexiLoop " + std::to_string(chain), 1);
  wiring.signals(safety, {
                             {"Operational", always_on},
                             {"SysStatus", always_on},  // the safety bus to the external units works
                             {"Version", [&outdated] { return outdated ? 0 : 2; }},
                             {"Global EMCY", plant.emergency},
                         });

  bool& air_blade = plant.add_load("air_blade");
  bool& exhauster = plant.add_load("exhauster");
  bool& vacuum_plate = plant.add_load("vacuum_plate");
  bool& heads_power = plant.add_load("heads_power");
  wiring.outputs(safety, {{2, air_blade}, {3, exhauster}, {4, vacuum_plate}, {6, heads_power}});
  wiring.inputs(safety, {
                            {1, inverted(plant.emergency)},
                            {10, inverted(plant.cover)},
                            {25, inverted(plant.add_switch("rear_cover"))},
                            {33, air_blade},  // the inputs 33 to 35 tell that these contactors have switched
                            {34, exhauster},
                            {35, vacuum_plate},
                            {36, always_on},    // all phases of the mains are there
                            {38, heads_power},  // the contactor of the heads has switched
                            {40, plant.add_switch("key.service")},
                            {42, plant.add_switch("carriage_fold")},  // a switch that finds a fold
                        });
  return safety;
}

/// Adds the operator's keypad. Some of its buttons are selectors, which stay as the operator has set them. So
/// their contacts may be on at first.
void add_keypad(Wiring& wiring) {
  struct Key {
    const char* contact;  // "2.1" is the first contact of button 2
    const char* name;
    bool on = false;
  };
  constexpr Key keys[] = {
      {"1.1", "feed"},
      {"2.1", "roll_pendulum"},  // "roll" is the moving roll, which this contact lets swing to and fro
      {"2.2", "roll_auto"},      // lets the moving roll follow the belt
      {"3.1", "centering"},
      {"4.1", "unwinder_runs_reverse"},  // selects the unwinder's direction, as the next contact does
      {"4.2", "unwinder_runs_forward", true},
      {"5.1", "pause"},
      {"6.1", "roll_reverse"},  // jogs the moving roll, as the next contact does
      {"6.2", "roll_forward"},
      {"8.1", "unwinder_reverse"},  // jogs the unwinder, as the next contact does
      {"8.2", "unwinder_forward"},
      {"9.1", "slower"},
      {"9.2", "faster"},
      {"10.1", "pressure_roll"},  // a press lowers the moving roll, or lifts a lowered one
      {"11.1", "widener_reverse"},
      {"11.2", "widener_forward"},
      {"12.1", "unwinder_feeds", true},  // on: keeps a loop of loose media; off: holds the media tight
  };
  auto& keypad = wiring.add<PlainNode>({line_1, 2, "keypad"}, iob238());
  for (const auto& [contact, name, on] : keys) {
    wiring.signals(keypad, {{std::string("Button:") + contact,
                             wiring.plant.add_switch(std::string("key.") + name, on)}});
  }
}

/// Adds the board of a carriage.
void add_carriage(Wiring& wiring, Line line, bool is_second) {
  // A trap catches ink that has got into a vacuum line. Input 17 is on while the trap for the carriage tanks
  // is dry, and input 19 while the trap for the degasser is dry.
  wiring.inputs(add_carriage_board(wiring, line, is_second), {{17, always_on}, {19, always_on}});
}

/// Adds a motor that lifts the heads. On Corvina it lifts one end of the beam on which the carriages run.
void add_z_drive(Wiring& wiring, Line line, Axis& axis) {
  wire_axis(wiring, add_drive<MktDrive>(wiring, {line, 1, "Z"}), axis, z_mm_per_turn);
}

/// Adds the sensor that measures the height of one end of the beam.
void add_z_sensor(Wiring& wiring, Line line, const Axis& axis) {
  wiring.signals(wiring.add<PlainNode>({line, 5, "Z sensor"}, msa501()),
                 {
                     {"Position:", [&axis] { return axis.place * z_counts_per_mm; }},
                     {"Speed (mm/s):", axis.speed},
                 });
}

/// Adds what only Corvina has: a second carriage with its ink pumps, a second motor that lifts the other end
/// of the beam, and a height sensor at each end.
void add_second_side(Wiring& wiring) {
  add_carriage(wiring, line_1, /*is_second=*/true);
  wire_ink_pumps(wiring, wiring.add<PressureBoard>({line_1, 8, "second ink pumps"}), Plant::colours);
  Axis& second_z = wiring.plant.add_second_z();
  add_z_drive(wiring, line_1, second_z);
  add_z_sensor(wiring, line_0, wiring.plant.z);
  add_z_sensor(wiring, line_1, second_z);
}

/// Adds the board with the two fold sensors. The sensor for media and the static bars, which are
/// electrostatic bars at the media, are connected to the same board.
void add_fold_sensors(Wiring& wiring) {
  Plant& plant = wiring.plant;
  auto& board = wiring.add<PlainNode>({line_0, 4, "fold sensors"}, iob224());
  const bool& fold = plant.add_switch("fold");
  // The raw value of both sensors, which measure how far away the media is. A fold is nearer to them.
  const Source distance = [&fold] { return fold ? 500 : 2000; };
  wiring.signals(board, {{"A.IN:1", distance}, {"A.IN:2", distance}});
  // The board compares each sensor with a threshold. By the inputs 25 and 26 it tells that the sensors have
  // found a fold.
  wiring.inputs(board, {{3, plant.media}, {25, fold}, {26, fold}});
  wiring.outputs(board, {{2, plant.add_load("static_bars")}});
}

/// Adds the washer of the belt, with its blade and brushes. One cylinder raises and lowers the blade, and
/// another one turns it. In a cleaning the lowered blade turns, and so scrapes itself clean.
void add_washer(Wiring& wiring) {
  Plant& plant = wiring.plant;
  Cylinder& washer = plant.add_washer();
  Cylinder& blade = plant.add_cylinder("blade.up", blade_stroke_seconds);
  Cylinder& blade_turn = plant.add_cylinder("blade.turned_up", blade_stroke_seconds);
  auto& control = wiring.add<PlainNode>({line_0, 7, "washer"}, impact67());
  wiring.outputs(control, {
                              {1, washer.wanted},
                              {2, blade.wanted},
                              {3, plant.add_load("washer.water.1")},
                              {4, plant.add_load("washer.antifoam")},
                              {5, blade_turn.wanted},
                              {7, plant.add_load("washer.water.2")},
                          });
  wiring.inputs(control, {
                             {1, blade.out},
                             {2, inverted(blade_turn.out)},
                             {5, washer.out},
                             {6, blade_turn.out},
                             {8, plant.add_switch("washer.drawer_in", true)},
                         });

  Inverter& brushes = add_inverter<M200Inverter>(wiring, {line_0, 6, "brushes"});
  wiring.inputs(brushes, {{1, always_on}, {2, always_on}});  // thermal contacts, closed while all is cool
  wiring.to_plant(plant.add_speed("washer.brushes", "rpm"), [&brushes] { return brushes.rpm(); });
}

/// Adds a temperature board and its heater, which gets the name `name` in the plant.
PlainNode& add_heater_board(Wiring& wiring, const Slot& slot, const std::string& name) {
  Heater& heater = wiring.plant.add_heater(name);
  auto& board = wiring.add<PlainNode>(slot, iob231());
  wiring.to_plant(heater.on, [&board] { return board.output("PID.RUN:1"); });
  wiring.to_plant(heater.set_point, [&board] { return board.output("T.SETP:") / 10.0; });
  wiring.signals(board, {{"T.IN:1", scaled(heater.temperature, tenths)}, {"Run", heater.on}});
  return board;
}

void add_belt_heater(Wiring& wiring) {
  PlainNode& board = add_heater_board(wiring, {line_0, 15, "belt heater"}, "belt_heater");
  // These inputs have thermal contacts, which are closed while all is cool.
  wiring.inputs(board, {{2, always_on}, {3, always_on}, {4, always_on}});
  wiring.outputs(board, {{1, wiring.plant.add_load("belt_heater.fans")}});
}

/// Adds the moving roll, with its drive, its heater and the cylinder that lowers it onto the media.
void add_moving_roll(Wiring& wiring) {
  Plant& plant = wiring.plant;
  wire_axis(wiring, add_drive<Lxm32Drive>(wiring, {line_1, 12, "moving roll"}), plant.add_moving_roll(),
            moving_roll_mm_per_turn);

  Cylinder& roll = plant.add_cylinder("pressure_roll.down");
  PlainNode& board = add_heater_board(wiring, {line_1, 7, "pressure roll"}, "roll_heater");
  wiring.outputs(board, {{1, roll.wanted}, {2, plant.add_load("widener")}});
  wiring.inputs(board, {
                           {1, inverted(roll.out)},  // the roll is up
                           {2, roll.out},            // the roll is down
                           {3, always_on},           // the heater's relay is ready
                           {4, always_on},           // thermal contacts
                           {5, always_on},
                           {6, always_on},
                       });
}

/// Adds the widener, a unit that spreads the media and can hold its tension. It has a drive, and a board for
/// the centering of the media.
void add_widener(Wiring& wiring) {
  Lxm32Drive& drive = add_endless_drive(wiring, {line_1, 16, "widener"}, Model::i);
  wiring.to_plant(wiring.plant.add_speed("widener.motor", "rpm"), [&drive] { return drive.rpm(); });
  wiring.inputs(wiring.add<PlainNode>({line_1, 13, "centering"}, iob224()), {{1, always_on}});  // ready
}

/// Adds the machine's own unwinder. The switch of its dancer is connected to its drive. The belt can pull web
/// off this roll, as it does whenever the roll holds the media tight instead of feeding it.
void add_built_in_unwinder(Wiring& wiring) {
  const auto [loop, roll] = add_unwinder(wiring.plant);
  roll.yields = true;
  wiring.inputs(add_roll_drive(wiring, {line_1, 14, "unwinder"}, Model::i, roll, unwinder_gear),
                {{1, loop.slack}});
}

/// Adds the drive of an external roll behind a gateway of its own. The drive also has the roll's sensors and
/// keys.
void add_external_roll(Wiring& wiring, int gateway, const RollStand& stand, const std::string& name) {
  Plant& plant = wiring.plant;
  Lxm32Drive& drive =
      add_roll_drive(wiring, {{gateway, 0}, 1, name}, Model::m, stand.roll, external_roll_gear);
  // The dancer's sensor reads 9800 while the media is tight, and 0 when the dancer is at its deepest.
  wiring.analog_inputs<std::int16_t>(drive, {
                                                {11, scaled(stand.loop.dancer, {0, 9800, Loop::deepest, 0})},
                                                {12, diameter_sensor(stand.roll)},
                                            });
  wiring.inputs(drive, {
                           {10, plant.add_switch("key." + name + "_forward")},
                           {11, plant.add_switch("key." + name + "_reverse")},
                           {13, plant.add_switch("key." + name + "_feed")},
                       });
}

/// Adds the PLC of a dryer or an external roll that runs by itself. The machine only tells this PLC how the
/// belt moves, and whether a job is printing.
void add_link(Wiring& wiring, int node, const std::string& name) {
  constexpr double speed_unit = 50.0 / 60;  // the program tells speeds in steps of 50 mm/min
  // output() and analog_output() take the number of the PLC's module first, and then the channel.
  Plant& plant = wiring.plant;
  Plc& plc = wiring.add_plc(node, name);
  wiring.to_plant(plant.add_speed(name + ".speed", "mm/s"),
                  [&plc] { return plc.analog_output(0, 1) * speed_unit; });
  wiring.to_plant(plant.add_speed(name + ".average_speed", "mm/s"),
                  [&plc] { return plc.analog_output(0, 2) * speed_unit; });
  wiring.to_plant(plant.add_load(name + ".forward"), [&plc] { return plc.output(0, 1); });
  wiring.to_plant(plant.add_load(name + ".backward"), [&plc] { return plc.output(0, 2); });
  wiring.to_plant(plant.add_load(name + ".printing"), [&plc] { return plc.output(0, 3); });
}

/// Connects the safety circuits of the external rolls to the safety controller. The controller numbers the
/// external units: the unwinder is its device 4, and the winder its device 5. At first both report that they
/// are connected and ready.
void link_external_rolls(Wiring& wiring, PlainNode& safety) {
  constexpr int connected_and_ready = 0xa0;  // bits of a device's status
  wiring.signals(safety, {{"Dev4", connected_and_ready}, {"Dev5", connected_and_ready}});
}

}  // namespace

void wire_vxk(Wiring& wiring, const Build& build) {
  Plant& plant = wiring.plant;
  const bool is_corvina = build.model == corvina;
  plant.air.source = Air::Source::pump_and_factory;  // the factory gives the pressure, a pump the vacuum

  PlainNode& safety = add_safety_controller(wiring);
  wire_axis(wiring, add_drive<Lxm32Drive>(wiring, {line_0, 11, "X"}, Model::m), plant.x, x_mm_per_turn);
  wire_axis(wiring, add_endless_drive(wiring, {line_0, 12, "belt"}, Model::a), plant.belt,
            belt_mm_per_turn(belt_roller_diameter, /*gear=*/is_corvina ? 63 : 119));
  add_z_drive(wiring, line_0, plant.z);
  add_carriage(wiring, line_0, /*is_second=*/false);
  add_pressure_board(wiring, line_1);
  if (is_corvina) add_second_side(wiring);
  add_wiper_board(wiring, line_0);
  add_fold_sensors(wiring);
  add_washer(wiring);
  add_belt_heater(wiring);
  add_moving_roll(wiring);
  add_widener(wiring);
  add_built_in_unwinder(wiring);
  add_keypad(wiring);
  add_link(wiring, 52, "dryer_link");

  if (build.variant == Variant::external_rolls) {
    // The built-in unwinder stays. In the plant each unwinder has media of its own, which the belt takes in.
    link_external_rolls(wiring, safety);
    add_external_roll(wiring, 4, add_unwinder(plant, "external_unwinder"), "external_unwinder");
    add_external_roll(wiring, 5, add_winder(plant, "external_winder"), "external_winder");
  } else if (build.variant == Variant::roll_links) {
    link_external_rolls(wiring, safety);
    add_link(wiring, 54, "unwinder_link");
    add_link(wiring, 55, "winder_link");
  }
}

}  // namespace sim
