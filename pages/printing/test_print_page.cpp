#include "pages/printing/test_print_page.h"

#include "frameworklib/core/log/logger.h"
#include "machine/commands/modes.h"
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

/// The question closes when the print has ended.
bool MayGoOn() {
  const auto isRunning = [] { return CurrentJob.testDrawRunning.load(); };
  const TWFmandate::Scope scope(TWFmandate::Current().While(isRunning));
  return MayPullAtRolls() && isRunning();
}

void Resume() {
  if (CTRL_IsRemoteMode() || !MayGoOn()) return;
  StopMediaFeed();  // else the belt turns back from it, and the pause key would stop only the feed
  CTRL_EnterRemoteMode();
  CurrentJob.paused = false;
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
  warnings_.Follow(CurrentJob.paused ? MachineWarnings & pausingWarnings : 0, timerTick);
  ShowStatus();
  ShowPaused(CurrentJob.paused);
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
