#pragma once

#include "pages/kit/command_table.h"

// Rows for the command tables of all who offer test prints. GUI thread.

/// Starts the test print that has the button's id, if MayPullAtRolls.
void DrawTest(CommandCall call);
/// For a test print that is to start or to go on: its belt would tear the web at a roll that is not ready. So
/// the operator is asked, as it can also be made on a sheet. A "Yes" counts until the next one starts.
[[nodiscard]] bool MayPullAtRolls();
/// For the field of the print mode, on which the other choices depend.
void TakeTestPrintMode();
