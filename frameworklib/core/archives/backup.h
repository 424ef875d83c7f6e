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

/// An expanded backup. Its packed form, which is also the file format, is a byte string.
struct TWFbackup {
  std::string name;
  std::int64_t created = 0;  ///< seconds since 1970
  std::vector<TWFbackupEntry> entries;
  std::string data;  ///< contents of the files, one after the other in entry order
};

/// Which entries to restore: empty for all, else one flag per entry, marks included.
using TWFbackupSelection = std::vector<bool>;

/// Writes a packed backup to a file.
[[nodiscard]] bool BACKUP_WriteFile(std::string_view path, std::string_view packed);

/// Makes, reads and restores backups of the program's files. Part of the application object. Failures are
/// told in `message`, in the system's own texts.
class TWFbackups {
 public:
  virtual ~TWFbackups() = default;

  /// The application's files that belong into its backups, with marks. The media profiles, all files of
  /// "Media/", follow the last line. Nothing else is ever restored.
  [[nodiscard]] virtual std::vector<TWFbackupEntry> BackupList() const { return {}; }
  [[nodiscard]] bool BelongsIntoBackup(std::string_view path) const;
  /// File name of a new backup without extension, and the accepted extensions.
  virtual void GetBackupName(std::string& name, std::string& extensions) const;

  /// A packed backup of those files. `withAccounts`: for those who may manage them.
  [[nodiscard]] std::string BackupParameters(bool withAccounts) const;
  /// Packs the files of the list. Those that do not exist are left out.
  [[nodiscard]] std::string CreateBackup(std::string_view name,
                                         const std::vector<TWFbackupEntry>& list) const;

  [[nodiscard]] std::optional<TWFbackup> ReadBackupFile(std::string_view path, std::string& message) const;
  [[nodiscard]] std::optional<TWFbackup> InflateBackup(std::string_view packed, std::string& message) const;
  /// Writes the selected files, except the admins' list. False when one could not be written; a selected file
  /// that belongs into no backup keeps all others from being written too.
  bool ExtractBackupFiles(const TWFbackup& backup, const TWFbackupSelection& selection) const;
  virtual bool RestoreBackup(std::string_view path, const TWFbackupSelection& selection,
                             std::string& message);
};
