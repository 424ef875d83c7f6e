#pragma once

#include <cstddef>
#include <optional>
#include <string>
#include <vector>

inline constexpr const char* accFirmwareExtension = "mhx";

/// The lines of a firmware package, without their ends. None, after a line in the log, for a file that can't
/// be read, is empty or has a line of more than `longestLine` characters. A board has no way back once it
/// waits for its firmware, so the package is read before.
[[nodiscard]] std::optional<std::vector<std::string>> ACC_ReadFirmware(const std::string& path,
                                                                       std::size_t longestLine,
                                                                       int logChannel);

/// Logs why a package is not sent.
std::nullopt_t ACC_RefuseFirmware(const std::string& path, const char* reason, int logChannel);
