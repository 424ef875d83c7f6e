#pragma once

namespace tw {

/// A flag for initialize(), which then also creates the log manager, tw::log::LogManager. No other flag has
/// an effect.
inline constexpr int with_log_manager = 2;

/// Starts the library: creates the platform object, through which the library reaches the operating system.
/// To be called once, before any other thread uses the library. Returns true, or throws when something cannot
/// be created.
[[nodiscard]] bool initialize(int flags);

/// Ends the library. To be called when no other thread uses the library any more. Does nothing when the
/// library was not started.
void shutdown();

/// Returns the version of this library.
[[nodiscard]] const char* version();

}  // namespace tw
