#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

/// Network adapters under the names that the program knows them by, such as "DataPort". The setting
/// "adapter.NAME" tells which network interface of this computer plays the adapter. Any thread may call.
namespace plat {

struct Adapter {
  std::string name;
  std::string interface;               ///< the system's name for the network interface, such as "enp2s0"
  std::uint64_t hardware_address = 0;  ///< the 48 bits of the MAC address, first byte highest
};

/// Returns the adapters whose interfaces are present, sorted by name. Returns nothing when the system does
/// not show its interfaces.
[[nodiscard]] std::optional<std::vector<Adapter>> list_adapters();
/// Returns the adapter of that name, if its interface is present. With a '*' at its end, `name` is only the
/// beginning of a name, and the first adapter that fits is returned.
[[nodiscard]] std::optional<Adapter> find_adapter(std::string_view name);

/// Gives the adapter a fixed address. For the address "dhcp" the adapter asks the network's DHCP server for
/// one. `gateway` may be empty. A fixed address is lost at the computer's next start. Returns false when an
/// argument is no address or the system refuses. Unless the setting `panel_computer` is on, this function
/// changes nothing and returns false.
[[nodiscard]] bool set_adapter_address(const Adapter& adapter, std::string_view address,
                                       std::string_view mask, std::string_view gateway);

}  // namespace plat
