#pragma once

#include <string>
#include <vector>

/// Reports a fatal fault of any thread: the call stack goes into the log, the log to the disk, and the
/// operator sees the crash screen, after which the process ends with exit code 3.

/// Installs the handler, or takes it away; on main's thread. `callback` brings the machine into a safe state.
/// It is called first, on a thread of its own, while the one that faulted stands still and may hold any lock.
/// After five seconds the report goes on without it.
void CRASH_Install(bool install, void (*callback)());

/// Shows the lines over the whole panel until the operator asks for a restart; implemented by the user
/// interface, which must not need the faulted process to work. It has ten seconds until it waits for the
/// operator by plat::crash::wait_without_limit. Without one the process ends at once.
void CRASH_SetScreen(void (*show)(const std::vector<std::string>& lines));
