#pragma once

#include "frameworklib/core/log/logger.h"
#include "model/app_log.h"

// The channels that machine control writes on: `TWFlogger::Printf(ControlLog(), "startup...")`. Any thread.

/// Commands, waits, start-up and modes.
[[nodiscard]] int ControlLog();
/// Unit tasks and families.
[[nodiscard]] int AutomatLog();
