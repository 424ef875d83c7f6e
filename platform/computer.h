#pragma once

#include <cstdint>

#include "platform/processes/process.h"

/// What the program may do to the computer that it runs on. The setting `panel_computer` says that this is
/// the machine's own panel computer. Without this setting each function refuses. Any thread may call.
namespace plat {

/// Restarts the computer. Returns false when this is refused or fails.
[[nodiscard]] bool restart_computer();
/// Switches the computer off. Returns false when this is refused or fails.
[[nodiscard]] bool power_off_computer();
/// Sets the computer's clock to `seconds` since 1970-01-01 UTC, and returns the result of the system's
/// command for that. The result is `not_permitted` without the setting `panel_computer`.
[[nodiscard]] RunResult set_computer_clock(std::int64_t seconds);

}  // namespace plat
