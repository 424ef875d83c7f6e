#pragma once

#include <bitset>

#include "model/codes/status_codes.h"
#include "model/words/ink_channels.h"

// Switching the valves of an ink's carriage tank. Inks count from 0. Any thread, also the cycle.

/// What the air above the ink is connected with.
enum class InkPressure { negative, positive, atmospheric };

struct InkValves {
  bool a = false, b = false;  ///< the heads' inlet and outlet
  InkPressure pressure = InkPressure::negative;
  bool disabled = false;  ///< the tank is not refilled
  bool purge = false;     ///< the capping pump
};

using InkSelection = std::bitset<inkChannelLimit>;

/// Switches an output that each ink has. `first`: the code for the first ink.
void INK_SetOutput(OutputCode first, int ink, bool on);
/// Opens that one of the three pressure valves, which closes the others.
void INK_SetPressure(int ink, InkPressure pressure);
/// With common valves `disabled` goes to every usable ink, as all their tanks are under that pressure.
void INK_SetChannelValves(int ink, const InkValves& valves);
void INK_SetSelectedValves(InkSelection selection, const InkValves& valves);

/// True when an error or the operator has taken the ink out of service.
[[nodiscard]] bool INK_HasFault(int ink);
/// True when the ink is in use and has no fault.
[[nodiscard]] bool INK_IsUsable(int ink);
/// The first colour's target in mbar. Where the pressure unit serves all colours it counts for all.
[[nodiscard]] int INK_TargetMeniscus();
