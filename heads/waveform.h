#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string_view>

#include "model/inks.h"

/// The pulses that drive a head for one ink, in tenths of a unit. Its file holds the same bytes, scrambled.
using Waveform = std::array<std::uint8_t, 224>;

/// Scrambles too. Source and destination may be the same.
void HEAD_DescrambleWaveform(const Waveform& source, Waveform& destination);

/// A plain file name without a drive, of at most 63 bytes.
[[nodiscard]] bool IsWaveformName(std::string_view name);
/// Descrambled. None when the file is missing or too short.
[[nodiscard]] std::optional<Waveform> ReadWaveform(std::string_view path);
/// Reads the installed waveform of that name, else the one under test. None for a bad name.
[[nodiscard]] std::optional<Waveform> FindWaveform(std::string_view name);
