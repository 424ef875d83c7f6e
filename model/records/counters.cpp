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
constexpr std::size_t recordSize = 96;  ///< of the counters, and of each ink after them
constexpr std::size_t inkNameSize = 32;

using InkUsage = std::vector<InkUsageEntry>;
plat::Guarded<InkUsage> inkUsage;
plat::Shared<std::int64_t> powerOffTime;
/// The ticks up to which the power-on time is counted; none before LoadCounters. Under LockDataFiles.
std::optional<std::int64_t> countedUntil;

struct FileContent {
  MachineCounters counters;
  std::int64_t savedAt = 0;
  InkUsage inks;
};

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

void InkFields(auto&& fields, auto& ink) {
  fields.Text(ink.name, inkNameSize);
  fields.Number(ink.colour);
  fields.Number(ink.loadedChannel);
  for (auto& count : ink.cleanings) fields.Number(count);
  fields.Number(ink.inkToPrint);
}

std::optional<FileContent> ReadContent(RecordReader file) {
  if (file.IsTorn() || !IsMarked(file.Read(0))) return std::nullopt;
  FileContent content;
  CounterFields(FieldReader(file.Read(0)), content);
  for (std::size_t i = 1; i < file.Count(); ++i) {
    if (!IsMarked(file.Read(i))) return std::nullopt;
    InkUsageEntry& ink = content.inks.emplace_back();
    InkFields(FieldReader(file.Read(i)), ink);
    ink.colour = static_cast<std::uint8_t>(KnownInkColour(ink.colour));
    if (ink.loadedChannel > inkChannelLimit) ink.loadedChannel = 0;
  }
  return content;
}

std::string BytesOf(const FileContent& content) {
  FieldWriter head(recordSize);
  CounterFields(head, content);
  std::string bytes = head.MarkedBytes();
  for (const InkUsageEntry& ink : content.inks) {
    FieldWriter fields(recordSize);
    InkFields(fields, ink);
    bytes += fields.MarkedBytes();
  }
  return bytes;
}

/// Returns when the counters were saved. Under LockDataFiles.
std::int64_t ReadFiles() {
  LoadInfo();
  std::optional<FileContent> read;
  LoadDataFile(countersFile, [&] { return (read = ReadContent({countersFile, recordSize})).has_value(); });
  const FileContent content = read.value_or(FileContent());
  Counters.set(content.counters);
  inkUsage.set(content.inks);
  countedUntil = plat::ticks();
  return content.savedAt;
}

/// A count stops at its largest value.
void Add(std::int32_t& count, std::int64_t more) {
  count = plat::clamp_to_integer<std::int32_t>(static_cast<double>(count + more));
}

/// The ink of a channel in use, with nothing used yet.
std::optional<InkUsageEntry> InkOf(int channel) {
  if (!InkChannelInUse(channel)) return std::nullopt;
  return InkUsageEntry{.name = std::string(plat::cut(InkChannelWaveform[channel].get(), inkNameSize - 1)),
                       .colour = InkChannelColour[channel]};
}

InkUsageEntry* Find(InkUsage& usage, const InkUsageEntry& ink) {
  const auto entry = std::ranges::find_if(
      usage, [&](const InkUsageEntry& one) { return one.name == ink.name && one.colour == ink.colour; });
  return entry != usage.end() ? &*entry : nullptr;
}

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
    // The part of a second that is left counts at the next save.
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
      "InkSupply.Cleaning.CleanigInkUsage",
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
  std::array<std::optional<InkUsageEntry>, inkChannelLimit> loaded;
  for (int channel = 0; channel < inkChannelLimit; ++channel) loaded[channel] = InkOf(channel);

  inkUsage.with([&](InkUsage& usage) {
    for (InkUsageEntry& entry : usage) entry.loadedChannel = 0;
    for (int channel = 0; channel < inkChannelLimit; ++channel) {
      if (!loaded[channel]) continue;
      InkUsageEntry* entry = Find(usage, *loaded[channel]);
      if (!entry) entry = &usage.emplace_back(*loaded[channel]);
      if (entry->loadedChannel == 0) entry->loadedChannel = static_cast<std::uint8_t>(channel + 1);
    }
    // Such as those that the operator passed on the way to the right waveform and colour.
    std::erase_if(usage, [](const InkUsageEntry& entry) {
      return entry.loadedChannel == 0 && entry.inkToPrint == 0 &&
             entry.cleanings == InkUsageEntry().cleanings;
    });
  });
}
