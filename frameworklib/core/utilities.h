#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

/// A text file read whole and cut into lines; empty when it cannot be read. A text after the last line break
/// is no line.
class TWFtextFile {
 public:
  explicit TWFtextFile(std::string_view path);

  std::vector<std::string> lines;

  void Free() { lines = std::vector<std::string>(); }
  /// The pieces of a line between any of the delimiters; runs of them count as one.
  [[nodiscard]] std::vector<std::string> SplitLine(int index, std::string_view delimiters) const;
};

/// Pseudo-random numbers from one sequence that all objects share. Any thread may draw. Not for secrets.
class TWFrandom {
 public:
  TWFrandom() = default;
  explicit TWFrandom(int seed);
  /// 0 to 2,147,483,647.
  int Next();
};

/// Parts of a time text; combined they appear in this order.
enum TIME_Flags : int {
  timeDate = 1,             ///< "%d/%m/%y "
  timeDateLongYear = 0x20,  ///< "%d/%m/%Y "
  timeOfDay = 2,            ///< "%H:%M:%S"
  timeMillis = 4,           ///< ".%03d"
  timeFileDate = 0x10,      ///< "%y%m%d"
  timeHourMinute = 0x40,    ///< "%H:%M"
  timeDuration = 8,         ///< alone: days, hours, minutes, seconds
};
/// In local time, or in UTC when asked for and always on the panel computer.
[[nodiscard]] std::string TIME_Format(int flags, std::int64_t seconds, unsigned milliseconds = 0,
                                      bool utc = false);

/// The CRC-32 of zlib.
[[nodiscard]] std::uint32_t CRC32_Compute(std::string_view bytes);
