#pragma once

#include <cstddef>
#include <optional>
#include <string>
#include <vector>

/// The extension of the files that hold a board's firmware package.
inline constexpr const char* accFirmwareExtension = "mhx";

/// Reads a firmware package and returns its lines, without the line ends. Returns nothing, and logs the
/// reason, when the file can't be read, is empty or has a line of more than `longestLine` characters. To be
/// called before the board is made ready, because a board that waits for its firmware has no way back.
[[nodiscard]] std::optional<std::vector<std::string>> ACC_ReadFirmware(const std::string& path,
                                                                       std::size_t longestLine,
                                                                       int logChannel);

/// Logs why a firmware package is not sent. Returns nothing, so that the caller can return the result.
std::nullopt_t ACC_RefuseFirmware(const std::string& path, const char* reason, int logChannel);
