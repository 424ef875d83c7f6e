#pragma once

#include <optional>
#include <string>
#include <vector>

namespace tw::upgradelib {

/// The paths of a new file and of the installed file that it replaces.
struct FileReplacement {
  std::string new_file;
  std::string installed_file;  ///< may be missing, and so may its folder
};

/// Replaces all of the files, or none of them when one cannot be replaced. Returns what went wrong, or none
/// after a success. The file that tells the version must come first in the list. It is replaced last, so that
/// an upgrade that is interrupted counts as due again.
///
/// - The former version of each file stays beside the new one, with ".old" after its name. The new file gets
///   the owner and the permissions of the former one.
/// - All new files are first copied to the disk of the installed ones. Only then are the installed files
///   and the ".old" files of the last upgrade changed. So a disk that is too full for the new files does
///   no harm.
/// - On a write-protected disk the new files are lost at the computer's next start unless they also reach the
///   disk itself. When that fails, the new files are in use until the next start, and the result names one of
///   the files that will be lost.
/// - A power cut never leaves an installed file missing or incomplete. It can leave some files new and others
///   old, and the next upgrade then replaces the rest.
[[nodiscard]] std::optional<std::string> replace_all(const std::vector<FileReplacement>& files);

}  // namespace tw::upgradelib
