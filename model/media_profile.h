#pragma once

#include <cstdint>

#include "platform/shared.h"

/// The settings that belong to one kind of media. Any thread.
struct MediaProfile {
  plat::Shared<std::int16_t> width;                      ///< mm
  plat::Shared<std::int16_t> secondSize;                 ///< kept for the profile's file
  plat::Shared<float> headGap;                           ///< mm
  plat::Shared<float> feedingCompensation;               ///< each advance is longer by value / 300
  plat::Shared<std::int16_t> bidirectionalAlignment[4];  ///< for each speed class of the carriage
  plat::Shared<std::uint8_t> antiFoamDuration;           ///< s, 0 = off
  plat::Shared<std::uint8_t> antiFoamFrequency;          ///< m of printed media, 0 = off
  plat::Shared<std::uint8_t> tension;                    ///< %
  plat::Shared<std::uint8_t> uvLampPower;                ///< %
  plat::Shared<std::uint8_t> uvLamps;                    ///< 1 = both lamps are used
};
extern MediaProfile CurrentMedia;
