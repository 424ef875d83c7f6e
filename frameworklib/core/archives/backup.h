#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

/// One entry of a backup: a file, or a mark. Marks arrange the files on the web page on which the operator
/// chooses what to restore: "[TITLE]" begins a section with `title` as its heading, and "[COLUMN]" begins a
/// new column.
struct TWFbackupEntry {
  std::string path;           ///< relative to the working folder
  std::string title;          ///< the name of the file or section, as the operator sees it
  std::int64_t modified = 0;  ///< when the file was last changed, in seconds since 1970
  std::int32_t size = 0;      ///< the size of the file's content, in bytes

  [[nodiscard]] bool IsMark() const { return path.starts_with('['); }
};

/// A backup that was read, with the contents of its files expanded.
struct TWFbackup {
  std::string name;
  std::int64_t created = 0;  ///< seconds since 1970
  std::vector<TWFbackupEntry> entries;
  std::string data;  ///< the contents of the files, one after the other in the order of the entries
};

/// The entries to restore, with one flag for each entry. The marks, which only arrange the files on the web
/// page, have flags too. An empty selection stands for all entries.
using TWFbackupSelection = std::vector<bool>;

/// A new backup, and what the operator should know about it.
struct TWFpackedBackup {
  /// The whole content of the backup file.
  std::string bytes;
  /// The files that exist, but are not in the backup. They cannot be read, are too many or too large, or have
  /// a name that an entry cannot hold or that other computers do not allow. CreateBackup also leaves out a
  /// file that is neither in BackupList nor a media profile, even if the list that it gets names that file.
  std::vector<std::string> leftOut;
  /// The files whose latest values are missing in the backup, because these values could not be saved.
  std::vector<std::string> outdated;
  /// The files that are in the backup although they are damaged. A restore will leave them out.
  std::vector<std::string> damaged;
};

/// What a restore has done. Converts to true when all files that were asked for have been restored. Whenever
/// `replaced` names a file, the caller has to let the program start anew, even if other files are left out.
/// RestoreBackup has the running program load the new files, but the machine may have been set up with the
/// former parameters.
struct TWFrestoreResult {
  bool isBackup = false;              ///< the file could be read as a backup
  std::vector<std::string> replaced;  ///< the files that have their new content
  /// The files that should have been restored, but were not. A file of `replaced` stands here too when the
  /// write filter could not commit it, because the old content may then come back at the computer's next
  /// start.
  std::vector<std::string> leftOut;

  explicit operator bool() const { return isBackup && leftOut.empty(); }
};

/// Returns the size in bytes that a packed backup has by its header. 0 when the bytes begin with no sound
/// header, or with that of the older form, which tells no such size. Nothing in the program calls this
/// function.
[[nodiscard]] std::size_t BACKUP_GetSize(std::string_view packed);
/// Writes a packed backup to a file.
[[nodiscard]] bool BACKUP_WriteFile(std::string_view path, std::string_view packed);

/// Makes, reads and restores backups of the program's files. The application object has this class as a
/// base. Any thread may call its functions, except the automation cycle. A function with the argument
/// `message` writes into it why it has failed.
class TWFbackups {
 public:
  virtual ~TWFbackups() = default;

  /// Returns the application's files that belong into its backups. Between them stand the marks that arrange
  /// the files on the web page (see TWFbackupEntry). A backup also holds the media profiles, which are the
  /// files of the folder "Media/". Their entries follow those of this list.
  [[nodiscard]] virtual std::vector<TWFbackupEntry> BackupList() const { return {}; }
  /// Returns data files that are not in BackupList. This version of the program puts them into no backup. But
  /// a backup that another version has made may hold them, and they can then be restored.
  [[nodiscard]] virtual std::vector<std::string> OtherDataFiles() const { return {}; }
  /// Returns true for a file that a restore may write: a file of BackupList or OtherDataFiles, or a media
  /// profile. Never true for the list of admins, which holds the maker's accounts.
  [[nodiscard]] bool MayBeRestored(std::string_view path) const;
  /// Gives the name for the file of a new backup, without an extension. Also gives the extensions of backup
  /// files, with commas between them.
  virtual void GetBackupName(std::string& name, std::string& extensions) const;

  /// Saves all that is waiting to be saved, and makes a backup of the files of BackupList and the media
  /// profiles. Only with `withAccounts` the backup also gets the files of the accounts.
  [[nodiscard]] TWFpackedBackup BackupParameters(bool withAccounts);
  /// Returns the media profiles that a backup would leave out because of their names. So the operator can
  /// be told before he makes the backup.
  [[nodiscard]] std::vector<std::string> ProfilesLeftOut() const;
  /// Returns a backup with the name `name`. It gets those files of the list that exist, and all marks of the
  /// list, which arrange the files on the web page. The result also names the files that had to be left out.
  [[nodiscard]] TWFpackedBackup CreateBackup(std::string_view name,
                                             const std::vector<TWFbackupEntry>& list) const;

  /// Reads a backup file and expands the contents of its files. Returns nothing when the backup file is
  /// missing or damaged.
  [[nodiscard]] std::optional<TWFbackup> ReadBackupFile(std::string_view path, std::string& message) const;
  /// Expands a packed backup that is already in memory, such as an upload. Returns nothing when the backup is
  /// damaged. `message` then says only that the backup can't be expanded. ReadBackupFile gives the exact
  /// reason.
  [[nodiscard]] std::optional<TWFbackup> InflateBackup(std::string_view packed, std::string& message) const;
  /// Replaces the selected files by those of the backup. All new files are on disk before the first old one
  /// is replaced. The list of admins, which holds the maker's accounts, is never restored, and not counted as
  /// left out. A file that is unknown, damaged or cannot be written is logged and counted as left out.
  TWFrestoreResult ExtractBackupFiles(const TWFbackup& backup, const TWFbackupSelection& selection) const;
  /// Reads a backup, restores its selected files, and has the program load them. Nothing else can save a
  /// data file meanwhile. `message` names the files that were left out.
  virtual TWFrestoreResult RestoreBackup(std::string_view path, const TWFbackupSelection& selection,
                                         std::string& message);

  /// Tries again to write the data files that could not be written before. The parameters' files are not
  /// among them: TWFparm::SaveAll writes those.
  virtual void SaveWaitingFiles() {}

 protected:
  /// Returns true when the application could not use a data file with this content. The files of parameters
  /// and accounts need no answer here, because this class judges them itself.
  [[nodiscard]] virtual bool IsDamagedDataFile(std::string_view /*path*/,
                                               std::string_view /*content*/) const {
    return false;
  }
  /// Completes a restore that was interrupted when all of its new files were already on disk. To be called at
  /// the start, before any data file is read.
  static void FinishInterruptedRestore();
  /// Has the program load the files that were restored. The caller holds the lock that LockDataFiles() gives.
  virtual void ReloadDataFiles(const std::vector<std::string>& /*restored*/) {}

 private:
  /// Returns true for a file of BackupList, and for a media profile whose name is allowed on other computers
  /// too. A profile with another name stays out of the backup, because not every computer could restore it.
  [[nodiscard]] bool BelongsIntoBackup(std::string_view path) const;
  /// Returns true when the program could not use a data file with this content.
  [[nodiscard]] bool IsDamaged(std::string_view path, std::string_view content) const;
  /// Returns true when a backup would miss the file's latest values, because these could not be saved.
  /// False for a damaged file, which the backup reports as damaged instead.
  [[nodiscard]] bool IsOutdated(const std::string& path) const;
};
