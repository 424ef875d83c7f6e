#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "platform/files/files.h"

// The two indexes of the log files, from which the web server's pages find errors and files. The errors'
// index has a line "FILE;LINE NUMBER;LOG LINE" for each error in the log. Line numbers count from 0. The
// history has a line "FILE;SIZE;ERRORS;START TEXT" for each finished log file, with its size in bytes and the
// number of its errors.

inline constexpr std::string_view logErrorIndexPath = "Logs/errors.index";
inline constexpr std::string_view logHistoryPath = "Logs/history.index";

/// Returns true when a line of the log tells of an error, and so belongs into the errors' index. `text` is
/// the line without time and channel. Only its beginning counts, because the rest may quote a text from
/// outside.
[[nodiscard]] bool LOG_IsError(std::string_view text);
/// Returns the lines of the errors' index for one log file. `file` is the file's name without its folder.
[[nodiscard]] std::string LOG_ErrorLines(const std::string& file);
/// Returns the line that the history has for a log file. `size` is the file's size in bytes, and `errors` the
/// number of errors in it. `startText` says what the file begins with, such as "Starting log Version 1.2" or
/// "continued from previous log (part 2)".
[[nodiscard]] std::string LOG_HistoryLine(std::string_view file, std::int64_t size, int errors,
                                          std::string_view startText);

/// Returns true when both index files are there.
[[nodiscard]] bool LOG_HasIndexes();
/// Enters the finished log files that the history lacks into both indexes. The history lacks a file, for
/// example, when the run that wrote the file has ended by a crash or a power cut. When an index is missing,
/// both are made anew from all finished files. Returns false when the indexes can't be written. To be called
/// while nobody has the indexes open.
[[nodiscard]] bool LOG_CompleteIndexes(std::vector<plat::FileEntry> finished);
