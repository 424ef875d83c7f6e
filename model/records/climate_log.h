#pragma once

#include <array>
#include <cstdint>
#include <string_view>
#include <vector>

#include "model/records/snapshot.h"

// Two logs: the climate of the room for each quarter of an hour ("envlog.dat"), and the temperatures of the
// heads for each minute of the last 31 days ("headtemp.dat"). Any thread may call these functions, but not
// the automation cycle.

inline constexpr const char* envLogFile = "envlog.dat";
inline constexpr const char* headTempFile = "headtemp.dat";

/// The climate of the room on one day.
struct ClimateDay {
  /// The climate in one quarter of an hour. Both values are 0 when there is no sample.
  struct Sample {
    std::uint8_t temperature = 0;  ///< °C
    std::uint8_t humidity = 0;     ///< %
  };

  std::int32_t day = 0;               ///< the number of the day since 1970, in the local calendar
  std::array<Sample, 96> quarters{};  ///< from midnight to midnight
};

/// The temperatures of the heads in one minute, in 1/100 °C. The first 8 values are the average temperatures
/// of the 8 columns of heads, and the other 8 are the average set points of these columns.
using HeadTempSample = std::array<std::int16_t, 16>;

/// Reads the climate of the room from "envlog.dat". Renames "headtemp.dat" when that file is damaged or comes
/// from another program.
void LoadClimateLog();
/// Returns true when `content` can be that of a "headtemp.dat" of this program.
[[nodiscard]] bool IsHeadTempFile(std::string_view content);

/// Appends a sample of the room's climate to the log: the time in s since 1970, the temperature in °C and the
/// humidity in %.
void AppendEnvLog(std::int64_t time, int temperature, int humidity);
/// Returns all days from the first to the last that has a sample, also the days without samples in between.
/// The last day can be tomorrow, if the clock was set back after a sample. Samples of later days are left
/// out, because the clock was wrong when they were taken. Waits for no file.
[[nodiscard]] Snapshot<ClimateDay> ReadEnvLog();

/// Enters the heads' temperatures and set points (model/words/head_state.h) into the log for the present
/// minute.
void AppendHeadTemp();
/// Returns the samples of the 1440 minutes of a day. A minute that is not in the log has zeros. Returns
/// nothing when "headtemp.dat" is missing or has a wrong size. `dayOffset` 0 is the last day of ReadEnvLog,
/// so that both logs can be shown for the same day. When ReadEnvLog has no days, 0 is today. -1 is the day
/// before, and so on.
[[nodiscard]] std::vector<HeadTempSample> ReadHeadTemp(int dayOffset);
