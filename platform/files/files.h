#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

/// Files as the program names them: drive letters, backslashes and letter case as on Windows.
/// Every operation takes such a name and goes through host_path(). Any thread may call.
namespace plat {

/// The host's path for a path as the program writes it. Backslash and slash are the same; a drive letter
/// leads to the folder of the setting "drive.X" (C: without a setting: "drive_c" in the working folder);
/// where the exact name does not exist, each part is matched without regard to case. ".." is resolved in the
/// text and does not leave a drive. A slash at the end stays: such a path names a folder only. Empty, which
/// is no file's path, for a drive that is not set or whose folder is gone (C: is always there).
[[nodiscard]] std::filesystem::path host_path(std::string_view path);

/// The working folder as the program writes it, with slashes.
[[nodiscard]] std::string working_folder();

/// Whether the path leads to something inside the folder, at any depth, when ".." and symbolic links are
/// followed. Neither needs to exist.
[[nodiscard]] bool is_below(std::string_view path, std::string_view folder);

/// True for a path with neither a drive letter nor a leading slash or backslash.
[[nodiscard]] bool is_relative(std::string_view path);

struct FileEntry {
  std::string name;  ///< without folder
  std::uint64_t size = 0;
  std::int64_t modified = 0;  ///< seconds since 1970-01-01 UTC
};

/// The regular files that match one of the patterns parted by '|' ("Media/*|D:/Waveforms/*.wf"; '*' and '?'
/// in the last part, case ignored; names with a leading dot left out). Pattern by pattern, each sorted by
/// name without regard to case. A removed drive gives nothing.
[[nodiscard]] std::vector<FileEntry> list_files(std::string_view patterns);

/// Size (0 for a folder) and time of a file or folder; none when it does not exist.
[[nodiscard]] std::optional<FileEntry> file_status(std::string_view path);
/// Whether the first file was made, written or renamed since the second was, as far as the system's clock can
/// tell. False when one does not exist.
[[nodiscard]] bool changed_since(std::string_view path, std::string_view other);
/// True for a regular file.
[[nodiscard]] bool file_exists(std::string_view path);
[[nodiscard]] bool folder_exists(std::string_view path);
/// Creates the folder and those above it. True when it is there afterwards.
[[nodiscard]] bool make_folder(std::string_view path);

/// The whole content; none when it cannot be read or is larger than `limit` bytes.
[[nodiscard]] std::optional<std::string> read_file(std::string_view path, std::uint64_t limit = 1u << 30);

/// Replaces the file's content. Whatever happens meanwhile, a power cut included, the file holds either the
/// old or the new content. False when the new content is not safely on disk; the old one is then intact,
/// unless only the very last flush failed. A present file keeps its owner and permissions; a symbolic link is
/// followed.
[[nodiscard]] bool replace_file(std::string_view path, std::string_view content);
/// Replaces several files that belong together, each as replace_file() does: all new contents are on disk
/// before the first file changes. A file that cannot be written does not hold the others up. Answers for each
/// whether it was replaced. One thread at a time.
/// `commit`: called with the path of a file that has changed or was removed, as plat::volume::commit() needs
/// it, and in such an order that a protected disk never keeps a mixture either.
using Commit = std::function<void(const std::string& path)>;
struct FileContent {
  std::string_view path;
  std::string_view content;
};
[[nodiscard]] std::vector<bool> replace_files(std::span<const FileContent> files,
                                              const Commit& commit = nullptr);
/// If the last run ended while replace_files() was renaming, replaces the rest of its files and returns the
/// paths of all. To be called at the start, in the same working folder, before any of them is read.
std::vector<std::string> finish_replacing_files(const Commit& commit = nullptr);
/// Replaces a file of another program, which may be large, as replace_file() does. `produce` hands the
/// content in pieces to the function that it is given; when it returns false, the old file stays. Meanwhile
/// nothing else in that folder can be replaced. A new file may be run.
using WritePiece = std::function<bool(std::string_view piece)>;
[[nodiscard]] bool replace_program(std::string_view path,
                                   const std::function<bool(const WritePiece&)>& produce);

/// Appends one record of fixed size to a file of such records, whole or not at all. A torn record that a
/// power cut left at the end is cut off first.
[[nodiscard]] bool append_record(std::string_view path, std::string_view record);

/// Writes the record of that index, in place, into a file of such records that is too large to be replaced.
/// The file is made, or grows with zeros, as needed. A failure leaves it no longer than it was.
[[nodiscard]] bool write_record(std::string_view path, std::uint64_t index, std::string_view record);

/// Replaces `to` as replace_file() does. A new file takes the permissions of `from`.
[[nodiscard]] bool copy_file(std::string_view from, std::string_view to);
/// Gives a file a second name beside its first. The file keeps that name when another file takes the first.
/// Where the drive knows no second names, `to` becomes a copy. False when `to` is taken.
[[nodiscard]] bool name_twice(std::string_view from, std::string_view to);
/// Gives `to` the owner and permissions of `from`, as far as its drive and our rights allow.
void copy_access(std::string_view from, std::string_view to);
/// Replaces a present `to`. Between two disks a file is copied, a folder refused.
[[nodiscard]] bool rename_file(std::string_view from, std::string_view to);
/// True when the file is gone afterwards.
bool remove_file(std::string_view path);

/// Writes the names in a folder to its drive, so that renamings last through a power cut.
void flush_names(std::string_view folder);
/// Writes everything that the host still holds for the drive of this path to the drive.
void flush_drive(std::string_view path);

}  // namespace plat
