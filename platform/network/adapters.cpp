#include "platform/network/adapters.h"

#include <bit>
#include <fstream>

#include "platform/files/files.h"
#include "platform/network/socket.h"
#include "platform/processes/process.h"
#include "platform/settings.h"

namespace plat {

namespace {

constexpr const char* interfaces_folder = "/sys/class/net/";

/// Returns the MAC address of a network interface, or nothing when the interface does not exist.
std::optional<std::uint64_t> hardware_address(const std::string& interface) {
  std::ifstream file(interfaces_folder + interface + "/address");
  std::uint64_t address = 0;
  int bytes = 0;
  for (unsigned byte; file >> std::hex >> byte; ++bytes) {
    address = address << 8 | byte;
    file.ignore();  // the colon
  }
  if (bytes != 6) return std::nullopt;
  return address;
}

bool is_address(std::string_view text) {
  return Endpoint::parse(std::string(text), 0).has_value();
}

/// Returns how many bits of an address belong to the network, such as 24 for the mask "255.255.255.0".
/// Returns nothing for a text that is no mask. In a mask the bits that are 1 come first, and there is at
/// least one of them.
std::optional<int> prefix_length(std::string_view mask) {
  const std::uint32_t bits = Endpoint::parse(std::string(mask), 0).value_or(Endpoint{}).address;
  if (bits == 0 || std::countl_one(bits) != std::popcount(bits)) return std::nullopt;
  return std::popcount(bits);
}

/// Runs the commands in this order. Stops at the first one that fails, and returns false.
bool run_all(const std::vector<std::vector<std::string>>& commands) {
  for (const auto& command : commands)
    if (!run(command).succeeded()) return false;
  return true;
}

}  // namespace

std::optional<std::vector<Adapter>> list_adapters() {
  if (!folder_exists(interfaces_folder)) return std::nullopt;
  std::vector<Adapter> adapters;
  for (const auto& [name, interface] : settings_under("adapter.")) {
    if (const auto address = hardware_address(interface)) adapters.push_back({name, interface, *address});
  }
  return adapters;
}

std::optional<Adapter> find_adapter(std::string_view name) {
  const bool beginning = name.ends_with('*');
  if (beginning) name.remove_suffix(1);
  for (const Adapter& adapter : list_adapters().value_or(std::vector<Adapter>())) {
    if (beginning ? adapter.name.starts_with(name) : adapter.name == name) return adapter;
  }
  return std::nullopt;
}

bool set_adapter_address(const Adapter& adapter, std::string_view address, std::string_view mask,
                         std::string_view gateway) {
  if (!setting_is_on("panel_computer")) return false;
  const std::string& interface = adapter.interface;
  // "reconfigure" also drops a fixed address that the interface had before. The command "renew" would keep
  // it.
  if (address == "dhcp") return run_all({{"networkctl", "reconfigure", interface}});

  const auto prefix = prefix_length(mask);
  if (!is_address(address) || !prefix || (!gateway.empty() && !is_address(gateway))) return false;
  std::vector<std::vector<std::string>> commands = {
      {"ip", "-4", "address", "flush", "dev", interface},
      {"ip", "address", "add", std::string(address) + "/" + std::to_string(*prefix), "dev", interface},
      {"ip", "link", "set", "dev", interface, "up"},
  };
  // The computer may have a default route through another interface, which must stay in use. So the new
  // default route gets a high metric, because the system prefers routes with a lower metric.
  if (!gateway.empty())
    commands.push_back({"ip", "route", "replace", "default", "via", std::string(gateway), "dev", interface,
                        "metric", "2000"});
  return run_all(commands);
}

}  // namespace plat
