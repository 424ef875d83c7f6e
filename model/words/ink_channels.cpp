/*
 * Defines the ink words; unlike the numbers, the guarded strings have no guarantee of constant
 * initialization.
 */
#include "model/words/ink_channels.h"

constinit plat::Shared<std::uint8_t> InkChannelCount, HeadRowCount;
constinit plat::Shared<std::uint8_t> InkChannelColour[inkChannelLimit];
plat::Guarded<std::string> InkChannelWaveform[inkChannelLimit];
plat::Guarded<std::string> InkChannelPartNumber[inkChannelLimit];
