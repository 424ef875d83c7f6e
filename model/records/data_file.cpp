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

/// What still has to be done for a file that could not be saved.
struct Unsaved {
  std::size_t recordSize = 0;  ///< 0 = the file is always written whole
  /// The writes that have not succeeded, in their order. Empty when only the commit to a write-protected
  /// disk has failed.
  std::vector<std::function<bool()>> writes;
};

// The next two variables may be used only under LockDataFiles.
/// The names of the files that could neither be read nor renamed. Nothing is written into these files.
std::set<std::string> untouchableFiles;
/// The files that could not be saved, by their names.
std::map<std::string, Unsaved> unsavedFiles;

/// Does the writes that are still due for a file, and commits the file. Returns true when all of that has
/// succeeded. A write that has succeeded is removed, so that it is not done twice.
bool Write(const std::string& path, Unsaved& unsaved) {
  auto& writes = unsaved.writes;
  while (!writes.empty() && writes.front()()) writes.erase(writes.begin());
  return writes.empty() && WriteFilter_CommitFile(path, unsaved.recordSize);
}

/// Renames a file that cannot be used to "NAME.old", or to "NAME.old2" and so on when there is such a file
/// already. Returns true when the file is renamed.
bool SetAside(const std::string& path) {
  std::string name = path + ".old";
  for (int number = 2; plat::file_status(name); ++number) name = fmt::format("{}.old{}", path, number);
  const bool renamed = plat::rename_file(path, name);
  TWFlogger::Printf(MainAppLog(), "%s is not readable, %s %s", path.c_str(),
                    renamed ? "renamed to" : "and cannot be renamed to", name.c_str());
  // A write-protected disk keeps both changes only if they are committed: the file under its new name, and
  // then the removal of the old name. If the first fails, the second is left out, because the disk would
  // otherwise lose the file.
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
  // What could not be saved earlier is dropped, because the program now takes over what the file says. So the
  // file also counts as saved, and the operator is told of the next save that fails.
  untouchableFiles.erase(name);
  unsavedFiles.erase(name);
  NoteSave(name, true);
  if (plat::file_exists(name) && !read() && !SetAside(name)) untouchableFiles.insert(name);
}

bool SaveDataFile(std::string_view path, std::function<bool()> write) {
  return SaveRecords(path, 0, std::move(write));
}

bool SaveRecords(std::string_view path, std::size_t recordSize, std::function<bool()> write) {
  const std::string name(path);
  auto lock = LockDataFiles();
  bool isSaved = false;
  // Nothing is written into a file that could neither be read nor renamed. Its save fails.
  if (!untouchableFiles.contains(name)) {
    // The file counts as unsaved until all its writes have succeeded. Earlier writes that have failed are
    // still due, unless the new one replaces the whole file.
    Unsaved& unsaved = unsavedFiles[name];
    unsaved.recordSize = recordSize;
    if (recordSize == 0) unsaved.writes.clear();
    unsaved.writes.push_back(std::move(write));
    isSaved = Write(name, unsaved);
    if (isSaved) unsavedFiles.erase(name);
  }
  const bool isNewFailure = NoteSave(name, isSaved);
  // The error is raised without the lock, because no lock should be held while other parts of the program
  // answer an error.
  lock.unlock();
  if (isNewFailure) ReportFailedSave(name);
  return isSaved;
}

void SaveFailedFiles() {
  const auto lock = LockDataFiles();
  for (auto file = unsavedFiles.begin(); file != unsavedFiles.end();) {
    const bool isSaved = Write(file->first, file->second);
    // The file was noted as unsaved when its save failed. So another failure needs no note.
    if (isSaved) NoteSave(file->first, true);
    file = isSaved ? unsavedFiles.erase(file) : std::next(file);
  }
}
