#include "pages/frame/test_print_commands.h"

#include <string>

#include "machine/plotter.h"
#include "model/parameters.h"
#include "model/words/job_state.h"
#include "model/words/warnings.h"
#include "pages/frame/efw_panel_api.h"
#include "pages/frame/jog_cross.h"
#include "pages/kit/operator_page.h"
#include "pages/printing/operating.h"
#include "pages/printing/warning_line.h"
#include "printing/print_modes.h"
#include "printing/test_prints.h"

namespace {

std::uint32_t acceptedWarnings;  ///< for the test print that was started last

}  // namespace

void DrawTest(CommandCall call) {
  if (!JobRuns()) {  // else it is refused
    acceptedWarnings = 0;
    if (!MayPullAtRolls()) return;
    StopMediaFeed();  // in remote mode its own button would not end it
  }
  PRINT_TestDraw(call.id);
}

bool MayPullAtRolls() {
  if (Parm("TestWithoutFeeding").IsOn()) return true;
  const std::uint32_t standing = WarningsAgainstPrinting() & warningsOfUnwinding;
  if ((standing & warningUnwinderNotReady) != 0 && ThePlotter->unwinder.dancerSwitch) {
    // The machine pauses a print whose belt would pull at a tight web, whatever the operator answers.
    EfwPanelApi::ShowMessage(WarningText(warningUnwinderNotReady));
    return false;
  }
  const std::uint32_t warnings = standing & ~acceptedWarnings;
  if (warnings == 0) return true;
  std::string question;
  for (std::uint32_t left = warnings; left != 0; left &= left - 1)
    question += WarningText(left & -left) + "|";
  if (!EfwPanelApi::AskYesNo(question + "<Ignore this warning>?", TWFatStop::closes)) return false;
  acceptedWarnings |= warnings;
  return true;
}

void TakeTestPrintMode() {
  PRINT_InitPrintModes();
  Redisplay();
}
