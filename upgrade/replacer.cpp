#include "upgrade/replacer.h"

#include <algorithm>
#include <ranges>

#include "corelib/io/paths.h"
#include "platform/files/files.h"
#include "platform/files/volume.h"
#include "platform/text.h"

namespace tw::upgradelib {

namespace {

/// One installed file and the steps that replace it. copy_beside() copies the new file to a place beside the
/// installed one, under the name with ".upgrading". put_in_place() then gives the installed file a second
/// name with ".old", and the copy takes over the first name. So the installed file is never missing in
/// between.
///
/// A power cut can interrupt an upgrade after any step. The next upgrade finds out with has_copy(),
/// is_replaced() and was_replaced_after_copying() what the interrupted one has done with this file.
class Replacement {
 public:
  /// host_path() finds the installed file in any letter case, so the new file gets exactly the name that the
  /// installed file has on the disk.
  explicit Replacement(const FileReplacement& file)
      : file_(file), target_(plat::host_path(file.installed_file).string()) {}

  [[nodiscard]] const std::string& name() const { return file_.installed_file; }
  /// True when the installed file would be on a drive that does not exist.
  [[nodiscard]] bool is_nowhere() const { return target_.empty(); }
  [[nodiscard]] bool has_same_target(const Replacement& other) const {
    return plat::equal_ignoring_case(target_, other.target_);
  }

  /// True when a copy of the new file waits beside the installed file. Before copy_beside() is called, only
  /// an interrupted upgrade can have left it there.
  [[nodiscard]] bool has_copy() const { return io::exists(copy()); }
  /// True when the installed file already has the content of the new file. To be called when an earlier
  /// upgrade was interrupted and no copy is there. That upgrade may have put its copy in place of the
  /// installed file. But that upgrade may also have had another list of files, so the contents are compared.
  [[nodiscard]] bool is_replaced() const {
    const auto installed = plat::file_status(target_), offered = plat::file_status(file_.new_file);
    if (!installed || !offered || installed->size != offered->size) return false;
    const auto content = plat::read_file(target_);
    return content && content == plat::read_file(file_.new_file);
  }
  /// Leaves this file as it is, because it already has the new content. Its ".old" file, if there is one,
  /// then counts as the former version.
  void take_over() {
    has_backup_ = io::exists(backup());
    is_in_place_ = is_taken_over_ = true;
  }

  /// True when the installed file has changed since an earlier, interrupted upgrade made the last of its
  /// copies, that of the file `last`. The installed file then counts as replaced by that upgrade, which
  /// changed no installed file before all copies were made.
  [[nodiscard]] bool was_replaced_after_copying(const Replacement& last) const {
    return plat::changed_since(target_, last.copy());
  }
  /// Makes put_in_place() keep the ".old" file that is there. To be called when an earlier, interrupted
  /// upgrade has put a third version in place, neither the new one nor the former one. The former version is
  /// then the ".old" file.
  void keep_former() { keeps_former_ = true; }

  /// Copies the new file to the disk of the installed file, with the owner and permissions of that file.
  [[nodiscard]] bool copy_beside() const {
    if (is_taken_over_) return true;  // the installed file already has the new content
    if (!plat::make_folder(folder()) || !plat::copy_file(file_.new_file, copy())) return false;
    plat::copy_access(target_, copy());
    return true;
  }

  /// Keeps the installed file under the name with ".old", unless keep_former() was called. Then puts the copy
  /// in its place.
  [[nodiscard]] bool put_in_place() {
    if (is_taken_over_) return true;  // the installed file already has the new content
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

  /// Undoes the replacement of this file, however far it has got. Returns false when that fails.
  [[nodiscard]] bool put_back() const {
    io::remove(copy());
    // Without an ".old" file there was no former version, so a new file that is already in place is removed.
    // But a file that already had the new content when this upgrade began stays, because it may have had the
    // same content before the earlier, interrupted upgrade.
    if (!has_backup_) return !is_in_place_ || is_taken_over_ || io::remove(target_);
    if (!io::rename(backup(), target_)) return false;
    // When the new file was not put in place, both names may still belong to the same file. The renaming then
    // does nothing, and the name with ".old" is left over.
    io::remove(backup());
    return true;
  }

  /// Writes the changed names in the file's folder to the disk, so that they outlast a power cut.
  void flush() const { plat::flush_names(folder()); }
  /// Makes the new file and the ".old" file outlast the next start of the computer, even when its disk is
  /// write-protected. Returns false when that fails.
  [[nodiscard]] bool commit() const {
    return plat::volume::commit(target_) == 0 && (!has_backup_ || plat::volume::commit(backup()) == 0);
  }

 private:
  [[nodiscard]] std::string folder() const { return io::Path(target_).replace_filename(".").string(); }
  [[nodiscard]] std::string copy() const { return target_ + ".upgrading"; }
  [[nodiscard]] std::string backup() const { return target_ + ".old"; }

  FileReplacement file_;
  std::string target_;          ///< the path of the installed file as this computer writes it
  bool has_backup_ = false;     ///< true when put_back() can use the ".old" file
  bool is_in_place_ = false;    ///< true when the installed file is the new one
  bool is_taken_over_ = false;  ///< see take_over()
  bool keeps_former_ = false;   ///< see keep_former()
};

/// Returns the files in the order in which they are replaced, which is the reverse of the list. The first
/// file of the list tells the version. It is replaced last, so after an interrupted upgrade the installed
/// version is still the old one, and the next check finds the upgrade due again.
std::vector<Replacement> in_order(const std::vector<FileReplacement>& files) {
  std::vector<Replacement> all;
  for (const FileReplacement& file : files) {
    const Replacement next(file);
    // A file that is listed twice must be replaced only once. The second time, the new version would take the
    // place of the former one under the name with ".old".
    if (std::ranges::none_of(all, [&](const Replacement& other) { return next.has_same_target(other); }))
      all.push_back(next);
  }
  std::ranges::reverse(all);
  return all;
}

std::string failure_at(const Replacement& file) {
  return "File '" + file.name() + "' could not be replaced.";
}

/// Replaces the files in the order of `all`. Returns what went wrong, or none after a success. After a
/// failure some files may be replaced and others not.
std::optional<std::string> replace(std::vector<Replacement>& all) {
  // The copy of the last file is made after all others, and is the last to be put in place. So when it is
  // there now, an earlier upgrade was interrupted after all copies were made. It may have replaced some of
  // the installed files.
  if (!all.empty() && all.back().has_copy()) {
    for (Replacement& one : all) {
      if (one.has_copy()) continue;  // the interrupted upgrade has not replaced this file
      // A file that already has the new content stays as it is, so the two loops below pass it over. A file
      // to which the earlier upgrade gave some other content is replaced, but its ".old" file is kept: that
      // is the version from before both upgrades. Any other file is replaced as usual.
      if (one.is_replaced()) {
        one.take_over();
      } else if (one.was_replaced_after_copying(all.back())) {
        one.keep_former();
      }
    }
  }
  // All copies are made before the first installed file is changed, so a disk that is too full for them does
  // no harm.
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
    // The files are put back in reverse order, because a power cut may come in between. put_back() also
    // removes the ".upgrading" copy of a file. If the last file still had such a copy after the power cut,
    // the next upgrade would take files that were already put back for replaced ones. So the last file has to
    // lose its copy first.
    for (const Replacement& one : all | std::views::reverse) {
      if (!one.put_back()) *failure += " File '" + one.name() + "' could not be put back.";
    }
  }
  for (const Replacement& one : all) one.flush();
  // On a write-protected disk the files are lost at the next start unless they are committed. When one
  // cannot be committed, those after it are not committed either. The file that tells the version comes last.
  // So when an earlier file fails, the old version is back at the next start, and the upgrade is due again.
  for (const Replacement& one : all) {
    if (!failure && !one.commit()) failure = "File '" + one.name() + "' is lost at the next start.";
  }
  return failure;
}

}  // namespace tw::upgradelib
