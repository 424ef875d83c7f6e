#include "model/media_profile.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>
#include <cstring>

#include "frameworklib/core/app.h"
#include "frameworklib/core/data_files.h"
#include "frameworklib/core/file_names.h"
#include "frameworklib/core/log/logger.h"
#include "frameworklib/core/system.h"
#include "frameworklib/core/utilities.h"
#include "frameworklib/core/write_filter.h"
#include "frameworklib/ui/panel/panel_api.h"
#include "frameworklib/ui/window/gui_thread.h"
#include "model/app_log.h"
#include "model/parameters.h"
#include "model/records/data_file.h"
#include "platform/files/file_stream.h"
#include "platform/files/files.h"
#include "platform/text.h"

constinit MediaProfile CurrentMedia;

namespace {

constexpr const char* mediaFolder = "Media";
/// A profile's file holds a record, and behind it the CRC-32 of the record. Sizes and offsets are in bytes.
constexpr std::size_t recordSize = 104, fileSize = recordSize + sizeof(std::uint32_t);
constexpr std::size_t widthOffset = 0, headGapOffset = 4, compensationOffset = 8, tensionOffset = 40;
constexpr std::size_t longestName = 63;    ///< in bytes; the current name is stored as a parameter's text
constexpr std::size_t mostProfiles = 512;  ///< in the list from which the operator chooses
constexpr float safeHeadGap = 10;          ///< mm; keeps the heads clear of any media

// These variables are only used under LockDataFiles.
/// The record that was read last, or written last into the current profile's file. Some of its bytes belong
/// to no field, and are written back as they were.
std::string storedRecord(recordSize, '\0');
/// The name of the profile whose values CurrentMedia holds. Empty until the first profile is loaded, and
/// after the profile was deleted.
std::string usedName;

/// The path of the current profile's file while the disk has refused to save CurrentMedia there. Otherwise
/// empty. Only used under LockDataFiles.
std::string unsavedPath;

/// Changes `unsavedPath`. The old path then counts as saved and the new one as unsaved. By this a backup
/// knows that the profile's file lacks the latest values (see IsUnsaved).
void SetUnsavedPath(std::string path) {
  if (!unsavedPath.empty()) NoteSave(unsavedPath, true);
  if (!path.empty()) NoteSave(path, false);
  unsavedPath = std::move(path);
}

/// Calls `use` for each field of the record, with the field's offset in the record, its word in CurrentMedia
/// and its parameter. The offsets are in bytes. Only those that other functions need too have a name.
void ForEachField(const auto& use) {
  use(widthOffset, CurrentMedia.width, Parm("MediaWidth"));
  use(2, CurrentMedia.secondSize, Parm("MediaSecondSize"));
  use(headGapOffset, CurrentMedia.headGap, Parm("HeadGap"));
  use(compensationOffset, CurrentMedia.feedingCompensation, Parm("FeedingCompensation"));
  for (int speed = 0; speed < std::ssize(CurrentMedia.bidirectionalAlignment); ++speed) {
    use(12 + 2 * speed, CurrentMedia.bidirectionalAlignment[speed],
        Parm("Speed%dBidirectionalAlignment", speed));
  }
  use(28, CurrentMedia.antiFoamDuration, Parm("AntiFoamDuration"));
  use(29, CurrentMedia.antiFoamFrequency, Parm("AntiFoamFrequency"));
  use(tensionOffset, CurrentMedia.tension, Parm("MediaTension"));
  use(41, CurrentMedia.uvLampPower, Parm("UvLampPower"));
  use(42, CurrentMedia.uvLamps, Parm("UvLamps"));
}

/// Returns the number of the type T that stands at `offset` in a record.
template <class T>
T Get(std::string_view record, std::size_t offset) {
  T value;
  std::memcpy(&value, &record[offset], sizeof value);
  return value;
}

template <class T>
void Put(std::string& record, std::size_t offset, T value) {
  std::memcpy(&record[offset], &value, sizeof value);
}

/// Returns a record with the present values of CurrentMedia. To be called under LockDataFiles.
std::string CurrentRecord() {
  std::string record = storedRecord;
  ForEachField([&](std::size_t offset, const auto& word, TWFparm&) { Put(record, offset, word.load()); });
  return record;
}

/// Puts the values of a record into CurrentMedia and its parameters. The record must have gone through
/// LimitSoundRecord or LimitDamagedRecord before, because the machine may read CurrentMedia at any moment. To
/// be called under LockDataFiles.
void MakeCurrent(const std::string& record) {
  SetUnsavedPath({});  // values that could not be saved are replaced now, so none are left to save
  storedRecord = record;
  ForEachField([&]<class T>(std::size_t offset, plat::Shared<T>& word, TWFparm& parm) {
    word = Get<T>(record, offset);
    parm.LoadBound();  // the parameter takes the new value over
  });
}

/// Returns the width over which the machine can print, in mm.
std::int16_t MachineWidth() {
  return plat::clamp_to_integer<std::int16_t>(Parm("Motion.Carriage.PrintingWidth").GetDouble());
}

/// Corrects the values with which the machine can't print, in a record that is not damaged. A tension below
/// 10 %, for example, becomes 50 %.
void LimitSoundRecord(std::string& record) {
  if (Get<std::uint8_t>(record, tensionOffset) < 10) Put<std::uint8_t>(record, tensionOffset, 50);
  const auto headGap = Get<float>(record, headGapOffset);
  if (!std::isfinite(headGap) || headGap < 0) Put(record, headGapOffset, safeHeadGap);
  if (!std::isfinite(Get<float>(record, compensationOffset))) Put(record, compensationOffset, 0.0F);
  Put(record, widthOffset, std::min(Get<std::int16_t>(record, widthOffset), MachineWidth()));
}

/// Brings each value of a damaged record within the limits of its parameter. The head gap becomes a safe one,
/// whatever the record says.
void LimitDamagedRecord(std::string& record) {
  ForEachField([&]<class T>(std::size_t offset, plat::Shared<T>&, const TWFparm& parm) {
    const double value = Get<T>(record, offset);
    const double limited =
        std::isnan(value) ? parm.Describe().defaultValue : std::clamp(value, parm.min(), parm.max());
    Put(record, offset, static_cast<T>(limited));
  });
  Put(record, headGapOffset, safeHeadGap);
}

/// Returns the first bytes of a profile's file: as many as a sound file has, or all bytes of a shorter file.
/// Returns nothing when the file can't be opened.
std::optional<std::string> ReadProfile(std::string_view path) {
  const auto file = plat::FileStream::open(path, "rb");
  if (!file) return std::nullopt;
  std::string bytes(fileSize, '\0');
  bytes.resize(file->read(bytes.data(), bytes.size()));
  return bytes;
}

/// Returns what is wrong with the content of a profile's file, for the operator. Returns null when the
/// content is sound.
const char* DamageOf(std::string_view bytes) {
  if (bytes.size() < recordSize) return "Incomplete structure";
  if (bytes.size() < fileSize) return "Missing CRC";
  return Get<std::uint32_t>(bytes, recordSize) != CRC32_Compute(bytes.substr(0, recordSize)) ? "CRC mismatch"
                                                                                             : nullptr;
}

/// Writes a record and its CRC into a profile's file. Returns false when that fails.
bool WriteProfile(std::string_view path, std::string record) {
  const std::uint32_t crc = CRC32_Compute(record);
  record.resize(fileSize);
  Put(record, recordSize, crc);
  return plat::make_folder(mediaFolder) && WriteFilter_ReplaceFile(path, record);
}

/// Returns the names of all profiles that have a file, also of those for which the operator's list has no
/// room.
std::vector<std::string> StoredNames() {
  std::vector<std::string> names;
  for (plat::FileEntry& file : plat::list_files(fmt::format("{}/*", mediaFolder))) {
    if (MEDIA_ProfilePath(file.name)) names.push_back(std::move(file.name));
  }
  return names;
}

bool IsDefault(std::string_view name) {
  return plat::equal_ignoring_case(name, defaultMediaName);
}

/// Stores the name of the current profile, with the letter case that it has in the list of profiles. `name`
/// may have another letter case, because files are found without regard to it. CurrentMedia stays as it is,
/// so the caller has to load the profile before or after this call.
void SetCurrentName(std::string_view name) {
  const std::vector<std::string> names = StoredNames();
  // Two names may differ only in their letter case, so a name that is exactly the same goes first.
  auto stored = std::ranges::find(names, name);
  if (stored == names.end()) {
    stored =
        std::ranges::find_if(names, [&](const auto& one) { return plat::equal_ignoring_case(one, name); });
  }
  const std::string listed(IsDefault(name) ? defaultMediaName : stored != names.end() ? *stored : name);
  // MEDIA_FollowName is called for each change of the name. It finds the name in use, and does nothing.
  usedName = listed;
  if (listed != MEDIA_CurrentName()) Parm("Status.CurrentMediaName").SetFromText(listed);
}

/// Puts the content of a profile's file into CurrentMedia, and makes the profile the current one. Returns
/// what is wrong with the content, or null. To be called under LockDataFiles.
const char* TakeProfile(std::string_view name, std::string_view bytes) {
  const char* const damage = DamageOf(bytes);
  // Values that are missing at the end of a file that is too short stay as they are now.
  std::string record = CurrentRecord();
  bytes.copy(record.data(), recordSize);
  damage ? LimitDamagedRecord(record) : LimitSoundRecord(record);
  MakeCurrent(record);
  // A file of the full length makes its profile the current one, even if the CRC is wrong. After a shorter
  // file the current name stays. That is mostly `name` already, because most callers pass the current name.
  if (bytes.size() == fileSize) {
    SetCurrentName(name);
  } else if (name == MEDIA_CurrentName()) {
    usedName = name;
  }
  return damage;
}

/// Tells the operator of a damaged profile, or shows the values of a sound one. `damage` is what TakeProfile
/// has returned. Returns what MEDIA_LoadProfile has to return. To be called without a lock, because it raises
/// an error or calls the panel.
int TellLoaded(std::string_view name, const char* damage) {
  if (damage) {
    if (TheApp) TheApp->RaiseErrorText(errorInvalidData, fmt::format("Media: {}\n{}", name, damage));
    return -1;
  }
  MEDIA_ScanProfiles(/*upgrade=*/false);  // the profile may be new, and not yet in the list of profiles
  UI_PostOrRun([] {
    if (ThePanel) ThePanel->RefreshPages(/*timerTick=*/false);
  });
  return 0;
}

/// Writes CurrentMedia into the file of the profile `name`. When that fails, returns the path for the
/// error that the caller has to raise. To be called under LockDataFiles.
std::optional<std::string> WriteCurrent(std::string_view name) {
  TWFlogger::Printf(MainAppLog(), "saving media...");
  const auto path = MEDIA_ProfilePath(name);
  const std::string record = CurrentRecord();
  const bool isSaved = path && WriteProfile(*path, record);
  // Only the current profile can be saved again later, because CurrentMedia does not keep the values of any
  // other profile.
  if (path && name == usedName) {
    SetUnsavedPath(isSaved ? std::string() : *path);
    if (isSaved) storedRecord = record;
  }
  return isSaved ? std::nullopt : std::optional(path.value_or(std::string(name)));
}

/// Writes CurrentMedia into the file of its own profile, if the file lacks a change. Returns what
/// WriteCurrent returns, or nothing when there is nothing to write. To be called under LockDataFiles.
std::optional<std::string> WriteChanges() {
  const bool hasChanges = CurrentRecord() != storedRecord || !MEDIA_ProfileExists(usedName);
  return hasChanges && !usedName.empty() ? WriteCurrent(usedName) : std::nullopt;
}

/// Makes the file of the profile "Default". If "Default" is the current profile, CurrentMedia gets its
/// values; any other current profile keeps its own. Returns false when the file can't be written.
bool CreateDefault(const std::string& path) {
  TWFlogger::Printf(MainAppLog(), "Creating Default Media File");
  std::string record(recordSize, '\0');
  Put(record, widthOffset, MachineWidth());
  Put(record, headGapOffset, 1.0F);  // mm
  if (!WriteProfile(path, record)) return false;
  if (IsDefault(MEDIA_CurrentName())) {
    // The new file holds the tension 0, with which the machine can't print. The file needs no better value,
    // because MEDIA_LoadProfile corrects the tension whenever it reads a file. Here CurrentMedia gets the
    // record directly, so the record is corrected first.
    LimitSoundRecord(record);
    MakeCurrent(record);
    usedName = defaultMediaName;
  }
  return true;
}

}  // namespace

std::string MEDIA_CurrentName() {
  return Parm("Status.CurrentMediaName").Format(TWFparm::forFile);
}

std::optional<std::string> MEDIA_ProfilePath(std::string_view name) {
  if (!IsPlainFileName(name) || name.size() > longestName) return std::nullopt;
  return fmt::format("{}/{}", mediaFolder, name);
}

bool MEDIA_ProfileExists(std::string_view name) {
  const auto path = MEDIA_ProfilePath(name);
  return path && plat::file_exists(*path);
}

int MEDIA_ScanProfiles(bool upgrade) {
  const std::string defaultPath = *MEDIA_ProfilePath(defaultMediaName);
  auto lock = LockDataFiles();
  // The current name is set first, because CreateDefault fills CurrentMedia only if "Default" is current.
  if (!MEDIA_ProfileExists(MEDIA_CurrentName())) SetCurrentName(defaultMediaName);
  const bool hasDefault = plat::file_exists(defaultPath) || CreateDefault(defaultPath);

  std::vector<std::string> names = StoredNames();
  if (upgrade) {
    for (const std::string& name : names) MEDIA_AppendCrc(*MEDIA_ProfilePath(name));
    SYS_FlushVolume("C:");  // writes what the system still holds in memory for this drive
  }
  // The list begins with "Default", even if its file could not be made. All other names follow in their
  // order.
  std::erase_if(names, IsDefault);
  std::ranges::sort(names);
  names.insert(names.begin(), defaultMediaName);
  names.resize(std::min(names.size(), mostProfiles));
  Parm("Status.CurrentMediaName")
      .SetChoices(std::make_shared<const std::vector<std::string>>(std::move(names)));

  lock.unlock();  // no lock may be held while an error is raised
  if (!hasDefault) ReportFailedSave(defaultPath);
  return 0;
}

int MEDIA_LoadProfile(std::string_view name) {
  auto lock = LockDataFiles();
  const auto path = MEDIA_ProfilePath(name);
  const auto bytes = path ? ReadProfile(*path) : std::nullopt;
  if (!bytes) return -1;
  const char* const damage = TakeProfile(name, *bytes);
  lock.unlock();  // no lock may be held while an error is raised or the panel is called
  return TellLoaded(name, damage);
}

void MEDIA_FollowName() {
  auto lock = LockDataFiles();
  const std::string name = MEDIA_CurrentName();
  if (name == usedName) return;
  // The changes are saved before the new profile is read. Both names can mean the same file, because the
  // letter case of a file's name does not matter.
  const auto unsaved = WriteChanges();
  const auto path = MEDIA_ProfilePath(name);
  const auto bytes = path ? ReadProfile(*path) : std::nullopt;
  const char* const damage = bytes ? TakeProfile(name, *bytes) : nullptr;
  // Without a file there are no values to use. So the profile that is in use stays the current one.
  if (!bytes && !usedName.empty()) SetCurrentName(usedName);
  lock.unlock();  // no lock may be held while an error is raised or the panel is called
  if (unsaved) ReportFailedSave(*unsaved);
  if (!bytes) return;
  TellLoaded(name, damage);
  // The fields of a page show new values only once the page is displayed anew. A page on which the operator
  // has chosen the profile does that itself.
  if (ThePanel && !UI_IsGuiThread()) ThePanel->ShowPage("");
}

std::string MEDIA_WhyNotCurrent(std::string_view name) {
  if (!MEDIA_ProfileExists(name)) return "There is no such media profile.";
  // The operator means the value that he is typing for the present profile.
  bool isEditing = false;
  ForEachField([&](std::size_t, const auto&, const TWFparm& parm) { isEditing |= parm.IsEditing(); });
  return isEditing ? "It is being changed on the panel." : "";
}

int MEDIA_SaveProfile(std::string_view name) {
  auto lock = LockDataFiles();
  const auto unsaved = WriteCurrent(name);
  lock.unlock();  // no lock may be held while an error is raised
  if (!unsaved) return 0;
  ReportFailedSave(*unsaved);
  return -1;
}

void MEDIA_SaveChanges(bool evenUnchanged) {
  auto lock = LockDataFiles();
  const auto unsaved = evenUnchanged && !usedName.empty() ? WriteCurrent(usedName) : WriteChanges();
  lock.unlock();  // no lock may be held while an error is raised
  if (unsaved) ReportFailedSave(*unsaved);
}

void MEDIA_SaveUnsavedProfile() {
  const auto lock = LockDataFiles();
  if (!unsavedPath.empty() && WriteProfile(unsavedPath, CurrentRecord())) SetUnsavedPath({});
}

bool MEDIA_RemoveProfile(std::string_view name) {
  const auto path = MEDIA_ProfilePath(name);
  if (!path || IsDefault(name)) return false;
  auto lock = LockDataFiles();
  if (plat::remove_file(*path)) {
    WriteFilter_CommitFile(*path);  // otherwise a write-protected disk has the file again after a restart
    if (*path == unsavedPath) SetUnsavedPath({});
    if (name == usedName) usedName.clear();  // otherwise the next save would bring the profile back
    return true;
  }
  lock.unlock();  // no lock may be held while an error is raised
  ReportFailedSave(*path);
  return false;
}

int MEDIA_AppendCrc(std::string_view path) {
  const auto lock = LockDataFiles();
  const auto bytes = plat::read_file(path, fileSize);
  if (!bytes) return -1;
  return bytes->size() == fileSize || (bytes->size() == recordSize && WriteProfile(path, *bytes)) ? 1 : -1;
}

void MEDIA_ApplyHeadGapOffset() {
  Parm("HeadGap").SetOffset(Parm("Motion.CarriageHeight.OffsetMM").GetDouble());
}
