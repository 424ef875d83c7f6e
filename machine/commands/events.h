#pragma once

#include "platform/threads/wait.h"

// What the command layer shares with the unit tasks and with job control. Each lives for the whole run, so
// whoever waits for one needs to know nothing of a restart. The events are reset by hand. Any thread.

/// Set while an error is pending: every wait for a command fails meanwhile.
[[nodiscard]] plat::Event& ErrorEvent();
/// Set in remote mode.
[[nodiscard]] plat::Event& RemoteModeEvent();
/// Released for each pass that is ready to be printed.
[[nodiscard]] plat::Semaphore& PassSemaphore();
/// The event of CMD_UW_SETOPMODE: the rolls' task sets it when all rolls are in the mode that was asked for.
[[nodiscard]] plat::Event& RollModeEvent();
