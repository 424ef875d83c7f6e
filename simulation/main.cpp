// Plays the field devices of a machine, for whoever runs the program without one.

#include <fmt/format.h>

#include <cstdio>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "platform/process.h"
#include "platform/settings.h"
#include "simulation/bus/gateway.h"
#include "simulation/devices/io_board.h"
#include "simulation/devices/lxm32_drive.h"

namespace {

constexpr const char* usage =
    "field-simulator [DEVICE...]\n"
    "  Plays the given devices, or the usual ones of a machine, behind their gateways.\n"
    "  A device is GATEWAY->canLINE:NODE=KIND, with the kind \"drive\" or \"io\" and the types of its "
    "modules:\n"
    "    \"1->can0:11=drive\" \"1->can0:1=io,106,131,105\"\n";

const std::vector<std::string> usual_devices{
    "1->can0:1=io,106,131,105,105",
    "1->can0:11=drive",
    "1->can0:12=drive",
    "1->can1:14=drive",
    "1->can1:15=drive",
    "1->can1:16=drive",
};

struct Device {
  int gateway = 0;
  int line = 0;
  int node = 0;
  std::string kind;
};

/// None for a text that does not follow the form.
std::optional<Device> parse(const std::string& text) {
  Device device;
  int end = 0;
  const int fields =
      std::sscanf(text.c_str(), "%2d->can%1d:%2d=%n", &device.gateway, &device.line, &device.node, &end);
  const bool has_place = fields == 3 && end > 0 && device.gateway >= 1 && device.gateway <= 32 &&
                         device.line >= 0 && device.line != 2 && device.line <= 3 && device.node >= 1 &&
                         device.node <= 63;
  if (!has_place) return std::nullopt;
  device.kind = text.substr(static_cast<std::size_t>(end));
  return device;
}

/// Null for an unknown kind.
std::shared_ptr<sim::Node> make_node(const Device& device) {
  using Module = sim::IoBoard::Module;
  static const std::map<std::string, Module> modules{{"105", Module::digital_outputs},
                                                     {"106", Module::digital_inputs},
                                                     {"107", Module::mixed},
                                                     {"131", Module::analog}};
  if (device.kind == "drive") return std::make_shared<sim::Lxm32Drive>(device.node);
  if (!device.kind.starts_with("io")) return nullptr;
  std::vector<Module> types;
  for (std::size_t at = 2; at < device.kind.size(); at += 4) {
    const auto module = modules.find(device.kind.substr(at + 1, 3));
    if (device.kind[at] != ',' || module == modules.end() || types.size() == 8) return nullptr;
    types.push_back(module->second);
  }
  return std::make_shared<sim::IoBoard>(device.node, types);
}

}  // namespace

int main(int argc, char** argv) {
  plat::Event& termination = plat::termination_request();
  std::optional<plat::SettingOverride> own_network;
  if (plat::setting("network.2.1").empty()) own_network.emplace("network.2.1", "127.1");

  std::vector<std::string> texts(argv + 1, argv + argc);
  if (texts.empty()) texts = usual_devices;

  std::map<int, std::unique_ptr<sim::Gateway>> gateways;
  std::map<int, std::string> lists;
  for (const std::string& text : texts) {
    const std::optional<Device> device = parse(text);
    const std::shared_ptr<sim::Node> node = device ? make_node(*device) : nullptr;
    if (!node) {
      fmt::print(stderr, "Not a device: {}\n\n{}", text, usage);
      return 2;
    }
    auto& gateway = gateways[device->gateway];
    if (!gateway) gateway = std::make_unique<sim::Gateway>(device->gateway);
    gateway->attach(device->line, node);
    lists[device->gateway] += fmt::format("  can{}:{:<3} {}\n", device->line, device->node, device->kind);
  }

  for (const auto& [number, gateway] : gateways) {
    if (!gateway->power_on()) {
      fmt::print(stderr, "Gateway {} cannot listen at {}, ports {} and {}.\n", number, gateway->address(),
                 plat::host_port(50000), plat::host_port(50001));
      return 1;
    }
    fmt::print("Gateway {} at {}, ports {} and {}\n{}", number, gateway->address(), plat::host_port(50000),
               plat::host_port(50001), lists[number]);
  }
  fmt::print("The program finds them with \"network.2.1 = {}\" in its host.conf. Ctrl-C ends this.\n",
             plat::setting("network.2.1"));
  std::fflush(stdout);
  termination.wait();
}
