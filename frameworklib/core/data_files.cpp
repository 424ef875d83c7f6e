#include "frameworklib/core/data_files.h"

#include <functional>
#include <set>
#include <string>

#include "frameworklib/core/app.h"
#include "platform/threads/mutex.h"

namespace {

using Paths = std::set<std::string, std::less<>>;

/// Returns the names of the files that could not be saved. The set is never destroyed, because threads save
/// files until the process ends.
plat::Guarded<Paths>& UnsavedFiles() {
  static auto& files = *new plat::Guarded<Paths>;
  return files;
}

}  // namespace

std::unique_lock<std::recursive_mutex> LockDataFiles() {
  // The lock is never destroyed, because threads save files until the process ends.
  static auto& mutex = *new std::recursive_mutex;
  return std::unique_lock(mutex);
}

void ReportFailedSave(std::string_view path) {
  if (TheApp) TheApp->RaiseErrorText(errorCannotSave, path);
}

void ReportUnreadableFile(std::string_view path) {
  if (TheApp) TheApp->RaiseErrorText(errorInvalidData, path);
}

bool NoteSave(std::string_view path, bool succeeded) {
  return UnsavedFiles().with([&](Paths& files) {
    // emplace tells whether the file is new in the set.
    if (!succeeded) return files.emplace(path).second;
    if (const auto known = files.find(path); known != files.end()) files.erase(known);
    return false;
  });
}

bool IsUnsaved(std::string_view path) {
  return UnsavedFiles().with([&](const Paths& files) { return files.contains(path); });
}
