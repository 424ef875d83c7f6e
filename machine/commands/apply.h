#pragma once

#include "frameworklib/automation/control/flag.h"

// These functions copy the parameters to where the machine's drivers and tasks read them, and read the
// machine's encoders. Any thread may call them, but the automation cycle only where a comment says so.

/// Carries the settings of all inks into the machine: target pressure, target temperature, and which inks are
/// out of service. With `applyOutputs` also switches the inks' pressure valves, and the valves at the inlets
/// of the heads, as the settings require. But on machines with a pressure unit a task on the cycle does that.
/// With `updateUnit` also sends the settings to a legacy ink-supply unit, and waits until the unit has them.
/// Also tells the wiper's board how many encoder counts a whole turn of the wiper has.
void CTRL_ApplyInkChannels(bool updateUnit, bool applyOutputs);
/// Carries the settings of axes, pressure tanks, lamps, heaters and dryer into the machine. With `updateUnit`
/// also sends them to a legacy motion unit, and waits until the unit has them. The second argument is not
/// used, and no caller gives it.
void CTRL_ApplyMotionParameters(bool updateUnit, int = 0);
/// Opens valve A, the inlet of the heads, for every ink that is in use, unless an error or the operator
/// has taken the ink out of service. Closes valve A for all other inks. On a test bench for pressure units,
/// which has no heads (PmuTestMode), closes all these valves. Leaves the valves of an ink alone while a
/// fill-up switches them, and opens none while the pressure unit has a fault. Any thread, also the cycle.
void CTRL_OpenInkValves();
/// Closes valve A, the inlet of the heads, for all inks, and then waits for a second. The valves do not
/// report when they have closed.
void CTRL_CloseInkValves();

/// Reads the encoders of a legacy motion unit, and waits for their positions. Does nothing on other machines,
/// whose positions arrive in every cycle.
void CTRL_UpdateEncoders();
/// Makes the media counter add up from now on how far the belt moves.
void CTRL_StartBeltTracker();
/// Makes the media counter stand still while the belt moves. To be called before the belt's position is
/// set to another value, because the counter would take that jump for a movement of the media.
void CTRL_StopBeltTracker();
/// Sets the media counter to 0.
void CTRL_ResetMediaCounter();
/// Adds to the media counter how far the belt has moved since the last call.
void CTRL_UpdateBeltTracker();
/// Records what the carriage's two encoders read, for a service engineer. Moves the carriage over the
/// printing width in small steps, and writes a line into a file at each step. Then caps the heads, unless the
/// check was called off because somebody else needs the carriage. The check ends early when
/// `DualXCheckRunning` is cleared, and moves nothing when that happens before it begins. Returns false when a
/// step or the capping has failed, but true for a check that was called off.
bool CTRL_CheckDualXEncoders();
/// Starts CTRL_CheckDualXEncoders on a thread of its own, as the check takes more than an hour. When the
/// check already runs, tells it to end instead. When this function is called once more before that check has
/// ended, another check follows it.
void CTRL_ToggleDualXCheck();
/// Ends a check that CTRL_ToggleDualXCheck has started, and waits until its thread has ended. The thread
/// first caps the heads, unless the check was called off.
void CTRL_AwaitDualXCheck();
/// Set while somebody wants the check of the carriage's encoders. Whoever clears this flag ends the check.
extern TWFflag DualXCheckRunning;
