#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/files/files.h"

/// The folder "Logs" as a whole. Any thread.

[[nodiscard]] std::vector<plat::FileEntry> LOG_ListFiles();
/// Deletes the oldest log files beyond 100 MiB in all, but not the one named. Returns how many of them stay
/// because that failed.
[[nodiscard]] int LOG_DeleteOldFiles(std::string_view spared);
/// The folder as one zip archive; none when it could not be made. May take two minutes, but breaks off soon
/// after `isCalledOff`, which may be empty, says so.
[[nodiscard]] std::optional<std::string> LOG_ZipFolder(const std::function<bool()>& isCalledOff);
