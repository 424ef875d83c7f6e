#pragma once

#include <array>
#include <cstdint>

#include "platform/threads/shared.h"

/// Searches the levels at which a legacy motion unit moves the carriage at its three printing speeds, and
/// stores them as parameters. Then caps the heads. Returns false when the heads are left uncapped, but true
/// when somebody else needs the carriage. Takes minutes. Any thread but the automation cycle.
bool CTRL_CalibrateCarriageSpeed();
/// Returns the level that is stored for a speed class, from 0, and a direction. Returns 0 when there is none.
[[nodiscard]] std::int32_t CTRL_CalibratedSpeed(int speedClass, bool isReverse);
/// How far the search for one level is.
enum class CalibrationState : std::uint8_t { none = 0, running = 1, done = 3 };
/// The states of all searches. There are two for each speed, from the slowest: forward, then reverse.
extern std::array<plat::Shared<CalibrationState>, 6> CarriageSpeedCalibration;
