#pragma once

#include "pages/frame/efw_panel_api.h"
#include "pages/kit/operator_page.h"

/// For the tests of the main panel, whatever the operator's pages do: the page "Controls" with what the panel
/// answers and refreshes. To be made before the program starts, and destroyed after it has ended.
class OwnPages final : public OperatorPage {
 public:
  OwnPages() : OperatorPage("Controls") {}

  void Draw(TWFwndApi& window) override {
    window.SetBackground(EfwPanelApi::BootBackground());
    window.RestoreBackground(0, 0, 0, 0);
  }
  void Refresh(bool /*timerTick*/) override {
    if (IsShown()) EfwPanelApi::DrawHeadsMap(true);
  }

 private:
  void Declare(PageBuilder& page) override {
    EfwPanelApi::AddJogButtons(page, 3.5, 3.5, 1, true);
    page.Add(ID_HEADS_UP, Icon("Icon_Heads_up"), UI_BUTTON | UI_MOMENTARY, {7, 3.5, 1, 1});
    page.Add(ID_ABORTPRINT, Icon("Icon_Abort"), UI_BUTTON, {7, 0, 1, 1});
    page.Add(ID_PRINTSTART, "Start", UI_EDIT, {1.5, 3.5, 1, 1});
    page.Add(ID_PRINTWIDTH, "Width", UI_EDIT, {1.5, 5, 1, 1});
    page.Add(ID_VACUUM, "Vacuum", UI_BUTTON | lampGreen, {0, 8, 2, 1});
    page.Add(ID_IR_POWER_BUTTON, "IR", UI_BUTTON, {2, 8, 1, 1});
    double y = 0;
    for (const ControlId& text : {ID_JOBNAME, ID_METERS, ID_SPEED})
      page.Add(text, "", UI_LABEL, {0, y++, 3, 1});
  }
};
