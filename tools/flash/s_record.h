#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string_view>
#include <vector>

/// One line of a Motorola S-record file.
struct SRecord {
  char type = '0';
  std::uint8_t count = 0;           ///< of the address, the data and the checksum
  std::vector<std::uint8_t> bytes;  ///< address and data

  /// None for a line (without its end) that is no whole record. The checksum has to be there, and is not
  /// tested: the program does that before it starts the tool.
  [[nodiscard]] static std::optional<SRecord> Parse(std::string_view line);
  /// Takes two hexadecimal digits off the front of `text`.
  [[nodiscard]] static std::optional<std::uint8_t> TakeByte(std::string_view& text);

  [[nodiscard]] bool IsLast() const { return type >= '7'; }
  /// With CR LF.
  [[nodiscard]] std::size_t LineLength() const { return 2u * count + 6; }
};
