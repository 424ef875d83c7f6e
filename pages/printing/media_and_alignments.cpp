#include "pages/printing/media_and_alignments.h"

#include <utility>

#include "frameworklib/automation/driver/axis.h"
#include "frameworklib/core/app.h"
#include "machine/commands/commands.h"
#include "machine/commands/modes.h"
#include "machine/measures.h"
#include "model/machine_model.h"
#include "model/media_profile.h"
#include "model/words/head_state.h"
#include "model/words/job_state.h"
#include "model/words/machine_state.h"
#include "pages/frame/efw_panel_api.h"
#include "pages/frame/media_dialogs.h"
#include "pages/frame/test_print_commands.h"
#include "pages/printing/operating.h"
#include "printing/print_modes.h"

namespace {

constexpr std::uint32_t number = UI_EDIT | UI_RIGHT, smallButton = UI_BUTTON | UI_CENTER | UI_FONT_SMALL;

/// The alignment is then tested in a chosen print mode.
bool HasServiceLayout() {
  return Parm("Settings.test_level").GetInt() == 1;
}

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

void AddAlignment(PageBuilder& page) {
  const bool isService = HasServiceLayout();
  page.Frame("<Bidirectional alignment>", isService ? PagePlace{1, 2.8, 6, 2} : PagePlace{1, 3.1, 6, 1});
  if (isService) page.Add(ID_FULLDENSITY_PRINTMODE, "Print mode", UI_EDIT | UI_LEFT, {1, 2.8, 6, 1});

  const double y = isService ? 4 : 3.25;
  page.Add(ID_PRINTSTART, "<Print start>", number, {1, y, 1, 0.75});
  page.Add(ID_BIDIR_ALIGNMENT_TEST, "<Test>", smallButton, {2, y + 0.25, 1, 0.5});
  page.Add(ID_BIDIR_ALIGNMENT_VERIFICATION, "<Check>", smallButton, {6, y + 0.25, 1, 0.5});
  if (UvMachine) {
    page.Add(ID_BIDIR1, "StdSpeed", number, {3, y - 0.25, 1.5, 1});
    page.Add(ID_BIDIR3, "MaxSpeed", number, {4.5, y - 0.25, 1.5, 1});
  } else if (ModelIs(models::legacyFamily)) {
    page.AddRow(ID_BIDIR1, {"StdSpeed", "HiSpeed", "MaxSpeed"}, number, {3, y, 1, 0.75});
  } else {
    page.AddRow(ID_BIDIR1, {"StdSpeed", "HiSpeed", "FastSpeed", "MaxSpeed"}, number, {3, y, 0.75, 0.75});
  }
}

void AddUvLamps(PageBuilder& page, double top) {
  constexpr std::uint32_t text = UI_LABEL | UI_CENTER | UI_FONT_MEDIUM, field = UI_EDIT | UI_FONT_NONE;
  const double y = top + 0.1;
  page.Frame("UV lamps", {1, top, 6, 0.75});
  page.Add(ID_TEXT1, "<Power>", text, {1, y, 0, 0.55});
  page.Add(ID_UV_LAMPS_POWER, "<Power>", field | UI_RIGHT, {afterLast, y, 1, 0.55});
  page.Add(ID_TEXT2, "<Light>", text, {afterLast, y, 0, 0.55});
  page.Add(ID_UV_BOTH_LAMPS, "<Light>", field | UI_CENTER, {afterLast, y, 1, 0.55});
}

void AddTestSheet(PageBuilder& page) {
  page.Add(ID_TEXT10, "Test sheet", UI_LABEL | UI_RIGHT | UI_FONT_MEDIUM, {1.5, 9.35, 1.5, 0.5});
  page.Add(ID_FEEDING_SHEET_FWD, "Load", smallButton, {3, 9.25, 1, 0.75});
  page.Add(ID_FEEDING_SHEET_BCK, "Eject", smallButton, {4, 9.25, 1, 0.75});
}

void MoveTestSheet(CommandCall call) {
  constexpr int way = 580'000;  // counts
  CTRL_Execute(CMD_Y_POSITION | commandWait, call.id == ID_FEEDING_SHEET_FWD ? way : -way, moveRelative,
               YJogSpeed());
}

void AddOrDeleteProfile(CommandCall call) {
  call.id == ID_ADDMEDIA ? MEDIA_NewProfile() : MEDIA_DeleteProfile();
  Redisplay();
}

void SaveAndLeave() {
  MEDIA_SaveProfile(MEDIA_CurrentName());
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
  AddFeedingCompensation(page, 7, 4);
  EfwPanelApi::AddJogButtons(page, 5.5, 6.75, 0.75, true);
  if (UserLevel() > levelAdministrator) AddTestSheet(page);
  page.Add(ID_SAVEMEDIA, Icon("Icon_Back"), UI_BUTTON, {0, 9, 1, 1});
}

void UI_PAGE_MediaAndAlignments::OnEnter() {
  profile_ = MEDIA_CurrentName();
  Enable(profile_ != defaultMediaName && !JobRuns(), {ID_DELMEDIA});
  GetWidget(ID_TEXT10).SetMargins(4, 0);
}

void UI_PAGE_MediaAndAlignments::Refresh(bool /*timerTick*/) {
  const bool isFree = !JobRuns() && HeadsAreReady();
  Enable(isFree, {ID_MEDIANAME, ID_ADDMEDIA, ID_MEDIA_WIDTH, ID_TEXT1[0], ID_BIDIR_ALIGNMENT_TEST,
                  ID_BIDIR_ALIGNMENT_VERIFICATION});
  const int tested = PRINT_TestMode().speedClass;
  for (int speedClass = 0; speedClass < ID_BIDIR1.count; ++speedClass) {
    Enable(isFree && (!HasServiceLayout() || speedClass == tested), {ID_BIDIR1[speedClass]});
  }
}

CommandAnswer UI_PAGE_MediaAndAlignments::ChangeProfile() {
  MEDIA_SaveProfile(std::exchange(profile_, MEDIA_CurrentName()));
  MEDIA_LoadProfile(profile_);
  Redisplay();
  return OnToHeadGapMove();
}

bool UI_PAGE_MediaAndAlignments::OnCommand(const TWFcommand& command) {
  const CommandTable table = {
      {ID_MEDIANAME, atOnce, [this] { return ChangeProfile(); }},
      {ID_MEDIANAME, takesTime, [] { CTRL_MoveToHeadGap(); }},
      {ID_HEAD_HEIGHT, atOnce, SaveHeadGap},
      {ID_HEAD_HEIGHT, takesTime, [] { CTRL_MoveToHeadGap(); }},
      {FromTo(ID_ADDMEDIA, ID_DELMEDIA), atOnce, AddOrDeleteProfile},
      {ID_FULLDENSITY_PRINTMODE, atOnce, TakeTestPrintMode},
      {ID_FEEDING_COMP_TEST, atOnce, DrawTest},
      {FromTo(ID_BIDIR_ALIGNMENT_TEST, ID_BIDIR_ALIGNMENT_VERIFICATION), atOnce, DrawTest},
      {FromTo(ID_FEEDING_SHEET_FWD, ID_FEEDING_SHEET_BCK), takesTime, MoveTestSheet},
      {ID_SAVEMEDIA, atOnce, SaveAndLeave},
  };
  return RunCommand(command, table);
}
