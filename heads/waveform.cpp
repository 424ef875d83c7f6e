#include "heads/waveform.h"

#include <algorithm>
#include <functional>
#include <string>

#include "frameworklib/core/file_names.h"
#include "platform/files/files.h"

namespace {

/// The bytes with which a waveform's own bytes are combined by exclusive or, to scramble them. None of them
/// may ever change, because the waveforms that are already stored could then no longer be read.
constexpr Waveform scramble = [] {
  Waveform table{};
  for (std::size_t i = 0; i < table.size(); ++i) table[i] = static_cast<std::uint8_t>(0x5A + 167 * i);
  return table;
}();

}  // namespace

void HEAD_DescrambleWaveform(const Waveform& source, Waveform& destination) {
  std::ranges::transform(source, scramble, destination.begin(), std::bit_xor<std::uint8_t>());
}

bool IsWaveformName(std::string_view name) {
  constexpr std::size_t longestName = 63;
  return IsPortableFileName(name) && name.size() <= longestName;
}

std::optional<Waveform> ReadWaveform(std::string_view path) {
  constexpr std::uint64_t longestFile = 1 << 16;  // in bytes. A longer file is no waveform.
  Waveform waveform;
  const std::optional<std::string> content = plat::read_file(path, longestFile);
  if (!content || content->size() < waveform.size()) return std::nullopt;
  std::copy_n(content->begin(), waveform.size(), waveform.begin());
  HEAD_DescrambleWaveform(waveform, waveform);
  return waveform;
}

std::optional<Waveform> FindWaveform(std::string_view name) {
  if (!IsWaveformName(name)) return std::nullopt;
  const std::optional<Waveform> installed = ReadWaveform(std::string(waveformFolder).append(name));
  return installed ? installed : ReadWaveform(std::string(testWaveformFolder).append(name));
}
