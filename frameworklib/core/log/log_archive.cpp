#include "frameworklib/core/log/log_archive.h"

#include <fmt/format.h>

#include <algorithm>
#include <filesystem>
#include <functional>

#include "platform/processes/process.h"

namespace fs = std::filesystem;

namespace {

constexpr std::uint64_t largestFolder = 100 << 20;  // in bytes
constexpr int zipLimitMs = 120'000, lookPeriodMs = 100;

/// A new folder for one archive. The folder is deleted with this object, and all that is in the folder too.
class ArchiveFolder {
 public:
  ArchiveFolder() {
    std::error_code error;
    const fs::path parent = fs::temp_directory_path(error);
    for (int i = 0; !error; ++i) {
      path_ = parent / fmt::format("logs_machine.{}", i);
      // False without an error means that the folder exists, because another thread makes an archive. Then
      // the next number is tried.
      if (fs::create_directory(path_, error)) return;
    }
    path_.clear();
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
  auto why = plat::RunResult::Outcome::running;
  // The options: pack as small as possible, write no messages, take all that is in the folder.
  const auto zip = plat::Child::start({"zip", "-9", "-q", "-r", archive, plat::host_path("Logs")}, {}, why);
  if (!zip) return false;
  for (int elapsedMs = 0; elapsedMs < zipLimitMs && !(isCalledOff && isCalledOff());
       elapsedMs += lookPeriodMs) {
    if (const auto result = zip->wait(lookPeriodMs)) return result->succeeded();
  }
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
  // The newest file comes first. Of files with the same time, the one with the later name counts as newer.
  std::ranges::reverse(files);
  std::ranges::stable_sort(files, std::greater(), &plat::FileEntry::modified);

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
