#pragma once

#include "frameworklib/automation/control/flag.h"
#include "machine/commands/environment.h"

// The command layer has two threads of its own, which watch the machine between commands. The thread
// "pending" does chores and ends what commands have left under way. The thread "timed events" does what is
// due by time.

/// Starts the threads "pending" and "timed events". Called at the machine's start.
void CTRL_StartThreads();
/// Ends the threads "pending" and "timed events", and returns when they have ended. Does nothing when they
/// don't run.
void CTRL_StopThreads();

/// Makes a legacy ink-supply unit save its configuration, in spite of this function's name. The signal for
/// that lasts 1.2 seconds. Any thread.
void CTRL_SignalStartup();

/// RecirculationRunning is set while the ink of an idle machine is recirculated, and SpittingRunning while
/// heads spit.
extern TWFflag RecirculationRunning, SpittingRunning;
