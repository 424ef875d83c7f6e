#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

/// Operations on files. Their paths are written as on Windows, with drive letters, backslashes and any letter
/// case. Every operation turns its paths into those of this computer with host_path(). Any thread may call.
namespace plat {

/// Returns the path on this computer for a path as the program writes it:
/// - Backslash and slash mean the same. A slash at the end stays, because such a path can only name a folder.
/// - A drive letter stands for the folder of the setting "drive.X". Without a setting only C: exists, as the
///   folder "drive_c" in the working folder.
/// - Where the exact name does not exist, each part of the path is matched without regard to letter case.
/// - ".." is resolved in the text, and never leads out of a drive.
///
/// Returns an empty path, which no file has, for a drive that does not exist or whose folder is gone, and for
/// a text with a NUL character. Only the folder of C: may be missing, because it can still be made.
[[nodiscard]] std::filesystem::path host_path(std::string_view path);

/// Returns the working folder as the program writes paths: with slashes, and with a drive letter when the
/// folder lies on a drive.
[[nodiscard]] std::string working_folder();

/// True when `path` lies inside `folder`, at any depth. ".." and symbolic links are followed first. The two
/// paths need not exist.
[[nodiscard]] bool is_below(std::string_view path, std::string_view folder);

/// True for a path with neither a drive letter nor a leading slash or backslash.
[[nodiscard]] bool is_relative(std::string_view path);

/// What the functions below tell of a file or folder.
struct FileEntry {
  std::string name;           ///< without folder
  std::uint64_t size = 0;     ///< in bytes; 0 for a folder
  std::int64_t modified = 0;  ///< seconds since 1970-01-01 UTC
};

/// Returns the regular files that match one of the patterns, which are separated by '|', as in
/// "Media/*|D:/Waveforms/*.wf". The last part of a pattern may contain '*' and '?', and letter case does not
/// matter. Names with a leading dot are left out. The files of the first pattern come first, and those of
/// each pattern are sorted by name without regard to case. A drive that was removed has no files.
[[nodiscard]] std::vector<FileEntry> list_files(std::string_view patterns);

/// Returns name, size and time of a file or folder, or nothing when it does not exist.
[[nodiscard]] std::optional<FileEntry> file_status(std::string_view path);
/// True when the file `path` was made, written or renamed after the last such change of the file `other`.
/// Also true when both changed within one step of the system's clock. False when one of them does not exist.
[[nodiscard]] bool changed_since(std::string_view path, std::string_view other);
/// True when the path leads to a regular file, and not to a folder or device.
[[nodiscard]] bool file_exists(std::string_view path);
/// True when the path leads to a folder.
[[nodiscard]] bool folder_exists(std::string_view path);
/// Creates the folder and those above it, as far as they are missing. True when the folder exists afterwards.
[[nodiscard]] bool make_folder(std::string_view path);

/// Returns the whole content of the file, or nothing when it cannot be read or is larger than `limit` bytes.
[[nodiscard]] std::optional<std::string> read_file(std::string_view path, std::uint64_t limit = 1u << 30);

/// Replaces the content of the file, or makes the file. Whatever happens meanwhile, a power cut included, the
/// file holds either the old or the new content. Returns false when the new content is not safely on disk.
/// The file then still has its old content, unless only the very last flush has failed. After such a failure
/// the file has the new content, but a power cut may bring the old one back. An existing file keeps its owner
/// and permissions. A symbolic link stays, and the file behind it is replaced.
[[nodiscard]] bool replace_file(std::string_view path, std::string_view content);

/// A function that carries out the change or removal of one file on a write-protected disk too, as
/// plat::volume::commit() does. Otherwise the change would be lost at the computer's next start.
/// replace_files() calls it in such an order that even a power cut leaves no mixture of old and new files on
/// that disk.
using Commit = std::function<void(const std::string& path)>;
/// A file for replace_files(), and its new content.
struct FileContent {
  std::string_view path;
  std::string_view content;
};
/// Replaces several files that belong together, each as replace_file() does. All new contents are on disk
/// before the first file changes. A file that cannot be written does not keep the others from being replaced.
/// Returns for each file whether it was replaced. Only one thread at a time may call.
[[nodiscard]] std::vector<bool> replace_files(std::span<const FileContent> files,
                                              const Commit& commit = nullptr);
/// Completes a call of replace_files() during which the last run of the program has ended, if that call had
/// already saved the list of its files. Returns the paths of the files that belong to that call, without
/// those whose new content could not be written. Returns none when there is nothing to complete. To be called
/// at the program's start, in the same working folder, before any of these files is read.
std::vector<std::string> finish_replacing_files(const Commit& commit = nullptr);

/// Writes the next piece of a file's content. Returns false when that fails.
using WritePiece = std::function<bool(std::string_view piece)>;
/// Replaces a file of another program as replace_file() does. The file may be large, so `produce` hands over
/// the content in pieces: it gets a function, and calls that function for each piece. When `produce` returns
/// false, the old file stays. Until `produce` returns, whoever else wants to replace a file in the same
/// folder, or write a record there, has to wait. A file that did not exist before gets the permission to be
/// run as a program.
[[nodiscard]] bool replace_program(std::string_view path,
                                   const std::function<bool(const WritePiece&)>& produce);

/// Appends one record to a file of records of the same size, whole or not at all. A torn record that a power
/// cut left at the end of the file is cut off first.
[[nodiscard]] bool append_record(std::string_view path, std::string_view record);

/// Writes the record with that index, counted from 0, into a file of records of the same size. The record is
/// written in place, because such a file is too large to be replaced. A missing file is made, and a file that
/// is too short grows with zeros. After a failure the file has its former length again, but the record may be
/// half written.
[[nodiscard]] bool write_record(std::string_view path, std::uint64_t index, std::string_view record);

/// Copies the file `from` to `to`, which is replaced as by replace_file(). If `to` did not exist, it gets the
/// permissions of `from`.
[[nodiscard]] bool copy_file(std::string_view from, std::string_view to);
/// Gives the file `from` the second name `to`. When another file takes the name `from` later, the old file is
/// still there as `to`. On a drive where a file can have only one name, `to` becomes a copy. Returns false
/// when that fails, for example because the name `to` is taken.
[[nodiscard]] bool name_twice(std::string_view from, std::string_view to);
/// Gives `to` the owner and permissions of `from`, as far as the drive of `to` and our rights allow.
void copy_access(std::string_view from, std::string_view to);
/// Renames or moves a file or folder. An existing file `to` is replaced. From one disk to another a file is
/// copied and then removed, but a folder cannot be moved, and the call returns false.
[[nodiscard]] bool rename_file(std::string_view from, std::string_view to);
/// Removes the file. True when no such file exists afterwards, even if there was none before.
bool remove_file(std::string_view path);

/// Writes the list of names in a folder to its drive, so that files stay renamed or removed after a power
/// cut.
void flush_names(std::string_view folder);
/// Writes to the drive of this path everything that the system still holds for that drive in memory.
void flush_drive(std::string_view path);

}  // namespace plat
