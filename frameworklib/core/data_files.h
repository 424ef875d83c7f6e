#pragma once

#include <mutex>
#include <string_view>

/// The files of the two lists of accounts, in the working folder.
inline constexpr const char* usersFile = "users.dat";
inline constexpr const char* adminsFile = "admins.dat";

/// Locks the data files for the calling thread. Whoever saves or loads a file that the restore of a backup
/// may replace has to hold this lock. A restore holds it from its first file until the program has read all
/// of them, so that nobody writes old values over restored ones. A backup holds it so that its files are all
/// of the same moment.
///
/// The same thread may take the lock again. It is taken before any other lock, and never on the automation
/// cycle.
[[nodiscard]] std::unique_lock<std::recursive_mutex> LockDataFiles();

/// The code of the error "Cannot save file". The machine does not stop then, but enters local mode.
inline constexpr int errorCannotSave = 211;
/// Raises errorCannotSave with the name of a data file that could not be written.
void ReportFailedSave(std::string_view path);
/// The code of the error "Invalid parameter data".
inline constexpr int errorInvalidData = 202;
/// Raises errorInvalidData with the name of a data file that could not be used.
void ReportUnreadableFile(std::string_view path);

/// Notes whether a data file could be saved. Whoever saves a data file calls this afterwards, on any thread.
/// Returns true when the file could not be saved now but was not marked as unsaved before. Only then does the
/// operator have to be told, so he is not told again while the next attempts fail too.
bool NoteSave(std::string_view path, bool succeeded);
/// Returns true while the file lacks the latest changes, because it could not be written.
[[nodiscard]] bool IsUnsaved(std::string_view path);
