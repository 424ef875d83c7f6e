#pragma once

#include "platform/threads/wait.h"

/// Brings all axes to their references and caps the heads. Skips this when the machine is still homed. This
/// is the work of CTRL_HomeMachine, and runs on the caller's thread. Returns false when a step has failed, or
/// soon after `cancel` is set.
[[nodiscard]] bool HomeAllAxes(plat::Event& cancel);
