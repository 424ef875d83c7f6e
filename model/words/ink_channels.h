#pragma once

#include <cstdint>
#include <string>

#include "platform/threads/shared.h"

// The inks that the machine is loaded with, and the heads that print them. Any thread.

inline constexpr int inkChannelLimit = 8;

/// How many colours there are, 1 to 8, each with a supply of its own. With a second set of heads
/// each colour has a further column of heads, which is a channel too but counts only in HeadColumnCount.
extern plat::Shared<std::uint8_t> InkChannelCount;
extern plat::Shared<std::uint8_t> HeadRowCount;                       ///< of each ink channel, from 1
extern plat::Shared<std::uint8_t> InkChannelColour[inkChannelLimit];  ///< 0 = channel is not in use
extern plat::Guarded<std::string> InkChannelWaveform[inkChannelLimit];
extern plat::Guarded<std::string> InkChannelPartNumber[inkChannelLimit];
