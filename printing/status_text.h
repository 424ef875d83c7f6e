#pragma once

#include <cstdint>
#include <string>

#include "platform/threads/shared.h"

// How machine and job are doing, for pages and browsers. Any thread but the automation cycle.

/// The swathes of the job that were handed over so far, and that will be in all.
extern plat::Shared<std::int32_t> JobAmountReceived, JobAmountExpected;
/// The received swathes in % of the expected ones; 0 while nothing is expected.
[[nodiscard]] int PRINT_GetProgress();

/// "Ready...", "Printing... (40 %, 1.2 meters, 350.0 ml/h)": in English.
[[nodiscard]] std::string PRINT_GetStatusText();
