#pragma once

#include <boost/date_time/posix_time/posix_time_types.hpp>
#include <cstdint>
#include <ctime>
#include <string>
#include <string_view>

/// Points in time (ptime), and their conversions to and from numbers and text. A ptime is a date with a time
/// of day. It does not know its time zone, and can also be not-a-date-time or infinite. The epoch, from which
/// numbers count, is 1970-01-01 00:00:00. A function that needs the date of an infinite ptime throws
/// std::out_of_range. Any thread may call.
namespace tw::utils {

using boost::posix_time::ptime;

/// Returns the time with these fields. The date must exist and lie in the years 1400 to 9999, otherwise the
/// result is not-a-date-time. The time of day is not checked, so hour 25 lies in the next day.
[[nodiscard]] ptime make_ptime(std::uint16_t year, std::uint16_t month, std::uint16_t day, std::uint16_t hour,
                               std::uint16_t minute, std::uint16_t second, std::uint16_t millisecond);
/// Returns false for not-a-date-time, and true for all other values, infinite ones included.
[[nodiscard]] bool is_valid_time(const ptime& time);
/// Returns the milliseconds since the last full second, 0 to 999. Returns 0 for not-a-date-time and infinite
/// values.
[[nodiscard]] int milliseconds_of(const ptime& time);
/// Returns the last full second that is not later than `time`. Not-a-date-time stays as it is.
[[nodiscard]] ptime truncate_to_seconds(const ptime& time);

/// Returns the milliseconds from the epoch to `time`. Throws tw::Exception when `time` is not later than the
/// epoch, is infinite or is not-a-date-time.
[[nodiscard]] std::uint64_t ptime_to_epoch_milliseconds(const ptime& time);
/// Returns the time that lies the given number of milliseconds after the epoch, or not-a-date-time when that
/// is beyond the year 9999.
[[nodiscard]] ptime epoch_milliseconds_to_ptime(std::uint64_t milliseconds);
/// Returns the full seconds from the epoch to `time`. Returns 0 for not-a-date-time and for times before the
/// epoch.
[[nodiscard]] std::int64_t ptime_to_time_t(const ptime& time);

/// Returns the time as text: "20240229080706" for 2024-02-29 08:07:06. Milliseconds other than 0 follow
/// behind a point. They are a count and no decimal fraction, so 42 milliseconds give "20240229080706.42", and
/// parse_timestamp() reads them in the same way. Returns an empty text for not-a-date-time.
[[nodiscard]] std::string format_timestamp(const ptime& time);
/// Returns the time that stands in a text written by format_timestamp(). A field that is not a number counts
/// as 0, and so do milliseconds that do not stand behind a point. Returns not-a-date-time when the text is
/// shorter or longer than format_timestamp() writes, or when its date does not exist.
[[nodiscard]] ptime parse_timestamp(std::string_view text);

/// Takes `time` for local time and returns the same moment in UTC. The zone's offset is that of the given
/// moment, so daylight saving time is taken into account. Not-a-date-time and infinite values stay as they
/// are.
[[nodiscard]] ptime local_to_utc(const ptime& time);
/// Takes `time` for UTC and returns the same moment in local time. Throws std::out_of_range when `time` lies
/// before the epoch.
[[nodiscard]] ptime utc_to_local(const ptime& time);
/// Returns the current local time.
[[nodiscard]] ptime local_time();

/// The number of the only clock that get_time() can read.
inline constexpr int clock_utc = 1;
/// Writes the current UTC time, counted from the epoch, into `time` and returns `clock_utc`. When `clock` is
/// any other number, `time` stays as it is and the result is 0.
int get_time(std::timespec& time, int clock);
/// These functions return the UTC time that will be reached after the given wait. In the result of
/// time_after_milliseconds() `tv_nsec` can amount to more than a second, so whoever uses the result has to
/// add both fields.
[[nodiscard]] std::timespec time_after_milliseconds(std::uint64_t milliseconds);
[[nodiscard]] std::timespec time_after_seconds(std::uint64_t seconds);

/// A length of time in seconds and microseconds.
struct Timeval {
  std::int32_t tv_sec = 0;
  std::int32_t tv_usec = 0;
};
[[nodiscard]] Timeval milliseconds_to_timeval(std::uint32_t milliseconds);

}  // namespace tw::utils
