#pragma once

#include "pages/kit/command_table.h"

// Rows for the command tables of all who offer test prints. GUI thread.

/// Starts the test print that has the button's id, if MayPullAtRolls.
void DrawTest(CommandCall call);
/// Whether a test print may start or go on. At a roll that is not ready the belt would tear the web, so the
/// operator is asked, as the print can also be made on a sheet. A "Yes" counts until the next test print.
[[nodiscard]] bool MayPullAtRolls();
/// For the field of the print mode, on which the other choices depend.
void TakeTestPrintMode();
