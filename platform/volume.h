#pragma once

#include <string_view>

/// The write-protected system volume of the panel computer: what is written is lost at the next start unless
/// it is committed. The folder of the setting "volume" holds the protection's state and the committed copies;
/// without the setting there is no protection. Any thread may call.
namespace plat::volume {

[[nodiscard]] bool exists();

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

}  // namespace plat::volume
