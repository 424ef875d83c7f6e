#include "pages/printing/test_print_page.h"

#include "frameworklib/core/log/logger.h"
#include "machine/commands/modes.h"
#include "machine/commands/status.h"
#include "machine/plotter.h"
#include "model/app_log.h"
#include "model/words/machine_state.h"
#include "model/words/plotter_words.h"
#include "model/words/warnings.h"
#include "pages/frame/jog_cross.h"
#include "pages/frame/test_print_commands.h"
#include "printing/test_prints.h"

namespace {

/// The warnings that can pause a test print, or keep a paused one from going on. Folds and the end of the
/// media are not among them, because the status line tells of these in any case.
constexpr std::uint32_t pausingWarnings = warningCarriageCover | warningMediaCover | warningExternalUnit |
                                          warningDryerFailure | warningDryerNotReady | warningsOfUnwinding;

void Pause() {
  TWFlogger::Printf(MainAppLog(), "EnterLocalMode from TestPrintPage");
  CTRL_EnterLocalMode({.waitsForPass = true});
}

/// Returns true when the paused print may go on. The operator may first be asked whether to print although a
/// roll is not ready (see MayPullAtRolls). Returns false when the print has ended or is being aborted.
bool MayGoOn() {
  // The operator may take long to answer the question, and the print may end meanwhile. The scope then closes
  // the question, and the second call of `goesOn` finds that the print has ended.
  const auto goesOn = [] { return CurrentJob.testDrawRunning && JobIsWanted(); };
  const TWFmandate::Scope scope(TWFmandate::Current().While(goesOn));
  return goesOn() && MayPullAtRolls() && goesOn();
}

/// Answers the button "play" of this page: lets a paused test print go on, if nothing stands in its way.
void Resume() {
  // In remote mode the print is not paused, so there is nothing to do. While a cover is open or a fold is
  // seen, the print stays paused, and the status line tells the operator why.
  const bool hasFold = CTRL_GetStatus(StatusCode::foldDetected) != 0;
  if (CTRL_IsRemoteMode() || CTRL_IsCoverOpen() || hasFold || !MayGoOn()) return;
  StopMediaFeed();  // from now on the job moves the belt
  CTRL_EnterRemoteMode();
  // During the pause the operator may have selected another mode for the moving roll. On the VXK family this
  // mode now becomes the job's: while the job is at work, he can only switch it off and on again. But if no
  // mode is selected now, the first one that he selects becomes the job's.
  Plotter.introduction.previousMode = Plotter.introduction.mode.load();
}

}  // namespace

void UI_PAGE_TestPrintPage::DeclareJobFields(PageBuilder& page) {
  page.Add(ID_STATUS, "", statusLine, {1, 1.5, 5, 1});
  page.Add(ID_JOBNAME, "", UI_SHADOW | UI_LEFT | UI_FONT_BIG, {1, 2.8, 6, 0.7});
  page.Add(ID_PRINTMODE, "", detailLine, {1, 3.5, 6, 0.5});
  AddFigures(page, 1);
}

void UI_PAGE_TestPrintPage::Refresh(bool timerTick) {
  // When the print has ended, this call leads back to the page on which it was started.
  if (IsShown() && !CurrentJob.testDrawRunning) return PRINT_TestDraw(endTestDraw);
  const bool isPaused = !CTRL_IsRemoteMode();
  warnings_.Follow(isPaused ? MachineWarnings & pausingWarnings : 0, timerTick);
  ShowStatus();
  ShowPaused(isPaused);
}

void UI_PAGE_TestPrintPage::ShowStatus() {
  // The end of the media shows in two ways: a roll gives a warning, or the sensor for the media pauses the
  // print and sets `media.ended`. That flag stays set until the print goes on, so it comes last. Otherwise it
  // would hide other warnings for the whole pause.
  TWFwidget& line = GetWidget(ID_STATUS);
  if (FoldDetectedLatch) return line.ShowText("<Fold detected!>");  // a fold has paused the print
  if (HasMachineWarning(warningMediaEnd)) return line.ShowText("<End of media>");
  if (warnings_.Shown() != 0) return line.ShowText(warnings_.Text());
  if (ThePlotter->media.ended != 0) return line.ShowText("<End of media>");
  ShowJobState(JobState);
}

bool UI_PAGE_TestPrintPage::OnCommand(const TWFcommand& command) {
  return RunCommand(command, {{ID_TEST_LOCAL, atOnce, Pause}, {ID_TEST_REMOTE, atOnce, Resume}});
}
