#pragma once

#include <string_view>

/// The write-protected system volume of the panel computer: what is written is lost at the next start unless
/// it is committed. The folder of the setting "volume" holds the protection's state and the committed copies;
/// without the setting there is no protection. Any thread may call.
namespace plat::volume {

[[nodiscard]] bool exists();
/// False also when the setting names a folder that is not there.
[[nodiscard]] bool is_reachable();

struct State {
  bool active_now = false;
  bool active_after_restart = false;
};
/// False when the state cannot be read.
[[nodiscard]] bool query(State& state);
/// Switches the protection for the next start of the computer; returns 0 or a system error number.
[[nodiscard]] int set_active_after_restart(bool on);
/// Keeps the file's present content beyond the next start; returns 0 or a system error number.
[[nodiscard]] int commit(std::string_view path);

/// Offers the operations above as the built-in module "fbwflib.dll", the filter's library of older systems.
/// Without a protected volume there is no such module.
void offer_library();

}  // namespace plat::volume
