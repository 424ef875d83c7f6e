#pragma once

#include <optional>
#include <string>
#include <vector>

namespace tw::upgradelib {

struct FileReplacement {
  std::string new_file;
  std::string installed_file;  ///< need not exist, nor its folder
};

/// Replaces all of the files or none. Each former one stays beside its successor, with ".old" after its name,
/// and hands on its owner and permissions. Nothing installed is touched before all copies are on disk, so a
/// full disk does not even cost the ".old" files of the upgrade before. An installed file stands at every
/// moment; what a power cut breaks off, the next upgrade completes. Answers what went wrong, if anything.
[[nodiscard]] std::optional<std::string> replace_all(const std::vector<FileReplacement>& files);

}  // namespace tw::upgradelib
