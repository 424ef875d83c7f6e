#pragma once

#include <cstdint>

#include "platform/processes/process.h"

/// What the program may do to the computer that it runs on. Any thread may call.
namespace plat {

/// Restart or switch off the computer. Refused (false) unless the setting `panel_computer` is on.
[[nodiscard]] bool restart_computer();
[[nodiscard]] bool power_off_computer();
/// Sets the computer's clock, in seconds since 1970-01-01 UTC. Refused (not_permitted) unless the setting
/// `panel_computer` is on.
[[nodiscard]] RunResult set_computer_clock(std::int64_t seconds);

}  // namespace plat
