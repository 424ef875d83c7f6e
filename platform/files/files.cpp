#include "platform/files/files.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/sendfile.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <functional>
#include <iterator>
#include <sstream>
#include <tuple>

#include "platform/files/descriptor.h"
#include "platform/settings.h"
#include "platform/text.h"

namespace fs = std::filesystem;

namespace plat {
namespace {

/// True when the path begins with a drive letter and a colon.
bool has_drive(std::string_view path) {
  if (path.size() < 2 || path[1] != ':') return false;
  return (path[0] >= 'A' && path[0] <= 'Z') || (path[0] >= 'a' && path[0] <= 'z');
}

/// Returns the folder behind a drive letter, with a slash at its end. Empty when the drive is not set.
/// `letter` is in upper case.
fs::path drive_folder(const std::string& letter) {
  return fs::path(setting("drive." + letter, letter == "C" ? "drive_c" : "")) / "";
}

/// Returns the index at which the last part of a path begins, such as the name of a file. The path is written
/// with slashes or backslashes, or only with a drive, as in "D:*.wf".
std::size_t last_part(std::string_view path) {
  const std::size_t separator = path.find_last_of("/\\");
  if (separator != std::string_view::npos) return separator + 1;
  return has_drive(path) ? 2 : 0;
}

/// Returns what the system tells of the file or folder to which the path leads, also through symbolic links.
std::optional<struct stat> status_of(const fs::path& path) {
  struct stat status;
  if (::stat(path.c_str(), &status) != 0) return std::nullopt;
  return status;
}

/// True when something has this path, even a symbolic link that leads nowhere.
bool is_taken(const fs::path& path) {
  struct stat ignored;
  return ::lstat(path.c_str(), &ignored) == 0;
}

/// Returns all names in a folder, sorted, or none when the folder cannot be read. An empty path means the
/// working folder.
std::vector<std::string> names_in(const fs::path& folder) {
  std::vector<std::string> names;
  // A range-based loop would throw an exception when a USB stick is pulled out meanwhile. This one ends.
  std::error_code error;
  for (fs::directory_iterator entry(folder.empty() ? "." : folder, error), end; entry != end;
       entry.increment(error)) {
    names.push_back(entry->path().filename().string());
  }
  std::ranges::sort(names);
  return names;
}

/// Returns the path of the folder's entry with this name. When no entry has exactly this name, letter case is
/// ignored. When there is still none, returns the path for a new entry.
fs::path entry_for(const fs::path& folder, const fs::path& name) {
  fs::path exact = folder / name;
  if (is_taken(exact)) return exact;
  // `name` is UTF-8, but a name on the drive may not be.
  for (const std::string& other : names_in(folder)) {
    if (equal_ignoring_case(utf8_from_any(other), name.string())) return folder / other;
  }
  return exact;
}

/// True when the whole name fits the pattern, in which '*' stands for any number of characters and '?' for
/// one.
bool matches(std::wstring_view name, std::wstring_view pattern) {
  // `name` fits `pattern` up to these two positions.
  std::size_t n = 0, p = 0;
  // The position of the last '*' in `pattern`, and the end of those characters in `name` that it stands for.
  std::size_t star = std::wstring_view::npos, star_end = 0;
  while (n < name.size()) {
    if (p < pattern.size() && pattern[p] == L'*') {
      star = p++;
      star_end = n;
    } else if (p < pattern.size() && (pattern[p] == L'?' || pattern[p] == name[n])) {
      ++p;
      ++n;
    } else if (star != std::wstring_view::npos) {
      // The last '*' has to stand for one character more. The pattern behind it is then compared anew.
      p = star + 1;
      n = ++star_end;
    } else {
      return false;
    }
  }
  // The name is over, so only stars may be left in the pattern.
  return pattern.find_first_not_of(L'*', p) == std::wstring_view::npos;
}

FileEntry entry_of(const std::string& name, const struct stat& status) {
  const bool is_file = S_ISREG(status.st_mode);
  return {utf8_from_any(name), is_file ? static_cast<std::uint64_t>(status.st_size) : 0,
          status.st_mtim.tv_sec};
}

/// Returns the files that match one of the patterns of list_files().
std::vector<FileEntry> list_pattern(std::string_view pattern) {
  const std::size_t name_begin = last_part(pattern);
  const fs::path folder = host_path(name_begin == 0 ? "." : pattern.substr(0, name_begin));
  if (folder.empty()) return {};
  const std::wstring wanted = wide(lower(pattern.substr(name_begin)));

  std::vector<FileEntry> files;
  for (const std::string& name : names_in(folder)) {
    // On Linux a name can contain a backslash, for instance on a USB stick from another computer. host_path()
    // would take this backslash for a separator, and lead to another file.
    if (name.starts_with('.') || name.find('\\') != std::string::npos) continue;
    if (!matches(wide(lower(utf8_from_any(name))), wanted)) continue;
    const auto found = status_of(folder / name);
    if (found && S_ISREG(found->st_mode)) files.push_back(entry_of(name, *found));
  }
  std::ranges::stable_sort(files, less_ignoring_case, &FileEntry::name);
  return files;
}

/// Opens a folder, so that it can be locked or flushed. An empty path means the working folder.
Descriptor open_folder(const fs::path& folder) {
  return Descriptor(::open(folder.empty() ? "." : folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
}

/// Opens a regular file for reading. Nothing else is opened, because opening a pipe would wait for its other
/// end, and opening a device might start something.
Descriptor open_for_reading(const fs::path& path) {
  const auto found = status_of(path);
  if (!found || !S_ISREG(found->st_mode)) return {};
  return Descriptor(::open(path.c_str(), O_RDONLY | O_CLOEXEC));
}

/// Writes the whole content, for which the system may need several calls.
bool write_all(int file, std::string_view content) {
  while (!content.empty()) {
    const ssize_t written = ::write(file, content.data(), content.size());
    if (written < 0 && errno == EINTR) continue;
    if (written <= 0) return false;
    content.remove_prefix(static_cast<std::size_t>(written));
  }
  return true;
}

/// Writes the folder's list of names to the drive, so that it survives a power cut. Some file systems cannot
/// flush a folder and answer EINVAL, which counts as success.
bool flush_folder(const Descriptor& folder) {
  return ::fsync(folder.get()) == 0 || errno == EINVAL;
}

/// A file that is about to change. While this object lives, the file's folder is locked. Whoever else calls
/// begin_change() for a file in the same folder then has to wait, also in another process.
struct ChangingFile {
  fs::path path;                       ///< behind all symbolic links
  Descriptor folder;                   ///< holds the lock
  std::optional<struct stat> present;  ///< the file as it is before the change; none for a new file
};

/// Follows symbolic links and returns the path to which they lead, even when nothing exists there. Returns an
/// empty path when the links lead in a circle.
fs::path behind_links(fs::path file) {
  std::error_code no_link;
  for (int links = 0; fs::is_symlink(file, no_link); ++links) {
    if (links == 40) return {};  // the system itself gives up after as many links
    file = file.parent_path() / fs::read_symlink(file, no_link);
  }
  return file;
}

/// Locks the folder of a file that is to be changed, and waits until nobody else has locked the folder.
/// Returns nothing when the folder is missing, or when the path leads to something other than a regular file.
std::optional<ChangingFile> begin_change(std::string_view path) {
  fs::path file = behind_links(host_path(path));
  // An empty path leads nowhere. A path with a slash at its end can only name a folder.
  if (!file.has_filename()) return std::nullopt;

  Descriptor folder = open_folder(file.parent_path());
  if (!folder) return std::nullopt;
  while (::flock(folder.get(), LOCK_EX) != 0) {
    if (errno != EINTR) return std::nullopt;
  }
  const auto present = status_of(file);
  if (present && !S_ISREG(present->st_mode)) return std::nullopt;
  return ChangingFile{std::move(file), std::move(folder), present};
}

/// Gives the file the owner and permissions of `model`. Failures are ignored, because some drives know no
/// owners and permissions, and the program may lack the right to change them.
void give_access(const Descriptor& file, const struct stat& model) {
  std::ignore = ::fchown(file.get(), model.st_uid, model.st_gid);
  std::ignore = ::fchmod(file.get(), model.st_mode & 07777);
}

/// Makes the file `fresh`, which is to take the place of `target` later. `write` fills the file, and then the
/// file is flushed to the drive. The new file gets the owner and permissions of `target`, or the permissions
/// `mode` when `target` does not exist yet. On failure returns false and removes the new file.
bool write_fresh(const fs::path& fresh, const ChangingFile& target, mode_t mode,
                 const std::function<bool(int)>& write) {
  ::unlink(fresh.c_str());  // a process that was killed may have left such a file
  // The permissions 0600 keep other users from opening the new file before give_access() has set those of
  // `target`.
  const Descriptor file(
      ::open(fresh.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, target.present ? 0600 : mode));
  if (!file) return false;
  if (target.present) give_access(file, *target.present);
  if (write(file.get()) && ::fsync(file.get()) == 0) return true;
  ::unlink(fresh.c_str());
  return false;
}

/// Renames the new file `fresh` to `target`, and so replaces `target` in one step. Removes `fresh` when that
/// fails.
bool put_in_place(const fs::path& fresh, const fs::path& target) {
  if (::rename(fresh.c_str(), target.c_str()) == 0) return true;
  ::unlink(fresh.c_str());
  return false;
}

/// Replaces a file as replace_file() tells. `write` writes the new content into the open file that it gets. A
/// file that did not exist before gets the permissions `mode`.
bool replace(std::string_view path, mode_t mode, const std::function<bool(int)>& write) {
  const auto target = begin_change(path);
  if (!target) return false;
  // All new files in this folder get the same name, one after the other, because the folder is locked. So the
  // next replacement removes what a killed process has left.
  const fs::path fresh = target->path.parent_path() / ".new-content";
  return write_fresh(fresh, *target, mode, write) && put_in_place(fresh, target->path) &&
         flush_folder(target->folder);
}

/// The name of a file in the working folder that exists only while replace_files() puts its files in place.
/// It tells the next start of the program what to complete if this run ends meanwhile. It holds the files'
/// paths, each ended by a NUL character. The path is empty for a file whose new content could not be written.
constexpr const char* replacement_list = ".replacing";

/// One of the files that replace_files() replaces together. Its new content waits in another file of the same
/// folder.
struct Replacement {
  std::size_t index;  ///< among all files of that call, also those that could not be written
  fs::path target;
};

/// Returns the path at which the new content for `target` waits.
fs::path fresh_beside(const fs::path& target, std::size_t index) {
  return target.parent_path() / (".new-content." + std::to_string(index));
}

fs::path fresh_of(const Replacement& file) {
  return fresh_beside(file.target, file.index);
}

/// Calls `commit`, if there is one, for each file. `path_of` chooses which path `commit` gets: that of the
/// file itself, or that of its new content.
void commit_all(const std::vector<Replacement>& files, const Commit& commit,
                fs::path (*path_of)(const Replacement&)) {
  if (!commit) return;
  for (const Replacement& file : files) commit(path_of(file).string());
}

/// Puts the new contents of all these files in place, and then removes the file `replacement_list`. `commit`,
/// if there is one, makes the same changes on a write-protected disk. `count` is the number of files that
/// replace_files() was called with. `files` lacks those whose new content could not be written. Returns for
/// each of the `count` files whether it was replaced.
std::vector<bool> put_all_in_place(const std::vector<Replacement>& files, std::size_t count,
                                   const Commit& commit) {
  std::vector<bool> replaced(count);
  for (const auto& [index, target] : files)
    replaced[index] = put_in_place(fresh_beside(target, index), target);
  for (const auto& [index, target] : files) {
    if (!flush_folder(open_folder(target.parent_path()))) replaced[index] = false;
  }
  commit_all(files, commit, [](const Replacement& file) { return file.target; });
  // The rest removes the list, from which the next start of the program would have completed an interrupted
  // call. There is no list for a single file, or when the list could not be written.
  if (!is_taken(replacement_list)) return replaced;
  // The new contents have left their waiting places. On a protected disk they still lie there, because
  // replace_files() has committed them before the list. `commit` removes a file from that disk when the file
  // no longer exists here.
  commit_all(files, commit, fresh_of);
  // The removal of the list has to last. If the list came back after a power cut, the next start of the
  // program would put the half-written files of a later call in place.
  if (::unlink(replacement_list) == 0) std::ignore = flush_folder(open_folder("."));
  if (commit) commit(replacement_list);
  return replaced;
}

/// Returns the absolute path on this computer, without "..", symbolic links and a slash at the end. Empty
/// when host_path() knows no such path.
fs::path real_path(std::string_view path) {
  std::error_code error;
  // behind_links() is needed for a link to a file that does not exist, which weakly_canonical() does not
  // follow.
  const fs::path real = fs::weakly_canonical(fs::absolute(behind_links(host_path(path)), error), error);
  return real.has_filename() ? real : real.parent_path();
}

}  // namespace

fs::path host_path(std::string_view path) {
  // The system would end the path at the NUL character, and so take another file.
  if (path.find('\0') != std::string_view::npos) return {};
  std::string text(path);
  std::ranges::replace(text, '\\', '/');

  std::string drive;
  fs::path base;
  fs::path rest;
  if (has_drive(text)) {
    drive = upper(text.substr(0, 1));
    base = drive_folder(drive);
    if (base.empty()) return {};
    // The slash in front makes the path begin at the drive's root, so that ".." cannot lead above the root.
    rest = fs::path("/" + text.substr(2)).lexically_normal().relative_path();
  } else {
    rest = fs::path(text).lexically_normal();
  }
  fs::path exact = base / rest;
  if (is_taken(exact)) return exact;
  // When a USB stick was pulled out, the folder of its drive is missing. Then nothing may be written in its
  // place. The folder of C: may be missing only because nobody has made it yet.
  if (!base.empty() && drive != "C" && !is_taken(base)) return {};
  // The exact name does not exist, so each part is looked up without regard to letter case.
  for (const fs::path& part : rest) base = entry_for(base, part);
  return base;
}

std::string working_folder() {
  std::error_code error;
  const fs::path folder = fs::current_path(error);
  // The folder may lie on one of the drives. The first such drive tells how the program writes the path.
  for (char letter = 'A'; letter <= 'Z'; ++letter) {
    const std::string drive(1, letter);
    const fs::path root = drive_folder(drive);
    if (root.empty()) continue;
    const fs::path below = fs::relative(folder, root, error);
    if (below == ".") return drive + ":/";
    if (!below.empty() && *below.begin() != "..") return drive + ":/" + below.string();
  }
  return folder.string();
}

bool is_below(std::string_view path, std::string_view folder) {
  const fs::path inner = real_path(path);
  const fs::path outer = real_path(folder);
  // All parts of `outer` have to be at the beginning of `inner`, and `inner` has to go on behind them.
  const auto [inner_rest, outer_rest] = std::ranges::mismatch(inner, outer);
  return !outer.empty() && outer_rest == outer.end() && inner_rest != inner.end();
}

bool is_relative(std::string_view path) {
  return !has_drive(path) && !path.starts_with('/') && !path.starts_with('\\');
}

std::vector<FileEntry> list_files(std::string_view patterns) {
  std::vector<FileEntry> files;
  for (;;) {
    const std::size_t bar = patterns.find('|');
    std::ranges::move(list_pattern(patterns.substr(0, bar)), std::back_inserter(files));
    if (bar == std::string_view::npos) return files;
    patterns.remove_prefix(bar + 1);
  }
}

std::optional<FileEntry> file_status(std::string_view path) {
  const fs::path file = host_path(path);
  const auto found = status_of(file);
  if (!found) return std::nullopt;
  // A path with a slash at its end has an empty last part. The folder's name then comes before the slash.
  return entry_of((file.has_filename() ? file : file.parent_path()).filename().string(), *found);
}

bool changed_since(std::string_view path, std::string_view other) {
  const auto first = status_of(host_path(path)), second = status_of(host_path(other));
  // The time of the last change of status also tells when a file was renamed. The time of the last write does
  // not.
  const auto time = [](const struct stat& status) {
    return std::pair(status.st_ctim.tv_sec, status.st_ctim.tv_nsec);
  };
  return first && second && time(*first) >= time(*second);
}

bool file_exists(std::string_view path) {
  const auto found = status_of(host_path(path));
  return found && S_ISREG(found->st_mode);
}

bool folder_exists(std::string_view path) {
  const auto found = status_of(host_path(path));
  return found && S_ISDIR(found->st_mode);
}

bool make_folder(std::string_view path) {
  std::error_code ignored;
  fs::create_directories(host_path(path), ignored);
  return folder_exists(path);
}

std::optional<std::string> read_file(std::string_view path, std::uint64_t limit) {
  const Descriptor file = open_for_reading(host_path(path));
  if (!file) return std::nullopt;
  std::string content;
  char block[64 * 1024];
  for (;;) {
    const ssize_t size = ::read(file.get(), block, sizeof block);
    if (size < 0 && errno == EINTR) continue;
    if (size < 0 || content.size() + static_cast<std::size_t>(size) > limit) return std::nullopt;
    if (size == 0) return content;
    content.append(block, static_cast<std::size_t>(size));
  }
}

bool replace_file(std::string_view path, std::string_view content) {
  return replace(path, 0666, [&](int file) { return write_all(file, content); });
}

std::vector<bool> replace_files(std::span<const FileContent> files, const Commit& commit) {
  std::vector<Replacement> written;
  std::string list;
  // begin_change() locks the file's folder, and the lock ends with `target` at the end of each turn of this
  // loop. The new content is safe in the folder after that, because only this function gives files such
  // names, and only one thread at a time may call it.
  for (std::size_t i = 0; i < files.size(); ++i) {
    const auto target = begin_change(files[i].path);
    const auto write = [&](int file) { return write_all(file, files[i].content); };
    if (target && write_fresh(fresh_beside(target->path, i), *target, 0666, write)) {
      // The file is replaced even when this flush fails. put_all_in_place() flushes the folder again, and
      // reports the file as not replaced when that fails too.
      std::ignore = flush_folder(target->folder);
      written.push_back({i, target->path});
      list += files[i].path;
    }
    // A file that could not be written has an empty path in the list. So each path has the place `i` in the
    // list, and by this number finish_replacing_files() finds the file's new content.
    list += '\0';
  }
  // Once the list is on the drive, the next start of the program completes what this run does not. A single
  // file is renamed in one step and needs no list. If the list cannot be written, the files are replaced all
  // the same.
  if (written.size() > 1) {
    // On a protected disk too, the new contents have to be there before the list that names them.
    commit_all(written, commit, fresh_of);
    if (replace_file(replacement_list, list) && commit) commit(replacement_list);
  }
  return put_all_in_place(written, files.size(), commit);
}

std::vector<std::string> finish_replacing_files(const Commit& commit) {
  const auto list = read_file(replacement_list);
  if (!list) return {};
  std::vector<std::string> paths;
  std::vector<Replacement> files;
  std::istringstream lines(*list);
  // `count` also counts the empty paths of files that could not be written, because the names of the new
  // contents contain the index in the whole list.
  std::size_t count = 0;
  for (std::string path; std::getline(lines, path, '\0'); ++count) {
    // begin_change() finds the path behind all symbolic links. Its lock on the folder ends with this turn.
    const auto target = begin_change(path);
    if (!target) continue;
    paths.push_back(path);
    files.push_back({count, target->path});
  }
  // Files that the last run has already put in place keep their new content.
  put_all_in_place(files, count, commit);
  return paths;
}

bool replace_program(std::string_view path, const std::function<bool(const WritePiece&)>& produce) {
  return replace(path, 0777, [&](int file) {
    return produce([file](std::string_view piece) { return write_all(file, piece); });
  });
}

bool append_record(std::string_view path, std::string_view record) {
  if (record.empty()) return false;
  const auto target = begin_change(path);
  if (!target) return false;
  const Descriptor file(::open(target->path.c_str(), O_WRONLY | O_CREAT | O_APPEND | O_CLOEXEC, 0666));
  if (!file) return false;

  const off_t size = target->present ? target->present->st_size : 0;
  // The size without a torn record, which a power cut may have left at the end.
  const off_t whole = size - size % static_cast<off_t>(record.size());
  if (size != whole && ::ftruncate(file.get(), whole) != 0) return false;
  if (write_all(file.get(), record) && ::fsync(file.get()) == 0 && flush_folder(target->folder)) return true;
  std::ignore = ::ftruncate(file.get(), whole);
  return false;
}

bool write_record(std::string_view path, std::uint64_t index, std::string_view record) {
  if (record.empty()) return false;
  const auto target = begin_change(path);
  if (!target) return false;
  const Descriptor file(::open(target->path.c_str(), O_WRONLY | O_CREAT | O_CLOEXEC, 0666));
  if (!file || ::lseek(file.get(), static_cast<off_t>(index * record.size()), SEEK_SET) < 0) return false;

  if (write_all(file.get(), record) && ::fsync(file.get()) == 0 && flush_folder(target->folder)) return true;
  std::ignore = ::ftruncate(file.get(), target->present ? target->present->st_size : 0);
  return false;
}

bool copy_file(std::string_view from, std::string_view to) {
  const Descriptor source = open_for_reading(host_path(from));
  struct stat original;
  if (!source || ::fstat(source.get(), &original) != 0) return false;
  return replace(to, original.st_mode & 0777, [&](int file) {
    constexpr std::size_t at_most = 1 << 30;  // bytes for one call of the system
    for (;;) {
      const ssize_t copied = ::sendfile(file, source.get(), nullptr, at_most);
      if (copied == 0) return true;
      if (copied < 0 && errno != EINTR) return false;
    }
  });
}

bool name_twice(std::string_view from, std::string_view to) {
  if (is_taken(host_path(to))) return false;
  if (::link(host_path(from).c_str(), host_path(to).c_str()) == 0) return true;
  // Some drives allow a file only one name, so the second name gets a copy.
  if (!copy_file(from, to)) return false;
  copy_access(from, to);  // copy_file() does not copy the owner
  return true;
}

void copy_access(std::string_view from, std::string_view to) {
  const auto model = status_of(host_path(from));
  const Descriptor file = open_for_reading(host_path(to));
  if (model && S_ISREG(model->st_mode) && file) give_access(file, *model);
}

bool rename_file(std::string_view from, std::string_view to) {
  const fs::path source = host_path(from);
  fs::path target = host_path(to);
  // host_path() ignores letter case, so both paths are equal when only the case of the name is to change. The
  // new name is then taken as the caller has written it.
  if (target == source) target.replace_filename(to.substr(last_part(to)));
  if (::rename(source.c_str(), target.c_str()) == 0) return true;
  // EXDEV means that the two paths are on different disks, between which the system does not rename.
  return errno == EXDEV && copy_file(from, to) && remove_file(from);
}

bool remove_file(std::string_view path) {
  return ::unlink(host_path(path).c_str()) == 0 || errno == ENOENT || errno == ENOTDIR;
}

void flush_names(std::string_view folder) {
  flush_folder(open_folder(host_path(folder)));
}

void flush_drive(std::string_view path) {
  fs::path folder = host_path(path);
  if (folder.empty()) return;
  // The path may be that of a file, or may not exist. The nearest folder above it is on the same drive.
  Descriptor drive = open_folder(folder);
  while (!drive && folder.has_relative_path()) {
    folder = folder.parent_path();
    drive = open_folder(folder);
  }
  if (drive) ::syncfs(drive.get());
}

}  // namespace plat
