#pragma once

#include <span>

/// Reports a fatal fault of any thread: the call stack goes into the log, the log to the disk, and the
/// process becomes the crash screen, which ends with exit code 3. So no thread of the program that has failed
/// lives on, and the machine's nodes, which then hear of nobody, stop.

/// Installs the handler, or takes it away; on main's thread. `callback` brings the machine into a safe state.
/// It is called first, on a thread of its own, while the one that faulted stands still and may hold any lock.
/// After a second the report goes on without it.
void CRASH_Install(bool install, void (*callback)());

/// Hands over the user interface's crash screen: `show` replaces the process by one that shows the lines over
/// the whole panel until the operator asks for a restart. It may find no memory. When it returns, or none was
/// handed over, the process ends.
void CRASH_SetScreen(void (*show)(std::span<const char* const> lines));
