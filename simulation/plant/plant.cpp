#include "simulation/plant/plant.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace sim {

namespace {

/// How long after the beginning of an emergency a safety relay that is not quick takes the torque.
constexpr double torque_off_seconds = 1;

// These lengths are in mm.
/// Below this height the heads scrape over the belt. The belt is at -5, and 0.5 mm of play is allowed.
constexpr double lowest_free_z = -5.5;
// How far beside their place on the capping the heads still count as capped.
constexpr double capping_x_play = 1.2;
constexpr double capping_z_play = 0.2;
/// How far from its place on the capping the carriage may stand without its ink dripping onto the belt.
constexpr double drip_free_distance = 5;
/// How far the belt may run back against the raised washer. The bristles of the brushes and the lip of the
/// blade bend by so much. After that they turn over, and are torn.
constexpr double washer_play = 5;

// These times are in seconds.
/// For how long heads may drip. When a cleaning ends, the vacuum needs some seconds to come back. A longer
/// dripping empties the tank.
constexpr double longest_dripping = 20;
/// For how long ink may still be pressed out after the beginning of an emergency.
constexpr double longest_purge_in_emergency = 1;

constexpr Plant::Range off_or_on{0, 1};

/// Returns the name of one of several equal parts. `index` counts from 0, but the number in the name from 1.
[[nodiscard]] std::string numbered(std::string_view name, std::size_t index) {
  return std::string(name) + '.' + std::to_string(index + 1);
}

}  // namespace

/// Gives names to the values that every model has. A user of the simulator can type "show", which lists
/// the values in this order. He can change those that have a range here, such as `off_or_on`. The others
/// follow from what the devices and the plant do.
Plant::Plant() {
  values_.push_back({"emergency", &emergency, "", off_or_on});
  values_.push_back({"cover", &cover, "", off_or_on});
  values_.push_back({"quick_relay", &quick_relay, "", off_or_on});
  values_.push_back({"torque_off", &torque_off});
  values_.push_back({"media", &media, "", off_or_on});
  values_.push_back({"capped", &capped_});
  name_axis("x", x);
  name_axis("z", z);
  name_axis("belt", belt);
  values_.push_back({"air", &air.supplied, "", off_or_on});
  values_.push_back({"vacuum", &air.vacuum, "mbar", Range{0, Air::highest_vacuum}});
  values_.push_back({"pressure", &air.pressure, "mbar", Range{0, Air::highest_pressure}});
  for (std::size_t i = 0; i < colours; ++i) {
    values_.push_back({numbered("main_tank", i), &inks[i].main_tank_filled, "", off_or_on});
  }
  for (std::size_t i = 0; i < colours; ++i) {
    values_.push_back({numbered("meniscus", i), &inks[i].meniscus, "mbar"});
  }
  add_carriage();
}

// Further parts.

void Plant::name_axis(const std::string& name, Axis& axis) {
  named_axes_.push_back({name, &axis});
  values_.push_back({name, &axis.place, "mm"});
  values_.push_back({name + ".speed", &axis.speed, "mm/s"});
}

void Plant::add_carriage() {
  for (std::size_t i = 0; i < colours; ++i) {
    Tank& tank = tanks.emplace_back();
    values_.push_back({numbered("tank", tanks.size() - 1), &tank.level, "%", Range{0, 100}});
  }
}

Axis& Plant::add_second_z() {
  name_axis("z2", second_z_.emplace(z));  // a copy of `z`: the same limits, and the same height at first
  return *second_z_;
}

Axis& Plant::add_moving_roll() {
  name_axis("moving_roll", moving_roll_.emplace(Axis{.from = -60, .to = 450, .place = 50}));
  return *moving_roll_;
}

Wiper& Plant::add_wiper() {
  wiper_ = Wiper{};
  values_.push_back({"wiper", &wiper_->turns, "turns"});
  values_.push_back({"wiper.down", &wiper_->down});
  return *wiper_;
}

Cylinder& Plant::add_capping() {
  // The machine starts with its heads capped, so the capping's cylinder is all the way out.
  Cylinder& capping = add_cylinder("capping.up");
  capping.wanted = capping.out = true;
  capping.travel = 1;
  capping_ = &capping;
  return capping;
}

Cylinder& Plant::add_washer() {
  Cylinder& washer = add_cylinder("washer.up");
  washer_ = &washer;
  return washer;
}

Cylinder& Plant::add_cylinder(const std::string& name, double stroke_seconds) {
  Cylinder& cylinder = cylinders_.emplace_back(Cylinder{.stroke_seconds = stroke_seconds});
  values_.push_back({name, &cylinder.out});
  return cylinder;
}

Heater& Plant::add_heater(const std::string& name) {
  Heater& heater = heaters_.emplace_back();
  values_.push_back({name, &heater.temperature, "°C", Range{0, 300}});
  values_.push_back({name + ".on", &heater.on});
  return heater;
}

Loop& Plant::add_loop(const std::string& name, Loop::Side side) {
  Loop& loop = loops_.emplace_back(Loop{.side = side});
  named_loops_.push_back({name, &loop});
  values_.push_back({name + ".dancer", &loop.dancer, "mm", Range{0, Loop::deepest}});
  return loop;
}

Roll& Plant::add_roll(const std::string& name, Loop& loop, double diameter) {
  Roll& roll = loop.rolls.emplace_back(Roll{.diameter = diameter});
  values_.push_back({name, &roll.turns, "turns"});
  values_.push_back({name + ".diameter", &roll.diameter, "mm", Range{Roll::core_diameter, 1000}});
  return roll;
}

bool& Plant::add_switch(const std::string& name, bool on) {
  values_.push_back({name, &flags_.emplace_back(on), "", off_or_on});
  return flags_.back();
}

bool& Plant::add_load(const std::string& name) {
  values_.push_back({name, &flags_.emplace_back(false)});
  return flags_.back();
}

double& Plant::add_speed(const std::string& name, const char* unit) {
  values_.push_back({name, &speeds_.emplace_back(0), unit});
  return speeds_.back();
}

// The values by name.

double Plant::Value::get() const {
  return std::visit([](const auto* value) -> double { return *value; }, place);
}

void Plant::Value::set(double number) const {
  std::visit([number]<class T>(T* value) { *value = static_cast<T>(number); }, place);
}

const Plant::Value* Plant::find(std::string_view name) const {
  const auto found = std::ranges::find(values_, name, &Value::name);
  return found == values_.end() ? nullptr : &*found;
}

// What happens.

void Plant::advance(double seconds) {
  emergency_seconds_ = emergency ? emergency_seconds_ + seconds : 0;
  // A quick safety relay takes the torque at once, in an emergency and for an open cover. The other kind
  // takes it only in an emergency, `torque_off_seconds` after the beginning.
  torque_off = quick_relay ? emergency || cover : emergency_seconds_ >= torque_off_seconds;

  air.advance(seconds);
  for (Ink& ink : inks) ink.advance(air, seconds);
  // The tanks of a second carriage hold the same inks as those of the first.
  for (std::size_t i = 0; i < tanks.size(); ++i) tanks[i].advance(inks[i % colours], seconds);
  // Only machines that use the factory's compressed air have cylinders. Without this air the cylinders stay
  // where they are.
  for (Cylinder& cylinder : cylinders_) cylinder.advance(air.supplied ? seconds : 0);
  for (Heater& heater : heaters_) heater.advance(seconds);
  if (wiper_) wiper_->advance(torque_off ? 0 : seconds);
  const double travel = belt.place - std::exchange(belt_before_, belt.place);
  move_web(travel);
  wash_belt(travel);

  // Either the capping has risen to the heads, or the heads have been lowered onto it.
  const bool is_shut = capping_ ? capping_->out : std::abs(z.place - capping_z) < capping_z_play;
  capped_ = is_shut && std::abs(x.place - capping_x) < capping_x_play;
  look_for_damage();
}

void Plant::move_web(double travel) {
  for (Loop& loop : loops_) {
    // When the media ends, only the loops before the belt lose their web.
    if (loop.side == Loop::Side::before_belt) loop.set_media(media);
    loop.advance(travel, belt.speed);
  }
}

void Plant::wash_belt(double travel) {
  // The washer touches the belt only at the end of its stroke. On its way down it is free at once.
  const bool touches_belt = washer_ && washer_->travel == 1;
  washed_back_ = touches_belt ? std::max(washed_back_ - travel, 0.0) : 0;
}

void Plant::look_for_damage() {
  for (const auto& [name, axis] : named_axes_) {
    const bool is_at_limit = axis->place <= axis->from || axis->place >= axis->to;
    // A homing may look for its reference at a limit switch.
    if (is_at_limit && !axis->homing) note_damage(name + " ran onto a limit switch");
  }
  if (x.speed != 0 && std::min(z.place, second_z_.value_or(z).place) < lowest_free_z) {
    note_damage("x moved with the heads lowered");
  }
  for (std::size_t i = 0; i < tanks.size(); ++i) {
    if (tanks[i].full) note_damage(numbered("tank", i) + " ran full");
    // Where the factory's air also makes the vacuum, the simulated ink unit does not report that this air is
    // gone. So the program can't know that it has to shut the inlets.
    if (air.source == Air::Source::factory && !air.supplied) tanks[i].dripping_seconds = 0;
    if (tanks[i].dripping_seconds > longest_dripping) {
      note_damage(numbered("tank", i) + " dripped from the heads");
    }
    if (!tanks[i].drains(inks[i % colours])) continue;
    if (std::abs(x.place - capping_x) > drip_free_distance) {
      note_damage(numbered("tank", i) + " was emptied onto the belt");
    }
    if (emergency_seconds_ > longest_purge_in_emergency) {
      note_damage(numbered("tank", i) + " was emptied in an emergency");
    }
  }
  if (washed_back_ > washer_play) note_damage("the belt ran back against the washer");
  for (const auto& [name, loop] : named_loops_) {
    // A dancer at its highest place means that the web is pulled tight.
    if (loop->dancer == 0) note_damage("the web tore at the " + name);
  }
}

void Plant::note_damage(std::string text) {
  if (std::ranges::find(damage_, text) == damage_.end()) damage_.push_back(std::move(text));
}

}  // namespace sim
