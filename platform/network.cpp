#include "platform/network.h"

#include <arpa/inet.h>

#include <bit>
#include <fstream>
#include <vector>

#include "platform/process.h"
#include "platform/settings.h"

namespace plat {

namespace {

/// None when the interface does not exist.
std::optional<std::uint64_t> hardware_address(const std::string& interface) {
  std::ifstream file("/sys/class/net/" + interface + "/address");
  std::uint64_t address = 0;
  int bytes = 0;
  for (unsigned byte; file >> std::hex >> byte; ++bytes) {
    address = address << 8 | byte;
    file.ignore();  // the colon
  }
  if (bytes != 6) return std::nullopt;
  return address;
}

/// The number of an address "a.b.c.d".
std::optional<std::uint32_t> parse_address(std::string_view text) {
  in_addr address{};
  if (inet_pton(AF_INET, std::string(text).c_str(), &address) != 1) return std::nullopt;
  return ntohl(address.s_addr);
}

/// How many bits of an address are the network's; none when they are not the first ones.
std::optional<int> prefix_length(std::string_view mask) {
  const auto bits = parse_address(mask);
  if (!bits || *bits == 0 || std::countl_one(*bits) != std::popcount(*bits)) return std::nullopt;
  return std::popcount(*bits);
}

bool run_all(const std::vector<std::vector<std::string>>& commands) {
  for (const auto& command : commands)
    if (!run(command).succeeded()) return false;
  return true;
}

}  // namespace

std::optional<Adapter> find_adapter(std::string_view name) {
  const bool beginning = name.ends_with('*');
  if (beginning) name.remove_suffix(1);
  for (const auto& [candidate, interface] : settings_under("adapter.")) {
    if (beginning ? !candidate.starts_with(name) : candidate != name) continue;
    if (const auto address = hardware_address(interface)) return Adapter{candidate, interface, *address};
  }
  return std::nullopt;
}

bool set_adapter_address(const Adapter& adapter, std::string_view address, std::string_view mask,
                         std::string_view gateway) {
  if (!setting_is_on("panel_computer")) return false;
  const std::string& interface = adapter.interface;
  // A fresh start of the interface drops a fixed address, which a mere renewal would keep.
  if (address == "dhcp") return run_all({{"networkctl", "reconfigure", interface}});

  const auto prefix = prefix_length(mask);
  if (!parse_address(address) || !prefix || (!gateway.empty() && !parse_address(gateway))) return false;
  std::vector<std::vector<std::string>> commands = {
      {"ip", "-4", "address", "flush", "dev", interface},
      {"ip", "address", "add", std::string(address) + "/" + std::to_string(*prefix), "dev", interface},
      {"ip", "link", "set", "dev", interface, "up"},
  };
  // Behind the computer's other ways out, which it must not replace.
  if (!gateway.empty())
    commands.push_back({"ip", "route", "replace", "default", "via", std::string(gateway), "dev", interface,
                        "metric", "2000"});
  return run_all(commands);
}

}  // namespace plat
