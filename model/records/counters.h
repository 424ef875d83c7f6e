#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/threads/shared.h"

// What the machine has done in its life, and how much ink it has used ("counters2.dat"). Any thread may count
// and read. The functions that load or save must not be called on the automation cycle.

struct MachineCounters {
  std::int32_t powerCycles = 0;     ///< starts of the program
  std::int32_t powerOnTime = 0;     ///< s for which the program has run, up to the last save
  std::int32_t carriageScans = 0;   ///< printed passes
  double carriageTravel = 0;        ///< mm
  std::int32_t cappingMotions = 0;  ///< motions of the capping station
  double printedLength = 0;         ///< m
  double printedArea = 0;           ///< m²
};
/// The counters are changed under their own lock:
/// `Counters.with([](auto& counters) { ++counters.cappingMotions; })`
extern plat::Guarded<MachineCounters> Counters;

/// How far the belt has moved the media since the counter was last reset, in m. Machine control keeps this
/// counter. It is not saved, so each run begins at 0.
extern plat::Shared<float> MediaCounter;

/// Reads "info.dat", which identifies the machine, and the counters, and counts a power cycle. Only the first
/// call of a run does that. Further calls do nothing.
void LoadCounters();
/// Reads both files again after a restore, and counts no power cycle.
void ReloadCounters();
/// Returns true once the counters have been read.
[[nodiscard]] bool CountersAreLoaded();
/// Returns true when `content` is that of an undamaged "counters2.dat".
[[nodiscard]] bool IsCountersFile(std::string_view content);
/// Adds the time since the last save to the power-on time, and saves the counters and the used inks. Returns
/// true on success. Saves nothing and returns false before the counters are loaded.
bool SaveCounters();
/// Returns when the previous run of the program last saved its counters, in s since 1970, or 0 when that is
/// not known. The program saves the counters every minute, so that run ended soon after this time.
[[nodiscard]] std::int64_t PowerOffTime();

/// The number of kinds of cleaning. The kinds are 0 soft, 1 normal and 2 strong.
inline constexpr int cleaningKindCount = 3;

/// How much of one ink the machine has used. An ink is known by its waveform, which gives the pulses that
/// drive the heads, and by its colour. So channels with the same waveform and colour share an entry.
struct InkUsageEntry {
  std::string name;                ///< the first 31 bytes of the waveform's name
  std::uint8_t colour = 0;         ///< a colour code, see inkColourTable
  std::uint8_t loadedChannel = 0;  ///< the first channel that holds this ink, counted from 1; 0 = not loaded
  std::array<std::int32_t, cleaningKindCount> cleanings{};  ///< how many there were of each kind
  double inkToPrint = 0;                                    ///< ml

  /// Returns how much ink the cleanings have used, in ml. That is an estimate: the number of cleanings of
  /// each kind, times the ink that such a cleaning uses by the present parameters.
  [[nodiscard]] double InkToClean() const;
};
/// Returns the entries of all inks that are loaded now or were used earlier.
[[nodiscard]] std::vector<InkUsageEntry> GetInkUsage();

// These three functions find the entry by the ink's channel, counted from 0. When there is no entry, the
// first returns nothing, and the other two count nothing.
[[nodiscard]] std::optional<InkUsageEntry> InkUsageOf(int channel);
void CountInkCleaning(int channel, int kind);
void CountInkPrinted(int channel, double millilitres);

/// Brings the entries up to date with the inks that the channels hold now. Gives each ink in use an entry,
/// and marks all others as not loaded. Entries of inks that are not loaded and were never used are dropped.
/// LoadInks calls this function.
void MarkLoadedInks();

/// Returns how much of each ink one cleaning uses, in ml, as the parameters say. `kind` is 0 soft, 1 normal
/// or 2 strong.
[[nodiscard]] double InkPerCleaning(int kind);
