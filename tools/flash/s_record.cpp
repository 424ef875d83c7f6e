#include "tools/flash/s_record.h"

#include <charconv>

namespace {

/// The longest line that the tool takes for a record, in characters and without the line end.
constexpr std::size_t longestLine = 127;

}  // namespace

std::optional<std::uint8_t> SRecord::TakeByte(std::string_view& text) {
  if (text.size() < 2) return std::nullopt;
  std::uint8_t byte = 0;
  const char* const end = text.data() + 2;
  if (std::from_chars(text.data(), end, byte, 16).ptr != end) return std::nullopt;
  text.remove_prefix(2);
  return byte;
}

std::optional<SRecord> SRecord::Parse(std::string_view line) {
  if (line.size() < 2 || line.size() > longestLine) return std::nullopt;
  if (line[0] != 'S' || line[1] < '0' || line[1] > '9') return std::nullopt;
  SRecord record;
  record.type = line[1];
  line.remove_prefix(2);
  record.count = TakeByte(line).value_or(0);
  if (record.count == 0) return std::nullopt;
  while (record.bytes.size() < record.count) {
    const auto byte = TakeByte(line);
    if (!byte) return std::nullopt;
    record.bytes.push_back(*byte);
  }
  record.bytes.pop_back();  // the last byte is the checksum
  return record;
}
