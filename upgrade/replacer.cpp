#include "upgrade/replacer.h"

#include <algorithm>

#include "corelib/io/paths.h"
#include "platform/files/files.h"
#include "platform/text.h"

namespace tw::upgradelib {

namespace {

/// One installed file on its way from the old content to the new.
class Replacement {
 public:
  /// The file keeps the letter case that its name has on disk.
  explicit Replacement(const FileReplacement& file)
      : file_(file), target_(plat::host_path(file.installed_file).string()) {}

  [[nodiscard]] const std::string& name() const { return file_.installed_file; }
  /// True on a drive that does not exist.
  [[nodiscard]] bool is_nowhere() const { return target_.empty(); }
  [[nodiscard]] bool has_same_target(const Replacement& other) const {
    return plat::equal_ignoring_case(target_, other.target_);
  }

  [[nodiscard]] bool copy_beside() const {
    if (!plat::make_folder(folder()) || !plat::copy_file(file_.new_file, copy())) return false;
    plat::copy_access(target_, copy());
    return true;
  }

  [[nodiscard]] bool put_in_place() {
    io::remove(backup());
    if (io::exists(target_)) {
      has_backup_ = io::rename(target_, backup());
      if (!has_backup_) return false;
    }
    is_in_place_ = io::rename(copy(), target_);
    return is_in_place_;
  }

  /// Undoes as much as was done.
  [[nodiscard]] bool put_back() const {
    io::remove(copy());
    if (has_backup_) return io::rename(backup(), target_);
    return !is_in_place_ || io::remove(target_);
  }

  /// Makes the new names last through a power cut.
  void flush() const { plat::flush_names(folder()); }

 private:
  [[nodiscard]] std::string folder() const { return io::Path(target_).replace_filename("."); }
  [[nodiscard]] std::string copy() const { return target_ + ".upgrading"; }
  [[nodiscard]] std::string backup() const { return target_ + ".old"; }

  FileReplacement file_;
  std::string target_;
  bool has_backup_ = false;
  bool is_in_place_ = false;
};

/// Answers the file at which it stopped. `begun` gets all that may have to be put back.
std::optional<std::string> replace(const std::vector<FileReplacement>& files,
                                   std::vector<Replacement>& begun) {
  for (const FileReplacement& file : files) {
    const Replacement next(file);
    if (next.is_nowhere()) return next.name();
    // A file that is listed twice would become its own ".old" copy.
    if (std::ranges::any_of(begun, [&](const Replacement& other) { return next.has_same_target(other); }))
      continue;
    if (!begun.emplace_back(next).copy_beside()) return next.name();
  }
  for (Replacement& replacement : begun) {
    if (!replacement.put_in_place()) return replacement.name();
  }
  return std::nullopt;
}

}  // namespace

std::optional<std::string> replace_all(const std::vector<FileReplacement>& files) {
  std::vector<Replacement> begun;
  std::optional<std::string> failure;
  if (const auto stopped_at = replace(files, begun)) {
    failure = "File '" + *stopped_at + "' could not be replaced.";
    for (const Replacement& replacement : begun) {
      if (!replacement.put_back()) *failure += " File '" + replacement.name() + "' could not be put back.";
    }
  }
  for (const Replacement& replacement : begun) replacement.flush();
  return failure;
}

}  // namespace tw::upgradelib
