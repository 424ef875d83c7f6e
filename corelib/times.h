#pragma once

#include <boost/date_time/posix_time/posix_time_types.hpp>
#include <cstdint>
#include <ctime>
#include <string>
#include <string_view>

/// Time points, which carry no zone, and their forms as numbers and text. The epoch is 1970-01-01 00:00:00.
/// What needs the date of an infinite time point throws the date library's std::out_of_range. Any thread may
/// call.
namespace tw::utils {

using boost::posix_time::ptime;

/// Not-a-date-time for a date that does not exist between the years 1400 and 9999. The time of day is not
/// checked: hour 25 lies in the next day.
[[nodiscard]] ptime make_ptime(std::uint16_t year, std::uint16_t month, std::uint16_t day, std::uint16_t hour,
                               std::uint16_t minute, std::uint16_t second, std::uint16_t millisecond);
/// False for not-a-date-time alone.
[[nodiscard]] bool is_valid_time(const ptime& time);
/// Within its second.
[[nodiscard]] int milliseconds_of(const ptime& time);
[[nodiscard]] ptime truncate_to_seconds(const ptime& time);

/// Throws tw::Exception for anything but an ordinary time point after the epoch.
[[nodiscard]] std::uint64_t ptime_to_epoch_milliseconds(const ptime& time);
/// Not-a-date-time beyond the year 9999.
[[nodiscard]] ptime epoch_milliseconds_to_ptime(std::uint64_t milliseconds);
/// 0 for not-a-date-time and before the epoch.
[[nodiscard]] std::int64_t ptime_to_time_t(const ptime& time);

/// "20240229080706", and with 42 milliseconds "20240229080706.42": a count, not a decimal fraction. Empty for
/// not-a-date-time.
[[nodiscard]] std::string format_timestamp(const ptime& time);
/// The other way. A field that is no number counts as 0.
[[nodiscard]] ptime parse_timestamp(std::string_view text);

/// By the offset that the local zone has at that time. Special values stay as they are.
[[nodiscard]] ptime local_to_utc(const ptime& time);
/// Throws std::out_of_range before the epoch.
[[nodiscard]] ptime utc_to_local(const ptime& time);
/// What the wall clock shows in the local zone.
[[nodiscard]] ptime local_time();

inline constexpr int clock_utc = 1;
/// Reads the wall clock and returns `clock_utc`. For any other clock it leaves `time` alone and returns 0.
int get_time(std::timespec& time, int clock);
/// The nanoseconds may amount to more than a second: readers add both fields.
[[nodiscard]] std::timespec time_after_milliseconds(std::uint64_t milliseconds);
[[nodiscard]] std::timespec time_after_seconds(std::uint64_t seconds);

struct Timeval {
  std::int32_t tv_sec = 0;
  std::int32_t tv_usec = 0;
};
[[nodiscard]] Timeval milliseconds_to_timeval(std::uint32_t milliseconds);

}  // namespace tw::utils
