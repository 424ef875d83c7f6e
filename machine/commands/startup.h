#pragma once

#include <string_view>

#include "model/codes/commands.h"

// Bringing the machine up and down. Any thread but the cycle and the command layer's own.

/// Does what a StartupKind asks for. A restart only begins: it goes on on a thread of its own. True after a
/// start that succeeded, and after a stop. A stop calls off a restart or a homing, and waits for its thread.
bool CTRL_Startup(unsigned kind);
[[nodiscard]] bool CTRL_IsRestarting();
/// A bus error has ended the cycle, and no restart has begun since.
[[nodiscard]] bool CTRL_HasLostBus();

inline constexpr int withoutPercent = -1;
/// On the start-up page; an empty text clears it. A percentage above 0 is shown. Any thread.
void CTRL_ShowProgress(std::string_view text, bool dots = false, int percent = 0);

/// False while the machine is homing, starting or stopping. `MotionBusy` ends a moment earlier.
[[nodiscard]] bool CTRL_MayHome();
/// Homes the machine on a thread of its own, if CTRL_MayHome.
void CTRL_StartHomingThread();
/// Ends a homing in an emergency: one that only paused would move on by itself afterwards. Waits for nothing.
void CTRL_CancelHoming();
/// The body of the homing thread: the machine is ready afterwards, or still in need of homing.
void CTRL_HomingThread();
/// Brings the axes to their references and caps the heads. False at the first step that fails.
[[nodiscard]] bool CTRL_HomeMachine();
