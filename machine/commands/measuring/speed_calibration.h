#pragma once

#include <array>
#include <cstdint>

#include "platform/threads/shared.h"

/// A legacy motion unit takes a level for the carriage's speed, and not the speed itself. This function
/// searches the levels at which the carriage has its three printing speeds, and stores them as parameters.
/// Then it caps the heads. Returns false when the heads could not leave the capping, or could not be capped
/// again. A search that has failed does not make the result false: it ends the calibration, and its state
/// becomes `none`. A calibration that is called off on its way, because somebody else needs the carriage,
/// returns true. Takes minutes. Any thread but the automation cycle.
bool CTRL_CalibrateCarriageSpeed();
/// Returns the level that is stored for one of the printing speeds in one direction, or 0 when there is none.
/// `speedClass` 0 is the slowest speed.
[[nodiscard]] std::int32_t CTRL_CalibratedSpeed(int speedClass, bool isReverse);
/// How far the search for one level is. No state has the number 2.
enum class CalibrationState : std::uint8_t { none = 0, running = 1, done = 3 };
/// The states of the six searches. Each of the three speeds has two searches, first forward and then in
/// reverse. The slowest speed comes first.
extern std::array<plat::Shared<CalibrationState>, 6> CarriageSpeedCalibration;
