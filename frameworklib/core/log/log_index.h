#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "platform/files/files.h"

/// The two indexes of the log files. The errors' index has a line "FILE;LINE NUMBER;LOG LINE" for each error,
/// the history a line "FILE;SIZE;ERRORS;START TEXT" for each finished file.

inline constexpr std::string_view logErrorIndexPath = "Logs/errors.index";
inline constexpr std::string_view logHistoryPath = "Logs/history.index";

/// Whether a line's text, without time and channel, belongs into the errors' index. Only its beginning
/// counts: what follows may quote a parameter's value or a peer.
[[nodiscard]] bool LOG_IsError(std::string_view text);
/// The lines of the errors' index for one log file, named without its folder.
[[nodiscard]] std::string LOG_ErrorLines(const std::string& file);
[[nodiscard]] std::string LOG_HistoryLine(std::string_view file, std::int64_t size, int errors,
                                          std::string_view startText);

[[nodiscard]] bool LOG_HasIndexes();
/// Enters those of the finished log files that the history lacks, such as that of a run which ended by a
/// crash or a power cut. Where an index is missing, both are made anew. False when they can't be written. To
/// be called while nobody has the indexes open.
[[nodiscard]] bool LOG_CompleteIndexes(std::vector<plat::FileEntry> finished);
