#include "pages/mechanics/unwinder_test_page.h"

#include "machine/commands/commands.h"
#include "machine/plotter.h"

namespace {

// The ids of these two buttons have no names of their own in control_ids.h.
constexpr ControlId autoMode = ID_XXX1, findDiameters = ID_XXX4;

/// Returns true when the unwinder or the winder is asked to be in automatic mode, in which the program keeps
/// the media tight by the dancers.
bool AreRollsAutomatic() {
  return ThePlotter->unwinder.EnableAutoMode != rollsManual ||
         ThePlotter->winder.EnableAutoMode != rollsManual;
}

}  // namespace

void UI_PAGE_UnWinderTestPage::Declare(PageBuilder& page) {
  constexpr double height = bottom / 6;  // of each of the six buttons
  const auto row = [](int number) { return PagePlace{7, height * number, 1, height}; };
  // The first and the fourth button each start and stop a feed. The two between them feed the media only
  // while they are held.
  page.Add(ID_MEDIA_FEED_REV, Icon("Arrow_up_small"), UI_BUTTON | lampGreen, row(0));
  page.Add(ID_UP, Icon("Arrow_up[30,30]"), UI_BUTTON | UI_MOMENTARY, row(1));
  page.Add(ID_DOWN, Icon("Arrow_down[30,30]"), UI_BUTTON | UI_MOMENTARY, row(2));
  page.Add(ID_MEDIA_FEED_FWD, Icon("Arrow_down_small"), UI_BUTTON | lampGreen, row(3));
  page.Add(autoMode, "Auto mode", UI_BUTTON | lampGreen, row(4));
  page.Add(findDiameters, "Find\ndiameters", UI_BUTTON, row(5));
}

void UI_PAGE_UnWinderTestPage::Refresh(bool /*timerTick*/) {
  GetWidget(autoMode).SetState(AreRollsAutomatic());
}

bool UI_PAGE_UnWinderTestPage::OnCommand(const TWFcommand& command) {
  const CommandTable table = {
      {autoMode, atOnce, [] { CTRL_SetTestModeOfRolls(!AreRollsAutomatic()); }},
      {findDiameters, takesTime, [] { CTRL_Execute(CMD_UW_FIND_DIAMETERS | commandWait); }},
  };
  return RunCommand(command, table);
}
