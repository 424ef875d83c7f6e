#include "frameworklib/core/log/log_index.h"

#include <fmt/format.h>

#include <algorithm>
#include <iterator>
#include <optional>
#include <set>

#include "platform/blanks.h"
#include "platform/text.h"

namespace {

constexpr std::size_t longestStartText = 207;

/// What the two indexes say about one log file.
struct Summary {
  std::string errorLines;
  int errors = 0;
  std::string startText = "Starting log ";
};

/// The text of a log file's line "DATE TIME CHANNEL:  TEXT".
std::string_view TextOf(std::string_view line) {
  constexpr std::string_view channelEnd = ":  ";
  const std::size_t end = line.find(channelEnd);
  return end == line.npos ? std::string_view() : line.substr(end + channelEnd.size());
}

std::optional<Summary> Summarize(const std::string& name) {
  const auto content = plat::read_file("Logs/" + name);
  if (!content) return std::nullopt;

  Summary summary;
  bool hasStartText = false;
  const std::vector<std::string> lines = plat::text_lines(*content);
  for (std::size_t k = 0; k < lines.size(); ++k) {
    const std::string& line = lines[k];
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

/// What an index holds, without a last line that a power cut has torn.
std::string WholeLines(std::string_view path) {
  std::string content = plat::read_file(path).value_or("");
  content.resize(content.rfind('\n') + 1);
  return content;
}

/// The log file that a line of an index is about.
std::string FileOf(const std::string& line) {
  return line.substr(0, line.find(';'));
}

/// The lines of an errors' index that are about other files than these.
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
  if (LOG_HasIndexes()) {
    history = WholeLines(logHistoryPath);
    std::set<std::string> listed;
    for (const std::string& line : plat::text_lines(history)) listed.insert(FileOf(line));
    std::erase_if(finished, [&](const plat::FileEntry& file) { return listed.contains(file.name); });
    if (finished.empty()) return true;
    // The errors of these files are entered anew below: some had been entered as they came.
    errors = ErrorsWithout(WholeLines(logErrorIndexPath), finished);
  }

  std::ranges::stable_sort(finished, {}, &plat::FileEntry::modified);
  for (const plat::FileEntry& file : finished) {
    if (file.size == 0) {
      history += LOG_HistoryLine(file.name, 0, 0, "Empty log");
    } else if (const auto summary = Summarize(file.name)) {
      errors += summary->errorLines;
      history += LOG_HistoryLine(file.name, static_cast<std::int64_t>(file.size), summary->errors,
                                 summary->startText);
    }
  }
  // The history last: what it lists counts as done.
  return plat::make_folder("Logs") && plat::replace_file(logErrorIndexPath, errors) &&
         plat::replace_file(logHistoryPath, history);
}
