#pragma once

#include <array>
#include <cstdint>

#include "model/words/ink_channels.h"
#include "platform/threads/shared.h"

// What the sensors say of the room and of the inks, taken over once a second. Any thread reads; the updates
// are for any but the cycle.

struct RoomClimate {
  plat::Shared<std::int32_t> temperature;  ///< °C
  plat::Shared<std::int32_t> humidity;     ///< %
};
/// Valid while `Plotter.climate.hasSensor` is set.
extern RoomClimate Room;

/// How full an ink's main tank is.
enum class InkLevel : std::int32_t { empty = 0, reserve = 1, filled = 2 };
extern std::array<plat::Shared<InkLevel>, inkChannelLimit> InkChannelLevel;
/// mbar at the heads.
extern std::array<plat::Shared<float>, inkChannelLimit> InkChannelMeniscus;

enum InkStatusBit : std::uint32_t {
  inkMeniscusTooLow = 1U << 0,
  inkMeniscusTooHigh = 1U << 1,
  inkRunningOut = 1U << 2,
  inkHeadTooHot = 1U << 4,
  inkHeadTooCold = 1U << 7,  ///< for printing
};
extern std::array<plat::Shared<std::uint32_t>, inkChannelLimit> InkChannelStatus;

/// Reads temperatures, ink levels and meniscus pressures anew. Always true.
bool CTRL_UpdateEnvironment();
/// Computes InkChannelStatus from what CTRL_UpdateEnvironment has read, and switches lamps and beeper when
/// their signal changes.
void CTRL_UpdateInkStatus();
/// The next reading of the main tanks enters no event into the log.
void CTRL_ForgetInkLevels();
