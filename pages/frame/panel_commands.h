#pragma once

#include "frameworklib/ui/window/command.h"

// What the main panel does with the commands that no page has answered, and with those of the machine's keys.
// GUI thread, and the command thread for what was handed over to it.

void RunPanelCommand(const TWFcommand& command);

// Its tables by subject. Each is true when it has the command.
bool RunModeCommand(const TWFcommand& command);
bool RunCleaningCommand(const TWFcommand& command);
bool RunUnitCommand(const TWFcommand& command);
