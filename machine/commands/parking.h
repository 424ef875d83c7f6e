#pragma once

#include "machine/commands/waits.h"

/// Returns the lock for the heads' way between the capping and the print. To be held while the heads are
/// taken out of the capping or back, and for a whole cleaning.
[[nodiscard]] ExchangeLock& CTRL_WayOfHeads();
/// Takes the wiper out of the way, brings the carriage to the capping position at its jog speed, and caps the
/// heads. Heads that are already out of the capping keep their height on the way. Returns false as soon as a
/// step has failed or a cover has halted the carriage. Any thread but the automation cycle.
bool CTRL_ParkCarriage();
/// Caps the heads when the program ends, because they would dry over the media afterwards. Does nothing when
/// an error, a cover or a fold is in their way. The request to end the program is the mandate for this
/// motion.
void CTRL_CapHeadsAtEnd();
/// Returns true while a thread parks the carriage, but not yet while the thread waits for CTRL_WayOfHeads. A
/// program that has to end is given time for the parking.
[[nodiscard]] bool CTRL_IsParking();
/// Opens the capping, unless it is open already. Also frees heads that a stop has left half-way in the
/// capping. Returns false when that has failed.
[[nodiscard]] bool CTRL_LeaveCapping();
/// Takes the wiper away from between the heads and the capping, where a cleaning that was cut short leaves
/// it. The heads first leave the capping, except on the oldest machines, whose capping rises to the heads.
/// Returns false when a step has failed.
[[nodiscard]] bool CTRL_ClearWiper();

/// Raises errorCappingMotion when the heads are left to dry. To be called when a sequence has failed that
/// should have ended with capped heads. The operator may not know of the failure yet, because a cover that
/// opens between two moves ends the sequence without an error. If an error has told the operator, or somebody
/// else takes care of the heads, this function only calls CTRL_TellOfUncappedHeadsLater.
void CTRL_TellOfUncappedHeads();
/// Notes that heads were left uncapped, so that CTRL_TellOfNotedHeads can tell the operator later. Does so
/// only after a cover or the halt key, because an error tells the operator of any other reason.
void CTRL_TellOfUncappedHeadsLater();
/// Drops the note of uncapped heads. Called when a command moves carriage or heads, because whoever has given
/// the command also takes care of the heads.
void CTRL_ForgetUncappedHeads();
/// Tells the operator of heads that were noted as uncapped, if the machine is ready and nothing stops it.
/// Otherwise the note stays for the next call.
void CTRL_TellOfNotedHeads();
