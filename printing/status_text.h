#pragma once

#include <cstdint>
#include <string>

#include "platform/threads/shared.h"

// What pages and browsers show of the machine and its print job. Any thread may call these functions but the
// automation cycle.

/// How many swathes of the job were sent to the heads so far, and how many the job has in all.
extern plat::Shared<std::int32_t> JobAmountReceived, JobAmountExpected;
/// Returns how many of the job's swathes were sent to the heads so far, in %. Returns 0 until the
/// job takes swathes.
[[nodiscard]] int PRINT_GetProgress();

/// Returns a line in English that tells what the machine is doing. For a job that prints, its last number is
/// how much ink the job uses in an hour:
///
///     Printing... (40 %, 1.2 meters, 350.0 ml/h)
[[nodiscard]] std::string PRINT_GetStatusText();
