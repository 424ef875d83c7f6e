#pragma once

#include <mutex>

/// The two lists of accounts, in the working folder.
inline constexpr const char* usersFile = "users.dat";
inline constexpr const char* adminsFile = "admins.dat";

/// Held by whoever saves or loads a file that a restore may replace. A restore holds it from before its first
/// file until the program has read them all, so that nobody writes old values over restored ones, and a
/// backup holds it to get the files of one moment. The same thread may take it again. It is taken before any
/// other lock, and never on the automation cycle.
[[nodiscard]] std::unique_lock<std::recursive_mutex> LockDataFiles();
