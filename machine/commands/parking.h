#pragma once

#include "machine/commands/waits.h"

/// Returns the lock for the heads' way between the capping and the print. To be held while the heads are
/// taken out of the capping or back, and for a whole cleaning.
[[nodiscard]] ExchangeLock& CTRL_WayOfHeads();
/// Takes the wiper out of the way, brings the carriage to the capping position at its jog speed, and caps the
/// heads. Heads that are already out of the capping keep their height on the way. Returns false at the first
/// step that fails, or that a cover halts. Any thread but the automation cycle.
bool CTRL_ParkCarriage();
/// Caps the heads when the program ends, because they would dry over the media afterwards. Does nothing when
/// an error, a cover or a fold is in their way. The request to end the program is the mandate for this
/// motion.
void CTRL_CapHeadsAtEnd();
/// Returns true while a thread parks the carriage, but not yet while the thread waits for CTRL_WayOfHeads.
[[nodiscard]] bool CTRL_IsParking();
/// Opens the capping, unless it is open already. Also frees heads that a stop has left half-way. Returns
/// false when that has failed.
[[nodiscard]] bool CTRL_LeaveCapping();
/// Takes the wiper away from between the heads and the capping, where a cleaning that was cut short leaves
/// it. The heads are lifted for that. Returns false when that has failed.
[[nodiscard]] bool CTRL_ClearWiper();

/// Raises errorCappingMotion when the heads are left to dry. To be called when a sequence has failed that
/// should have ended with capped heads, because a cover that opens between two moves ends the sequence
/// without an error. If an error has told the operator why, or somebody else takes care of the heads, calls
/// CTRL_TellOfUncappedHeadsLater instead.
void CTRL_TellOfUncappedHeads();
/// Notes that heads were left uncapped, for a time when the operator can be told. Does so only after a cover
/// or the halt key, because any other error has told the operator why.
void CTRL_TellOfUncappedHeadsLater();
/// Drops the note of uncapped heads. Called when a command moves carriage or heads, because whoever has given
/// the command also takes care of the heads.
void CTRL_ForgetUncappedHeads();
/// Tells the operator of heads that were noted as uncapped, if the machine is ready and nothing stops it.
/// Otherwise the note stays for the next call.
void CTRL_TellOfForgottenHeads();
