#pragma once

#include <bitset>

#include "model/codes/status_codes.h"
#include "model/words/ink_channels.h"

// These functions switch the valves around an ink's carriage tank. Inks count from 0. Any thread may call
// them, also the cycle.

/// What the air above the ink in a carriage tank is connected with: the vacuum that holds the ink in the
/// nozzles, the pressure that presses ink out of the heads, or the air of the room.
enum class InkPressure { negative, positive, atmospheric };

/// How the valves and the capping pump of one ink are to be switched.
struct InkValves {
  bool a = false, b = false;  ///< valve A, the inlet of the heads, and valve B, their outlet
  InkPressure pressure = InkPressure::negative;
  bool disabled = false;  ///< true: the carriage tank is not refilled
  bool purge = false;     ///< true: the pump runs that sucks this ink out of the capping
};

/// A bit for each ink.
using InkSelection = std::bitset<inkChannelLimit>;

/// Switches an output that each ink has. `first` is the output's code for the first ink. Opens no valve while
/// the pressure unit has a fault: the unit has then shut all valves, and makes no vacuum that would hold the
/// ink in the heads. Once the fault is reset and the vacuum is back, the unit opens the heads' inlets itself.
/// CTRL_SetOutput has no such condition, so an engineer can still open a valve by its button.
void INK_SetOutput(OutputCode first, int ink, bool on);
/// Connects the air above the ink with this pressure. Opens one of the three pressure valves, and closes the
/// other two. Where all inks share these valves, that concerns all inks.
void INK_SetPressure(int ink, InkPressure pressure);
/// Switches the valves and the capping pump of an ink, and its refill. Where all inks share the three
/// pressure valves, the refill of every usable ink is switched, because all tanks are then under the same
/// pressure.
void INK_SetChannelValves(int ink, const InkValves& valves);
/// Does the same as INK_SetChannelValves for each ink of the selection.
void INK_SetSelectedValves(InkSelection selection, const InkValves& valves);

/// Returns true when an error or the operator has taken the ink out of service.
[[nodiscard]] bool INK_IsOutOfService(int ink);
/// Returns true when the ink is in use and not out of service.
[[nodiscard]] bool INK_IsUsable(int ink);
/// Returns true while a fill-up switches the valves of the ink. Where all inks share the three pressure
/// valves, that is so during the fill-up of any ink.
[[nodiscard]] bool INK_IsFilledUp(int ink);
/// Returns true while the emergency button is pressed. On the VX3 also returns true while a cover is open,
/// because the button and the covers switch the same input there.
[[nodiscard]] bool INK_IsEmergency();
/// Returns the target vacuum at the meniscus of the first ink, in mbar. A pressure unit has only this target,
/// for all inks.
[[nodiscard]] int INK_TargetMeniscus();
