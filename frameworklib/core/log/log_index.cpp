#include "frameworklib/core/log/log_index.h"

#include <fmt/format.h>

#include <algorithm>
#include <iterator>
#include <optional>
#include <set>

#include "platform/blanks.h"
#include "platform/text.h"

namespace {

constexpr std::size_t longestStartText = 207;  // in bytes. The rest of a longer start text is cut off.

/// What the indexes say about one log file.
struct Summary {
  std::string errorLines;  ///< the file's lines of the errors' index
  int errors = 0;          ///< the number of these lines
  /// What the history says about the file's beginning. In the first part of a log the version is added.
  std::string startText = "Starting log ";
};

/// Returns the text of a line "DATE TIME CHANNEL:  TEXT" from a log file.
std::string_view TextOf(std::string_view line) {
  constexpr std::string_view channelEnd = ":  ";
  const std::size_t end = line.find(channelEnd);
  return end == line.npos ? std::string_view() : line.substr(end + channelEnd.size());
}

/// Reads what the indexes say about a log file from the file itself. Returns nothing when the file can't be
/// read.
std::optional<Summary> Summarize(const std::string& name) {
  const auto content = plat::read_file("Logs/" + name);
  if (!content) return std::nullopt;

  Summary summary;
  bool hasStartText = false;
  const std::vector<std::string> lines = plat::text_lines(*content);
  for (std::size_t k = 0; k < lines.size(); ++k) {
    const std::string& line = lines[k];
    // A further part of a log begins with the line "continued from previous log (part N)", which is the whole
    // start text. If the first line is another one, the later lines are searched for "Version ", until one of
    // them names the program's version. The version is added to "Starting log ", the text that `startText`
    // has from the beginning.
    if (!hasStartText) {
      const std::size_t start = line.find(k == 0 ? "continued from previous log" : "Version ");
      hasStartText = start != std::string::npos;
      if (hasStartText) summary.startText = (k == 0 ? "" : summary.startText) + line.substr(start);
    }
    if (LOG_IsError(TextOf(line))) {
      fmt::format_to(std::back_inserter(summary.errorLines), "{};{};{}\r\n", name, k, line);
      ++summary.errors;
    }
  }
  summary.startText = plat::cut(summary.startText, longestStartText);
  return summary;
}

/// Returns the content of an index without its last line, if a power cut has left only a piece of that line.
std::string WholeLines(std::string_view path) {
  std::string content = plat::read_file(path).value_or("");
  content.resize(content.rfind('\n') + 1);
  return content;
}

/// Returns the name of the log file that a line of an index is about.
std::string FileOf(const std::string& line) {
  return line.substr(0, line.find(';'));
}

/// Returns the lines of the errors' index that are not about one of these files.
std::string ErrorsWithout(std::string_view index, const std::vector<plat::FileEntry>& files) {
  std::string kept;
  for (const std::string& line : plat::text_lines(index)) {
    if (std::ranges::find(files, FileOf(line), &plat::FileEntry::name) == files.end()) kept += line + "\r\n";
  }
  return kept;
}

}  // namespace

bool LOG_IsError(std::string_view text) {
  return plat::trimmed_front(text).starts_with("SetError:");
}

std::string LOG_ErrorLines(const std::string& file) {
  return Summarize(file).value_or(Summary()).errorLines;
}

std::string LOG_HistoryLine(std::string_view file, std::int64_t size, int errors,
                            std::string_view startText) {
  return fmt::format("{};{};{};{}\r\n", file, size, errors, startText);
}

bool LOG_HasIndexes() {
  return plat::file_exists(logErrorIndexPath) && plat::file_exists(logHistoryPath);
}

bool LOG_CompleteIndexes(std::vector<plat::FileEntry> finished) {
  std::string history;
  std::string errors;
  // Only the files that the history does not list have to be entered.
  if (LOG_HasIndexes()) {
    history = WholeLines(logHistoryPath);
    std::set<std::string> listed;
    for (const std::string& line : plat::text_lines(history)) listed.insert(FileOf(line));
    std::erase_if(finished, [&](const plat::FileEntry& file) { return listed.contains(file.name); });
    if (finished.empty()) return true;
    // The errors' index may already have some errors of these files, because errors are entered as they come.
    // These lines are left out here, and all errors of these files are entered below.
    errors = ErrorsWithout(WholeLines(logErrorIndexPath), finished);
  }

  // The oldest file is entered first.
  std::ranges::stable_sort(finished, {}, &plat::FileEntry::modified);
  for (const plat::FileEntry& file : finished) {
    if (file.size == 0) {
      history += LOG_HistoryLine(file.name, 0, 0, "Empty log");
    } else if (const auto summary = Summarize(file.name)) {
      errors += summary->errorLines;
      history += LOG_HistoryLine(file.name, static_cast<std::int64_t>(file.size), summary->errors,
                                 summary->startText);
    }
    // A file that can't be read is in neither index, so the next call tries it again.
  }
  // The history is written last, because a file that it lists counts as entered in both indexes.
  return plat::make_folder("Logs") && plat::replace_file(logErrorIndexPath, errors) &&
         plat::replace_file(logHistoryPath, history);
}
