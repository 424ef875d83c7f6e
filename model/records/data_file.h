#pragma once

#include <functional>
#include <string_view>

// What the machine's data files have in common. Any thread but the automation cycle.

enum DataError : int {
  errorInvalidData = 202,
  errorCannotSave = 211,
};
void ERR_RegisterDataErrors();

/// Runs `read` under LockDataFiles, if the file exists. When it answers false the file is damaged or another
/// program's, and is renamed to "NAME.old"; should that fail, nothing is saved under its name.
void LoadDataFile(std::string_view path, const std::function<bool()>& read);

/// Runs `write` under LockDataFiles and commits the file. A failure raises errorCannotSave, and for this file
/// not again until it was saved.
bool SaveDataFile(std::string_view path, const std::function<bool()>& write);
/// Raises errorCannotSave, however often it was raised before: for what the operator has just asked for.
void ReportFailedSave(std::string_view path);
