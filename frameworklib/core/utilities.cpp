#include "frameworklib/core/utilities.h"

#include <fmt/format.h>
#include <zlib.h>

#include <array>
#include <cstddef>

#include "corelib/utils.h"
#include "frameworklib/core/system.h"
#include "frameworklib/core/write_filter.h"
#include "platform/clock.h"
#include "platform/files/files.h"
#include "platform/text.h"
#include "platform/threads/shared.h"

TWFtextFile::TWFtextFile(std::string_view path) {
  const std::string content = plat::read_file(path).value_or("");
  // Only what ends with a line break counts as a line, so the rest is cut off.
  lines = plat::text_lines(std::string_view(content).substr(0, content.rfind('\n') + 1));
}

std::vector<std::string> TWFtextFile::SplitLine(int index, std::string_view delimiters) const {
  if (index < 0 || static_cast<std::size_t>(index) >= lines.size()) return {};
  tw::utils::StringVector pieces;
  tw::utils::split(lines[static_cast<std::size_t>(index)], pieces, delimiters);
  return {pieces.begin(), pieces.end()};
}

namespace {

/// An additive random generator. Each number is the sum of two earlier ones, those 31 and 3 places before it.
class Sequence {
 public:
  explicit Sequence(std::uint32_t seed) {
    for (std::uint32_t& word : words_) {
      word = seed;
      seed = seed * 1103515245 + 12345;
    }
    // The words still follow from the seed by a simple rule. So the numbers of the first ten rounds through
    // the 31 words are dropped.
    for (int i = 0; i < 310; ++i) next();
  }

  int next() {
    const std::uint32_t sum = words_[front_] += words_[rear_];
    front_ = (front_ + 1) % words_.size();
    rear_ = (rear_ + 1) % words_.size();
    return static_cast<int>(sum >> 1);  // 31 bits are left, so the result is never negative
  }

 private:
  std::array<std::uint32_t, 31> words_{};  ///< the last 31 numbers
  std::size_t front_ = 3;                  ///< place of the oldest number, which the next one replaces
  std::size_t rear_ = 0;                   ///< place of the number that comes 3 before the next one
};

/// Returns the sequence that all TWFrandom objects share.
plat::Guarded<Sequence>& SharedSequence() {
  static plat::Guarded<Sequence> sequence(Sequence(1));
  return sequence;
}

}  // namespace

TWFrandom::TWFrandom(int seed) {
  SharedSequence().set(Sequence(static_cast<std::uint32_t>(seed)));
}

int TWFrandom::Next() {
  return SharedSequence().with([](Sequence& sequence) { return sequence.next(); });
}

namespace {

/// Returns a duration as "hours:minutes:seconds", with the days in front when there is at least one.
std::string DurationText(std::int64_t seconds) {
  const std::string sign = seconds < 0 ? "-" : "";
  // The sign is taken off in unsigned numbers, where even the lowest value has a positive counterpart.
  const auto length =
      seconds < 0 ? 0 - static_cast<std::uint64_t>(seconds) : static_cast<std::uint64_t>(seconds);
  const auto days = static_cast<unsigned long long>(length / 86'400);
  const int hour = static_cast<int>(length / 3600 % 24);
  const int minute = static_cast<int>(length / 60 % 60);
  const int second = static_cast<int>(length % 60);
  if (days == 0) return sign + SYS_FormatString("%d:%02d:%02d", hour, minute, second);
  return sign + SYS_FormatString("%llu:%02d:%02d:%02d", days, hour, minute, second);
}

}  // namespace

std::string TIME_Format(int flags, std::int64_t seconds, unsigned milliseconds, bool utc) {
  if (flags & timeDuration) return DurationText(seconds);

  // A time outside the years 0 to 9999 counts as no time, like 0.
  constexpr std::int64_t first = -62'167'219'200;  // 0000-01-01 00:00:00 UTC
  constexpr std::int64_t last = 253'402'300'799;   // 9999-12-31 23:59:59 UTC
  if (seconds < first || seconds > last) seconds = 0;

  // WriteFilter_EmbeddedEdition returns true on the panel computer. The operator sets the clock there to his
  // local time as if that were UTC.
  const bool inUtc = utc || WriteFilter_EmbeddedEdition();
  const plat::Calendar at = plat::calendar(seconds, inUtc ? plat::Zone::utc : plat::Zone::local);
  std::string text;
  // The time 0 counts as no time, so a date with slashes is written as zeros then. A real date has a blank
  // behind it, which separates it from a time of day.
  if (flags & timeDate) {
    text += seconds == 0 ? "00/00/00" : fmt::format("{:02}/{:02}/{:02} ", at.day, at.month, at.year % 100);
  }
  if (flags & timeDateLongYear) {
    text += seconds == 0 ? "00/00/0000" : fmt::format("{:02}/{:02}/{:04} ", at.day, at.month, at.year);
  }
  if (flags & timeOfDay) text += fmt::format("{:02}:{:02}:{:02}", at.hour, at.minute, at.second);
  if (flags & timeMillis) text += fmt::format(".{:03}", milliseconds);
  if (flags & timeFileDate) text += fmt::format("{:02}{:02}{:02}", at.year % 100, at.month, at.day);
  if (flags & timeHourMinute) text += fmt::format("{:02}:{:02}", at.hour, at.minute);
  return text;
}

std::uint32_t CRC32_Compute(std::string_view bytes) {
  return static_cast<std::uint32_t>(
      crc32_z(0, reinterpret_cast<const unsigned char*>(bytes.data()), bytes.size()));
}
