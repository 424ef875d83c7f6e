#pragma once

#include "pages/kit/command_table.h"

// Handlers for the command tables of the pages that offer test prints. GUI thread.

/// Starts the test print that has the id of the button, unless MayPullAtRolls forbids that.
void DrawTest(CommandCall call);
/// Returns true when a test print may start or go on. When a roll that has to give the media is not ready,
/// the belt would tear the web. The operator is then asked whether to print all the same, because he can also
/// print on a loose sheet, which hangs on no roll. His "Yes" counts until the next test print.
[[nodiscard]] bool MayPullAtRolls();
/// Answers the field in which the operator chooses the print mode of the test prints. Makes the lists anew
/// from which he chooses the test prints' mode, direction and dot size, and displays the page anew.
void TakeTestPrintMode();
