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
constexpr std::size_t recordSize = 104, fileSize = recordSize + sizeof(std::uint32_t);
constexpr std::size_t widthOffset = 0, headGapOffset = 4, compensationOffset = 8, tensionOffset = 40;
constexpr std::size_t longestName = 63, mostProfiles = 512;
constexpr float safeHeadGap = 10;  ///< mm: clear of any media

/// The record as it was read, for the bytes that belong to no field. Under LockDataFiles.
std::string loadedRecord(recordSize, '\0');

/// The current profile's path while its file lacks what CurrentMedia holds, since the disk refused it; else
/// empty. Under LockDataFiles.
std::string unsavedPath;

void SetUnsavedPath(std::string path) {
  if (!unsavedPath.empty()) NoteSave(unsavedPath, true);
  if (!path.empty()) NoteSave(path, false);
  unsavedPath = std::move(path);
}

/// Calls `use` with the offset in the record, the word and the parameter of each field.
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

std::string CurrentRecord() {
  std::string record = loadedRecord;
  ForEachField([&](std::size_t offset, const auto& word, TWFparm&) { Put(record, offset, word.load()); });
  return record;
}

/// Takes a record whose values have been limited already, as the machine reads the words at any time.
void MakeCurrent(const std::string& record) {
  SetUnsavedPath({});
  loadedRecord = record;
  ForEachField([&]<class T>(std::size_t offset, plat::Shared<T>& word, TWFparm& parm) {
    word = Get<T>(record, offset);
    parm.LoadBound();
  });
}

std::int16_t MachineWidth() {
  return plat::clamp_to_integer<std::int16_t>(Parm("Motion.Carriage.PrintingWidth").GetDouble());
}

void LimitSoundRecord(std::string& record) {
  if (Get<std::uint8_t>(record, tensionOffset) < 10) Put<std::uint8_t>(record, tensionOffset, 50);
  const auto headGap = Get<float>(record, headGapOffset);
  if (!std::isfinite(headGap) || headGap < 0) Put(record, headGapOffset, safeHeadGap);
  if (!std::isfinite(Get<float>(record, compensationOffset))) Put(record, compensationOffset, 0.0F);
  Put(record, widthOffset, std::min(Get<std::int16_t>(record, widthOffset), MachineWidth()));
}

void LimitDamagedRecord(std::string& record) {
  ForEachField([&]<class T>(std::size_t offset, plat::Shared<T>&, const TWFparm& parm) {
    const double value = Get<T>(record, offset);
    const double held =
        std::isnan(value) ? parm.Describe().defaultValue : std::clamp(value, parm.min(), parm.max());
    Put(record, offset, static_cast<T>(held));
  });
  Put(record, headGapOffset, safeHeadGap);
}

/// The file's first bytes, as many as a profile has; none when it does not open.
std::optional<std::string> ReadProfile(std::string_view path) {
  const auto file = plat::FileStream::open(path, "rb");
  if (!file) return std::nullopt;
  std::string bytes(fileSize, '\0');
  bytes.resize(file->read(bytes.data(), bytes.size()));
  return bytes;
}

/// Null for a sound file.
const char* DamageOf(std::string_view bytes) {
  if (bytes.size() < recordSize) return "Incomplete structure";
  if (bytes.size() < fileSize) return "Missing CRC";
  return Get<std::uint32_t>(bytes, recordSize) != CRC32_Compute(bytes.substr(0, recordSize)) ? "CRC mismatch"
                                                                                             : nullptr;
}

bool WriteProfile(std::string_view path, std::string record) {
  const std::uint32_t crc = CRC32_Compute(record);
  record.resize(fileSize);
  Put(record, recordSize, crc);
  return plat::make_folder(mediaFolder) && WriteFilter_ReplaceFile(path, record);
}

/// The names of the files, whatever their number.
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

/// Files are found without regard to letter case, but the current name has to be one of the list.
void SetCurrentName(std::string_view name) {
  const std::vector<std::string> names = StoredNames();
  auto stored = std::ranges::find(names, name);
  if (stored == names.end()) {
    stored =
        std::ranges::find_if(names, [&](const auto& one) { return plat::equal_ignoring_case(one, name); });
  }
  const std::string listed(IsDefault(name) ? defaultMediaName : stored != names.end() ? *stored : name);
  if (listed != MEDIA_CurrentName()) Parm("Status.CurrentMediaName").SetFromText(listed);
}

/// Another profile that is current keeps its values.
bool CreateDefault(const std::string& path) {
  TWFlogger::Printf(MainAppLog(), "Creating Default Media File");
  std::string record(recordSize, '\0');
  Put(record, widthOffset, MachineWidth());
  Put(record, headGapOffset, 1.0F);
  if (!WriteProfile(path, record)) return false;
  if (IsDefault(MEDIA_CurrentName())) {
    LimitSoundRecord(record);
    MakeCurrent(record);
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
  if (!MEDIA_ProfileExists(MEDIA_CurrentName())) SetCurrentName(defaultMediaName);
  const bool hasDefault = plat::file_exists(defaultPath) || CreateDefault(defaultPath);

  std::vector<std::string> names = StoredNames();
  if (upgrade) {
    for (const std::string& name : names) MEDIA_AppendCrc(*MEDIA_ProfilePath(name));
    SYS_FlushVolume("C:");
  }
  std::erase_if(names, IsDefault);
  std::ranges::sort(names);
  names.insert(names.begin(), defaultMediaName);
  names.resize(std::min(names.size(), mostProfiles));
  Parm("Status.CurrentMediaName")
      .SetChoices(std::make_shared<const std::vector<std::string>>(std::move(names)));

  lock.unlock();
  if (!hasDefault) ReportFailedSave(defaultPath);
  return 0;
}

int MEDIA_LoadProfile(std::string_view name) {
  auto lock = LockDataFiles();
  const auto path = MEDIA_ProfilePath(name);
  const auto bytes = path ? ReadProfile(*path) : std::nullopt;
  if (!bytes) return -1;

  const char* const damage = DamageOf(*bytes);
  std::string record = CurrentRecord();
  bytes->copy(record.data(), recordSize);
  damage ? LimitDamagedRecord(record) : LimitSoundRecord(record);
  MakeCurrent(record);
  if (bytes->size() == fileSize) SetCurrentName(name);
  lock.unlock();

  if (damage) {
    if (TheApp) TheApp->RaiseErrorText(errorInvalidData, fmt::format("Media: {}\n{}", name, damage));
    return -1;
  }
  MEDIA_ScanProfiles(false);
  UI_PostOrRun([] {
    if (ThePanel) ThePanel->RefreshPages(false);
  });
  return 0;
}

int MEDIA_SaveProfile(std::string_view name) {
  TWFlogger::Printf(MainAppLog(), "saving media...");
  const auto path = MEDIA_ProfilePath(name);
  auto lock = LockDataFiles();
  const bool isSaved = path && WriteProfile(*path, CurrentRecord());
  // Only the current profile can be saved again later: CurrentMedia does not keep the values of another.
  if (path && name == MEDIA_CurrentName()) SetUnsavedPath(isSaved ? std::string() : *path);
  if (isSaved) return 0;
  lock.unlock();
  ReportFailedSave(path.value_or(std::string(name)));
  return -1;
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
    WriteFilter_CommitFile(*path);
    if (*path == unsavedPath) SetUnsavedPath({});
    return true;
  }
  lock.unlock();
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
