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

/// The warnings that the operator has accepted for the test print that was started last.
std::uint32_t acceptedWarnings;

}  // namespace

void DrawTest(CommandCall call) {
  // While a job runs, PRINT_TestDraw only writes into the log that it refuses the new test print. So the
  // operator is asked nothing, and a test print that runs keeps the warnings that he has accepted for it.
  if (!JobRuns()) {
    acceptedWarnings = 0;  // what he has accepted counted only for the last test print
    if (!MayPullAtRolls()) return;
    // The print enters remote mode, in which the feed's own button would not stop the feed any more.
    StopMediaFeed();
  }
  PRINT_TestDraw(call.id);
}

bool MayPullAtRolls() {
  if (Parm("TestWithoutFeeding").IsOn()) return true;  // the belt stands during the print
  const std::uint32_t standing = WarningsAgainstPrinting() & warningsOfUnwinding;
  if ((standing & warningUnwinderNotReady) != 0 && ThePlotter->unwinder.dancerSwitch) {
    // The dancer's switch tells that the web is tight. The machine pauses a print whose belt pulls at a tight
    // web, so it would be of no use to ask the operator.
    EfwPanelApi::ShowMessage(WarningText(warningUnwinderNotReady));
    return false;
  }
  const std::uint32_t warnings = standing & ~acceptedWarnings;
  if (warnings == 0) return true;
  std::string question;
  // Each bit of `warnings` is a warning. The loop adds the text of the lowest bit that is left, and then
  // clears this bit.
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
