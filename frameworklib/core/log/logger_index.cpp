/*
 * Builds the two index files of the log and packs the log folder into a zip archive. A thread of
 * its own first looks for both index files, and when one is missing, reads the finished logs and
 * writes both anew. It then opens them under the lock of the files, and from there the code that
 * writes the log adds to them through the shared members. ZipLogs works apart from this, on the
 * caller's thread and in a temporary folder.
 */
#include <fmt/format.h>

#include <algorithm>
#include <filesystem>
#include <iterator>
#include <tuple>
#include <vector>

#include "frameworklib/core/log/logger.h"
#include "platform/files.h"
#include "platform/process.h"
#include "platform/text.h"

namespace fs = std::filesystem;

namespace {

constexpr auto errorIndexName = "Logs/errors.index";
constexpr auto historyName = "Logs/history.index";

constexpr std::size_t longestStartText = 207;
constexpr int zipLimitMs = 120'000;

/// What the two indexes say about one log file.
struct Summary {
  std::string errorLines;
  int errors = 0;
  std::string startText = "Starting log ";
};

std::optional<Summary> Summarize(const std::string& name) {
  const auto content = plat::read_file("Logs/" + name);
  if (!content) return std::nullopt;

  Summary summary;
  bool hasStartText = false;
  const std::vector<std::string> lines = plat::text_lines(*content);
  for (std::size_t k = 0; k < lines.size(); ++k) {
    const std::string& line = lines[k];
    const std::size_t start = k == 0   ? line.find("continued from previous log")
                              : k < 10 ? line.find("Version ")
                                       : std::string::npos;
    if (start != std::string::npos && !hasStartText) {
      if (k == 0) summary.startText.clear();
      summary.startText += line.substr(start);
      hasStartText = true;
    }
    // The index k counts from 0 as fileLine_ does in WriteChunk, so an error in the third line
    // gets number 2 either way.
    if (line.find("SetError:") != std::string::npos) {
      fmt::format_to(std::back_inserter(summary.errorLines), "{};{};{}\r\n", name, k, line);
      ++summary.errors;
    }
  }
  summary.startText = plat::cut(summary.startText, longestStartText);
  return summary;
}

/// A folder of its own for one archive, gone with all that is in it.
class ArchiveFolder {
 public:
  ArchiveFolder() {
    std::error_code error;
    const fs::path parent = fs::temp_directory_path(error);
    for (int i = 0; !error; ++i) {
      path_ = parent / fmt::format("logs_machine.{}", i);
      // When the folder exists already, the result is false without an error, and the loop tries
      // the next number. A real error ends the loop and leaves the path empty.
      if (fs::create_directory(path_, error)) return;
    }
    path_.clear();
  }
  ~ArchiveFolder() {
    std::error_code ignored;
    if (!path_.empty()) fs::remove_all(path_, ignored);
  }
  // A copy would delete the folder while the other object still uses it.
  ArchiveFolder(const ArchiveFolder&) = delete;
  ArchiveFolder& operator=(const ArchiveFolder&) = delete;

  [[nodiscard]] const fs::path& path() const { return path_; }

 private:
  fs::path path_;
};

}  // namespace

void TWFlogger::CreateErrorLogThread() {
  indexer_ = plat::Thread("ErrorLogThread", plat::Priority::normal, [this] { ErrorLogThread(); });
}

void TWFlogger::ErrorLogThread() {
  const bool isComplete = plat::file_exists(errorIndexName) && plat::file_exists(historyName);
  if (!isComplete && !RebuildIndex()) return;
  {
    const auto lock = LockFiles();
    // While the lock is held, no chunk is written between this opening and the catching up below,
    // so WriteChunk enters only later errors.
    errorIndexFile_ = plat::GrowingFile::open(errorIndexName);
    historyFile_ = plat::GrowingFile::open(historyName);
    // Errors that reached the open file before there was an index.
    if (errorIndexFile_ && fileErrors_ > 0) {
      if (const auto summary = Summarize(fileName_)) {
        std::ignore = errorIndexFile_->append(summary->errorLines);
      }
    }
  }
  Printf(0, "CreateErrorLogThread() ended.");
}

/// Writes both index files anew from the log files, except the open one: that is indexed as it grows.
bool TWFlogger::RebuildIndex() {
  Printf(0, "CreateErrorLogThread() started");
  std::ignore = plat::make_folder("Logs");
  std::vector<plat::FileEntry> files = plat::list_files("Logs/*.log");
  // Oldest first, so that entries added later continue the order.
  std::ranges::stable_sort(files, {}, &plat::FileEntry::modified);
  {
    const auto lock = LockFiles();
    if (logFile_) std::erase_if(files, [&](const auto& file) { return file.name == fileName_; });
  }

  std::string errorLines;
  std::string history;
  for (const plat::FileEntry& file : files) {
    if (file.size == 0) {
      fmt::format_to(std::back_inserter(history), "{};0;0;Empty log\r\n", file.name);
    } else if (const auto summary = Summarize(file.name)) {
      errorLines += summary->errorLines;
      fmt::format_to(std::back_inserter(history), "{};{};{};{}\r\n", file.name, file.size, summary->errors,
                     summary->startText);
    }
  }
  return plat::replace_file(errorIndexName, errorLines) && plat::replace_file(historyName, history);
}

std::optional<std::string> TWFlogger::ZipLogs() {
  Flush();
  const ArchiveFolder folder;
  if (folder.path().empty()) return std::nullopt;
  const std::string archive = folder.path() / "logs_machine.zip";
  const plat::RunResult result =
      plat::run({"zip", "-9", "-q", "-r", archive, plat::host_path("Logs")}, {}, zipLimitMs);
  if (result.outcome != plat::RunResult::Outcome::exited) return std::nullopt;
  // The archive is read into memory before the destructor of `folder` deletes it.
  return plat::read_file(archive);
}
