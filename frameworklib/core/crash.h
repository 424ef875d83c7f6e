#pragma once

#include <span>

// With these functions the program reports a fatal fault of any of its threads. The call stack goes into the
// log, and the log goes to the disk. Then the process becomes the crash screen, which ends with exit code 3.
// So no thread of the failed program lives on. The machine's nodes then miss their master, and stop.

/// Installs the handler for fatal faults, or removes it. To be called on main's thread. When a thread faults,
/// `callback` is called first, to bring the machine into a safe state. It runs on a thread of its own, while
/// the thread that has faulted stands still and may hold any lock. After a second the report goes on without
/// waiting for `callback`.
void CRASH_Install(bool install, void (*callback)());

/// Takes the function with which the user interface shows the crash screen. `show` replaces the process by
/// one that shows the lines over the whole panel until the operator asks for a restart. There may be no free
/// memory when `show` is called. The process ends when `show` returns, or when no function was given.
void CRASH_SetScreen(void (*show)(std::span<const char* const> lines));
