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

/// The version in the header of each new backup. Backups with a lower version have the older form.
constexpr std::int16_t currentVersion = 100;

/// The header of a packed backup. After it come the entries, an empty entry, and then the contents of all
/// files as one zlib stream. Times are unsigned, so that they can go beyond the year 2038.
struct Header {
  std::int16_t version = currentVersion;
  std::int16_t entryCount = 0;
  char name[32] = {};
  std::uint32_t created = 0;    ///< in seconds since 1970
  std::int32_t dataSize = 0;    ///< the size of the expanded contents, in bytes
  std::int32_t packedSize = 0;  ///< the size of the zlib stream, in bytes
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

/// The header of a backup in the older form, which is still read but no longer written. It already lists the
/// files, so the zlib stream follows directly. An empty path or name ends a list that is not full.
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

/// A backup with so many entries gets no further files. The header's count of entries has only 15 bits. It
/// must still have room for the marks that follow: entries that only arrange the files on the web page.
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
  // There is room for any result, so only a lack of memory can make the compression fail.
  if (result != Z_OK) throw std::bad_alloc();
  packed.resize(size);
  return packed;
}

/// Expands the zlib stream `packed`, which holds the contents of all files, into `backup`. `dataSize` is
/// their expanded size by the header. The entries of `backup` must be complete, because their sizes are
/// checked. Returns false when the contents are damaged or shorter than the entries say.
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
  // The expanded data must have room for all files of the list. `uncompress` has set `size` to the real size
  // of the data. After each file, `size` is what is left for the files that follow.
  for (const TWFbackupEntry& entry : backup.entries) {
    if (entry.IsMark()) continue;  // a mark, such as a heading, has no content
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

/// Expands a backup in the older form. That form has one list of parameter files and one of media profiles.
/// It has none of the marks that arrange the files on the web page (see TWFbackupEntry). So this function
/// adds a heading for each list, and a new column for the second one.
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
  // The older form does not tell when a file was last changed. So each file gets the time of the backup.
  for (const auto& file : header.parameters) {
    if (!file.path[0]) break;  // an empty path ends a list that is not full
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

/// Expands a packed backup of either form. Returns nothing when the backup is damaged, and tells the reason
/// in `message`.
std::optional<TWFbackup> Expand(std::string_view packed, std::string& message) {
  const auto fail = [&](const char* why) {
    message = why;
    return std::nullopt;
  };
  // No backup is shorter than a header with the empty entry that ends the list of files. So the header can be
  // taken below without a check.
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
  // The empty entry that ends the list is read here, and not used. A negative count, for which the loop has
  // read no entry, is refused.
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

/// Returns true for each path that contains the file name of the list of admins, in whatever folder. No
/// backup may replace that list, which holds the maker's accounts.
bool IsAdminsList(std::string_view path) {
  return plat::lower(path).find(adminsFile) != std::string::npos;
}

/// Returns true for the name of a parameter file. Such a file lies in no folder, while a media profile in
/// "Media/" may have any name, even one that ends with ".par".
bool IsParameterFileName(std::string_view path) {
  return plat::lower(path).ends_with(".par") && path.find('/') == path.npos;
}

/// Returns the selected files of a backup. An empty selection stands for all files. The list of admins is
/// never among them, because no backup may replace it.
std::vector<plat::FileContent> SelectedFiles(const TWFbackup& backup, const TWFbackupSelection& selection) {
  std::vector<plat::FileContent> files;
  std::string_view rest = backup.data;  // begins with the content of the next file, selected or not
  for (std::size_t i = 0; i < backup.entries.size(); ++i) {
    const TWFbackupEntry& entry = backup.entries[i];
    if (entry.IsMark()) continue;  // a mark, such as a heading, has no content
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
  // `entryCount` does not include the empty entry that ends the list.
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
  // A file also counts as unsaved when the program does not write into it because it is damaged. Such a file
  // is not outdated: CreateBackup lists it as damaged.
  return !content || !IsDamaged(path, *content);
}

bool TWFbackups::MayBeRestored(std::string_view path) const {
  const auto isPath = [path](const std::string& name) { return plat::equal_ignoring_case(path, name); };
  return !IsAdminsList(path) && (BelongsIntoBackup(path) || std::ranges::any_of(OtherDataFiles(), isPath));
}

TWFpackedBackup TWFbackups::BackupParameters(bool withAccounts) {
  // The backup is made of the files on disk, so these need the latest values first. SaveAll writes the files
  // of the parameters. With `checkBound` the parameters also take over what the program has written into
  // their variables. SaveWaitingFiles tries again to write other data files that could not be written before.
  TWFparm::SaveAll(/*checkBound=*/true);
  SaveWaitingFiles();
  std::vector<TWFbackupEntry> list = BackupList();
  if (!withAccounts) {
    // These two files hold the accounts. BackupList may name either of them.
    std::erase_if(list, [](const TWFbackupEntry& e) { return e.path == usersFile || e.path == adminsFile; });
  }
  for (const SYS_FileEntry& profile : SYS_ListFiles("Media/*")) {
    list.push_back({std::string(mediaFolder) + profile.name, profile.name});
  }
  // Only the name is needed here, but GetBackupName also gives the extensions of backup files.
  std::string name;
  std::string extensions;
  GetBackupName(name, extensions);
  // A file that could not be saved goes into the backup as it is. The caller is told which files these are.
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
    // An entry has no room for a long path. And a backup takes only names that can also be stored on other
    // computers, so none with a colon.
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
    // A mark only arranges the files on the web page, and has no content.
    if (!entry.IsMark()) {
      const auto status = plat::file_status(entry.path);
      if (!status) continue;
      // There is no content when the file cannot be read, or is too large for what is left of `largestData`.
      const auto content = plat::read_file(entry.path, largestData - data.size());
      const bool fits = FitsEntry(entry.path) && header.entryCount < mostFiles;
      if (!content || !fits || !BelongsIntoBackup(entry.path)) {
        TWFlogger::Printf(0, "backup: '%s' is left out", entry.path.c_str());
        backup.leftOut.push_back(entry.path);
        continue;
      }
      // A damaged file also goes into the backup, but a restore will leave it out. So the file is named here,
      // and the caller can tell the operator of it.
      if (IsDamaged(entry.path, *content)) backup.damaged.push_back(entry.path);
      record.modified = static_cast<std::uint32_t>(status->modified);
      record.size = static_cast<std::int32_t>(content->size());
      data += *content;
    }
    Append(entries, record);
    ++header.entryCount;
  }
  lock.unlock();
  Append(entries, EntryRecord{});  // an empty entry ends the list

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
  // The exact reason, which is in `detail`, is not told. Each of the two forms of backup has one text for any
  // damage.
  if (!backup) {
    message = IsOld(packed) ? "Parameter file decompression error!" : "<Backup file decompression error>";
  }
  return backup;
}

TWFrestoreResult TWFbackups::ExtractBackupFiles(const TWFbackup& backup,
                                                const TWFbackupSelection& selection) const {
  // `isBackup` tells the caller that the file could be read as a backup.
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
  bool allCommitted = true;
  const std::vector<bool> replaced = plat::replace_files(
      files, [&](const std::string& path) { allCommitted &= WriteFilter_CommitFile(path); });
  for (std::size_t i = 0; i < files.size(); ++i) {
    if (replaced[i]) result.replaced.emplace_back(files[i].path);
    // On a protected disk a file lasts only if it was committed. `allCommitted` does not tell which commit
    // has failed, and that may even be the commit of a helper file of plat::replace_files. So after a failure
    // each file is committed again, to find those that would be lost.
    const bool isSafe = allCommitted || WriteFilter_CommitFile(files[i].path);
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
  // On the panel computer the program shows times in UTC, so the date in the name is that of UTC too.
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

  // The lock keeps other threads from saving a data file until the program has loaded the restored ones.
  // SaveAll and ExtractBackupFiles take the same lock again, which is allowed on one thread.
  const auto lock = LockDataFiles();
  // The changed parameters are saved first. So no change is lost, whichever files ReloadDataFiles reads. With
  // `checkBound` the changes include what the program has written into the parameters' variables.
  TWFparm::SaveAll(/*checkBound=*/true);
  TWFrestoreResult result = ExtractBackupFiles(*backup, selection);
  // Even when some files are left out, the program must load those that were replaced.
  if (!result.replaced.empty()) ReloadDataFiles(result.replaced);
  for (const std::string& name : result.leftOut) message += (message.empty() ? "Left out: " : ", ") + name;
  return result;
}
