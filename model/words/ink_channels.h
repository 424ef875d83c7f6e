#pragma once

#include <cstdint>
#include <string>

#include "platform/threads/shared.h"

// The inks that the machine is loaded with, and the heads that print them. Any thread.

inline constexpr int inkChannelLimit = 8;

/// How many colours there are, 1 to 8, each with a supply of its own. A machine with a second set of heads
/// has two columns of heads for each colour. The second columns are ink channels too. This word does not
/// count them, but HeadColumnCount does.
extern plat::Shared<std::uint8_t> InkChannelCount;
extern plat::Shared<std::uint8_t> HeadRowCount;  ///< how many rows of heads each ink channel has, at least 1

// These arrays have an entry for each ink channel. A waveform gives the pulses that drive the heads for an
// ink.
extern plat::Shared<std::uint8_t> InkChannelColour[inkChannelLimit];    ///< colour code; 0 = not in use
extern plat::Guarded<std::string> InkChannelWaveform[inkChannelLimit];  ///< the name of a file in "Inks"
extern plat::Guarded<std::string> InkChannelPartNumber[inkChannelLimit];
