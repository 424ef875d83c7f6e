#pragma once

#include "platform/threads/wait.h"

// Events by which the command layer, the tasks on the cycle and job control wait for each other. They stay
// valid over a restart of the machine. An event stays set until it is reset. Any thread.

/// Returns the event that is set while an error is pending. Waits for commands fail meanwhile.
[[nodiscard]] plat::Event& ErrorEvent();
/// Returns the event that is set while the machine is in remote mode.
[[nodiscard]] plat::Event& RemoteModeEvent();
/// Returns the semaphore that counts the passes whose swathes are ready to be printed.
[[nodiscard]] plat::Semaphore& ReadySwathes();
/// Returns the event that tells the end of CMD_UW_SETOPMODE. The rolls' task sets it when all rolls are in
/// the mode that was asked for.
[[nodiscard]] plat::Event& RollModeEvent();
