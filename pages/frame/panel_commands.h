#pragma once

#include "frameworklib/ui/window/command.h"

// The main panel carries out the commands that no page has answered, and those of the machine's keys. GUI
// thread; the command thread calls these functions too, for commands that take time.

/// Carries a command out. Does nothing when no table has the command.
void RunPanelCommand(const TWFcommand& command);

// The panel's command tables, one for each subject. Each function returns true when its table has answered
// the command.
/// Play, pause, abort, test prints, and maintenance.
bool RunModeCommand(const TWFcommand& command);
/// The cleaning of the heads, and the capping.
bool RunCleaningCommand(const TWFcommand& command);
/// The units along the belt, such as dryer, washer and pressure roll.
bool RunUnitCommand(const TWFcommand& command);
