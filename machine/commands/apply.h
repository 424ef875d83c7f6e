#pragma once

#include "frameworklib/automation/control/flag.h"

// These functions carry the parameters into the machine and read its encoders. Any thread may call them, but
// the automation cycle only where a comment says so.

/// Carries the settings of all inks into the machine: target pressure, target temperature, and which inks are
/// out of service. With `applyOutputs` also switches the inks' valves as the settings require. With
/// `updateUnit` also sends the settings to a legacy ink-supply unit, and waits until the unit has them.
void CTRL_ApplyInkChannels(bool updateUnit, bool applyOutputs);
/// Carries the settings of axes, pressure tanks, lamps, heaters and dryer into the machine. With `updateUnit`
/// also sends them to a legacy motion unit, and waits until the unit has them. The second argument has no
/// effect.
void CTRL_ApplyMotionParameters(bool updateUnit, int = 0);
/// Opens valve A, the inlet of the heads, for every ink that is in use and not disabled, and closes it for
/// all others. Any thread, also the cycle.
void CTRL_OpenInkValves();
/// Closes valve A of all inks, and returns a second later.
void CTRL_CloseInkValves();

/// Reads the encoders of a legacy motion unit, and waits for their positions. Does nothing on other machines,
/// whose positions arrive in every cycle.
void CTRL_UpdateEncoders();
/// Lets the media counter count the belt's way from now on.
void CTRL_StartBeltTracker();
/// Ends the counting of the belt's way. To be called before the belt's position is set to another value,
/// because the counter would take that jump for a movement of the media.
void CTRL_StopBeltTracker();
/// Sets the media counter to 0.
void CTRL_ResetMediaCounter();
/// Adds the way that the belt has moved since the last call to the media counter.
void CTRL_UpdateBeltTracker();
/// Records what the carriage's two encoders read, for a service engineer. Moves the carriage over the
/// printing width in small steps, and writes a line into a file at each step. Then caps the heads, unless the
/// check was called off because somebody else needs the carriage. The check ends early when
/// `DualXCheckRunning` is cleared. Returns false when a step or the capping has failed, but true for a check
/// that was called off.
bool CTRL_CheckDualXEncoders();
/// Starts CTRL_CheckDualXEncoders on a thread of its own, as the check takes more than an hour. When the
/// check already runs, has it end instead.
void CTRL_ToggleDualXCheck();
/// Ends a check that CTRL_ToggleDualXCheck has started, and waits for its thread, which first caps the heads.
void CTRL_AwaitDualXCheck();
/// Set while the check of the carriage's encoders runs. Whoever clears this flag ends the check.
extern TWFflag DualXCheckRunning;
