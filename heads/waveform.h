#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string_view>

#include "model/inks.h"

/// The pulses that drive a head for one ink. Each of the 224 values counts in tenths of a unit that only the
/// head controllers know, so 15 stands for the 1.5 that the waveform editor shows. A waveform's file holds
/// the same bytes, but scrambled.
using Waveform = std::array<std::uint8_t, 224>;

/// Turns the bytes of a waveform's file into the waveform, or a waveform into the bytes for its file: both
/// take the same operation. `source` and `destination` may be the same object.
void HEAD_DescrambleWaveform(const Waveform& source, Waveform& destination);

/// Returns true when a waveform can have this name: that of a plain file, without a folder or drive, and of
/// at most 63 bytes.
[[nodiscard]] bool IsWaveformName(std::string_view name);
/// Reads a waveform from its file, and descrambles it. Returns nothing when the file is missing, shorter than
/// a waveform, or longer than 64 KB.
[[nodiscard]] std::optional<Waveform> ReadWaveform(std::string_view path);
/// Reads the installed waveform of this name. When none is installed, reads the waveform that the waveform
/// editor has saved under this name for trial. Returns nothing when neither exists, or when no waveform can
/// have this name.
[[nodiscard]] std::optional<Waveform> FindWaveform(std::string_view name);
