/*
 * Builds the layout that both job pages share, and updates its lamps and status line. Declare must
 * have added the widgets before ShowPaused and ShowJobState fetch them.
 */
#include "pages/printing/job_page.h"

#include "model/words/dryer_panel.h"
#include "pages/printing/operating.h"

void JobPage::Declare(PageBuilder& page) {
  page.Add(pause_, Icon("Icon_Pause"), UI_BUTTON | lampYellow, {0, 0, 1, 1});
  page.Add(play_, Icon("Icon_Play"), UI_BUTTON | lampGreen, {1, 0, 1, 1});
  page.Add(ID_ABORTPRINT, Icon("Icon_Abort"), UI_BUTTON, {7, 0, 1, 1});
  if (DryerPanelShown) {
    // The dryer program's own panel leaves room only for a smaller status line.
    page.Add(ID_STATUS, "", UI_SHADOW | UI_LEFT_FIT | UI_FONT_BIG, {1, 1, 5, 0.75});
  } else {
    // The override has to add ID_STATUS, because ShowJobState fetches that widget unconditionally.
    DeclareJobFields(page);
  }
  page.Embed("StatusAndControls");
  page.Embed("FeedCompAndWasher");
}

// With `top` 1.25, the metres reach down to 2.25 and the speed to 3.
void JobPage::AddFigures(PageBuilder& page, double top) {
  page.Add(ID_METERS, "", UI_SHADOW | UI_RIGHT | UI_FONT_HUGE, {6, top, 2, 1});
  page.Add(ID_SPEED, "", UI_SHADOW | UI_RIGHT | UI_FONT_BIG, {6, top + 1, 2, 0.75});
}

void JobPage::Draw(TWFwndApi& window) {
  DrawOperatingPage(window);
}

void JobPage::ShowPaused(bool paused) {
  GetWidget(pause_).SetState(paused);
  GetWidget(play_).SetState(!paused);
}

void JobPage::ShowJobState(JobStateCode state) {
  // While printing with JobSwathes at 0, for example, no text comes back.
  if (const auto text = JobStateText(state)) GetWidget(ID_STATUS).ShowText(*text);
}
