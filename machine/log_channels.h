#pragma once

#include "frameworklib/core/log/logger.h"
#include "model/app_log.h"

// The log's channels for machine control, as in `TWFlogger::Printf(ControlLog(), "startup...")`. Any thread.

/// Returns the channel for commands, waits, start-up and modes.
[[nodiscard]] int ControlLog();
/// Returns the channel for the tasks of the units and for the families.
[[nodiscard]] int AutomatLog();
