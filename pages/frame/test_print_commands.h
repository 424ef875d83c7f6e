#pragma once

#include "pages/kit/command_table.h"

// Rows for the command tables of all who offer test prints. GUI thread.

/// Starts the test print that has the button's id.
void DrawTest(CommandCall call);
/// For the field of the print mode, on which the other choices depend.
void TakeTestPrintMode();
