#include "model/records/data_file.h"

#include <fmt/format.h>

#include <iterator>
#include <map>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "frameworklib/core/app.h"
#include "frameworklib/core/log/logger.h"
#include "frameworklib/core/write_filter.h"
#include "model/app_log.h"
#include "model/codes/error_flags.h"
#include "platform/files/files.h"

namespace {

/// What a file still lacks.
struct Unsaved {
  std::size_t recordSize = 0;
  std::vector<std::function<bool()>> writes;  ///< in their order; none when only the commit has failed
};

// Under LockDataFiles.
std::set<std::string> untouchableFiles;  ///< not ours, and still under their name
std::map<std::string, Unsaved> unsavedFiles;

/// Forgets what it has written.
bool Write(const std::string& path, Unsaved& unsaved) {
  auto& writes = unsaved.writes;
  while (!writes.empty() && writes.front()()) writes.erase(writes.begin());
  return writes.empty() && WriteFilter_CommitFile(path, unsaved.recordSize);
}

/// What was set aside earlier stays too.
bool SetAside(const std::string& path) {
  std::string name = path + ".old";
  for (int number = 2; plat::file_status(name); ++number) name = fmt::format("{}.old{}", path, number);
  const bool renamed = plat::rename_file(path, name);
  TWFlogger::Printf(MainAppLog(), "%s is not readable, %s %s", path.c_str(),
                    renamed ? "renamed to" : "and cannot be renamed to", name.c_str());
  // On a protected disk the file would come back under both names.
  if (renamed && WriteFilter_CommitFile(name)) WriteFilter_CommitFile(path);
  return renamed;
}

}  // namespace

void ERR_RegisterDataErrors() {
  ERR_Register(errorInvalidData, "<Invalid parameter data>|", errorContinueButton);
  ERR_Register(errorCannotSave, "<Cannot save file>|$m", errorPauses);
}

void LoadDataFile(std::string_view path, const std::function<bool()>& read) {
  const std::string name(path);
  const auto lock = LockDataFiles();
  untouchableFiles.erase(name);
  unsavedFiles.erase(name);
  NoteSave(name, true);  // from now on the program knows what the file says
  if (plat::file_exists(name) && !read() && !SetAside(name)) untouchableFiles.insert(name);
}

bool SaveDataFile(std::string_view path, std::function<bool()> write) {
  return SaveRecords(path, 0, std::move(write));
}

bool SaveRecords(std::string_view path, std::size_t recordSize, std::function<bool()> write) {
  const std::string name(path);
  auto lock = LockDataFiles();
  bool isSaved = false;
  if (!untouchableFiles.contains(name)) {
    Unsaved& unsaved = unsavedFiles[name];
    unsaved.recordSize = recordSize;
    if (recordSize == 0) unsaved.writes.clear();  // the new one writes all
    unsaved.writes.push_back(std::move(write));
    isSaved = Write(name, unsaved);
    if (isSaved) unsavedFiles.erase(name);
  }
  const bool isNewFailure = NoteSave(name, isSaved);
  lock.unlock();
  if (isNewFailure) ReportFailedSave(name);
  return isSaved;
}

void SaveFailedFiles() {
  const auto lock = LockDataFiles();
  for (auto file = unsavedFiles.begin(); file != unsavedFiles.end();) {
    const bool isSaved = Write(file->first, file->second);
    if (isSaved) NoteSave(file->first, true);
    file = isSaved ? unsavedFiles.erase(file) : std::next(file);
  }
}
