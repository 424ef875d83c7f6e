#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

/// One entry of a backup: a file, or a mark. Marks arrange the entries on the page that lists them: "[TITLE]"
/// begins a section with `title` as its heading, and "[COLUMN]" begins a new column.
struct TWFbackupEntry {
  std::string path;           ///< relative to the working folder
  std::string title;          ///< the name of the file or section, as the operator sees it
  std::int64_t modified = 0;  ///< when the file was last changed, in seconds since 1970
  std::int32_t size = 0;      ///< of the file's content, in bytes

  [[nodiscard]] bool IsMark() const { return path.starts_with('['); }
};

/// A backup that was read, with the contents of its files expanded.
struct TWFbackup {
  std::string name;
  std::int64_t created = 0;  ///< seconds since 1970
  std::vector<TWFbackupEntry> entries;
  std::string data;  ///< the contents of the files, one after the other in the order of the entries
};

/// The entries to restore: one flag for each entry, marks included. An empty selection stands for all
/// entries.
using TWFbackupSelection = std::vector<bool>;

/// A new backup, and what the operator should know about it.
struct TWFpackedBackup {
  /// The whole content of the backup file.
  std::string bytes;
  /// The files that exist, but are not in the backup. They cannot be read, are too many or too large, or have
  /// a name that an entry cannot hold.
  std::vector<std::string> leftOut;
  /// The files that are in the backup with former values, because their latest values could not be saved.
  std::vector<std::string> outdated;
  /// The files that are in the backup although they are damaged. A restore will leave them out.
  std::vector<std::string> damaged;
};

/// What a restore has done. Converts to true when all files that were asked for have been restored. As soon
/// as one file is replaced, the program has to go on as after a complete restore, even if other files are
/// left out.
struct TWFrestoreResult {
  bool isBackup = false;              ///< the file could be read as a backup
  std::vector<std::string> replaced;  ///< the files that have their new content
  /// The files that should have been restored, but were not, or not safely. See ExtractBackupFiles.
  std::vector<std::string> leftOut;

  explicit operator bool() const { return isBackup && leftOut.empty(); }
};

/// Returns the size in bytes that a packed backup has by its header. 0 when the bytes begin with no such
/// header.
[[nodiscard]] std::size_t BACKUP_GetSize(std::string_view packed);
/// Writes a packed backup to a file.
[[nodiscard]] bool BACKUP_WriteFile(std::string_view path, std::string_view packed);

/// Makes, reads and restores backups of the program's files. The application object has this class as a
/// base. Any thread may call its functions, except the automation cycle. Where a function has the argument
/// `message`, it tells there why it has failed.
class TWFbackups {
 public:
  virtual ~TWFbackups() = default;

  /// Returns the application's files that belong into its backups, and the marks between them. A backup
  /// also holds all media profiles, which are the files of the folder "Media/". They follow the last entry.
  [[nodiscard]] virtual std::vector<TWFbackupEntry> BackupList() const { return {}; }
  /// Returns the application's other data files. Its own backups do not hold them, but backups of another
  /// version may, and these files can then be restored.
  [[nodiscard]] virtual std::vector<std::string> OtherDataFiles() const { return {}; }
  /// Returns true for a file that a restore may write: a file of BackupList or OtherDataFiles, or a media
  /// profile. Never true for the list of admins.
  [[nodiscard]] bool MayBeRestored(std::string_view path) const;
  /// Gives the name for the file of a new backup, without an extension. Also gives the extensions of backup
  /// files, with commas between them.
  virtual void GetBackupName(std::string& name, std::string& extensions) const;

  /// Saves all that is waiting to be saved, and makes a backup of the files of BackupList and the media
  /// profiles. `withAccounts`: the backup also gets the files of the accounts.
  [[nodiscard]] TWFpackedBackup BackupParameters(bool withAccounts);
  /// Returns the media profiles that a backup would leave out because of their names. So the operator can
  /// be told before he makes the backup.
  [[nodiscard]] std::vector<std::string> ProfilesLeftOut() const;
  /// Packs those files of the list that exist, and all of its marks.
  [[nodiscard]] TWFpackedBackup CreateBackup(std::string_view name,
                                             const std::vector<TWFbackupEntry>& list) const;

  // Both functions expand a packed backup: ReadBackupFile reads it from a file, and InflateBackup takes it
  // from memory. They return none for a damaged backup.
  [[nodiscard]] std::optional<TWFbackup> ReadBackupFile(std::string_view path, std::string& message) const;
  [[nodiscard]] std::optional<TWFbackup> InflateBackup(std::string_view packed, std::string& message) const;
  /// Replaces the selected files by those of the backup. All new files are on disk before the first old one
  /// is replaced. The list of admins is never restored, and not counted as left out. A file that is
  /// unknown, damaged or cannot be written is logged and counted as left out.
  TWFrestoreResult ExtractBackupFiles(const TWFbackup& backup, const TWFbackupSelection& selection) const;
  /// Reads a backup, restores its selected files, and has the program load them. Nothing else can save a
  /// data file meanwhile. `message` names the files that were left out.
  virtual TWFrestoreResult RestoreBackup(std::string_view path, const TWFbackupSelection& selection,
                                         std::string& message);

  /// Tries again to write the data files that could not be written before. The parameters' files are not
  /// among them: TWFparm::SaveAll writes those.
  virtual void SaveWaitingFiles() {}

 protected:
  /// Returns true when the application could not use a data file with that content. The files of parameters
  /// and accounts need no answer here, because this class judges them itself.
  [[nodiscard]] virtual bool IsDamagedDataFile(std::string_view /*path*/,
                                               std::string_view /*content*/) const {
    return false;
  }
  /// Completes a restore that was interrupted when all of its new files were already on disk. To be called at
  /// the start, before any data file is read.
  static void FinishInterruptedRestore();
  /// Has the program load the files that were restored. The caller holds LockDataFiles().
  virtual void ReloadDataFiles(const std::vector<std::string>& /*restored*/) {}

 private:
  /// Returns true for a file of BackupList, and for a media profile whose name is allowed on every
  /// computer.
  [[nodiscard]] bool BelongsIntoBackup(std::string_view path) const;
  /// Returns true when the program could not use a data file with that content.
  [[nodiscard]] bool IsDamaged(std::string_view path, std::string_view content) const;
  /// Returns true when a backup would get former values of that file, because its latest could not be
  /// saved.
  [[nodiscard]] bool IsOutdated(const std::string& path) const;
};
