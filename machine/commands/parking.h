#pragma once

#include "machine/commands/waits.h"

/// Held by whoever takes the heads out of the capping to the print, or back, and for a whole cleaning.
[[nodiscard]] ExchangeLock& CTRL_WayOfHeads();
/// Takes the wiper out of the way, brings the carriage to the capping position at its jog speed, and caps the
/// heads. Heads that are raised keep their height on the way. False at the first step that fails, or that a
/// cover halts. Any thread but the cycle.
bool CTRL_ParkCarriage();
/// Caps heads that would dry over the media once the program is gone, unless an error, a cover or a fold bars
/// their way. The request to end the program is the mandate for it.
void CTRL_CapHeadsAtEnd();
/// True while a thread parks the carriage; not yet while it waits for CTRL_WayOfHeads.
[[nodiscard]] bool CTRL_IsParking();
/// Lifts heads that stand in the capping, also where somebody or a stop has left them half-way.
[[nodiscard]] bool CTRL_LeaveCapping();
/// Takes the wiper away from between the heads and the capping, where a cleaning that was cut short leaves
/// it. The heads are lifted for that.
[[nodiscard]] bool CTRL_ClearWiper();

/// Raises errorCappingMotion for heads that would dry out. To be called when a sequence that ends with capped
/// heads has failed, as a cover that opens between two moves ends it without an error. Where an error has
/// told why, or somebody else sees to the heads, does CTRL_TellOfUncappedHeadsLater instead.
void CTRL_TellOfUncappedHeads();
/// Notes that heads were left uncapped, where the operator can't be told now. Only a cover or the halt key
/// counts: any other error has told why.
void CTRL_TellOfUncappedHeadsLater();
/// Drops the note of uncapped heads when a command moves carriage or heads: whoever has given the command
/// sees to the heads himself.
void CTRL_ForgetUncappedHeads();
/// Shows a notice of heads that were noted as uncapped, once the machine is ready and nothing stops it.
void CTRL_TellOfForgottenHeads();
