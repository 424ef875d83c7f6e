#pragma once

#include "frameworklib/automation/control/flag.h"

// Carrying the parameters into the machine, and reading its encoders. Any thread but the cycle.

/// `updateUnit`: a legacy unit is told at once.
void CTRL_ApplyInkChannels(bool updateUnit, bool applyOutputs);
void CTRL_ApplyMotionParameters(bool updateUnit, int = 0);
/// Opens valve A of every ink that is in use and not disabled, and closes all others. Any thread, also the
/// cycle.
void CTRL_OpenInkValves();
/// Takes a second.
void CTRL_CloseInkValves();

void CTRL_UpdateEncoders();
/// From now on the belt's way adds to the media counter.
void CTRL_StartBeltTracker();
/// To be called before the belt's position is set anew.
void CTRL_StopBeltTracker();
/// Sets the media counter to 0.
void CTRL_ResetMediaCounter();
/// Brings the media counter up to date.
void CTRL_UpdateBeltTracker();
/// Steps the carriage over its width and writes what its encoders read, until `DualXCheckRunning` is cleared.
/// False when that has failed, unless somebody else has taken the carriage.
bool CTRL_CheckDualXEncoders();
/// Runs CTRL_CheckDualXEncoders on a thread of its own, for more than an hour. A second call ends it.
void CTRL_ToggleDualXCheck();
/// Ends the check, and returns when the heads are capped again.
void CTRL_AwaitDualXCheck();
extern TWFflag DualXCheckRunning;
