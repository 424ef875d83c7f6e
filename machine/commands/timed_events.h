#pragma once

// The command layer's own threads, which watch the machine between commands.

// For the start and the stop of the machine.
/// Starts CheckPendingCommands and CheckTimedEventsThread.
void CTRL_StartThreads();
/// Returns when both have ended; at once when they do not run.
void CTRL_StopThreads();

// Any thread but the cycle.
/// Reads temperatures, ink levels and meniscus pressures anew. Always true.
bool CTRL_UpdateEnvironment();
/// Computes each ink's status from those, and switches lamps and beeper.
void CTRL_UpdateInkStatus();
/// Makes a legacy ink-supply unit save its configuration.
void CTRL_SignalStartup();
