#pragma once

#include <cstddef>
#include <functional>
#include <string_view>

#include "frameworklib/core/data_files.h"

// How the machine's data files are loaded and saved. Any thread may call these functions, but not the
// automation cycle.

/// Registers the texts of the errors for a data file that cannot be used and for one that cannot be saved. To
/// be called once, at the start.
void ERR_RegisterDataErrors();

/// Loads a data file: calls `read` under LockDataFiles if the file exists. `read` returns false when the file
/// is damaged or comes from another program. The file is then renamed to "NAME.old". If it cannot be renamed,
/// nothing is saved under its name, so that its content stays.
void LoadDataFile(std::string_view path, const std::function<bool()>& read);

/// Saves a data file: calls `write`, which writes the whole file, under LockDataFiles, and commits the file.
/// Returns true on success. A failure raises errorCannotSave, but only once until the file could be saved.
/// After a failure `write` is kept, so that SaveFailedFiles can call it again.
bool SaveDataFile(std::string_view path, std::function<bool()> write);
/// Saves a change to single records of a file, each of `recordSize` bytes, by calling `write`. Returns true
/// on success. Differs from SaveDataFile in two points: a write-protected disk gets only the new records
/// instead of the whole file, and changes that could not be written earlier are written first. With a
/// `recordSize` of 0 `write` writes the whole file, and this function does what SaveDataFile does.
bool SaveRecords(std::string_view path, std::size_t recordSize, std::function<bool()> write);
/// Tries again to save all files that could not be saved. The program calls this function every minute,
/// because there may be room on the disk again.
void SaveFailedFiles();
