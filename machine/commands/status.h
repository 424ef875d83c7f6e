#pragma once

#include <cstdint>
#include <initializer_list>

#include "model/codes/status_codes.h"

// Reading and switching the machine by numbers. Any thread; the cycle uses no code that waits.

/// 0 for a number that is no code.
[[nodiscard]] std::int32_t CTRL_GetStatus(StatusCode code);
/// Bit k: the status of the k-th code is not 0.
[[nodiscard]] std::uint32_t CTRL_GetStatusBits(std::initializer_list<StatusCode> codes);
/// True when a cover is open that halts the carriage or the media.
[[nodiscard]] bool CTRL_IsCoverOpen();
/// Corvina's beam, whose height nobody moves until it is level again. Not on the cycle.
[[nodiscard]] bool CTRL_IsBeamSlanting();
void CTRL_SetOutput(OutputCode code, int value);
