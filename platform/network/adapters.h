#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

/// Network adapters under the names that the program knows them by. Any thread may call.
namespace plat {

/// A network adapter. The setting "adapter.NAME" tells its interface.
struct Adapter {
  std::string name;
  std::string interface;
  std::uint64_t hardware_address = 0;  ///< 48 bits, first byte highest
};

/// The adapters whose interfaces are present, by name. None when the system does not show its interfaces.
[[nodiscard]] std::optional<std::vector<Adapter>> list_adapters();
/// The first adapter of that name; a trailing '*' makes it the beginning of a name.
[[nodiscard]] std::optional<Adapter> find_adapter(std::string_view name);

/// Gives the adapter a fixed address, or one from the network's server for the address "dhcp". False when
/// the system refused; always refused unless the setting `panel_computer` is on.
[[nodiscard]] bool set_adapter_address(const Adapter& adapter, std::string_view address,
                                       std::string_view mask, std::string_view gateway);

}  // namespace plat
