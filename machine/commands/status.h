#pragma once

#include <cstdint>
#include <initializer_list>

#include "model/codes/status_codes.h"

// These functions read and switch the machine by the codes of `model/codes/status_codes.h`. Any thread may
// call them. But some codes make their caller wait, so the automation cycle must not use those. These are the
// status codes that read an encoder anew or wait for an answer, as their names or comments tell, and outputs
// that take time, for example `headsPower`.

/// Returns the status with this code, or 0 for a number that is no code.
[[nodiscard]] std::int32_t CTRL_GetStatus(StatusCode code);
/// Returns a bit for each of the codes, the lowest for the first. A bit is set when the status of its code is
/// not 0.
[[nodiscard]] std::uint32_t CTRL_GetStatusBits(std::initializer_list<StatusCode> codes);
/// Returns true when a cover is open that halts the carriage or the media.
[[nodiscard]] bool CTRL_IsCoverOpen();
/// Returns true when the beam that carries the carriage is not level, which only the model Corvina can tell.
/// The machine is not ready until the beam is level again. Not on the automation cycle.
[[nodiscard]] bool CTRL_IsBeamSlanting();
/// Switches an output, or sets its value. Does nothing for a number that is no code.
void CTRL_SetOutput(OutputCode code, int value);
