#pragma once

#include <array>
#include <cstdint>

#include "model/words/ink_channels.h"
#include "platform/threads/shared.h"

// The state of the room and of the inks, as the sensors tell it. The thread "timed events" brings it up to
// date once a second. Any thread may read it, and any thread but the automation cycle may call the functions.

/// Temperature and humidity of the room.
struct RoomClimate {
  plat::Shared<std::int32_t> temperature;  ///< °C
  plat::Shared<std::int32_t> humidity;     ///< %
};
/// The present temperature and humidity of the room. Valid only while `Plotter.climate.hasSensor` is set.
extern RoomClimate Room;

/// How full an ink's main tank is.
enum class InkLevel : std::int32_t { empty = 0, reserve = 1, filled = 2 };
/// The level of each ink's main tank.
extern std::array<plat::Shared<InkLevel>, inkChannelLimit> InkChannelLevel;
/// The pressure of each ink at the heads, in mbar. A vacuum is negative.
extern std::array<plat::Shared<float>, inkChannelLimit> InkChannelMeniscus;

/// What can be wrong with an ink, as bits of InkChannelStatus. The bits without a name are not used.
enum InkStatusBit : std::uint32_t {
  inkMeniscusTooLow = 1U << 0,
  inkMeniscusTooHigh = 1U << 1,
  inkRunningOut = 1U << 2,  ///< the ink's main tank is empty or on its reserve
  inkHeadTooHot = 1U << 4,
  inkHeadTooCold = 1U << 7,  ///< set only while a job prints
};
/// What is wrong with each ink, as a sum of InkStatusBits.
extern std::array<plat::Shared<std::uint32_t>, inkChannelLimit> InkChannelStatus;

/// Reads temperatures, ink levels and meniscus pressures anew. Always returns true.
bool CTRL_UpdateEnvironment();
/// Computes InkChannelStatus from what CTRL_UpdateEnvironment has read, and shows the lowest ink level by the
/// machine's lamps and its beeper.
void CTRL_UpdateInkStatus();
/// Forgets the ink levels that were read last. So the next reading enters no event into the log, even when a
/// tank is low: an event tells only of a change. Called at the start of the machine.
void CTRL_ForgetInkLevels();
