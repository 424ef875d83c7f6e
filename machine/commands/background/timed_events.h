#pragma once

#include "frameworklib/automation/control/flag.h"
#include "machine/commands/environment.h"

// The command layer has two threads of its own, which watch the machine between commands. The thread
// "pending" does chores and ends what commands have left under way. The thread "timed events" does what is
// due by time.

/// Starts both threads. Called at the machine's start.
void CTRL_StartThreads();
/// Ends both threads, and returns when they have ended. Does nothing when they don't run.
void CTRL_StopThreads();

/// Makes a legacy ink-supply unit save its configuration, by a signal that lasts 1.2 seconds. Any thread.
void CTRL_SignalStartup();

/// Set while the ink of an idle machine is recirculated, and while heads spit into the capping.
extern TWFflag RecirculationRunning, SpittingRunning;
