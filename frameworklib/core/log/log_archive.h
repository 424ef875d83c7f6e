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
/// Deletes the oldest log files, so that the others have no more than 100 MiB together. The file with the
/// name `spared` is never deleted. Returns the number of files that could not be deleted.
[[nodiscard]] int LOG_DeleteOldFiles(std::string_view spared);
/// Returns the whole folder as one zip archive. Returns nothing when the archive could not be made within two
/// minutes, or was called off: `isCalledOff` is asked ten times a second, and may be empty.
[[nodiscard]] std::optional<std::string> LOG_ZipFolder(const std::function<bool()>& isCalledOff);
