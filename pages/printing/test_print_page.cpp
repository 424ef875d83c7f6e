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

constexpr std::uint32_t pausingWarnings = warningCarriageCover | warningMediaCover | warningExternalUnit |
                                          warningDryerFailure | warningDryerNotReady | warningsOfUnwinding;

void Pause() {
  TWFlogger::Printf(MainAppLog(), "EnterLocalMode from TestPrintPage");
  CTRL_EnterLocalMode({.waitsForPass = true});
}

/// The question closes when the print ends, and is not asked for one that is being aborted.
bool MayGoOn() {
  const auto goesOn = [] { return CurrentJob.testDrawRunning && JobIsWanted(); };
  const TWFmandate::Scope scope(TWFmandate::Current().While(goesOn));
  return goesOn() && MayPullAtRolls() && goesOn();
}

void Resume() {
  const bool hasFold = CTRL_GetStatus(StatusCode::foldDetected) != 0;
  if (CTRL_IsRemoteMode() || CTRL_IsCoverOpen() || hasFold || !MayGoOn()) return;  // the page tells why
  StopMediaFeed();
  CTRL_EnterRemoteMode();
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
  if (IsShown() && !CurrentJob.testDrawRunning) return PRINT_TestDraw(endTestDraw);
  const bool isPaused = !CTRL_IsRemoteMode();
  warnings_.Follow(isPaused ? MachineWarnings & pausingWarnings : 0, timerTick);
  ShowStatus();
  ShowPaused(isPaused);
}

void UI_PAGE_TestPrintPage::ShowStatus() {
  TWFwidget& line = GetWidget(ID_STATUS);
  if (FoldDetectedLatch) return line.ShowText("<Fold detected!>");
  if (HasMachineWarning(warningMediaEnd)) return line.ShowText("<End of media>");
  if (warnings_.Shown() != 0) return line.ShowText(warnings_.Text());
  if (ThePlotter->media.ended != 0) return line.ShowText("<End of media>");
  ShowJobState(JobState);
}

bool UI_PAGE_TestPrintPage::OnCommand(const TWFcommand& command) {
  return RunCommand(command, {{ID_TEST_LOCAL, atOnce, Pause}, {ID_TEST_REMOTE, atOnce, Resume}});
}
