#pragma once

#include "frameworklib/ui/window/command.h"

// The main panel carries out the commands that no page has answered, and those of the machine's keys. GUI
// thread; the command thread calls these functions too, for commands that take time.

/// Carries a command out. Does nothing when none of the panel's tables has the command.
void RunPanelCommand(const TWFcommand& command);

// The panel's command tables, one for each subject. Each function returns true when its table has answered
// the command.
/// Answers the commands for play, pause, abort, test prints and maintenance.
bool RunModeCommand(const TWFcommand& command);
/// Answers the commands for the cleaning of the heads and for the capping.
bool RunCleaningCommand(const TWFcommand& command);
/// Answers the commands for the units along the belt, such as dryer, washer and pressure roll.
bool RunUnitCommand(const TWFcommand& command);
