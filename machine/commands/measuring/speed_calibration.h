#pragma once

#include <array>
#include <cstdint>

#include "platform/threads/shared.h"

/// Searches the values at which a legacy carriage runs at its three printing speeds, and stores them. False
/// when it has left the heads uncapped, unless somebody else has taken the carriage.
bool CTRL_CalibrateCarriageSpeed();
/// The value that was found for a speed class; 0 for none.
[[nodiscard]] std::int32_t CTRL_CalibratedSpeed(int speedClass, bool isReverse);
enum class CalibrationState : std::uint8_t { none = 0, running = 1, done = 3 };
/// Two for each speed, from the slowest: forward, then reverse.
extern std::array<plat::Shared<CalibrationState>, 6> CarriageSpeedCalibration;
