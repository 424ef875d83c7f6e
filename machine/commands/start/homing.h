#pragma once

#include "platform/threads/wait.h"

/// The steps of CTRL_HomeMachine, on the caller's thread. They fail as soon as they can once `cancel` is set.
[[nodiscard]] bool HomeAllAxes(plat::Event& cancel);
