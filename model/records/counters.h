#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/threads/shared.h"

// What the machine has done in its life, and the ink that it took ("counters2.dat"). Any thread counts and
// reads; loading and saving are not for the automation cycle.

struct MachineCounters {
  std::int32_t powerCycles = 0;
  std::int32_t powerOnTime = 0;  ///< s, up to the last save
  std::int32_t carriageScans = 0;
  double carriageTravel = 0;  ///< mm
  std::int32_t cappingMotions = 0;
  double printedLength = 0;  ///< m
  double printedArea = 0;    ///< m²
};
/// `Counters.with([](auto& counters) { ++counters.cappingMotions; })`
extern plat::Guarded<MachineCounters> Counters;

/// m that the belt has moved; machine control keeps it, and it is not saved.
extern plat::Shared<float> MediaCounter;

/// The first call of a run reads "info.dat" and the counters, and counts a power cycle. Others do nothing.
void LoadCounters();
/// After a restore: reads both files again, and counts nothing.
void ReloadCounters();
[[nodiscard]] bool CountersAreLoaded();
[[nodiscard]] bool IsCountersFile(std::string_view content);
/// Adds the time since the last save to the power-on time. Before LoadCounters it saves nothing.
bool SaveCounters();
/// When the run before this one last saved, in s since 1970; 0 when that is not known.
[[nodiscard]] std::int64_t PowerOffTime();

/// Soft, normal and strong.
inline constexpr int cleaningKindCount = 3;

/// What was used of one ink, which is a waveform with a colour. Channels with the same ink share an entry.
struct InkUsageEntry {
  std::string name;  ///< 31 bytes of the waveform's
  std::uint8_t colour = 0;
  std::uint8_t loadedChannel = 0;  ///< the first that holds it, from 1; 0 = not loaded
  std::array<std::int32_t, cleaningKindCount> cleanings{};
  double inkToPrint = 0;  ///< ml

  /// ml, estimated with the parameters as they are now.
  [[nodiscard]] double InkToClean() const;
};
[[nodiscard]] std::vector<InkUsageEntry> GetInkUsage();

// Channels count from 0. One whose ink has no entry counts nothing.
[[nodiscard]] std::optional<InkUsageEntry> InkUsageOf(int channel);
void CountInkCleaning(int channel, int kind);
void CountInkPrinted(int channel, double millilitres);

/// For LoadInks: gives the ink of each channel in use an entry, and marks all others as not loaded. Of those,
/// the ones that were never used are dropped.
void MarkLoadedInks();

/// ml that one cleaning of that kind is taken to use of each ink.
[[nodiscard]] double InkPerCleaning(int kind);
