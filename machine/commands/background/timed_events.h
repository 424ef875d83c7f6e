#pragma once

#include "frameworklib/automation/control/flag.h"
#include "machine/commands/environment.h"

// The command layer's own threads, which watch the machine between commands.

// For the start and the stop of the machine.
/// Starts CheckPendingCommands and CheckTimedEventsThread.
void CTRL_StartThreads();
/// Returns when both have ended; at once when they do not run.
void CTRL_StopThreads();

/// Makes a legacy ink-supply unit save its configuration. Any thread.
void CTRL_SignalStartup();

// What the idle machine does for its heads just now.
extern TWFflag RecirculationRunning, SpittingRunning;
