#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

/// One line of a parameter backup: a file, or a mark for the pages that list the backup ("[TITLE]" opens a
/// section with the title as heading, "[COLUMN]" a new column).
struct TWFbackupEntry {
  std::string path;  ///< relative to the working folder
  std::string title;
  std::int64_t modified = 0;  ///< seconds since 1970
  std::int32_t size = 0;

  [[nodiscard]] bool IsMark() const { return path.starts_with('['); }
};

/// An expanded backup.
struct TWFbackup {
  std::string name;
  std::int64_t created = 0;  ///< seconds since 1970
  std::vector<TWFbackupEntry> entries;
  std::string data;  ///< contents of the files, one after the other in entry order
};

/// Which entries to restore: empty for all, else one flag per entry, marks included.
using TWFbackupSelection = std::vector<bool>;

/// A new backup.
struct TWFpackedBackup {
  std::string bytes;  ///< as a file holds them
  /// Files that exist and are not in it: unreadable, too many, or with a name that an entry has no room for.
  std::vector<std::string> leftOut;
  /// Files in it with former values, as the latest could not be saved for it.
  std::vector<std::string> outdated;
  /// Files in it, as they are, that a restore will leave out.
  std::vector<std::string> damaged;
};

/// What a restore did. True when it restored all that was asked for. Once a file is replaced the program has
/// to go on as after a good restore, whatever became of the others.
struct TWFrestoreResult {
  bool isBackup = false;  ///< the file could be read
  std::vector<std::string> replaced;
  std::vector<std::string> leftOut;

  explicit operator bool() const { return isBackup && leftOut.empty(); }
};

/// The size that a packed backup's header gives; 0 when the bytes begin with none.
[[nodiscard]] std::size_t BACKUP_GetSize(std::string_view packed);
/// Writes a packed backup to a file.
[[nodiscard]] bool BACKUP_WriteFile(std::string_view path, std::string_view packed);

/// Makes, reads and restores backups of the program's files. Part of the application object; any thread but
/// the automation cycle. Failures are told in `message`, in the system's own texts.
class TWFbackups {
 public:
  virtual ~TWFbackups() = default;

  /// The application's files that belong into its backups, with marks. The media profiles, all files of
  /// "Media/", follow the last line.
  [[nodiscard]] virtual std::vector<TWFbackupEntry> BackupList() const { return {}; }
  /// The application's data files that none of its own backups holds, but that one of another version may
  /// hold.
  [[nodiscard]] virtual std::vector<std::string> OtherDataFiles() const { return {}; }
  /// True for the files of BackupList and OtherDataFiles, except the admins' list.
  [[nodiscard]] bool MayBeRestored(std::string_view path) const;
  /// File name of a new backup without extension, and the accepted extensions.
  virtual void GetBackupName(std::string& name, std::string& extensions) const;

  /// A backup of the files of BackupList. `withAccounts`: includes the accounts, for whoever may manage them.
  [[nodiscard]] TWFpackedBackup BackupParameters(bool withAccounts);
  /// The media profiles whose names an entry can't hold, to be told before a backup is made.
  [[nodiscard]] std::vector<std::string> ProfilesLeftOut() const;
  /// Packs those files of the list that exist.
  [[nodiscard]] TWFpackedBackup CreateBackup(std::string_view name,
                                             const std::vector<TWFbackupEntry>& list) const;

  [[nodiscard]] std::optional<TWFbackup> ReadBackupFile(std::string_view path, std::string& message) const;
  [[nodiscard]] std::optional<TWFbackup> InflateBackup(std::string_view packed, std::string& message) const;
  /// Replaces the selected files, all at one moment. The admins' list is passed over without a word; a file
  /// that may not be restored or cannot be written is logged and left out.
  TWFrestoreResult ExtractBackupFiles(const TWFbackup& backup, const TWFbackupSelection& selection) const;
  /// Reads a backup, extracts it and has the program reload; nothing is saved meanwhile. `message` names what
  /// was left out.
  virtual TWFrestoreResult RestoreBackup(std::string_view path, const TWFbackupSelection& selection,
                                         std::string& message);

  /// Tries the files again that could not be written, besides those of the parameters.
  virtual void SaveWaitingFiles() {}

 protected:
  /// Whether the application could make nothing of such a data file. The core judges those of parameters and
  /// accounts itself.
  [[nodiscard]] virtual bool IsDamagedDataFile(std::string_view /*path*/,
                                               std::string_view /*content*/) const {
    return false;
  }
  /// Completes a restore that was interrupted after it had replaced its first file. Called at the start,
  /// before any data file is read.
  static void FinishInterruptedRestore();
  /// Takes over what the restored files hold. Under LockDataFiles().
  virtual void ReloadDataFiles(const std::vector<std::string>& /*restored*/) {}

 private:
  [[nodiscard]] bool BelongsIntoBackup(std::string_view path) const;
  /// Whether the program could make nothing of a data file with that content.
  [[nodiscard]] bool IsDamaged(std::string_view path, std::string_view content) const;
  /// Whether a backup would hold former values of that file.
  [[nodiscard]] bool IsOutdated(const std::string& path) const;
};
