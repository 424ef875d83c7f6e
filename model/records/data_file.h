#pragma once

#include <cstddef>
#include <functional>
#include <string_view>

#include "frameworklib/core/data_files.h"

// What the machine's data files have in common. Any thread but the automation cycle.

void ERR_RegisterDataErrors();

/// Runs `read` under LockDataFiles, if the file exists. When it answers false the file is damaged or another
/// program's, and is renamed to "NAME.old"; should that fail, nothing is saved under its name.
void LoadDataFile(std::string_view path, const std::function<bool()>& read);

/// Runs `write` under LockDataFiles and commits the file. A failure raises errorCannotSave, and for this file
/// not again until it was saved. `write` is kept then, for the next save and for SaveFailedFiles.
bool SaveDataFile(std::string_view path, std::function<bool()> write);
/// The same where `write` changes single records: a protected disk gets no more than these.
bool SaveRecords(std::string_view path, std::size_t recordSize, std::function<bool()> write);
/// Tries all files anew that could not be saved. There may be room on the disk again.
void SaveFailedFiles();
