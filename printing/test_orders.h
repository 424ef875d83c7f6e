#pragma once

#include <optional>

#include "printing/job_plan.h"

// These functions make the print orders of the machine's own test prints, with the settings that the operator
// has chosen for them. Any thread may call them but the automation cycle.

/// Returns the order of a test print. `id` is that of the button that starts the print. Returns nothing when
/// no test print has this id.
[[nodiscard]] std::optional<PrintOrder> OrderOfTestPrint(int id);
/// Returns the order of the test that only sends swathes to the heads.
[[nodiscard]] PrintOrder OrderOfConnectionTest();
