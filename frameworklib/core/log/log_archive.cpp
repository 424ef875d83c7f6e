#include "frameworklib/core/log/log_archive.h"

#include <fmt/format.h>

#include <algorithm>
#include <filesystem>
#include <functional>

#include "platform/processes/process.h"

namespace fs = std::filesystem;

namespace {

constexpr std::uint64_t largestFolder = 100 << 20;  // the most that all log files have together, in bytes
/// The longest time for making an archive, and the time between two looks whether it was called off.
constexpr int zipLimitMs = 120'000, lookPeriodMs = 100;

/// A new folder for one archive. The folder is deleted with this object, and all that is in the folder too.
class ArchiveFolder {
 public:
  ArchiveFolder() {
    std::error_code error;
    const fs::path parent = fs::temp_directory_path(error);
    for (int i = 0; !error; ++i) {
      path_ = parent / fmt::format("logs_machine.{}", i);
      // False without an error means that the folder already exists, for example because another thread is
      // making an archive. Then the next number is tried.
      if (fs::create_directory(path_, error)) return;
    }
    path_.clear();  // an error has ended the loop, so there is no folder
  }
  ~ArchiveFolder() {
    std::error_code ignored;
    if (!path_.empty()) fs::remove_all(path_, ignored);
  }
  ArchiveFolder(const ArchiveFolder&) = delete;
  ArchiveFolder& operator=(const ArchiveFolder&) = delete;

  /// Returns the folder's path; an empty path when no folder could be made.
  [[nodiscard]] const fs::path& path() const { return path_; }

 private:
  fs::path path_;
};

/// Packs the folder "Logs" into a zip archive at the path `archive`. Returns false when that failed, took too
/// long or was called off.
bool Zip(const std::string& archive, const std::function<bool()>& isCalledOff) {
  auto ignored = plat::RunResult::Outcome::running;  // Child::start writes here why it has failed
  // The options: pack as small as possible, write no messages, take all that is in the folder.
  const auto zip =
      plat::Child::start({"zip", "-9", "-q", "-r", archive, plat::host_path("Logs")}, {}, ignored);
  if (!zip) return false;
  for (int elapsedMs = 0; elapsedMs < zipLimitMs && !(isCalledOff && isCalledOff());
       elapsedMs += lookPeriodMs) {
    const auto result = zip->wait(lookPeriodMs);
    if (!result) continue;
    // The oldest log files may be deleted while zip packs the folder (LOG_DeleteOldFiles). zip leaves out
    // what is gone, packs all else, and ends with this exit code.
    constexpr int someFilesWereGone = 18;
    const bool hasEnded = result->outcome == plat::RunResult::Outcome::exited;
    return result->succeeded() || (hasEnded && result->exit_code == someFilesWereGone);
  }
  // zip must have ended before this function returns, because the folder of the archive is then deleted.
  zip->kill();
  static_cast<void>(zip->wait());
  return false;
}

}  // namespace

std::vector<plat::FileEntry> LOG_ListFiles() {
  return plat::list_files("Logs/*.log");
}

int LOG_DeleteOldFiles(std::string_view spared) {
  std::vector<plat::FileEntry> files = LOG_ListFiles();
  // The newest file has to come first. Of files with the same time, the one with the later name counts as
  // newer. The list is sorted by name, and the stable sort keeps the order of files with the same time. So
  // the list is reversed beforehand.
  std::ranges::reverse(files);
  std::ranges::stable_sort(files, std::greater(), &plat::FileEntry::modified);

  // `total` also counts the deleted files. So once the limit is passed, all older files are deleted too,
  // except `spared`.
  std::uint64_t total = 0;
  int failed = 0;
  for (const plat::FileEntry& file : files) {
    total += file.size;
    if (total > largestFolder && file.name != spared && !plat::remove_file("Logs/" + file.name)) ++failed;
  }
  return failed;
}

std::optional<std::string> LOG_ZipFolder(const std::function<bool()>& isCalledOff) {
  const ArchiveFolder folder;
  if (folder.path().empty()) return std::nullopt;
  const std::string archive = folder.path() / "logs_machine.zip";
  if (!Zip(archive, isCalledOff)) return std::nullopt;
  return plat::read_file(archive);
}
