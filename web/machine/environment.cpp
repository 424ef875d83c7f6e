#include "web/machine/environment.h"

#include "model/records/climate_log.h"
#include "model/words/head_state.h"
#include "model/words/ink_channels.h"
#include "platform/files/files.h"

namespace {

/// Names one of the two values that a sample of the climate has: its temperature or its humidity.
using Value = std::uint8_t ClimateDay::Sample::*;
constexpr Value temperature = &ClimateDay::Sample::temperature, humidity = &ClimateDay::Sample::humidity;

/// Returns the midnight (UTC) at which the date of this day begins, in seconds since 1970.
std::int64_t Midnight(const ClimateDay& day) {
  return std::int64_t{day.day} * 24 * 3600;
}

/// Returns the day's average temperature or humidity. `value` tells which of the two. Quarters of an hour
/// without a sample don't count, and a day without any sample has the average 0.
int Average(const ClimateDay& day, Value value) {
  int sum = 0, count = 0;
  for (const ClimateDay::Sample& sample : day.quarters) {
    sum += sample.*value;
    // A value of 0 means that this quarter of an hour has no sample.
    count += sample.*value != 0;
  }
  return count > 0 ? sum / count : 0;
}

}  // namespace

TWFhttpResult TWF_HTTP_BINARY_Environment_Data::Handle(const TWFhttpRequest& /*request*/) {
  SetContentType("application/octet-stream");
  SetContent(plat::read_file(envLogFile).value_or(""));
  return TWFhttpResult::done;
}

TWFhttpResult TWF_HTTP_XJ_Environment_Info::Handle(const TWFhttpRequest& request) {
  const Snapshot<ClimateDay> days = ReadEnvLog();
  const int last = static_cast<int>(days.size()) - 1, index = request.GetInt("index", last);
  if (index < 0 || index > last) return TWFhttpResult::failed;
  // ReadHeadTemp counts from the last day: 0 is the last day itself, and -1 the day before. Without the
  // log of the heads' temperatures it returns nothing, and the whole request fails.
  const std::vector<HeadTempSample> minutes = ReadHeadTemp(index - last);
  if (minutes.empty()) return TWFhttpResult::failed;

  SetContentTypeByPath(request);
  BeginObject("EnvironmentInfo");
  WriteInt("days", last + 1);
  WriteInt("day_index", index);
  WriteUInt("first_day", Midnight(days[0]));
  WriteUInt("current_date", Midnight(days[index]));
  WriteUInt("last_day", Midnight(days[last]));

  const int columns = HeadTempColumns;
  WriteInt("num_colors", columns);
  BeginArray("colors");
  // HeadTempColumns is the number of columns of heads, times the number of colours that share a head. So it
  // can be above 8, the number of ink channels. The first 8 places of the array "colors" hold the colour
  // codes of the ink channels, and all others hold 0.
  for (int column = 0; column < columns; ++column)
    WriteInt("c", column < inkChannelLimit ? InkChannelColour[column].load() : 0);
  EndNode();
  BeginArray("headtemp");
  // A minute has 16 values in 1/100 °C, however many columns were counted above: the temperatures of 8
  // columns of heads, and then their set points.
  for (const HeadTempSample& minute : minutes) {
    for (const std::int16_t value : minute) WriteInt("t", value);
  }
  EndNode();

  const auto writeQuarters = [&](const char* array, const char* member, Value value) {
    BeginArray(array);
    for (const ClimateDay::Sample& sample : days[index].quarters) WriteInt(member, sample.*value);
    EndNode();
  };
  const auto writeAverages = [&](const char* array, const char* member, Value value) {
    constexpr int mostDays = 500;
    BeginArray(array);
    // The last day comes first.
    for (int day = last; day >= 0 && day > last - mostDays; --day)
      WriteInt(member, Average(days[day], value));
    EndNode();
  };
  writeQuarters("temperature", "t", temperature);
  writeQuarters("humidity", "h", humidity);
  // Only a request without arguments gets the averages.
  if (request.path.find('?') == std::string::npos) {
    writeAverages("average_t", "t", temperature);
    writeAverages("average_h", "h", humidity);
  }
  EndNode();
  return TWFhttpResult::done;
}
