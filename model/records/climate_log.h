#pragma once

#include <array>
#include <cstdint>
#include <string_view>
#include <vector>

#include "model/records/snapshot.h"

// The room's climate by the quarter of an hour ("envlog.dat"), and the heads' temperatures by the minute, of
// the last 31 days ("headtemp.dat"). Any thread but the automation cycle.

inline constexpr const char* envLogFile = "envlog.dat";
inline constexpr const char* headTempFile = "headtemp.dat";

struct ClimateDay {
  /// 0 = no sample.
  struct Sample {
    std::uint8_t temperature = 0;  ///< °C
    std::uint8_t humidity = 0;     ///< %
  };

  std::int32_t day = 0;  ///< since 1970, in the local calendar
  std::array<Sample, 96> quarters{};
};

/// Of one minute, in 1/100 °C: for each of 8 columns the average of its rows, then their 8 set points.
using HeadTempSample = std::array<std::int16_t, 16>;

void LoadClimateLog();
[[nodiscard]] bool IsHeadTempFile(std::string_view content);

/// `time` in s since 1970.
void AppendEnvLog(std::int64_t time, int temperature, int humidity);
/// Every day from the earliest to the latest of any sample, at most to tomorrow. Waits for no file.
[[nodiscard]] Snapshot<ClimateDay> ReadEnvLog();

/// Enters the heads' temperatures and set points (model/words/head_state.h) for the present minute.
void AppendHeadTemp();
/// The 1440 minutes of a day; zeros for those that the ring does not hold, and nothing when there is no ring.
/// Day 0 is the last of ReadEnvLog (today where that is empty), -1 the one before.
[[nodiscard]] std::vector<HeadTempSample> ReadHeadTemp(int dayOffset);
