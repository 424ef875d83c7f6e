#pragma once

namespace plat {

/// Locks the memory of this process, so that no real-time thread ever waits for a page that the system has
/// taken away. What the process has now, above all its code, is read in at once. What it gets later is locked
/// page by page as it is used. To be called before threads are started, because a thread that runs already
/// would take memory for its whole stack.
///
/// Returns false and locks nothing when the process may not lock memory without limit (RLIMIT_MEMLOCK or
/// CAP_IPC_LOCK). Under a limit, an allocation or the start of a thread would fail as soon as the limit is
/// reached.
[[nodiscard]] bool lock_memory();

/// Gives the memory that the program has freed back to the system. To be called after work that has needed
/// much memory. This may take some 50 ms. Meanwhile other threads may have to wait when they allocate memory,
/// and the memory of the process is not locked.
void give_back_free_memory();

}  // namespace plat
