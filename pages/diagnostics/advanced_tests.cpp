#include "pages/diagnostics/advanced_tests.h"

#include "frameworklib/core/app.h"
#include "machine/commands/apply.h"
#include "machine/commands/status.h"
#include "model/inks.h"
#include "model/machine_model.h"
#include "model/words/head_state.h"
#include "pages/frame/efw_panel_api.h"
#include "pages/frame/test_print_commands.h"

namespace {

// The styles of the controls. Those with `service` need the access level of an administrator.
constexpr std::uint32_t service = UI_LEVEL(levelAdministrator), serviceButton = UI_BUTTON | service;
constexpr std::uint32_t number = UI_EDIT | UI_RIGHT, list = UI_EDIT | UI_LEFT;

/// A button that prints a test pattern, and the place of this button on the page, in cells.
struct Pattern {
  ControlId id;
  const char* caption;
  double x, y;
};
/// Test patterns for a service engineer. They can be printed only while the heads are ready and all covers
/// are closed.
constexpr Pattern servicePatterns[] = {
    {ID_X_ALIGNMENT_TEST_FINE, "X Fine forward", 1.5, 4},
    {ID_X_ALIGNMENT_TEST_FINE_REV, "X Fine reverse", 3, 4},
    {ID_SLANT_REL_BLACK, "Slant rel. black", 1.5, 4.75},
    {ID_LONGBIDIRTEST, "Long bidir alignment", 3, 4.75},
    {ID_PLANAR_TEST, "Planar check test", 1.5, 5.5},
    {ID_ADVANCE_BIDIR_TEST, "Advance bidir test", 3, 5.5},
    {ID_X_ALIGNMENT_CHECK, "Carriage bar Check", 1.5, 6.25},
    {ID_VERTICAL_LINES, "Vertical Lines", 3, 6.25},
    {ID_X_SW_ENC_CHECK, "X encoder check", 1.5, 7},
};

/// Declares the settings of the test prints. The buttons "1" to "8" choose the inks that take part.
void AddSettings(PageBuilder& page) {
  page.Add(ID_ACTIVEHEADSROWS, "Active rows", list, {1.5, 0, 1, 1});
  page.Add(ID_PRINTSTART, "Print start", number, {2.75, 0, 1, 1});
  page.Add(ID_TESTWIDTH, "Test width", number, {3.75, 0, 1, 1});
  page.Add(ID_TESTLENGTH, "Test length", number, {4.75, 0, 1, 1});
  page.Add(ID_TESTDISABLEMEDIAFEEDING, "Disable feeding", serviceButton | lampRed, {6, 0.25, 1.5, 0.75});
  page.AddRow(ID_TESTCOLOR1, {"1", "2", "3", "4", "5", "6", "7", "8"}, UI_BUTTON | UI_ICON_RIGHT | lampGreen,
              {1.5, 1.5, 0.75, 0.75});
  page.Add(ID_FULLDENSITY_PRINTMODE, "Print mode", list, {1.5, 2.5, 3.5, 1});
  page.Add(ID_FULLDENSITY_PRINTDIR, "Direction", list, {5, 2.5, 1.5, 1});
  page.Add(ID_TESTDOTSIZE, "Dot size", UI_EDIT | UI_CENTER, {6.5, 2.5, 1, 1});
}

/// Declares the buttons that start the test prints.
void AddPatterns(PageBuilder& page) {
  const auto at = [](double x, double y) { return PagePlace{x, y, 1.5, 0.75}; };
  page.Add(ID_FULLDENSITY, "Full density", UI_BUTTON, at(6, 4));
  page.Add(ID_TESTDRAW_ALL_LEVELS, "All levels test draw", UI_BUTTON, at(6, 4.75));
  page.Add(ID_TESTDRAW, "Test draw", UI_BUTTON, at(6, 5.5));
  for (const auto& [id, caption, x, y] : servicePatterns) page.Add(id, caption, serviceButton, at(x, y));
  // On the VXK family this place has the button for the check of the carriage's two encoders. On all other
  // models it has the button for the test print "Grid".
  if (ModelIs(models::vxkFamily)) {
    page.Add(ID_X_DUAL_ENC_CHECK, "Dual X encoder check", serviceButton | lampBlue, at(3, 7));
  } else {
    page.Add(ID_TEST_GRID, "Grid", serviceButton, at(3, 7));
  }
  page.Add(ID_TEST_BITMAP, "Bitmap", serviceButton, {1.5, 8.2, 1.5, 0.8});
  page.Add(ID_FEEDING_STEP_TEST, "Feeding step test", serviceButton, {1.5, 9.2, 1.5, 0.8});
  page.Add(ID_FEEDING_STEP_ADVANCE, "Step (mm)", number | service, {3, 9, 1, 1});
  page.Add(ID_FEEDING_COMP_TEST, "Feeding cross", UI_BUTTON | UI_CENTER | UI_FONT_SMALL,
           {4.5, 9.2, 1.5, 0.8});
  // "WF" is the test print for the waveforms. Only the maker's engineers get to see its button.
  if (UserLevel() > levelAdministrator) page.Add(ID_TEST_WF_SPEED, "WF", serviceButton, {4.5, 4, 0.5, 0.75});
}

}  // namespace

void UI_PAGE_AdvancedTests::Declare(PageBuilder& page) {
  // The page also gets the menu of the maintenance pages. The id is that of the menu's button for this page,
  // which is shown as selected.
  page.Embed("MenuParms", ID_ADVANCEDTEST);
  AddSettings(page);
  AddPatterns(page);
  constexpr bool withFeed = true;  // the jog cross also has the buttons that start and stop the media feed
  EfwPanelApi::AddJogButtons(page, 5.5, 6.75, 0.75, withFeed);
}

/// Brings the buttons "1" to "8" up to date, which choose the inks that take part in a test print. Also hides
/// the button "Bitmap" from everybody but developers.
void UI_PAGE_AdvancedTests::OnEnter() {
  for (int channel = 0; channel < inkChannelLimit; ++channel) {
    const bool isInUse = InkChannelInUse(channel);
    // The operator can't choose an ink that the machine does not use. If such an ink was chosen before, its
    // choice ends here.
    if (!isInUse) Parm("Color%dTestPrint", channel).SetInt(0);
    TWFwidget& button = GetWidget(ID_TESTCOLOR1[channel]);
    button.RefreshValue();
    button.Enable(isInUse);
    button.SetIcon(EfwPanelApi::InkDropPicture(InkChannelColour[channel], EfwPanelApi::DropSize::small),
                   /*blink=*/false);
  }
  Show(UserLevel() >= levelDeveloper, {ID_TEST_BITMAP});
}

void UI_PAGE_AdvancedTests::Refresh(bool /*timerTick*/) {
  const bool areCoversClosed = CTRL_GetStatusBits({StatusCode::carriageHalt, StatusCode::mediaHalt}) == 0;
  const bool mayPrint = areCoversClosed && HeadsAreReady();
  for (const Pattern& pattern : servicePatterns) Enable(mayPrint, {pattern.id});
  // The check of the carriage's encoders prints nothing. But the head controllers read the encoders for this
  // check, so the heads have to be ready as well.
  Enable(mayPrint, {ID_X_DUAL_ENC_CHECK, ID_TEST_GRID, ID_TEST_BITMAP, ID_FEEDING_STEP_TEST});
  // "Full density" is offered in every state of the heads, except while they start. So it can also be tried
  // in a program that was started with "-no_heads", where jobs run without printing. When the heads are off
  // or have failed, job control refuses the print.
  Enable(areCoversClosed && HeadsInitState != HeadsStateCode::initializing, {ID_FULLDENSITY});
  // A developer may start the two kinds of "Test draw" whatever state the heads are in.
  Enable(UserLevel() >= levelDeveloper ? areCoversClosed : mayPrint, {ID_TESTDRAW_ALL_LEVELS, ID_TESTDRAW});
  // Only the VXK family has this button. On all other models the call does nothing.
  GetWidget(ID_X_DUAL_ENC_CHECK).SetState(DualXCheckRunning != 0);
}

bool UI_PAGE_AdvancedTests::OnCommand(const TWFcommand& command) {
  // The buttons of the other test prints have no row here. The main panel answers them, and finds each test
  // print by the id of its button.
  const CommandTable table = {
      {ID_FEEDING_COMP_TEST, atOnce, DrawTest},
      {ID_FULLDENSITY_PRINTMODE, atOnce, TakeTestPrintMode},
      {ID_X_DUAL_ENC_CHECK, atOnce, CTRL_ToggleDualXCheck},
  };
  return RunCommand(command, table);
}
