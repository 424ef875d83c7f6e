#include "pages/frame/panel_commands.h"

#include <algorithm>
#include <utility>

#include "frameworklib/core/app.h"
#include "heads/heads.h"
#include "pages/frame/efw_panel_api.h"
#include "pages/frame/jog_cross.h"
#include "pages/frame/menu_pages.h"
#include "pages/frame/panel_events.h"
#include "pages/kit/watches.h"

namespace {

// Handlers that show pages

/// Shows a page, and makes an entry in the event log. `event` is the code of that entry: it tells that the
/// operator has opened this page, or that he has left another page for it.
void Open(const char* page, EventCode event) {
  ThePanel->ShowPage(page);
  RecordPageEvent(event);
}

/// Shows the main page. When the operator gets there for the first time since the program's start, also asks
/// him why the machine was off, if the settings want a reason.
void OpenLocalModePage() {
  ThePanel->ShowPage("LocalModePage");
  RecordPowerOffReason();
}

/// Answers the button that closes the dryer's panel. That panel belongs to another program, which follows the
/// button and closes the panel by itself. So here only the page that lay under the panel is displayed anew.
void CloseDryerPanel() {
  DryerPanelShown = false;
  Redisplay();
}

/// Returns the page that the information menu begins with: the list of printed jobs, unless the settings hide
/// that list.
const char* FirstInfoPage() {
  return Parm("Settings.DisablePrintjobList").IsOn() ? "Info_Firmware" : "Info_PrintedJobs";
}

/// Shows the page that a menu's button opens. Answers `goesOn` for all controls that are no such button.
CommandAnswer OpenPageOfMenu(CommandCall call) {
  const char* const page = MenuPage::PageOf(call.id);
  if (!page) return CommandAnswer::goesOn;
  ThePanel->ShowPage(page);
  return CommandAnswer::done;
}

// Handlers that change settings

/// Keeps the print area within the width that the machine can print. The area becomes narrower for that. Its
/// start moves only when there would be no room for the smallest area. All measures are in mm.
void FitPrintArea() {
  TWFparm& start = Parm("Status.PrintStart");
  TWFparm& width = Parm("Status.PrintWidth");
  const int machineWidth = Parm("Motion.Carriage.PrintingWidth").GetInt();
  const int leastWidth = static_cast<int>(width.min());
  start.SetInt(std::min(start.GetInt(), machineWidth - leastWidth));
  width.SetInt(std::clamp(width.GetInt(), leastWidth, machineWidth - start.GetInt()));
  for (const int id : {ID_PRINTSTART, ID_PRINTWIDTH}) ThePanel->Widget(id).RefreshValue();
}

/// Records that the operator has changed the media code.
void RecordMediaCode() {
  AddEvent(eventMediaCode);
  Redisplay();
}

void SelectLanguage() {
  TheApp->SetLanguage(Parm("Settings.LanguageString").GetInt());
  Redisplay();
}

/// Asks the operator for name and password of a new account, and adds the account to the list. Returns the
/// error to raise, or 0 when there is none. Giving up is no error.
int AskForAccount(TWFaccounts::List list, int level) {
  const LoginWatch login;
  const auto name = EfwPanelApi::AskText("<Enter user name>");
  if (!name || name->empty()) return 0;
  if (TheApp->AccountExists(*name)) return errorNameTaken;
  const auto password = EfwPanelApi::AskNewPassword("<Enter password>", "<Confirm password>");
  if (!password) return 0;
  // While the keyboard was open, the operator may have been logged out. Whoever stands at the panel now may
  // have no right to add accounts.
  if (login.Changed()) {
    EfwPanelApi::ShowMessage("The account was not added!");
    return 0;
  }
  // AddAccount wants the password twice, to compare both. AskNewPassword has already compared what was typed.
  return TheApp->AddAccount(list, *name, *password, *password, level);
}

/// Lets the operator add an account with this access level.
void AddAccount(TWFaccounts::List list, int level) {
  // While the keyboard is open, another program that is connected to this one can press the button once more.
  // Such a second command is ignored.
  static bool asking = false;
  if (std::exchange(asking, true)) return;
  const int error = AskForAccount(list, level);
  asking = false;
  if (error != 0) TheApp->RaiseErrorText(error, "");
}

}  // namespace

void RunPanelCommand(const TWFcommand& command) {
  if (RunJogCommand(command) || RunModeCommand(command) || RunCleaningCommand(command) ||
      RunUnitCommand(command))
    return;
  using enum TWFwork;
  const CommandTable table = {
      {ID_CLOSE_REMOTE_PANEL, atOnce, CloseDryerPanel},

      {ID_LOCALMODEPAGE, atOnce, OpenLocalModePage},
      {ID_INFO, atOnce, [] { Open(FirstInfoPage(), eventInformationPage); }},
      // This button belongs to the information menu, which the operator has opened already. So there is
      // nothing to record.
      {ID_PRINTEDJOBS, atOnce, [] { ThePanel->ShowPage(FirstInfoPage()); }},
      // Two buttons open the settings: one on the main page, and one in the menu of the settings.
      {FromTo(ID_SETUP, ID_SETTINGS), atOnce, [] { Open("GeneralSettings", eventSettingsPage); }},
      {ID_ENTER_MENU_MEDIA, atOnce, [] { Open("MediaAndAlignments", eventMediaPage); }},
      {ID_LEAVE_MEDIA_PAGE, atOnce, [] { Open("LocalModePage", eventMediaPageLeft); }},
      {ID_PARAMETERS, atOnce, [] { Open("Diagnostics", eventMaintenancePage); }},
      // This button leads back from the maintenance pages. In spite of its name it saves nothing.
      {ID_SAVEPARMS, atOnce, [] { Open("LocalModePage", eventMaintenancePageLeft); }},
      {ID_CLEANING, atOnce, [] { Open("Cleaning", eventCleaningPage); }},

      {FromTo(ID_PRINTSTART, ID_PRINTWIDTH), atOnce, FitPrintArea},
      {ID_MEDIACODE, atOnce, RecordMediaCode},
      // A touch on the job's speed changes its unit, from m/h to m²/h or back.
      {ID_SPEED, atOnce, [] { SpeedAsArea = !SpeedAsArea; }},
      // The head controllers have to know which rows of heads print.
      {ID_ACTIVEHEADSROWS, atOnce, [] { HEAD_UpdateBanks(); }},
      {ID_LANGUAGE, atOnce, SelectLanguage},
      // The list `users` holds the customer's accounts, and `admins` those of the machine's maker.
      {ID_ADDUSER, atOnce, [] { AddAccount(TWFaccounts::users, levelUser); }},
      {ID_ADDPOWERUSER, atOnce, [] { AddAccount(TWFaccounts::users, levelPowerUser); }},
      {ID_ADDADMIN, atOnce, [] { AddAccount(TWFaccounts::users, levelAdministrator); }},
      {ID_ADDTWADMIN, atOnce, [] { AddAccount(TWFaccounts::admins, levelTWAdministrator); }},

      // This row is offered every command that no row above has answered. It answers the buttons of the menus
      // that do no more than open their page.
      {FromTo(1, TWFpanelApi::widgetCount - 1), atOnce, OpenPageOfMenu},
  };
  RunCommandTable(command, table);
}
