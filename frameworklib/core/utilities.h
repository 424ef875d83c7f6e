#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

/// The lines of a text file. The constructor reads the whole file, and leaves `lines` empty when the file
/// can't be read. A text behind the last line break does not count as a line. So a line that is still being
/// written into a log is left out.
class TWFtextFile {
 public:
  explicit TWFtextFile(std::string_view path);

  std::vector<std::string> lines;

  /// Drops the lines and frees their memory.
  void Free() { lines = std::vector<std::string>(); }
  /// Returns the pieces of a line that lie between delimiters. Several delimiters in a row count as one.
  /// Returns nothing for a line that does not exist.
  [[nodiscard]] std::vector<std::string> SplitLine(int index, std::string_view delimiters) const;
};

/// Draws pseudo-random numbers. All objects share one sequence, and any thread may draw. The numbers are not
/// fit for secrets. Nothing in the program uses this class.
class TWFrandom {
 public:
  /// Goes on with the shared sequence where it stands.
  TWFrandom() = default;
  /// Begins the shared sequence anew, with numbers that depend only on the seed.
  explicit TWFrandom(int seed);
  /// Returns the next number, from 0 to 2,147,483,647.
  int Next();
};

/// The parts of a time that TIME_Format can write. Several flags together give their parts in this order.
enum TIME_Flags : int {
  timeDate = 1,             ///< "%d/%m/%y "
  timeDateLongYear = 0x20,  ///< "%d/%m/%Y "
  timeOfDay = 2,            ///< "%H:%M:%S"
  timeMillis = 4,           ///< ".%03d"
  timeFileDate = 0x10,      ///< "%y%m%d"
  timeHourMinute = 0x40,    ///< "%H:%M"
  /// A duration, as "days:hours:minutes:seconds". The days are left out when there are none. With this flag
  /// all other flags are ignored.
  timeDuration = 8,
};
/// Returns a time as text. `flags` are those of TIME_Flags. `seconds` count from 1970-01-01 UTC, or are the
/// length of a duration. The text is in local time, or in UTC if `utc` asks for it. On the panel computer it
/// is always in UTC, because there the operator sets the clock to his local time as if that were UTC.
[[nodiscard]] std::string TIME_Format(int flags, std::int64_t seconds, unsigned milliseconds = 0,
                                      bool utc = false);

/// Returns the CRC-32 of the bytes, as zlib computes it.
[[nodiscard]] std::uint32_t CRC32_Compute(std::string_view bytes);
