#pragma once

#include <optional>

#include "printing/job_plan.h"

// The orders of the test prints, by the parameters as they stand. Any thread but the automation cycle.

/// None for an id that no test print has.
[[nodiscard]] std::optional<PrintOrder> OrderOfTestPrint(int id);
[[nodiscard]] PrintOrder OrderOfConnectionTest();
