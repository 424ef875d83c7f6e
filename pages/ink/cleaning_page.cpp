#include "pages/ink/cleaning_page.h"

#include <string>

#include "machine/commands/status.h"
#include "machine/plotter.h"
#include "model/inks.h"
#include "model/machine_model.h"
#include "model/words/head_state.h"
#include "model/words/job_state.h"
#include "model/words/warnings.h"
#include "pages/frame/efw_panel_api.h"
#include "printing/job_control.h"

namespace {

constexpr std::uint32_t button = UI_BUTTON | UI_CENTER, bigButton = button | UI_FONT_BIG;

/// Returns true when the ink is selected for the next cleaning. Inks count from 0.
bool IsSelected(int colour) {
  return Parm("Color%dManualCleaning", colour).IsOn();
}

/// Adds a row of buttons, one for each ink, by which the operator selects inks.
void AddColours(PageBuilder& page, const ControlRun& ids, double y) {
  constexpr double size = 0.75;  // of a button, in cells
  for (int colour = 0; colour < InkChannelCount; ++colour) {
    page.Add(ids[colour], std::to_string(colour + 1), UI_BUTTON | UI_ICON_RIGHT | lampGreen,
             {1.5 + size * colour, y, size, size});
  }
}

/// Adds the buttons of the units that have to do with cleaning, as far as the machine has them.
void AddUnits(PageBuilder& page) {
  if (ModelIs(models::withWasher)) {
    page.Add(ID_WASHER, "<Washer>", button | lampGreen, {1.5, 5, 1.25, 1});
    page.Add(ID_ANTIFOAM, "<Anti foam>", button | UI_MOMENTARY, {2.75, 5, 1.25, 1});
  }
  if (HasCappingPumps()) {
    page.Add(ID_CAPPING_PUMPS, "<Enable capping pumps>", button | lampRed, {1.5, 6.15, 2.5, 0.7});
  }
  page.Add(ID_CARRIAGE_MAINTENANCE, "<Move carriage|to maintenance position>", button, {1.5, 7, 2.5, 1});
}

/// Adds the settings of the cleaning during a job: its kind, the metres between two cleanings, and the inks.
void AddAutomaticCleaning(PageBuilder& page) {
  page.Add(ID_AUTOCLEANTYPE, "", UI_EDIT | UI_CENTER, {1.5, 8, 3, 1});
  page.Add(ID_TEXT1, "<every>", UI_CENTER | UI_FONT_MEDIUM, {4.5, 8.5, 0.75, 0.5});
  page.Add(ID_AUTOCLEANFREQUENCY, "", UI_EDIT | UI_CENTER, {5.25, 8, 0.75, 1});
  page.Add(ID_TEXT2, "<meters>", UI_LEFT | UI_FONT_MEDIUM, {6, 8.5, 1, 0.5});
  AddColours(page, ID_AUTOCLEANCOLOR1, 9.1);
}

/// Answers the choice of a kind of automatic cleaning. The choice 0 switches the automatic cleaning off, and
/// then no ink stays selected for it. The page is built anew, because the settings only show while the
/// cleaning is on.
void TakeAutomaticKind() {
  if (!Parm("AutoCleaning").IsOn()) {
    for (int colour = 0; colour < inkChannelLimit; ++colour) Parm("Color%dAutoCleaning", colour).SetInt(0);
  }
  Redisplay();
}

/// Lets a job that runs already follow the new settings of the automatic cleaning, and leaves the page.
void GoBack() {
  PRINT_ComputeAutoCleaningInterval();
  EfwPanelApi::GiveCommand(ID_LOCALMODEPAGE);
}

}  // namespace

void UI_PAGE_Cleaning::Declare(PageBuilder& page) {
  AddColours(page, ID_CLEANCOLOR1, 0.5);
  page.Add(ID_HEAD_CLEANING_SOFT, "<Soft cleaning>", bigButton, {1.5, 1.5, 2, 1.25});
  page.Add(ID_HEAD_CLEANING, "<Cleaning>", bigButton, {3.5, 1.5, 2, 1.25});
  page.Add(ID_HEAD_STRONG_PURGE, "<Strong purge>", bigButton, {5.5, 1.5, 2, 1.25});
  page.Add(ID_PRINTSTART, "<Print start>", UI_EDIT | UI_RIGHT, {1.5, 3.25, 1, 1});
  page.Add(ID_TESTDRAW, "<Test draw>", bigButton, {4.5, 3.25, 3, 1.25});
  AddUnits(page);
  EfwPanelApi::AddJogButtons(page, /*x=*/4.5, /*y=*/5, /*cell=*/1, /*withFeed=*/true);
  AddAutomaticCleaning(page);
  page.Add(ID_BACK_FROM_CLEANING, Icon("Icon_Back"), UI_BUTTON, {0, 9, 1, 1});
}

void UI_PAGE_Cleaning::OnEnter() {
  const bool isAutomatic = Parm("AutoCleaning").IsOn();
  for (int colour = 0; colour < inkChannelLimit; ++colour) {
    // An ink that was selected may have gone out of use since.
    if (!InkChannelInUse(colour)) Select(colour, false);
    const auto drop = EfwPanelApi::InkDropPicture(InkChannelColour[colour], EfwPanelApi::DropSize::small);
    GetWidget(ID_CLEANCOLOR1[colour]).SetIcon(drop, /*blink=*/false);
    GetWidget(ID_AUTOCLEANCOLOR1[colour]).SetIcon(drop, /*blink=*/false);
    Enable(isAutomatic && InkChannelInUse(colour), {ID_AUTOCLEANCOLOR1[colour]});
  }
  // The line "every … meters" tells how often the heads are cleaned during a job.
  Show(isAutomatic, {ID_AUTOCLEANFREQUENCY, FromTo(ID_TEXT1, ID_TEXT2)});
  // The word "meters" keeps 4 pixels away from the field before it.
  GetWidget(ID_TEXT2).SetMargins(4, 0);
}

void UI_PAGE_Cleaning::Refresh(bool /*timerTick*/) {
  // During a cleaning this function changes nothing. So an ink that was selected for the cleaning stays
  // selected, even if its main tank runs low meanwhile.
  if (ThePlotter->ink.cleaningRunning) return;

  const bool mayMove = !JobRuns() && !HasMachineWarning(warningCarriageCover);
  Enable(mayMove, {ID_CARRIAGE_MAINTENANCE});
  const bool mayPrint = mayMove && HeadsAreReady() && CTRL_GetStatus(StatusCode::mediaFeeding) == 0 &&
                        Parm("Status.BoardsPower").IsOn() && Plotter.inkSupply.ready;
  Enable(mayPrint, {ID_TESTDRAW});

  // A cleaning and a fill-up switch the pumps of the capping too. Their button shows its parameter, so the
  // parameter follows the pumps.
  bool isAnyPumpOn = false;
  for (int colour = 0; colour < InkChannelCount; ++colour) {
    isAnyPumpOn |= CTRL_GetStatus(ForInk(StatusCode::cappingPump, colour)) != 0;
  }
  if (TWFparm& pumps = Parm("CappingPumps"); pumps.IsOn() != isAnyPumpOn) {
    pumps.SetInt(isAnyPumpOn);
    GetWidget(ID_CAPPING_PUMPS).RefreshValue();
  }

  // An ink that can't be cleaned any more also loses its selection.
  const bool wasteHasRoom = CTRL_GetStatus(StatusCode::wasteTankFull) == 0;
  for (int colour = 0; colour < inkChannelLimit; ++colour) {
    const bool mayBeChosen = wasteHasRoom && EfwPanelApi::MayCleanColour(colour);
    Enable(mayBeChosen, {ID_CLEANCOLOR1[colour]});
    if (!mayBeChosen) Select(colour, false);
  }
  // These are the three buttons that begin a cleaning.
  Enable(EfwPanelApi::MayClean(), {FromTo(ID_HEAD_STRONG_PURGE, ID_HEAD_CLEANING_SOFT)});
}

bool UI_PAGE_Cleaning::OnCommand(const TWFcommand& command) {
  // The buttons that begin a cleaning or move the machine have no row here, because the main panel answers
  // them.
  const CommandTable table = {
      {ID_CLEANCOLOR1, atOnce, [this](CommandCall call) { TakeSelection(call.which); }},
      {ID_AUTOCLEANTYPE, atOnce, TakeAutomaticKind},
      {ID_BACK_FROM_CLEANING, atOnce, GoBack},
  };
  return RunCommand(command, table);
}

void UI_PAGE_Cleaning::Select(int colour, bool selected) {
  if (IsSelected(colour) == selected) return;
  Parm("Color%dManualCleaning", colour).SetInt(selected);
  GetWidget(ID_CLEANCOLOR1[colour]).RefreshValue();
}

void UI_PAGE_Cleaning::TakeSelection(int colour) {
  // An ink that has a main tank of its own is its own partner. The call then changes nothing.
  Select(TankPartnerOf(colour), IsSelected(colour));
  Refresh(/*timerTick=*/false);
}
