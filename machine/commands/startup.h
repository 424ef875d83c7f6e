#pragma once

#include <string_view>

#include "model/codes/commands.h"

// These functions start, stop, restart and home the machine.

/// Does what a StartupKind asks for. Returns true after a start that has succeeded, and after a stop. A
/// restart is only begun here, and continues on a thread of its own, so the function returns false. A stop
/// calls off a restart or a homing that is under way, and waits for its thread. Any thread but the automation
/// cycle and the command layer's own threads, for which a stop waits too.
bool CTRL_Startup(unsigned kind);
[[nodiscard]] bool CTRL_IsRestarting();
/// Returns true when a bus error has ended the cycle, and no restart has begun since.
[[nodiscard]] bool CTRL_HasLostBus();

/// A value for the `percent` of CTRL_ShowProgress. Like 0 it shows no percentage, but it also sets the word
/// `MotionStatusWithoutPercent`, as for a text whose work cannot be measured in percent.
inline constexpr int withoutPercent = -1;
/// Shows how far the start or the homing is, on the start-up page. An empty text clears the line. A
/// percentage above 0 stands behind the text, and with `dots` there are three dots. Any thread.
void CTRL_ShowProgress(std::string_view text, bool dots = false, int percent = 0);

/// Returns true when a homing can begin, because the machine is not homing, starting or stopping. Don't ask
/// `MotionBusy` for that: it is cleared a moment earlier.
[[nodiscard]] bool CTRL_MayHome();
/// Homes the machine on a thread of its own, if CTRL_MayHome allows that.
void CTRL_StartHomingThread();
/// Ends a homing because of an emergency. A homing that only paused would move on by itself afterwards.
/// Returns at once. Any thread.
void CTRL_CancelHoming();
/// The work of the homing thread. Homes the machine, and then sets the machine's state: ready, or still in
/// need of a homing.
void CTRL_HomingThread();
/// Brings all axes to their references and caps the heads. Returns false at the first step that fails. Any
/// thread but the automation cycle.
[[nodiscard]] bool CTRL_HomeMachine();
