#include "corelib/times.h"

#include <fmt/format.h>

#include <boost/date_time/c_local_time_adjustor.hpp>
#include <stdexcept>

#include "corelib/exception.h"
#include "corelib/numbers.h"
#include "platform/clock.h"
#include "platform/host.h"

namespace tw::utils {

namespace gregorian = boost::gregorian;
namespace posix = boost::posix_time;

namespace {

/// Returns 1970-01-01 00:00:00.
ptime epoch() {
  return ptime(gregorian::date(1970, 1, 1));
}

/// Returns the date and the time of day in the form that platform/clock.h works with. The weekday is not set,
/// and the fraction of the second is left out.
plat::Calendar fields_of(const ptime& time) {
  const auto date = time.date().year_month_day();
  const auto of_day = time.time_of_day();
  return {date.year,
          date.month,
          date.day,
          static_cast<int>(of_day.hours()),
          static_cast<int>(of_day.minutes()),
          static_cast<int>(of_day.seconds())};
}

/// Returns the part of the time that is less than a second.
posix::time_duration fraction_of(const ptime& time) {
  return posix::microseconds(time.time_of_day().total_microseconds() % 1'000'000);
}

}  // namespace

ptime make_ptime(std::uint16_t year, std::uint16_t month, std::uint16_t day, std::uint16_t hour,
                 std::uint16_t minute, std::uint16_t second, std::uint16_t millisecond) {
  try {
    // gregorian::date throws when the date does not exist, or lies outside of the years 1400 to 9999.
    const ptime midnight(gregorian::date(year, month, day));
    return midnight + posix::time_duration(hour, minute, second) + posix::milliseconds(millisecond);
  } catch (const std::out_of_range&) {
    return posix::not_a_date_time;
  }
}

bool is_valid_time(const ptime& time) {
  return !time.is_not_a_date_time();
}

int milliseconds_of(const ptime& time) {
  return time.is_special() ? 0 : static_cast<int>(fraction_of(time).total_milliseconds());
}

ptime truncate_to_seconds(const ptime& time) {
  if (!is_valid_time(time)) return time;
  return epoch() + posix::seconds(plat::seconds_of(fields_of(time), plat::Zone::utc));
}

std::uint64_t ptime_to_epoch_milliseconds(const ptime& time) {
  if (time.is_special() || time <= epoch()) throw Exception("time must be greater than epoch");
  return static_cast<std::uint64_t>((time - epoch()).total_milliseconds());
}

ptime epoch_milliseconds_to_ptime(std::uint64_t milliseconds) {
  if (milliseconds > ptime_to_epoch_milliseconds(ptime(posix::max_date_time))) return posix::not_a_date_time;
  return epoch() + posix::milliseconds(static_cast<std::int64_t>(milliseconds));
}

std::int64_t ptime_to_time_t(const ptime& time) {
  if (!is_valid_time(time) || time.date().year() < 1970) return 0;
  return (time - epoch()).total_seconds();
}

std::string format_timestamp(const ptime& time) {
  if (!is_valid_time(time)) return {};
  const plat::Calendar at = fields_of(time);
  std::string text =
      fmt::format("{:04}{:02}{:02}{:02}{:02}{:02}", at.year, at.month, at.day, at.hour, at.minute, at.second);
  if (const int milliseconds = milliseconds_of(time)) text += fmt::format(".{}", milliseconds);
  return text;
}

ptime parse_timestamp(std::string_view text) {
  // The position of the point that can follow the 14 digits of date and time. Behind the point stand up to
  // three digits of milliseconds.
  constexpr std::size_t point = 14;
  if (text.size() < point || text.size() > point + 4) return posix::not_a_date_time;
  const auto field = [&](std::size_t begin, std::size_t length) {
    return static_cast<std::uint16_t>(to_uint32(text.substr(begin, length)));
  };
  const std::uint16_t milliseconds = text.substr(point).starts_with('.') ? field(point + 1, 3) : 0;
  return make_ptime(field(0, 4), field(4, 2), field(6, 2), field(8, 2), field(10, 2), field(12, 2),
                    milliseconds);
}

ptime local_to_utc(const ptime& time) {
  if (time.is_special()) return time;
  return epoch() + posix::seconds(plat::seconds_of(fields_of(time), plat::Zone::local)) + fraction_of(time);
}

ptime utc_to_local(const ptime& time) {
  return time.is_special() ? time : boost::date_time::c_local_adjustor<ptime>::utc_to_local(time);
}

ptime local_time() {
  return utc_to_local(epoch() + posix::microseconds(plat::now_microseconds()));
}

int get_time(std::timespec& time, int clock) {
  if (clock != clock_utc) return 0;
  const std::int64_t microseconds = plat::now_microseconds();
  time.tv_sec = microseconds / 1'000'000;
  time.tv_nsec = microseconds % 1'000'000 * 1000;
  return clock_utc;
}

std::timespec time_after_milliseconds(std::uint64_t milliseconds) {
  std::timespec time = time_after_seconds(milliseconds / 1000);
  time.tv_nsec += static_cast<long>(milliseconds % 1000) * 1'000'000;
  return time;
}

std::timespec time_after_seconds(std::uint64_t seconds) {
  std::timespec time{};
  get_time(time, clock_utc);
  time.tv_sec = static_cast<std::time_t>(static_cast<std::uint64_t>(time.tv_sec) + seconds);
  return time;
}

Timeval milliseconds_to_timeval(std::uint32_t milliseconds) {
  return {static_cast<std::int32_t>(milliseconds / 1000),
          static_cast<std::int32_t>(milliseconds % 1000 * 1000)};
}

}  // namespace tw::utils
