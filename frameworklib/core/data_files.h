#pragma once

#include <mutex>
#include <string_view>

/// The two lists of accounts, in the working folder.
inline constexpr const char* usersFile = "users.dat";
inline constexpr const char* adminsFile = "admins.dat";

/// Held by whoever saves or loads a file that a restore may replace. A restore holds it from before its first
/// file until the program has read them all, so that nobody writes old values over restored ones, and a
/// backup holds it to get the files of one moment. The same thread may take it again. It is taken before any
/// other lock, and never on the automation cycle.
[[nodiscard]] std::unique_lock<std::recursive_mutex> LockDataFiles();

/// Raised with the name of a data file that can't be written. The machine pauses.
inline constexpr int errorCannotSave = 211;
void ReportFailedSave(std::string_view path);
/// Raised with the name of a data file that can't be used, or with the part of it that can't.
inline constexpr int errorInvalidData = 202;
void ReportUnreadableFile(std::string_view path);

// Whoever saves a data file says here what became of it. Any thread.
/// True when this file fails and did not before: the operator is to be told once.
bool NoteSave(std::string_view path, bool succeeded);
/// True while the file lacks the latest changes, as it could not be written.
[[nodiscard]] bool IsUnsaved(std::string_view path);
