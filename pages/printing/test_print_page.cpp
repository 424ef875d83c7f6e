#include "pages/printing/test_print_page.h"

#include "frameworklib/core/log/logger.h"
#include "machine/commands/modes.h"
#include "model/app_log.h"
#include "model/words/machine_state.h"
#include "model/words/plotter_words.h"
#include "model/words/warnings.h"
#include "printing/test_prints.h"

namespace {

void Pause() {
  TWFlogger::Printf(MainAppLog(), "EnterLocalMode from TestPrintPage");
  CTRL_EnterLocalMode({.waitsForPass = true});
}

void Resume() {
  if (CTRL_IsRemoteMode()) return;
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

void UI_PAGE_TestPrintPage::Refresh(bool /*timerTick*/) {
  if (IsShown() && !CurrentJob.testDrawRunning) return PRINT_TestDraw(endTestDraw);
  if (FoldDetectedLatch) {
    GetWidget(ID_STATUS).ShowText("<Fold detected!>");
  } else if (HasMachineWarning(warningMediaEnd)) {
    GetWidget(ID_STATUS).ShowText("<End of media>");
  } else {
    ShowJobState(JobState);
  }
  ShowPaused(CurrentJob.paused);
}

bool UI_PAGE_TestPrintPage::OnCommand(const TWFcommand& command) {
  return RunCommand(command, {{ID_TEST_LOCAL, atOnce, Pause}, {ID_TEST_REMOTE, atOnce, Resume}});
}
