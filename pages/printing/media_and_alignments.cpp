#include "pages/printing/media_and_alignments.h"

#include "frameworklib/core/app.h"
#include "machine/commands/commands.h"
#include "machine/commands/modes.h"
#include "model/machine_model.h"
#include "model/media_profile.h"
#include "model/words/head_state.h"
#include "model/words/job_state.h"
#include "model/words/machine_state.h"
#include "pages/frame/efw_panel_api.h"
#include "pages/frame/jog_cross.h"
#include "pages/frame/media_dialogs.h"
#include "pages/frame/test_print_commands.h"
#include "pages/printing/operating.h"
#include "printing/print_modes.h"

namespace {

constexpr std::uint32_t number = UI_EDIT | UI_RIGHT, smallButton = UI_BUTTON | UI_CENTER | UI_FONT_SMALL;

/// Returns true when the settings ask for the layout for service engineers. In that layout a print mode can
/// be chosen for the test prints of the alignment.
bool HasServiceLayout() {
  return Parm("Settings.test_level").GetInt() == 1;
}

/// Adds the field that chooses the profile, the profile's general settings, and the buttons that add and
/// delete profiles.
void AddProfile(PageBuilder& page) {
  constexpr std::uint32_t button = UI_BUTTON | UI_CENTER | UI_FONT_HUGE;
  const bool withTension = ShowsMediaTension();
  page.Frame("<Media>", {1, 1.1, 6, 1});
  page.Add(ID_MEDIANAME, "<Media name>", UI_EDIT | UI_LEFT, {1, 1.25, withTension ? 2.25 : 3, 0.75});
  if (withTension) page.Add(ID_MEDIA_TENSION, "<Tensioning>", UI_EDIT | UI_LEFT, {3.25, 1.25, 0.75, 0.75});
  page.Add(ID_HEAD_HEIGHT, "<Head gap>", number, {4, 1.25, 1, 0.75});
  page.Add(ID_MEDIA_WIDTH, "<Width>", number, {5, 1.25, 1, 0.75});
  page.Add(ID_ADDMEDIA, Icon("Icon_Add[24,24]"), button, {6, 1.5, 0.5, 0.5});
  page.Add(ID_DELMEDIA, Icon("Icon_Trash[24,24]"), button, {6.5, 1.5, 0.5, 0.5});
}

/// Adds the fields of the bidirectional alignment, by which the passes in one direction fit those in the
/// other. There is a field for each speed of the carriage. Also adds the buttons of the test prints for the
/// alignment.
void AddAlignment(PageBuilder& page) {
  const bool isService = HasServiceLayout();
  page.Frame("<Bidirectional alignment>", isService ? PagePlace{1, 2.8, 6, 2} : PagePlace{1, 3.1, 6, 1});
  if (isService) page.Add(ID_FULLDENSITY_PRINTMODE, "Print mode", UI_EDIT | UI_LEFT, {1, 2.8, 6, 1});

  const double y = isService ? 4 : 3.25;
  page.Add(ID_PRINTSTART, "<Print start>", number, {1, y, 1, 0.75});
  page.Add(ID_BIDIR_ALIGNMENT_TEST, "<Test>", smallButton, {2, y + 0.25, 1, 0.5});
  page.Add(ID_BIDIR_ALIGNMENT_VERIFICATION, "<Check>", smallButton, {6, y + 0.25, 1, 0.5});
  if (UvMachine) {
    // A UV machine prints only at the first and the third of the four speeds. So the third is its "MaxSpeed".
    page.Add(ID_BIDIR1, "StdSpeed", number, {3, y - 0.25, 1.5, 1});
    page.Add(ID_BIDIR3, "MaxSpeed", number, {4.5, y - 0.25, 1.5, 1});
  } else if (ModelIs(models::legacyFamily)) {
    page.AddRow(ID_BIDIR1, {"StdSpeed", "HiSpeed", "MaxSpeed"}, number, {3, y, 1, 0.75});
  } else {
    page.AddRow(ID_BIDIR1, {"StdSpeed", "HiSpeed", "FastSpeed", "MaxSpeed"}, number, {3, y, 0.75, 0.75});
  }
}

/// Adds the power of the UV lamps, and the choice whether one lamp or both shine in each pass.
void AddUvLamps(PageBuilder& page, double top) {
  constexpr std::uint32_t text = UI_LABEL | UI_CENTER | UI_FONT_MEDIUM, field = UI_EDIT | UI_FONT_NONE;
  const double y = top + 0.1;
  page.Frame("UV lamps", {1, top, 6, 0.75});
  // A text with the width 0 is as wide as its words.
  page.Add(ID_TEXT1, "<Power>", text, {1, y, 0, 0.55});
  page.Add(ID_UV_LAMPS_POWER, "<Power>", field | UI_RIGHT, {afterLast, y, 1, 0.55});
  page.Add(ID_TEXT2, "<Light>", text, {afterLast, y, 0, 0.55});
  page.Add(ID_UV_BOTH_LAMPS, "<Light>", field | UI_CENTER, {afterLast, y, 1, 0.55});
}

/// Adds the buttons that feed a sheet for test prints in and out again.
void AddTestSheet(PageBuilder& page) {
  page.Add(ID_TEXT10, "Test sheet", UI_LABEL | UI_RIGHT | UI_FONT_MEDIUM, {1.5, 9.35, 1.5, 0.5});
  page.Add(ID_FEEDING_SHEET_FWD, "Load", smallButton, {3, 9.25, 1, 0.75});
  page.Add(ID_FEEDING_SHEET_BCK, "Eject", smallButton, {4, 9.25, 1, 0.75});
}

void MoveTestSheet(CommandCall call) {
  // In counts of the belt's encoder. This is some 45 cm at the default resolution, and less on machines with
  // a finer encoder.
  constexpr int way = 580'000;
  MoveMedia(call.id == ID_FEEDING_SHEET_FWD ? way : -way);
}

/// Answers the buttons that add a profile and delete the current one.
void AddOrDeleteProfile(CommandCall call) {
  call.id == ID_ADDMEDIA ? MEDIA_NewProfile() : MEDIA_DeleteProfile();
  Redisplay();
}

void SaveAndLeave() {
  MEDIA_SaveChanges(/*evenUnchanged=*/true);
  EfwPanelApi::GiveCommand(ID_LEAVE_MEDIA_PAGE);
}

}  // namespace

void UI_PAGE_MediaAndAlignments::Declare(PageBuilder& page) {
  AddProfile(page);
  AddAlignment(page);
  const double top = HasServiceLayout() ? 5.5 : 5;
  if (UvMachine) {
    AddUvLamps(page, top);
  } else if (ModelIs(models::withWasher)) {
    AddAntiFoamTiming(page, top);
  }
  AddFeedingCompensation(page, /*top=*/7, /*width=*/4);
  EfwPanelApi::AddJogButtons(page, /*x=*/5.5, /*y=*/6.75, /*cell=*/0.75, /*withFeed=*/true);
  if (UserLevel() > levelAdministrator) AddTestSheet(page);  // only the machine's maker has a higher level
  page.Add(ID_SAVEMEDIA, Icon("Icon_Back"), UI_BUTTON, {0, 9, 1, 1});
}

void UI_PAGE_MediaAndAlignments::OnEnter() {
  GetWidget(ID_TEXT10).SetMargins(4, 0);  // pixels, between the text "Test sheet" and the button beside it
}

void UI_PAGE_MediaAndAlignments::Refresh(bool /*timerTick*/) {
  // The profile is looked at each time, because a browser can change it while the page is shown.
  Enable(MEDIA_CurrentName() != defaultMediaName && !JobRuns(), {ID_DELMEDIA});
  const bool isFree = !JobRuns() && HeadsAreReady();
  // ID_TEXT1[0] is the text beside the power of the UV lamps. Only this text turns grey: the field itself
  // stays enabled, so the operator can also change the power during a job.
  Enable(isFree, {ID_MEDIANAME, ID_ADDMEDIA, ID_MEDIA_WIDTH, ID_TEXT1[0], ID_BIDIR_ALIGNMENT_TEST,
                  ID_BIDIR_ALIGNMENT_VERIFICATION});
  // In the layout for service engineers only one alignment can be changed. It is that of the speed at which
  // the test prints are made.
  const int tested = PRINT_TestMode().speedClass;
  for (int speedClass = 0; speedClass < ID_BIDIR1.count; ++speedClass) {
    Enable(isFree && (!HasServiceLayout() || speedClass == tested), {ID_BIDIR1[speedClass]});
  }
}

bool UI_PAGE_MediaAndAlignments::OnCommand(const TWFcommand& command) {
  // Where an id has two rows, the second one runs only when the handler of the first has answered `goesOn`.
  const CommandTable table = {
      {ID_MEDIANAME, atOnce, ShowMedia},
      {ID_MEDIANAME, takesTime, [] { CTRL_MoveToHeadGap(); }},
      {ID_HEAD_HEIGHT, atOnce, SaveHeadGap},
      {ID_HEAD_HEIGHT, takesTime, [] { CTRL_MoveToHeadGap(); }},
      {FromTo(ID_ADDMEDIA, ID_DELMEDIA), atOnce, AddOrDeleteProfile},
      {ID_FULLDENSITY_PRINTMODE, atOnce, TakeTestPrintMode},
      {ID_FEEDING_COMP_TEST, atOnce, DrawTest},  // at present this page has no button for this test print
      {FromTo(ID_BIDIR_ALIGNMENT_TEST, ID_BIDIR_ALIGNMENT_VERIFICATION), atOnce, DrawTest},
      {FromTo(ID_FEEDING_SHEET_FWD, ID_FEEDING_SHEET_BCK), takesTime, MoveTestSheet},
      {ID_SAVEMEDIA, atOnce, SaveAndLeave},
  };
  return RunCommand(command, table);
}
