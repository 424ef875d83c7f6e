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

// The room.

constexpr std::size_t envRecordSize = 8;

struct EnvRecord {
  std::uint32_t time = 0;
  ClimateDay::Sample sample;
};

void EnvFields(auto&& fields, auto& record) {
  fields.Number(record.time);
  fields.Number(record.sample.temperature);
  fields.Number(record.sample.humidity);
}

plat::Guarded<Snapshot<ClimateDay>> climateDays;
bool loaded = false;  ///< under LockDataFiles

struct LocalQuarter {
  std::int32_t day;
  std::size_t quarter;
};

LocalQuarter LocalQuarterOf(std::int64_t time) {
  const plat::Calendar local = plat::calendar(time, plat::Zone::local);
  const std::int64_t intoDay = local.hour * 3600 + local.minute * 60 + local.second;
  return {static_cast<std::int32_t>((plat::seconds_of(local, plat::Zone::utc) - intoDay) / secondsPerDay),
          static_cast<std::size_t>(intoDay / secondsPerQuarter)};
}

/// Tomorrow, as the clock may be set back by some hours. Samples of later days were taken while it was wrong.
std::int32_t LastPossibleDay() {
  return LocalQuarterOf(plat::now().seconds).day + 1;
}

void ReadClimateDays() {
  const std::int32_t lastDay = LastPossibleDay();
  // A clock that was set back leaves samples out of order.
  std::map<std::int32_t, ClimateDay> sampled;
  RecordReader file(envLogFile, envRecordSize);
  for (std::size_t i = 0; i < file.Count(); ++i) {
    EnvRecord record;
    EnvFields(FieldReader(file.Read(i)), record);
    if (record.time == 0) continue;
    const LocalQuarter at = LocalQuarterOf(record.time);
    if (at.day > lastDay) continue;
    sampled[at.day].quarters[at.quarter] = record.sample;
  }

  std::vector<Snapshot<ClimateDay>::Record> days;
  for (const auto& [number, day] : sampled) {
    while (!days.empty() && days.back()->day + 1 < number) {
      days.push_back(std::make_shared<const ClimateDay>(ClimateDay{days.back()->day + 1}));
    }
    days.push_back(std::make_shared<const ClimateDay>(ClimateDay{number, day.quarters}));
  }
  climateDays.set(Snapshot<ClimateDay>(days));
}

/// For a record that the file has just got.
void EnterSample(const EnvRecord& record) {
  const LocalQuarter at = LocalQuarterOf(record.time);
  Snapshot<ClimateDay> days = climateDays.get();
  if (days.empty() || at.day < days[0].day || at.day > days.back().day + 1 ||
      days.back().day > LastPossibleDay()) {
    return ReadClimateDays();
  }

  const auto index = static_cast<std::size_t>(at.day - days[0].day);
  ClimateDay day = index < days.size() ? days[index] : ClimateDay{at.day};
  day.quarters[at.quarter] = record.sample;
  days.Put(index, std::make_shared<const ClimateDay>(day));
  climateDays.set(std::move(days));
}

// The heads. A minute's place in the ring follows from its number.

constexpr std::size_t tempRecordSize = 40, ringMinutes = 31 * minutesPerDay;

struct TempRecord {
  std::uint32_t minute = 0;  ///< since 1970
  HeadTempSample sample{};
};

void TempFields(auto&& fields, auto& record) {
  fields.Number(record.minute);
  for (auto& value : record.sample) fields.Number(value);
}

bool IsOurRing(RecordReader file) {
  if (file.Count() != ringMinutes || file.IsTorn()) return false;
  for (std::size_t i = 0; i < file.Count(); ++i) {
    if (!IsMarked(file.Read(i)) && !IsBlank(file.Read(i))) return false;
  }
  return true;
}

/// Over the heads that the column has; `value` gives 1/100 °C for a row.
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

HeadTempSample SampleHeads() {
  HeadTempSample sample{};
  for (int column = 0; column < inkChannelLimit; ++column) {
    sample[column] = ColumnAverage(column, [&](int row) { return HeadLinkTemperature[column][row].load(); });
    sample[inkChannelLimit + column] =
        ColumnAverage(column, [&](int row) { return HeadSetPoint[column][row].load(); });
  }
  return sample;
}

/// Before the first write, so that no file is written into that was not looked at.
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
  FieldWriter fields(envRecordSize);
  EnvFields(fields, record);
  LoadOnce();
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
  LoadOnce();
  SaveRecords(headTempFile, tempRecordSize,
              [minute = record.minute, bytes = std::string(fields.MarkedBytes())] {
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
  const std::int64_t newest = days.empty() ? LocalQuarterOf(plat::now().seconds).day : days.back().day;
  plat::Calendar hour = plat::calendar((newest + dayOffset) * secondsPerDay, plat::Zone::utc);

  // Hour by hour, as the clocks may change on this day.
  std::vector<HeadTempSample> samples;
  for (hour.hour = 0; hour.hour < 24; ++hour.hour) {
    const auto first = static_cast<std::uint32_t>(plat::seconds_of(hour, plat::Zone::local) / 60);
    for (std::uint32_t step = 0; step < 60; ++step) {
      const std::uint32_t minute = first + step;
      TempRecord record;
      TempFields(FieldReader(ring.Read(minute % ringMinutes)), record);
      samples.push_back(record.minute == minute ? record.sample : HeadTempSample{});
    }
  }
  return samples;
}
