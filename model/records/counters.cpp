#include "model/records/counters.h"

#include <algorithm>
#include <cmath>

#include "frameworklib/core/data_files.h"
#include "model/inks.h"
#include "model/machine_info.h"
#include "model/parameters.h"
#include "model/records/data_file.h"
#include "model/records/record_fields.h"
#include "model/records/record_reader.h"
#include "platform/clock.h"
#include "platform/files/files.h"
#include "platform/number.h"
#include "platform/text.h"

plat::Guarded<MachineCounters> Counters;
constinit plat::Shared<float> MediaCounter;

namespace {

constexpr const char* countersFile = "counters2.dat";
/// The file begins with a record for the counters. After it comes a record for each ink. Each has 96 bytes.
constexpr std::size_t recordSize = 96;
constexpr std::size_t inkNameSize = 32;  ///< bytes, with the zero at the end

using InkUsage = std::vector<InkUsageEntry>;
plat::Guarded<InkUsage> inkUsage;
/// When the previous run of the program last saved its counters, in s since 1970. 0 when that is not known.
plat::Shared<std::int64_t> powerOffTime;
/// The moment up to which the power-on time is counted, in ticks of the clock. None until the counters are
/// loaded. Used only under LockDataFiles.
std::optional<std::int64_t> countedUntil;

/// The content of "counters2.dat".
struct FileContent {
  MachineCounters counters;
  std::int64_t savedAt = 0;  ///< s since 1970
  InkUsage inks;
};

/// Reads or writes the fields of the counters' record in their order. `fields` is a FieldReader or a
/// FieldWriter.
void CounterFields(auto&& fields, auto& content) {
  fields.Number(content.counters.powerCycles);
  fields.Number(content.counters.powerOnTime);
  fields.Number(content.counters.carriageScans);
  fields.Number(content.counters.carriageTravel);
  fields.Number(content.counters.cappingMotions);
  fields.Number(content.counters.printedLength);
  fields.Number(content.counters.printedArea);
  fields.Number(content.savedAt);
}

/// Reads or writes the fields of an ink's record in their order. `fields` is a FieldReader or a FieldWriter.
void InkFields(auto&& fields, auto& ink) {
  fields.Text(ink.name, inkNameSize);
  fields.Number(ink.colour);
  fields.Number(ink.loadedChannel);
  for (auto& count : ink.cleanings) fields.Number(count);
  fields.Number(ink.inkToPrint);
}

/// Returns the content of the file, or nothing when the file is missing, damaged or from another program. The
/// first record holds the counters, and each further record an ink. In a sound file each record ends with
/// this program's mark.
std::optional<FileContent> ReadContent(RecordReader file) {
  // A file that is missing or empty has no first record, and so no mark either.
  if (file.IsTorn() || !IsMarked(file.Read(0))) return std::nullopt;
  FileContent content;
  CounterFields(FieldReader(file.Read(0)), content);
  for (std::size_t i = 1; i < file.Count(); ++i) {
    if (!IsMarked(file.Read(i))) return std::nullopt;
    InkUsageEntry& ink = content.inks.emplace_back();
    InkFields(FieldReader(file.Read(i)), ink);
    // A colour or channel that this program does not know becomes 0, which stands for none. The channels
    // count from 1 here.
    ink.colour = static_cast<std::uint8_t>(KnownInkColour(ink.colour));
    if (ink.loadedChannel > inkChannelLimit) ink.loadedChannel = 0;
  }
  return content;
}

/// Returns the bytes of the whole file.
std::string BytesOf(const FileContent& content) {
  FieldWriter counters(recordSize);
  CounterFields(counters, content);
  std::string bytes = counters.MarkedBytes();
  for (const InkUsageEntry& ink : content.inks) {
    FieldWriter fields(recordSize);
    InkFields(fields, ink);
    bytes += fields.MarkedBytes();
  }
  return bytes;
}

/// Reads "info.dat", which identifies the machine, and the counters. Without a sound file all counters are 0.
/// Returns when the counters were saved, in s since 1970, or 0 when that is not known. To be called under
/// LockDataFiles.
std::int64_t ReadFiles() {
  LoadInfo();
  std::optional<FileContent> read;
  // When the file is damaged, the function given here returns false, and LoadDataFile renames the file.
  LoadDataFile(countersFile, [&] { return (read = ReadContent({countersFile, recordSize})).has_value(); });
  const FileContent content = read.value_or(FileContent());
  Counters.set(content.counters);
  inkUsage.set(content.inks);
  // SaveCounters later adds the time since this moment to the power-on time.
  countedUntil = plat::ticks();
  return content.savedAt;
}

/// Adds `more` to a count, which stops at the largest value of its type.
void Add(std::int32_t& count, std::int64_t more) {
  count = plat::clamp_to_integer<std::int32_t>(static_cast<double>(count + more));
}

/// Returns a new entry for the ink of a channel, with all amounts 0. Returns nothing when the channel is not
/// in use.
std::optional<InkUsageEntry> InkOf(int channel) {
  if (!InkChannelInUse(channel)) return std::nullopt;
  return InkUsageEntry{.name = std::string(plat::cut(InkChannelWaveform[channel].get(), inkNameSize - 1)),
                       .colour = InkChannelColour[channel]};
}

/// Returns the entry for the same ink as `ink`, or null.
InkUsageEntry* Find(InkUsage& usage, const InkUsageEntry& ink) {
  const auto entry = std::ranges::find_if(
      usage, [&](const InkUsageEntry& one) { return one.name == ink.name && one.colour == ink.colour; });
  return entry != usage.end() ? &*entry : nullptr;
}

/// Calls `use` with the entry for the ink of a channel, if there is one. The table is locked meanwhile.
void WithEntryOf(int channel, const auto& use) {
  const auto ink = InkOf(channel);
  if (!ink) return;
  inkUsage.with([&](InkUsage& usage) {
    if (InkUsageEntry* const entry = Find(usage, *ink)) use(*entry);
  });
}

}  // namespace

void LoadCounters() {
  const auto lock = LockDataFiles();
  if (countedUntil) return;
  powerOffTime = ReadFiles();
  Counters.with([](MachineCounters& counters) { Add(counters.powerCycles, 1); });
}

void ReloadCounters() {
  const auto lock = LockDataFiles();
  ReadFiles();
}

bool CountersAreLoaded() {
  const auto lock = LockDataFiles();
  return countedUntil.has_value();
}

bool IsCountersFile(std::string_view content) {
  return ReadContent(RecordReader::Of(content, recordSize)).has_value();
}

bool SaveCounters() {
  if (!CountersAreLoaded()) return false;
  return SaveDataFile(countersFile, [] {
    // Only whole seconds are counted now. The rest of a second counts at the next save. If the file can't be
    // written now, the next attempt counts no second twice, because `countedUntil` has moved on.
    const std::int64_t seconds =
        std::max<std::int64_t>(plat::ticks() - *countedUntil, 0) / plat::ticks_per_second;
    *countedUntil += seconds * plat::ticks_per_second;
    Counters.with([&](MachineCounters& counters) { Add(counters.powerOnTime, seconds); });
    return plat::replace_file(countersFile, BytesOf({Counters.get(), plat::now().seconds, inkUsage.get()}));
  });
}

std::int64_t PowerOffTime() {
  return powerOffTime;
}

double InkPerCleaning(int kind) {
  static constexpr ParmHandle usage[cleaningKindCount] = {
      "InkSupply.Cleaning.SoftCleanInkUsage",
      "InkSupply.Cleaning.CleanigInkUsage",  // the parameter's name is really spelt like this
      "InkSupply.Cleaning.StrongPurgeInkUsage",
  };
  return kind >= 0 && kind < cleaningKindCount ? Parm(usage[kind]).GetDouble() : 0;
}

double InkUsageEntry::InkToClean() const {
  double sum = 0;
  for (int kind = 0; kind < cleaningKindCount; ++kind) sum += cleanings[kind] * InkPerCleaning(kind);
  return sum;
}

std::vector<InkUsageEntry> GetInkUsage() {
  return inkUsage.get();
}

std::optional<InkUsageEntry> InkUsageOf(int channel) {
  std::optional<InkUsageEntry> found;
  WithEntryOf(channel, [&](const InkUsageEntry& entry) { found = entry; });
  return found;
}

void CountInkCleaning(int channel, int kind) {
  if (kind < 0 || kind >= cleaningKindCount) return;
  WithEntryOf(channel, [&](InkUsageEntry& entry) { Add(entry.cleanings[kind], 1); });
}

void CountInkPrinted(int channel, double millilitres) {
  if (!std::isfinite(millilitres)) return;
  WithEntryOf(channel, [&](InkUsageEntry& entry) { entry.inkToPrint += millilitres; });
}

void MarkLoadedInks() {
  // The inks are read before the table is locked, because to read them takes other locks.
  std::array<std::optional<InkUsageEntry>, inkChannelLimit> loaded;
  for (int channel = 0; channel < inkChannelLimit; ++channel) loaded[channel] = InkOf(channel);

  inkUsage.with([&](InkUsage& usage) {
    for (InkUsageEntry& entry : usage) entry.loadedChannel = 0;
    for (int channel = 0; channel < inkChannelLimit; ++channel) {
      if (!loaded[channel]) continue;
      InkUsageEntry* entry = Find(usage, *loaded[channel]);
      if (!entry) entry = &usage.emplace_back(*loaded[channel]);
      // Channels with the same ink share an entry, which names the first of them, counted from 1.
      if (entry->loadedChannel == 0) entry->loadedChannel = static_cast<std::uint8_t>(channel + 1);
    }
    // Inks that are neither loaded nor were ever used are dropped. The operator may have chosen such an ink
    // only for a moment: when he changes the waveform and then the colour, the new waveform first has the old
    // colour.
    std::erase_if(usage, [](const InkUsageEntry& entry) {
      return entry.loadedChannel == 0 && entry.inkToPrint == 0 &&
             entry.cleanings == InkUsageEntry().cleanings;
    });
  });
}
