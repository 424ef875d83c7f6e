#include "frameworklib/core/archives/backup.h"

#include <zlib.h>

#include <algorithm>
#include <cstring>
#include <new>
#include <tuple>
#include <utility>

#include "frameworklib/core/accounts.h"
#include "frameworklib/core/data_files.h"
#include "frameworklib/core/file_names.h"
#include "frameworklib/core/log/logger.h"
#include "frameworklib/core/parameters/parm.h"
#include "frameworklib/core/record.h"
#include "frameworklib/core/system.h"
#include "frameworklib/core/write_filter.h"
#include "platform/clock.h"
#include "platform/files/files.h"
#include "platform/text.h"

namespace {

/// The version in a backup's header. Backups with a lower one have the older form.
constexpr std::int16_t currentVersion = 100;

/// The header of a packed backup. After it come the entries, an empty entry, and then the contents of all
/// files as one zlib stream. Times are unsigned, so that they can go beyond the year 2038.
struct Header {
  std::int16_t version = currentVersion;
  std::int16_t entryCount = 0;
  char name[32] = {};
  std::uint32_t created = 0;    ///< in seconds since 1970
  std::int32_t dataSize = 0;    ///< of the expanded contents, in bytes
  std::int32_t packedSize = 0;  ///< of the zlib stream, in bytes
};
static_assert(sizeof(Header) == 48);

/// A TWFbackupEntry as it stands in the file.
struct EntryRecord {
  char path[36] = {};
  char title[44] = {};
  std::uint32_t modified = 0;
  std::int32_t size = 0;
};
static_assert(sizeof(EntryRecord) == 88);

/// The header of a backup in the older form, which is still read but no longer written. The zlib stream
/// follows it at once. An empty name ends each of the two lists, if the list is not full.
struct OldHeader {
  std::int16_t version;
  std::int16_t unused;
  char name[32];
  std::uint32_t created;
  std::int32_t dataSize;
  struct {
    char path[24];
    char title[36];
    std::int32_t size;
  } parameters[32];
  struct {
    char name[24];
    std::int32_t size;
  } media[64];
};
static_assert(sizeof(OldHeader) == 3884);

/// The most files in one backup. The count of entries has only 15 bits, and the marks are counted too.
constexpr int mostFiles = 32'000;
/// The most bytes that the files' contents may have together. A real backup has a few megabytes.
constexpr std::size_t largestData = 256 << 20;

// Take moves a record from the beginning of `bytes` into `record`, and returns false when the bytes are too
// few. Append is the reverse.
template <class Record>
bool Take(std::string_view& bytes, Record& record) {
  if (bytes.size() < sizeof record) return false;
  std::memcpy(&record, bytes.data(), sizeof record);
  bytes.remove_prefix(sizeof record);
  return true;
}

template <class Record>
void Append(std::string& bytes, const Record& record) {
  bytes.append(reinterpret_cast<const char*>(&record), sizeof record);
}

/// Returns the data as one zlib stream.
std::string Pack(std::string_view data) {
  uLongf size = compressBound(data.size());
  std::string packed(size, '\0');
  const int result = compress2(reinterpret_cast<Bytef*>(packed.data()), &size,
                               reinterpret_cast<const Bytef*>(data.data()), data.size(), Z_BEST_COMPRESSION);
  if (result != Z_OK) throw std::bad_alloc();
  packed.resize(size);
  return packed;
}

/// Expands the contents of the files into `backup`, whose entries must be complete. Returns false when the
/// contents are damaged or shorter than the entries say.
bool Unpack(std::string_view packed, std::int32_t dataSize, TWFbackup& backup) {
  // A zlib stream expands to 1032 times its size at most. A header that promises more is wrong, and must not
  // make the program take that much memory.
  constexpr std::size_t bestRatio = 1032;
  uLongf size = static_cast<uLongf>(std::max(dataSize, 0));
  if (size > largestData || size > packed.size() * bestRatio) return false;

  backup.data.resize(size);
  const int result = uncompress(reinterpret_cast<Bytef*>(backup.data.data()), &size,
                                reinterpret_cast<const Bytef*>(packed.data()), packed.size());
  if (result != Z_OK) return false;
  // The expanded data must have room for all files of the list.
  for (const TWFbackupEntry& entry : backup.entries) {
    if (entry.IsMark()) continue;
    if (entry.size < 0 || static_cast<uLongf>(entry.size) > size) return false;
    size -= static_cast<uLongf>(entry.size);
  }
  return true;
}

/// Returns true for a packed backup in the older form.
bool IsOld(std::string_view packed) {
  std::int16_t version = currentVersion;
  Take(packed, version);
  return version < currentVersion;
}

/// Expands a backup in the older form. The form has no marks, so they are added here.
std::optional<TWFbackup> ExpandOld(std::string_view packed, std::string& message) {
  OldHeader header;
  if (!Take(packed, header)) {
    message = "Invalid parameter file length!";
    return std::nullopt;
  }
  TWFbackup backup;
  backup.name = FieldText(header.name);
  backup.created = header.created;
  backup.entries.push_back({"[TITLE]", "Parameters"});
  for (const auto& file : header.parameters) {
    if (!file.path[0]) break;
    backup.entries.push_back({FieldText(file.path), FieldText(file.title), backup.created, file.size});
  }
  backup.entries.push_back({"[COLUMN]", ""});
  backup.entries.push_back({"[TITLE]", "Media Settings"});
  for (const auto& file : header.media) {
    if (!file.name[0]) break;
    const std::string name = FieldText(file.name);
    backup.entries.push_back({"Media/" + name, name, backup.created, file.size});
  }
  if (Unpack(packed, header.dataSize, backup)) return backup;
  message = "Parameter file decompression error!";
  return std::nullopt;
}

/// Expands a packed backup of either form. None when the backup is damaged; `message` then tells why.
std::optional<TWFbackup> Expand(std::string_view packed, std::string& message) {
  const auto fail = [&](const char* why) {
    message = why;
    return std::nullopt;
  };
  if (packed.size() < sizeof(Header) + sizeof(EntryRecord)) return fail("<Invalid backup file header>");
  if (IsOld(packed)) return ExpandOld(packed, message);

  Header header;
  Take(packed, header);
  TWFbackup backup;
  backup.name = FieldText(header.name);
  backup.created = header.created;
  EntryRecord record;
  for (int i = 0; i < header.entryCount; ++i) {
    if (!Take(packed, record)) return fail("<Invalid backup file list>");
    backup.entries.push_back({FieldText(record.path), FieldText(record.title), record.modified, record.size});
  }
  // The empty entry that ends the list is read here, and not used.
  if (header.entryCount < 0 || !Take(packed, record)) return fail("<Invalid backup file list>");
  if (header.packedSize < 0 || packed.size() < static_cast<std::size_t>(header.packedSize)) {
    return fail("<Invalid backup file data>");
  }
  packed = packed.substr(0, static_cast<std::size_t>(header.packedSize));
  if (!Unpack(packed, header.dataSize, backup)) return fail("<Backup file decompression error>");
  return backup;
}

constexpr std::string_view mediaFolder = "Media/";

bool IsMedia(std::string_view path) {
  return plat::equal_ignoring_case(path.substr(0, mediaFolder.size()), mediaFolder);
}

/// Returns true when an entry has room for the path.
bool FitsEntry(const std::string& path) {
  EntryRecord record;
  SetFieldText(record.path, path);
  return path == FieldText(record.path);
}

/// Returns true for each path that contains the file name of the list of admins.
bool IsAdminsList(std::string_view path) {
  return plat::lower(path).find(adminsFile) != std::string::npos;
}

/// Returns true for the name of a parameter file. Such a file lies in no folder, while a media profile in
/// "Media/" may have any name, even one that ends with ".par".
bool IsParameterFileName(std::string_view path) {
  return plat::lower(path).ends_with(".par") && path.find('/') == path.npos;
}

/// Returns the selected files of a backup, except the list of admins.
std::vector<plat::FileContent> SelectedFiles(const TWFbackup& backup, const TWFbackupSelection& selection) {
  std::vector<plat::FileContent> files;
  std::string_view rest = backup.data;  // begins with the content of the next file
  for (std::size_t i = 0; i < backup.entries.size(); ++i) {
    const TWFbackupEntry& entry = backup.entries[i];
    if (entry.IsMark()) continue;
    const std::string_view content = rest.substr(0, static_cast<std::size_t>(entry.size));
    rest.remove_prefix(content.size());
    const bool isSelected = selection.empty() || (i < selection.size() && selection[i]);
    if (isSelected && !IsAdminsList(entry.path)) files.push_back({entry.path, content});
  }
  return files;
}

}  // namespace

std::size_t BACKUP_GetSize(std::string_view packed) {
  Header header;
  if (IsOld(packed) || !Take(packed, header) || header.entryCount < 0 || header.packedSize < 0) return 0;
  // One more than `entryCount`, for the empty entry that ends the list.
  return sizeof header + (header.entryCount + 1) * sizeof(EntryRecord) +
         static_cast<std::size_t>(header.packedSize);
}

bool BACKUP_WriteFile(std::string_view path, std::string_view packed) {
  return plat::replace_file(path, packed);
}

bool TWFbackups::BelongsIntoBackup(std::string_view path) const {
  if (IsMedia(path)) return IsPortableFileName(path.substr(mediaFolder.size()));
  return std::ranges::any_of(BackupList(), [path](const TWFbackupEntry& own) {
    return !own.IsMark() && plat::equal_ignoring_case(path, own.path);
  });
}

bool TWFbackups::IsDamaged(std::string_view path, std::string_view content) const {
  return (plat::equal_ignoring_case(path, usersFile) && !TWFaccounts::IsUsersFile(content)) ||
         (IsParameterFileName(path) && !TWFparm::IsParameterFile(content)) ||
         IsDamagedDataFile(path, content);
}

bool TWFbackups::IsOutdated(const std::string& path) const {
  if (!IsUnsaved(path)) return false;
  const auto content = plat::read_file(path, largestData);
  // A damaged file is not written either, but the backup tells of it as a damaged one.
  return !content || !IsDamaged(path, *content);
}

bool TWFbackups::MayBeRestored(std::string_view path) const {
  const auto isPath = [path](const std::string& name) { return plat::equal_ignoring_case(path, name); };
  return !IsAdminsList(path) && (BelongsIntoBackup(path) || std::ranges::any_of(OtherDataFiles(), isPath));
}

TWFpackedBackup TWFbackups::BackupParameters(bool withAccounts) {
  TWFparm::SaveAll(true);  // the backup is made of the files
  SaveWaitingFiles();
  std::vector<TWFbackupEntry> list = BackupList();
  if (!withAccounts) {
    // These two files hold the accounts.
    std::erase_if(list, [](const TWFbackupEntry& e) { return e.path == usersFile || e.path == adminsFile; });
  }
  for (const SYS_FileEntry& profile : SYS_ListFiles("Media/*")) {
    list.push_back({std::string(mediaFolder) + profile.name, profile.name});
  }
  std::string name;
  std::string extensions;
  GetBackupName(name, extensions);
  std::vector<std::string> outdated;
  for (const TWFbackupEntry& entry : list) {
    if (IsOutdated(entry.path)) outdated.push_back(entry.path);
  }
  TWFpackedBackup backup = CreateBackup(name, list);
  backup.outdated = std::move(outdated);
  return backup;
}

std::vector<std::string> TWFbackups::ProfilesLeftOut() const {
  std::vector<std::string> names;
  for (const SYS_FileEntry& profile : SYS_ListFiles("Media/*")) {
    const std::string path = std::string(mediaFolder) + profile.name;
    if (!FitsEntry(path) || !BelongsIntoBackup(path)) names.push_back(profile.name);
  }
  return names;
}

TWFpackedBackup TWFbackups::CreateBackup(std::string_view name,
                                         const std::vector<TWFbackupEntry>& list) const {
  Header header;
  SetFieldText(header.name, name);
  header.created = static_cast<std::uint32_t>(plat::now().seconds);

  std::string entries;
  std::string data;
  TWFpackedBackup backup;
  // The lock keeps others from changing the files, so all of them are of the same moment.
  auto lock = LockDataFiles();
  for (const TWFbackupEntry& entry : list) {
    EntryRecord record;
    SetFieldText(record.path, entry.path);
    SetFieldText(record.title, entry.title);
    if (!entry.IsMark()) {
      const auto status = plat::file_status(entry.path);
      if (!status) continue;
      const auto content = plat::read_file(entry.path, largestData - data.size());
      const bool fits = FitsEntry(entry.path) && header.entryCount < mostFiles;
      if (!content || !fits || !BelongsIntoBackup(entry.path)) {
        TWFlogger::Printf(0, "backup: '%s' is left out", entry.path.c_str());
        backup.leftOut.push_back(entry.path);
        continue;
      }
      if (IsDamaged(entry.path, *content)) backup.damaged.push_back(entry.path);
      record.modified = static_cast<std::uint32_t>(status->modified);
      record.size = static_cast<std::int32_t>(content->size());
      data += *content;
    }
    Append(entries, record);
    ++header.entryCount;
  }
  lock.unlock();
  Append(entries, EntryRecord{});

  const std::string packed = Pack(data);
  header.dataSize = static_cast<std::int32_t>(data.size());
  header.packedSize = static_cast<std::int32_t>(packed.size());
  Append(backup.bytes, header);
  backup.bytes += entries + packed;
  return backup;
}

std::optional<TWFbackup> TWFbackups::ReadBackupFile(std::string_view path, std::string& message) const {
  if (const auto packed = plat::read_file(path)) return Expand(*packed, message);
  message = "<Backup file not found>";
  return std::nullopt;
}

std::optional<TWFbackup> TWFbackups::InflateBackup(std::string_view packed, std::string& message) const {
  std::string detail;
  auto backup = Expand(packed, detail);
  // Callers of this function get the same text for every failure, so the details that Expand tells are
  // dropped.
  if (!backup) {
    message = IsOld(packed) ? "Parameter file decompression error!" : "<Backup file decompression error>";
  }
  return backup;
}

TWFrestoreResult TWFbackups::ExtractBackupFiles(const TWFbackup& backup,
                                                const TWFbackupSelection& selection) const {
  TWFrestoreResult result{.isBackup = true, .replaced = {}, .leftOut = {}};
  const auto leaveOut = [&](std::string_view path, const char* why) {
    TWFlogger::Printf(0, "restore: %s '%s'", why, result.leftOut.emplace_back(path).c_str());
  };

  std::vector<plat::FileContent> files;
  for (const plat::FileContent& file : SelectedFiles(backup, selection)) {
    if (!MayBeRestored(file.path)) {
      leaveOut(file.path, "unknown file");
    } else if (IsDamaged(file.path, file.content)) {
      leaveOut(file.path, "damaged file");
    } else if (IsMedia(file.path) && !SYS_EnsureFolder(mediaFolder)) {
      leaveOut(file.path, "no folder for");
    } else {
      files.push_back(file);
    }
  }

  // Nobody may save a data file while it is being replaced.
  const auto lock = LockDataFiles();
  bool isCommitted = true;
  const std::vector<bool> replaced = plat::replace_files(
      files, [&](const std::string& path) { isCommitted &= WriteFilter_CommitFile(path); });
  for (std::size_t i = 0; i < files.size(); ++i) {
    if (replaced[i]) result.replaced.emplace_back(files[i].path);
    // Where the disk is protected, a file lasts only if it was committed. If any commit has failed, each file
    // is committed again, which tells the files that would be lost.
    const bool isSafe = isCommitted || WriteFilter_CommitFile(files[i].path);
    if (!replaced[i] || !isSafe) leaveOut(files[i].path, "can't write");
  }
  return result;
}

void TWFbackups::FinishInterruptedRestore() {
  const std::vector<std::string> paths =
      plat::finish_replacing_files([](const std::string& path) { WriteFilter_CommitFile(path); });
  if (!paths.empty()) TWFlogger::Printf(0, "restore: completed after an interruption");
}

void TWFbackups::GetBackupName(std::string& name, std::string& extensions) const {
  // The panel computer shows its times in UTC.
  const plat::Zone zone = WriteFilter_EmbeddedEdition() ? plat::Zone::utc : plat::Zone::local;
  const plat::Calendar today = plat::calendar(plat::now().seconds, zone);
  name = SYS_FormatString("%04d%02d%02d", today.year, today.month, today.day);
  extensions = ".twfbk";
}

TWFrestoreResult TWFbackups::RestoreBackup(std::string_view path, const TWFbackupSelection& selection,
                                           std::string& message) {
  message.clear();
  const auto backup = ReadBackupFile(path, message);
  if (!backup) return {};

  const auto lock = LockDataFiles();
  // The reload reads all parameter files, also those that are not restored. So the latest changes have to be
  // in the files, or they would be lost.
  TWFparm::SaveAll(true);
  TWFrestoreResult result = ExtractBackupFiles(*backup, selection);
  // Even when some files are left out, the program must load those that were replaced.
  if (!result.replaced.empty()) ReloadDataFiles(result.replaced);
  for (const std::string& name : result.leftOut) message += (message.empty() ? "Left out: " : ", ") + name;
  return result;
}
