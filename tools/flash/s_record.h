#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string_view>
#include <vector>

/// One line of a Motorola S-record file, a text file that holds a firmware.
struct SRecord {
  /// '0' for a header; '1', '2' and '3' for data with an address of 2, 3 and 4 bytes; '7', '8' and '9' for
  /// the end of the file.
  char type = '0';
  std::uint8_t count = 0;           ///< how many bytes the address, the data and the checksum have together
  std::vector<std::uint8_t> bytes;  ///< the address and the data, without the checksum

  /// Reads a line, which is given without its line end. Returns nothing when the line is no whole record. The
  /// checksum has to be there but is not tested, because the main program does that before it starts the
  /// flash tool.
  [[nodiscard]] static std::optional<SRecord> Parse(std::string_view line);
  /// Takes two hexadecimal digits off the front of `text`, and returns the byte that they stand for. Returns
  /// nothing, and takes nothing, when there are no two such digits.
  [[nodiscard]] static std::optional<std::uint8_t> TakeByte(std::string_view& text);

  /// Returns true for the types 7, 8 and 9, which end a file.
  [[nodiscard]] bool IsLast() const { return type >= '7'; }
  /// Returns the length of the record's line in characters, with a line end of two characters.
  [[nodiscard]] std::size_t LineLength() const { return 2u * count + 6; }
};
