#pragma once

namespace tw {

/// Starts the library; called once, before any other thread uses it. No flag has an effect.
[[nodiscard]] bool initialize(int flags);

/// Ends the library, after all other threads have stopped. Does nothing when it was not started.
void shutdown();

[[nodiscard]] const char* version();

}  // namespace tw
