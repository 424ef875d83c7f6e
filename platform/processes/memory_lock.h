#pragma once

namespace plat {

/// Keeps this process in memory from now on, so that no real-time thread waits for a page that the system
/// took away. What is mapped already, the code above all, is read in at once. What comes later stays from its
/// first use, so a thread's stack costs only what it has used: call this before threads are started.
///
/// False, with nothing locked, unless the process may lock without limit (RLIMIT_MEMLOCK or CAP_IPC_LOCK).
/// Under any limit an allocation or the start of a thread would fail one day.
[[nodiscard]] bool lock_memory();

/// Returns to the system what the program has freed. For the end of something that took much: it may last
/// some 50 ms, in which other threads can wait for memory, and pages are not locked.
void give_back_free_memory();

}  // namespace plat
