#include "model/records/climate_log.h"

#include <algorithm>
#include <map>

#include "frameworklib/core/data_files.h"
#include "model/records/data_file.h"
#include "model/records/record_fields.h"
#include "model/records/record_reader.h"
#include "model/words/head_state.h"
#include "platform/clock.h"
#include "platform/files/files.h"
#include "platform/number.h"

namespace {

constexpr std::int64_t secondsPerDay = 86400, secondsPerQuarter = 900;
constexpr int minutesPerDay = 1440;

// The climate of the room

constexpr std::size_t envRecordSize = 8;  ///< bytes

/// A record of "envlog.dat".
struct EnvRecord {
  std::uint32_t time = 0;  ///< s since 1970
  ClimateDay::Sample sample;
};

/// Reads or writes the fields of a record in their order. `fields` is a FieldReader or a FieldWriter.
void EnvFields(auto&& fields, auto& record) {
  fields.Number(record.time);
  fields.Number(record.sample.temperature);
  fields.Number(record.sample.humidity);
}

plat::Guarded<Snapshot<ClimateDay>> climateDays;  ///< what ReadEnvLog returns
bool loaded = false;  ///< LoadClimateLog was called; used only under LockDataFiles

/// A quarter of an hour in the local calendar.
struct LocalQuarter {
  std::int32_t day;     ///< the number of the day since 1970
  std::size_t quarter;  ///< 0 to 95
};

/// Returns the quarter of an hour to which `time` belongs, which is in s since 1970.
LocalQuarter LocalQuarterOf(std::int64_t time) {
  const plat::Calendar local = plat::calendar(time, plat::Zone::local);
  const std::int64_t intoDay = local.hour * 3600 + local.minute * 60 + local.second;
  // The local date is counted as if it were a date in UTC, because in UTC each day has the same length.
  return {static_cast<std::int32_t>((plat::seconds_of(local, plat::Zone::utc) - intoDay) / secondsPerDay),
          static_cast<std::size_t>(intoDay / secondsPerQuarter)};
}

/// Returns the number of tomorrow's day. A sample can rightly be of tomorrow, when the clock was set back by
/// some hours afterwards. Samples of later days were taken while the clock was wrong.
std::int32_t LastPossibleDay() {
  return LocalQuarterOf(plat::now().seconds).day + 1;
}

/// Reads "envlog.dat", and makes from its samples the list of days that ReadEnvLog returns.
void ReadClimateDays() {
  const std::int32_t lastDay = LastPossibleDay();
  // The days are sorted, because a clock that was set back leaves the samples of the file out of order.
  std::map<std::int32_t, ClimateDay> sampled;
  RecordReader file(envLogFile, envRecordSize);
  for (std::size_t i = 0; i < file.Count(); ++i) {
    EnvRecord record;
    EnvFields(FieldReader(file.Read(i)), record);
    if (record.time == 0) continue;  // the disk could not read this record
    const LocalQuarter at = LocalQuarterOf(record.time);
    if (at.day > lastDay) continue;  // this time is wrong, see LastPossibleDay
    sampled[at.day].quarters[at.quarter] = record.sample;
  }

  std::vector<Snapshot<ClimateDay>::Record> days;
  for (const auto& [number, day] : sampled) {
    // The days without samples get entries too, so that a day's place in the list follows from its number.
    while (!days.empty() && days.back()->day + 1 < number) {
      days.push_back(std::make_shared<const ClimateDay>(ClimateDay{days.back()->day + 1}));
    }
    days.push_back(std::make_shared<const ClimateDay>(ClimateDay{number, day.quarters}));
  }
  climateDays.set(Snapshot<ClimateDay>(days));
}

/// Enters the sample of a record into the list of days. To be called when the file has just got the record.
void EnterSample(const EnvRecord& record) {
  const LocalQuarter at = LocalQuarterOf(record.time);
  Snapshot<ClimateDay> days = climateDays.get();
  // A sample of a day in the list, or of the day after its last, can simply be entered. For any other sample
  // the list is made anew from the file. This is also done when the list reaches too far into the future,
  // because the clock was wrong and has been set back.
  const bool isToBeReadAnew = days.empty() || at.day < days[0].day || at.day > days.back().day + 1 ||
                              days.back().day > LastPossibleDay();
  if (isToBeReadAnew) return ReadClimateDays();

  const auto index = static_cast<std::size_t>(at.day - days[0].day);
  ClimateDay day = index < days.size() ? days[index] : ClimateDay{at.day};
  day.quarters[at.quarter] = record.sample;
  days.Put(index, std::make_shared<const ClimateDay>(day));
  climateDays.set(std::move(days));
}

// The temperatures of the heads. Their file is a ring, which has a place for each minute of 31 days. The
// minutes are counted since 1970, and the place of a minute is its number modulo the length of the ring. So a
// new record takes the place of the one from 31 days before.

/// The size of a record in bytes, and the length of the ring. The last four bytes of a record are the mark by
/// which the program knows its own records.
constexpr std::size_t tempRecordSize = 40, ringMinutes = 31 * minutesPerDay;

/// A record of "headtemp.dat".
struct TempRecord {
  std::uint32_t minute = 0;  ///< the number of the minute since 1970
  HeadTempSample sample{};
};

/// Reads or writes the fields of a record in their order. `fields` is a FieldReader or a FieldWriter.
void TempFields(auto&& fields, auto& record) {
  fields.Number(record.minute);
  for (auto& value : record.sample) fields.Number(value);
}

/// Returns true when the file has the size of the ring, and each place holds a record of this program or is
/// still blank.
bool IsOurRing(RecordReader file) {
  if (file.Count() != ringMinutes || file.IsTorn()) return false;
  for (std::size_t i = 0; i < file.Count(); ++i) {
    if (!IsMarked(file.Read(i)) && !IsBlank(file.Read(i))) return false;
  }
  return true;
}

/// Returns the average of a value over all heads of a column, or 0 for a column without heads. `value`
/// returns the value of the head in a row, in 1/100 °C.
std::int16_t ColumnAverage(int column, const auto& value) {
  double sum = 0;
  int count = 0;
  for (int row = 0; row < headRowLimit; ++row) {
    if (!HeadPositionInUse[column][row]) continue;
    sum += value(row);
    ++count;
  }
  return count == 0 ? 0 : plat::clamp_to_integer<std::int16_t>(std::round(sum / count));
}

/// Returns what the log gets of the heads now: first the average temperature of each column of heads, then
/// the average set point of each column.
HeadTempSample SampleHeads() {
  HeadTempSample sample{};
  for (int column = 0; column < inkChannelLimit; ++column) {
    sample[column] = ColumnAverage(column, [&](int row) { return HeadLinkTemperature[column][row].load(); });
    sample[inkChannelLimit + column] =
        ColumnAverage(column, [&](int row) { return HeadSetPoint[column][row].load(); });
  }
  return sample;
}

/// Loads both logs if nobody has done so yet. A "headtemp.dat" of another program must not be written into.
/// LoadClimateLog renames such a file, so this function has to be called before a write to "headtemp.dat".
void LoadOnce() {
  const auto lock = LockDataFiles();
  if (!loaded) LoadClimateLog();
}

}  // namespace

void LoadClimateLog() {
  const auto lock = LockDataFiles();
  ReadClimateDays();
  LoadDataFile(headTempFile, [] { return IsOurRing({headTempFile, tempRecordSize}); });
  loaded = true;
}

bool IsHeadTempFile(std::string_view content) {
  return IsOurRing(RecordReader::Of(content, tempRecordSize));
}

void AppendEnvLog(std::int64_t time, int temperature, int humidity) {
  const EnvRecord record{
      static_cast<std::uint32_t>(time),
      {plat::clamp_to_integer<std::uint8_t>(temperature), plat::clamp_to_integer<std::uint8_t>(humidity)}};
  FieldWriter fields(envRecordSize);  // a record of this log is too short for recordMark
  EnvFields(fields, record);
  LoadOnce();  // the list of days then has the earlier samples, and EnterSample adds this one
  // If the disk refuses the record, SaveRecords tries again later. The list gets the sample when the file has
  // it.
  SaveRecords(envLogFile, envRecordSize, [record, bytes = std::string(fields.Bytes())] {
    if (!plat::append_record(envLogFile, bytes)) return false;
    EnterSample(record);
    return true;
  });
}

Snapshot<ClimateDay> ReadEnvLog() {
  return climateDays.get();
}

void AppendHeadTemp() {
  const TempRecord record{static_cast<std::uint32_t>(plat::now().seconds / 60), SampleHeads()};
  FieldWriter fields(tempRecordSize);
  TempFields(fields, record);
  LoadOnce();  // this renames a file of another program before anything is written into it
  SaveRecords(headTempFile, tempRecordSize,
              [minute = record.minute, bytes = std::string(fields.MarkedBytes())] {
                // The first write makes the ring, with all places blank.
                const bool hasRing =
                    plat::file_exists(headTempFile) ||
                    plat::replace_file(headTempFile, std::string(ringMinutes * tempRecordSize, '\0'));
                return hasRing && plat::write_record(headTempFile, minute % ringMinutes, bytes);
              });
}

std::vector<HeadTempSample> ReadHeadTemp(int dayOffset) {
  RecordReader ring(headTempFile, tempRecordSize);
  if (ring.Count() != ringMinutes) return {};
  const Snapshot<ClimateDay> days = ReadEnvLog();
  // LocalQuarterOf numbers the local dates as if they were dates in UTC. So a conversion by UTC turns the
  // number back into the local date. `hour` holds this date, and the loop below sets its hour.
  const std::int64_t newest = days.empty() ? LocalQuarterOf(plat::now().seconds).day : days.back().day;
  plat::Calendar hour = plat::calendar((newest + dayOffset) * secondsPerDay, plat::Zone::utc);

  // Each hour's beginning is found from the local time, because the clocks may be put forward or back on this
  // day.
  std::vector<HeadTempSample> samples;
  for (hour.hour = 0; hour.hour < 24; ++hour.hour) {
    const auto first = static_cast<std::uint32_t>(plat::seconds_of(hour, plat::Zone::local) / 60);
    for (std::uint32_t step = 0; step < 60; ++step) {
      const std::uint32_t minute = first + step;
      TempRecord record;
      TempFields(FieldReader(ring.Read(minute % ringMinutes)), record);
      // The minute's place may still hold a record of an earlier month.
      samples.push_back(record.minute == minute ? record.sample : HeadTempSample{});
    }
  }
  return samples;
}
