#include "upgrade/replacer.h"

#include <algorithm>
#include <ranges>

#include "corelib/io/paths.h"
#include "platform/files/files.h"
#include "platform/files/volume.h"
#include "platform/text.h"

namespace tw::upgradelib {

namespace {

/// One installed file on its way from the old content to the new. An installed file stands at every moment.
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

  /// Whether a copy waits there, which an upgrade that was broken off has left.
  [[nodiscard]] bool has_copy() const { return io::exists(copy()); }
  /// Whether the new content stands there already. Another list may name files that the upgrade which was
  /// broken off did not know.
  [[nodiscard]] bool is_replaced() const {
    const auto installed = plat::file_status(target_), offered = plat::file_status(file_.new_file);
    if (!installed || !offered || installed->size != offered->size) return false;
    const auto content = plat::read_file(target_);
    return content && content == plat::read_file(file_.new_file);
  }
  /// The upgrade that was broken off had replaced this file, and has kept the former one, if any.
  void take_over() {
    has_backup_ = io::exists(backup());
    is_in_place_ = is_taken_over_ = true;
  }

  /// Whether the upgrade that was broken off had put another content in place. It made all copies, of which
  /// that of `last` still waits, before it changed the first file.
  [[nodiscard]] bool was_replaced_after_copying(const Replacement& last) const {
    return plat::changed_since(target_, last.copy());
  }
  /// Keeps the ".old" file, if there is one, as it is from before the upgrade that was broken off.
  void keep_former() { keeps_former_ = true; }

  [[nodiscard]] bool copy_beside() const {
    if (is_taken_over_) return true;
    if (!plat::make_folder(folder()) || !plat::copy_file(file_.new_file, copy())) return false;
    plat::copy_access(target_, copy());
    return true;
  }

  [[nodiscard]] bool put_in_place() {
    if (is_taken_over_) return true;
    if (keeps_former_) {
      has_backup_ = io::exists(backup());
    } else if (io::exists(target_)) {
      io::remove(backup());
      has_backup_ = plat::name_twice(target_, backup());
      if (!has_backup_) return false;
    }
    if (!io::rename(copy(), target_)) return false;
    is_in_place_ = true;
    return true;
  }

  /// Undoes as much as was done.
  [[nodiscard]] bool put_back() const {
    io::remove(copy());
    // A file that was taken over may have had this content before the upgrade that was broken off, too.
    if (!has_backup_) return !is_in_place_ || is_taken_over_ || io::remove(target_);
    if (!io::rename(backup(), target_)) return false;
    io::remove(backup());  // still there where both were names of one file
    return true;
  }

  /// Makes the new names last through a power cut.
  void flush() const { plat::flush_names(folder()); }
  /// On a write-protected disk, through the next start.
  [[nodiscard]] bool commit() const {
    return plat::volume::commit(target_) == 0 && (!has_backup_ || plat::volume::commit(backup()) == 0);
  }

 private:
  [[nodiscard]] std::string folder() const { return io::Path(target_).replace_filename(".").string(); }
  [[nodiscard]] std::string copy() const { return target_ + ".upgrading"; }
  [[nodiscard]] std::string backup() const { return target_ + ".old"; }

  FileReplacement file_;
  std::string target_;
  bool has_backup_ = false;
  bool is_in_place_ = false;
  bool is_taken_over_ = false;
  bool keeps_former_ = false;
};

/// In the order in which they are replaced: the first file, which tells the version, comes last. So an
/// upgrade that was broken off is due again.
std::vector<Replacement> in_order(const std::vector<FileReplacement>& files) {
  std::vector<Replacement> all;
  for (const FileReplacement& file : files) {
    const Replacement next(file);
    // A file that is listed twice would become its own ".old" copy.
    if (std::ranges::none_of(all, [&](const Replacement& other) { return next.has_same_target(other); }))
      all.push_back(next);
  }
  std::ranges::reverse(all);
  return all;
}

std::string failure_at(const Replacement& file) {
  return "File '" + file.name() + "' could not be replaced.";
}

/// Answers what went wrong.
std::optional<std::string> replace(std::vector<Replacement>& all) {
  // The last copy is there only between the first and the last change of an installed file.
  if (!all.empty() && all.back().has_copy()) {
    for (Replacement& one : all) {
      if (one.has_copy()) continue;
      if (one.is_replaced()) {
        one.take_over();
      } else if (one.was_replaced_after_copying(all.back())) {
        one.keep_former();
      }
    }
  }
  for (const Replacement& one : all) {
    if (!one.copy_beside()) return failure_at(one);
  }
  for (Replacement& one : all) {
    if (!one.put_in_place()) return failure_at(one);
  }
  return std::nullopt;
}

}  // namespace

std::optional<std::string> replace_all(const std::vector<FileReplacement>& files) {
  std::vector<Replacement> all = in_order(files);
  const auto nowhere = std::ranges::find_if(all, &Replacement::is_nowhere);
  if (nowhere != all.end()) return failure_at(*nowhere);

  std::optional<std::string> failure = replace(all);
  if (failure) {
    // The last first, whose copy tells of an upgrade that is not complete.
    for (const Replacement& one : all | std::views::reverse) {
      if (!one.put_back()) *failure += " File '" + one.name() + "' could not be put back.";
    }
  }
  for (const Replacement& one : all) one.flush();
  for (const Replacement& one : all) {
    if (!failure && !one.commit()) failure = "File '" + one.name() + "' is lost at the next start.";
  }
  return failure;
}

}  // namespace tw::upgradelib
