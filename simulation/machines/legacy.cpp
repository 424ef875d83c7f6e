// The legacy family: a motion unit and an ink-supply unit on the computer's CAN bus. These two PLCs do all
// the work.

#include "platform/number.h"
#include "simulation/devices/legacy/ink_unit.h"
#include "simulation/devices/legacy/motion_unit.h"
#include "simulation/machines/units.h"

namespace sim {

namespace {

using Input = MotionUnit::Input;
using Output = MotionUnit::Output;
using InkOutput = InkUnit::InkOutput;

// Counts of the encoders.
constexpr double x_counts_per_mm = 3600 / 25.4;
constexpr double belt_counts_per_mm = 32'570 / 25.4;
constexpr double roll_counts_per_mm = 2000 / moving_roll_mm_per_turn;

// These numbers are indexes of models in models.h.

/// Up to this model the capping rises to the heads. On the later ones the heads are lowered onto the capping.
constexpr int last_with_rising_capping = 2;
/// Up to this model the machine has a washer and a moving roll.
constexpr int last_with_washer = 6;
/// Only on this model the wiper rests at the far end of its way. On the others a stroke to the far end goes
/// on until the wiper is down.
constexpr int with_wiper_end = 3;

/// Lets the unit move this axis of the plant with its own axis `which`. The unit's way ends `margin` mm
/// before each limit switch of the plant.
void wire_unit_axis(Wiring& wiring, MotionUnit& unit, MotionUnit::Axis which, Axis& axis,
                    double counts_per_mm, double margin = 0) {
  unit.set_way(which,
               {.from = (axis.from + margin) * counts_per_mm, .to = (axis.to - margin) * counts_per_mm});
  unit.put_at(which, axis.place * counts_per_mm);
  wiring.to_plant(axis.place, [&unit, which, counts_per_mm] { return unit.position(which) / counts_per_mm; });
  wiring.to_plant(axis.speed, [&unit, which, counts_per_mm] { return unit.speed(which) / counts_per_mm; });
  wiring.to_plant(axis.homing, [&unit, which] { return unit.is_homing(which); });
}

/// Adds a capping that the unit raises to the heads, or lowers to open it. While the output `capping_enable`
/// is off, the capping stays as it is.
void wire_capping(Wiring& wiring, MotionUnit& unit) {
  Cylinder& capping = wiring.plant.add_capping();
  wiring.to_plant(capping.wanted, [&unit, &capping] {
    return unit.output(Output::capping_enable) ? !unit.output(Output::capping_open) : capping.wanted;
  });
  wiring.inputs<Input>(unit, {
                                 {Input::capping_up, capping.out},
                                 {Input::capping_up_sensor, capping.out},  // shown on the diagnostics pages
                                 {Input::capping_down, inverted(capping.out)},
                             });
}

/// Adds the washer, the moving roll, the widener, and the heaters of roll and belt. The washer cleans the
/// belt, and the widener spreads the media. The moving roll is also called the pressure roll, and a cylinder
/// lowers it onto the media.
void wire_washer_and_roll(Wiring& wiring, MotionUnit& unit) {
  // The moving roll runs to both ends of its way. They lie before the limit switches, because the plant
  // counts a roll on its limit switch as damage.
  constexpr double turning_margin = 20;  // mm
  Plant& plant = wiring.plant;
  wire_unit_axis(wiring, unit, MotionUnit::Axis::s, plant.add_moving_roll(), roll_counts_per_mm,
                 turning_margin);
  Cylinder& roll = plant.add_cylinder("pressure_roll.down");
  wiring.outputs<Output>(unit, {
                                   {Output::washer, plant.add_washer().wanted},
                                   {Output::washer_water_1, plant.add_load("washer.water.1")},
                                   {Output::washer_water_2, plant.add_load("washer.water.2")},
                                   {Output::antifoam, plant.add_load("washer.antifoam")},
                                   {Output::pressure_roll, roll.wanted},
                                   {Output::pressure_roll_heater, plant.add_heater("roll_heater").on},
                                   {Output::belt_heater, plant.add_heater("belt_heater").on},
                                   {Output::widener, plant.add_load("widener")},
                               });
  wiring.inputs<Input>(unit, {
                                 {Input::pressure_roll_down, roll.out},
                                 {Input::pressure_roll_button, plant.add_switch("key.pressure_roll")},
                             });
}

/// Adds the unit that moves carriage, belt, heads and wiper, and has the machine's keys, covers and lamps.
void add_motion_unit(Wiring& wiring, int model) {
  Plant& plant = wiring.plant;
  auto& unit = wiring.add<MotionUnit>({can_bus, 103, "motion unit"});
  wire_unit_axis(wiring, unit, MotionUnit::Axis::x, plant.x, x_counts_per_mm);
  wire_unit_axis(wiring, unit, MotionUnit::Axis::y, plant.belt, belt_counts_per_mm);
  wire_unit_axis(wiring, unit, MotionUnit::Axis::z, plant.z, z_counts_per_mm);
  // On most models a stroke of the wiper to the far end goes on until the wiper is down.
  unit.let_wiper_end_down(model != with_wiper_end);
  // "wiper.down" is added as a load, because nothing else in the plant follows from it.
  wiring.to_plant(plant.add_load("wiper.down"), [&unit] { return unit.wiper() == MotionUnit::Wiper::down; });

  // The unit has three inputs for folds, and this switch turns on all of them.
  const bool& fold = plant.add_switch("fold");
  wiring.inputs<Input>(unit, {
                                 {Input::emergency, plant.emergency},
                                 {Input::front_door_closed, inverted(plant.cover)},
                                 {Input::rear_door_open, plant.add_switch("rear_cover")},
                                 {Input::fabric_present, plant.media},
                                 {Input::fold_detected, fold},
                                 {Input::fold_abort, fold},
                                 {Input::fold_pause, fold},
                                 {Input::belt_forward_button, plant.add_switch("key.feed")},
                                 {Input::belt_reverse_button, plant.add_switch("key.feed_reverse")},
                                 {Input::rear_pause, plant.add_switch("key.pause")},
                                 {Input::speed_minus_button, plant.add_switch("key.slower")},
                                 {Input::speed_plus_button, plant.add_switch("key.faster")},
                             });
  wiring.outputs<Output>(unit, {
                                   {Output::heads_power, plant.add_load("heads_power")},
                                   {Output::paper_vacuum, plant.add_load("vacuum_plate")},
                                   {Output::static_bars, plant.add_load("static_bars")},
                                   {Output::exhauster, plant.add_load("exhauster")},
                                   {Output::dryer, plant.add_heater("dryer").on},
                                   {Output::red_lamp, plant.add_load("lamp.red")},
                                   {Output::yellow_lamp, plant.add_load("lamp.yellow")},
                                   {Output::beeper, plant.add_load("beeper")},
                               });
  if (model <= last_with_rising_capping) wire_capping(wiring, unit);
  if (model <= last_with_washer) wire_washer_and_roll(wiring, unit);
}

/// Connects the unit to the tanks, valves and pressure of one ink. `number` is 1 to 8.
void wire_ink(Wiring& wiring, InkUnit& unit, int number) {
  const auto index = static_cast<std::size_t>(number - 1);
  Ink& ink = wiring.plant.inks.at(index);
  Tank& tank = wiring.plant.tanks.at(index);
  const Wiring::Output<InkOutput> valves[] = {
      {InkOutput::pressure_valve, ink.pressure_valve},
      {InkOutput::vent_valve, ink.vent_valve},
      {InkOutput::vacuum_valve, ink.vacuum_valve},
      {InkOutput::valve_a, tank.outlet_open},  // between the carriage tank and the heads
  };
  for (const auto& row : valves) {
    wiring.to_plant(row.flag, [&unit, number, valve = row.channel] { return unit.output(valve, number); });
  }
  wiring.to_plant(ink.set_point, [&unit, number] { return unit.meniscus_set_point(number); });
  wiring.to_plant(tank.pump_on, [&unit, number] { return unit.is_pumping(number); });

  wiring.to_device(ink.main_tank_filled,
                   [&unit, number](double filled) { unit.set_main_tank(number, filled != 0); });
  // The unit takes both level sensors in one call, so one wire carries both: -1 for a low tank, 1 for a full
  // one.
  wiring.to_device([&tank] { return int{tank.full} - int{tank.low}; },
                   [&unit, number](double side) {
                     const bool is_low = side < 0;
                     const bool is_full = side > 0;
                     unit.set_carriage_tank(number, is_low, is_full);
                   });
  wiring.to_device(
      [&ink] { return std::round(ink.meniscus); },
      [&unit, number](double mbar) { unit.set_pressure(number, plat::clamp_to_integer<std::int8_t>(mbar)); });
}

/// Adds the unit that supplies the heads with ink. It has the valves, pumps and sensors of all inks, and a
/// climate sensor.
void add_ink_unit(Wiring& wiring, int model) {
  constexpr std::uint8_t first_kind = 10;        // the code with which the oldest units name their kind
  constexpr double climate_scale = 255.0 / 110;  // the highest value of a byte stands for 110 °C or 110 %
  auto& unit = wiring.add<InkUnit>({can_bus, 104, "ink-supply unit"});
  if (model <= last_with_rising_capping) unit.set_kind(first_kind);
  unit.set_climate(static_cast<std::uint8_t>(std::lround(room_temperature * climate_scale)),
                   static_cast<std::uint8_t>(std::lround(room_humidity * climate_scale)));
  for (int ink = 1; ink <= 8; ++ink) wire_ink(wiring, unit, ink);
  // The unit has an encoder of its own that reads the place of the carriage.
  wiring.to_device(wiring.plant.x.place, [&unit](double mm) {
    unit.set_encoder(static_cast<std::int32_t>(std::lround(mm * x_counts_per_mm)));
  });
}

}  // namespace

void wire_legacy(Wiring& wiring, const Build& build) {
  // The factory's compressed air is used for both the pressure and the vacuum.
  wiring.plant.air.source = Air::Source::factory;
  add_motion_unit(wiring, build.model);
  add_ink_unit(wiring, build.model);
}

}  // namespace sim
