#include "simulation/machines/machine.h"

#include <fmt/format.h>

#include <algorithm>
#include <stdexcept>

#include "platform/processes/process.h"
#include "platform/settings.h"
#include "simulation/machines/faults.h"
#include "simulation/machines/units.h"

namespace sim {

namespace {

/// The period in which the thread "sim plant" lets the plant catch up with the clock.
constexpr long plant_period_us = 5000;

/// The answer to a typed line that is no command.
constexpr const char* known_lines =
    "show [NAME]        the plant's values and the devices, or the values that begin so\n"
    "set NAME VALUE     changes a value that \"show\" marks with *: set emergency 1\n"
    "fail PLACE CODE    gives a device one of its own error codes: fail 0:11 A320\n"
    "jam PLACE [AXIS]   blocks a motor: jam 0:12, jam 103 x\n"
    "unjam PLACE [AXIS] frees it\n"
    "unplug PLACE       pulls a cable: unplug 0:9, unplug gateway1\n"
    "plug PLACE         puts it back\n";

/// Makes the devices of this build and the wires between them and the plant.
[[nodiscard]] std::unique_ptr<Wiring> wire(const Build& build) {
  auto wiring = std::make_unique<Wiring>();
  switch (build.family()) {
    case Family::legacy:
      wire_legacy(*wiring, build);
      break;
    case Family::vx3:
      wire_vx3(*wiring);
      break;
    case Family::vx4:
      wire_vx4(*wiring, build);
      break;
    case Family::vxk:
      wire_vxk(*wiring, build);
      break;
  }
  if (build.variant == Variant::uv_heaters) add_uv_heaters(*wiring);
  return wiring;
}

/// Takes what a device sends by itself while the device is on no bus, and drops it.
struct Nobody : NodeListener {
  void on_boot_up() override {}
  void on_process_data(int, const ProcessData&) override {}
  void on_emergency(const Emergency&) override {}
};

/// Returns the reply to a typed line. The line was obeyed when `complaint` is empty.
[[nodiscard]] Machine::Reply reply_with(const std::string& complaint) {
  return {complaint.empty(), complaint.empty() ? "" : complaint + '\n'};
}

[[nodiscard]] std::string no_device_at(std::string_view place) {
  return fmt::format("This machine has no device at {}.", place);
}

[[nodiscard]] std::string no_value_named(std::string_view name) {
  return fmt::format("This machine has no value \"{}\".", name);
}

/// Returns the name by which typed lines call a gateway.
[[nodiscard]] std::string gateway_place(int number) {
  return "gateway" + std::to_string(number);
}

}  // namespace

Machine::Machine(const Build& build) : wiring_(wire(build)) {
  for (const auto& [line, node, role] : stations()) {
    if (line.gateway == can_bus.gateway) continue;  // power_on() connects these devices
    auto& gateway = gateways_[line.gateway];
    if (!gateway) gateway = std::make_unique<Gateway>(line.gateway);
    gateway->attach(line.number, node);
  }
  // The devices get the plant's first values now, so their inputs are right before any time has passed.
  run_plant();
}

Machine::~Machine() {
  // The thread sees this event and ends. `thread_` is the last member, so it is joined before any other
  // member is destroyed.
  end_.set();
}

// These functions connect the devices to their buses, and let time pass.

std::string Machine::power_on() {
  const std::scoped_lock lock(bus_mutex_);
  std::vector<std::shared_ptr<Node>> on_can;
  for (const auto& [line, node, role] : stations()) {
    // The device begins to boot once more, and ends this boot when it is on its bus. So the bus gets the
    // message that the device has booted. The message of the first boot may be lost, because the device may
    // have worked before it was on a bus.
    node->command(NodeCommand::reset_communication);
    if (line.gateway == can_bus.gateway) on_can.push_back(node);
  }
  try {
    if (!on_can.empty()) can_ = std::make_unique<CanNodes>(on_can);
    connected_.insert(can_bus.gateway);  // from now on run_devices_without_bus() leaves out the CAN devices
  } catch (const std::runtime_error& error) {
    return fmt::format("There is no CAN bus \"{}\": {}", plat::setting("can", "sim"), error.what());
  }
  for (const auto& [number, gateway] : gateways_) {
    if (std::string complaint = connect(number); !complaint.empty()) return complaint;
  }
  for (const auto& [place, station] : wiring_->plcs()) {
    if (std::string complaint = connect(*station.plc); !complaint.empty()) return complaint;
  }
  thread_ = plat::Thread("sim plant", plat::Priority::normal, [this] {
    plat::PeriodicTimer timer(plant_period_us);
    // The wait returns 0 for `end_`, which is the first in the list.
    while (plat::wait_any({&end_, &timer}) != 0) {
      run_devices_without_bus();
      run_plant();
    }
  });
  return {};
}

std::string Machine::connect(int number) {
  if (connected_.contains(number)) return {};
  if (!gateway(number).power_on()) {
    return fmt::format("Gateway {} cannot listen at {}, ports {} and {}.", number, gateway(number).address(),
                       plat::host_port(50'000), plat::host_port(50'001));
  }
  connected_.insert(number);
  return {};
}

std::string Machine::connect(Plc& plc) {
  if (connected_plcs_.contains(&plc)) return {};
  if (!plc.power_on())
    return fmt::format("A PLC cannot listen at {}, port {}.", plc.address(), plat::host_port(502));
  connected_plcs_.insert(&plc);
  return {};
}

void Machine::turn() {
  {
    const std::scoped_lock lock(bus_mutex_);
    if (can_) can_->turn();
    for (const auto& [number, gateway] : gateways_) gateway->turn();
  }
  run_devices_without_bus();
  run_plant();
}

void Machine::run_devices_without_bus() {
  const std::scoped_lock lock(bus_mutex_);
  Nobody nobody;
  for (const auto& [line, node, role] : stations()) {
    if (!connected_.contains(line.gateway)) node->run(nobody);
  }
}

void Machine::run_plant() {
  const std::scoped_lock lock(plant_mutex_);
  wiring_->work(steps_.take() * Steps::seconds);
}

// These functions answer what a test asks about the plant and the devices.

double Machine::value(std::string_view name) const {
  const std::scoped_lock lock(plant_mutex_);
  const Plant::Value* const found = wiring_->plant.find(name);
  if (!found) throw std::out_of_range(no_value_named(name));
  return found->get();
}

std::vector<std::string> Machine::damage() const {
  const std::scoped_lock lock(plant_mutex_);
  return wiring_->plant.damage();
}

const std::vector<Station>& Machine::stations() const {
  return wiring_->stations();
}

Node* Machine::find(std::string_view place) const {
  const auto found = std::ranges::find(stations(), place, &Station::place);
  return found == stations().end() ? nullptr : found->node.get();
}

Node& Machine::node(std::string_view place) const {
  Node* const found = find(place);
  if (!found) throw std::out_of_range(no_device_at(place));
  return *found;
}

Plc* Machine::find_plc(std::string_view place) const {
  const auto found = wiring_->plcs().find(place);
  return found == wiring_->plcs().end() ? nullptr : found->second.plc.get();
}

Plc& Machine::plc(std::string_view place) const {
  Plc* const found = find_plc(place);
  if (!found) throw std::out_of_range(no_device_at(place));
  return *found;
}

// These functions obey typed lines.

Machine::Reply Machine::command(std::string_view line) {
  std::vector<std::string> words = plat::split_command_line(line);
  const std::size_t count = words.size();
  words.resize(std::max<std::size_t>(count, 3));  // a word that was not typed is empty
  const std::string& verb = words[0];

  if (verb == "show" && count <= 2) return show(words[1]);
  if (verb == "set" && count == 3) return set(words[1], words[2]);
  if ((verb == "plug" || verb == "unplug") && count == 2) return plug(words[1], verb == "plug");
  const bool fails = verb == "fail" && count == 3;
  const bool jams = (verb == "jam" || verb == "unjam") && (count == 2 || count == 3);
  if (!fails && !jams) return {false, known_lines};

  if (Plc* const controller = find_plc(words[1]))
    return reply_with(fails ? fail(*controller, words[2]) : "A PLC has no motor.");
  Node* const device = find(words[1]);
  if (!device) return reply_with(no_device_at(words[1]));
  return reply_with(fails ? fail(*device, words[2]) : jam(*device, words[2], verb == "jam"));
}

Machine::Reply Machine::show(std::string_view beginning) const {
  std::string text;
  const std::scoped_lock lock(plant_mutex_);
  for (const Plant::Value& value : wiring_->plant.values()) {
    if (!value.name.starts_with(beginning)) continue;
    // A value without a unit is on or off, so it is shown without decimals. A * marks a value that the typed
    // line "set" can change.
    const std::string number =
        *value.unit == 0 ? fmt::format("{}", value.get()) : fmt::format("{:.2f} {}", value.get(), value.unit);
    text += fmt::format("{} {:<32}{}\n", value.range ? '*' : ' ', value.name, number);
  }
  if (!beginning.empty()) return text.empty() ? reply_with(no_value_named(beginning)) : Reply{true, text};

  for (const auto& [number, gateway] : gateways_) {
    text += fmt::format("device {:<10}at {}\n", gateway_place(number), gateway->address());
  }
  for (const Station& station : stations()) {
    text += fmt::format("device {:<10}{}{}\n", station.place(), station.role,
                        station.node->is_silent() ? ", unplugged" : "");
  }
  for (const auto& [place, station] : wiring_->plcs()) {
    text += fmt::format("device {:<10}{} at {}\n", place, station.role, station.plc->address());
  }
  for (const std::string& harm : wiring_->plant.damage()) text += "damage: " + harm + '\n';
  return {true, text};
}

Machine::Reply Machine::set(std::string_view name, std::string_view text) {
  const std::scoped_lock lock(plant_mutex_);
  const Plant::Value* const value = wiring_->plant.find(name);
  if (!value) return reply_with(no_value_named(name));
  return reply_with(change(*value, text));
}

Machine::Reply Machine::plug(std::string_view place, bool plugged) {
  for (const auto& [number, gateway] : gateways_) {
    if (place != gateway_place(number)) continue;
    const std::scoped_lock lock(bus_mutex_);
    if (plugged) return reply_with(connect(number));
    gateway->power_off();
    connected_.erase(number);  // from now on run_devices_without_bus() runs the gateway's devices
    return reply_with({});     // there is no complaint, so the line was obeyed
  }
  if (Plc* const controller = find_plc(place)) {
    const std::scoped_lock lock(bus_mutex_);
    if (plugged) return reply_with(connect(*controller));
    controller->power_off();
    connected_plcs_.erase(controller);
    return reply_with({});
  }
  Node* const device = find(place);
  if (!device) return reply_with(no_device_at(place));
  device->go_silent(!plugged);
  return reply_with({});
}

}  // namespace sim
