#pragma once

#include "platform/threads/wait.h"

/// Takes the steps of CTRL_HomeMachine on the caller's thread. Returns false when a step has failed, or soon
/// after `cancel` is set.
[[nodiscard]] bool HomeAllAxes(plat::Event& cancel);
