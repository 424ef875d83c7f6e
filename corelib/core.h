#pragma once

namespace tw {

/// The one flag that has an effect: there is a tw::log::LogManager until the library ends.
inline constexpr int with_log_manager = 2;

/// Starts the library; called once, before any other thread uses it.
[[nodiscard]] bool initialize(int flags);

/// Ends the library, after all other threads have stopped. Does nothing when it was not started.
void shutdown();

[[nodiscard]] const char* version();

}  // namespace tw
