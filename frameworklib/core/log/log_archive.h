#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/files/files.h"

// These functions are for the whole folder "Logs". Any thread may call them.

/// Returns all log files, sorted by name.
[[nodiscard]] std::vector<plat::FileEntry> LOG_ListFiles();
/// Deletes the oldest log files, so that the others have no more than 100 MiB together. `spared` is the name
/// of the log file that is open, if there is one. That file is never deleted. Returns the number of files
/// that could not be deleted.
[[nodiscard]] int LOG_DeleteOldFiles(std::string_view spared);
/// Packs the whole folder into one zip archive, and returns the content of the archive. Returns nothing when
/// the archive could not be made within two minutes, or when `isCalledOff` has returned true. `isCalledOff`
/// is asked ten times a second, and may be empty.
[[nodiscard]] std::optional<std::string> LOG_ZipFolder(const std::function<bool()>& isCalledOff);
