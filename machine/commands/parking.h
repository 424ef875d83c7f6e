#pragma once

#include "machine/commands/waits.h"

/// Held by whoever takes the heads out of the capping to the print, or back, and for a whole cleaning.
[[nodiscard]] ExchangeLock& CTRL_WayOfHeads();
/// Takes the wiper out of the way, brings the carriage to the capping position at its jog speed, and caps the
/// heads. Heads that are raised keep their height on the way. False at the first step that fails, or that a
/// cover halts. Any thread but the cycle.
bool CTRL_ParkCarriage();
/// Somebody does, and it is his turn.
[[nodiscard]] bool CTRL_IsParking();
/// Lifts heads that stand in the capping, also where somebody or a stop has left them half-way.
[[nodiscard]] bool CTRL_LeaveCapping();
/// Takes the wiper away from between the heads and the capping, where a cleaning that was cut short leaves
/// it. The heads are lifted for that.
[[nodiscard]] bool CTRL_ClearWiper();

/// For a sequence that ends with capped heads and has failed. A cover that opens between two moves ends one
/// without an error, and the heads would dry out: raises errorCappingMotion, unless an error has told why, or
/// somebody else sees to them. Else does the following.
void CTRL_TellOfUncappedHeads();
/// For heads that were left uncapped where that can't be told now. Only a cover or the halt key counts: any
/// other error has told why.
void CTRL_TellOfUncappedHeadsLater();
/// A command moves carriage or heads: whoever has given it sees to them himself.
void CTRL_ForgetUncappedHeads();
/// For the idle machine: does it, as a notice, once the machine is ready and nothing stops it any more.
void CTRL_TellOfForgottenHeads();
