#pragma once

#include <string_view>

#include "model/codes/commands.h"

// These functions start, stop, restart and home the machine.

/// Does what a StartupKind asks for. Returns true after a start that has succeeded, and after a stop. Returns
/// false for startupPrepare, and for a restart, which is only begun here and continues on a thread of its
/// own. A stop calls off a restart or a homing that is under way, and waits for its thread. Any thread may
/// call this function, except the automation cycle and the command layer's own threads: a stop waits until
/// they have ended.
bool CTRL_Startup(unsigned kind);
[[nodiscard]] bool CTRL_IsRestarting();
/// Returns true when a bus error has ended the cycle, and no restart has begun since.
[[nodiscard]] bool CTRL_HasLostBus();

/// The argument `percent` of CTRL_ShowProgress for work that cannot be measured in percent. As with 0, the
/// text then has no percentage. In addition, the word `MotionStatusWithoutPercent` tells of such work.
inline constexpr int withoutPercent = -1;
/// Shows how far the start or the homing is, on the start-up page. With `dots` three dots follow the text. A
/// `percent` above 0 stands at the end of the line. An empty text clears the line. Any thread.
void CTRL_ShowProgress(std::string_view text, bool dots = false, int percent = 0);

/// Returns true when a homing can begin, because the machine is not homing, starting or stopping. The word
/// `MotionBusy` does not tell that, because it is cleared a moment before the homing or the start is over.
[[nodiscard]] bool CTRL_MayHome();
/// Homes the machine on a thread of its own, if CTRL_MayHome allows that.
void CTRL_StartHomingThread();
/// Tells a homing to end, because there is an emergency. So the homing does not go on by itself after the
/// emergency. Does not wait until the homing has ended. Any thread.
void CTRL_CancelHoming();
/// The work of the thread that CTRL_StartHomingThread starts. Homes the machine, and then sets the machine's
/// state: ready, or still in need of a homing.
void CTRL_HomingThread();
/// Brings all axes to their references and caps the heads. Returns false at the first step that fails. Any
/// thread but the automation cycle.
[[nodiscard]] bool CTRL_HomeMachine();
