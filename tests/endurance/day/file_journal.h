#pragma once

#include <filesystem>
#include <functional>
#include <map>
#include <optional>
#include <string>
#include <vector>

/// What a process that will be killed means to write, so that another can tell afterwards which content of a
/// file was the old and which the new. The linker puts it in front of plat::replace_file, append_record and
/// write_record; a file that is changed in any other way is neither.
namespace journal {

/// From now on this process notes each change in that file, and then calls `beforeChange`.
void Keep(const std::filesystem::path& file, std::function<void()> beforeChange);

/// Contents by their paths below a folder. Logs are no data files, nor is content that waits for its name.
using DataFiles = std::map<std::string, std::string>;
[[nodiscard]] DataFiles ReadDataFiles(const std::filesystem::path& folder);

struct Verdict {
  std::vector<std::string> faults;
  /// The file that was being written at the end, and whether it has its new content.
  std::optional<std::string> unfinished;
  bool isNew = false;
  int changes = 0;
};
/// Whether the changes that were noted lead from `before` to `after`, with or without the last.
[[nodiscard]] Verdict Judge(const std::filesystem::path& file, DataFiles before, const DataFiles& after);

}  // namespace journal
