#pragma once

#include "frameworklib/ui/window/command.h"

/// What the main panel does with the commands that no page has answered. GUI thread, and the command thread
/// for what was handed over to it.
void RunPanelCommand(const TWFcommand& command);
