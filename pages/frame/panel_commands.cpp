#include "pages/frame/panel_commands.h"

#include <utility>

#include "frameworklib/core/app.h"
#include "pages/frame/efw_panel_api.h"
#include "pages/frame/menu_pages.h"
#include "pages/frame/panel_events.h"

namespace {

// Going from page to page.

bool KeepsEventLog() {
  return Parm("Settings.EventLog.EnableLog").IsOn();
}

void Open(const char* page, PanelEvent event) {
  if (KeepsEventLog() && PanelEvents.record) PanelEvents.record(event);
  ThePanel->ShowPage(page);
}

void OpenLocalModePage() {
  if (KeepsEventLog() && PanelEvents.recordPauseReasons) PanelEvents.recordPauseReasons();
  ThePanel->ShowPage("LocalModePage");
}

const char* FirstInfoPage() {
  return Parm("Settings.DisablePrintjobList").IsOn() ? "Info_Firmware" : "Info_PrintedJobs";
}

CommandAnswer OpenPageOfMenu(CommandCall call) {
  const char* const page = MenuPage::PageOf(call.id);
  if (!page) return CommandAnswer::notMine;
  ThePanel->ShowPage(page);
  return CommandAnswer::done;
}

// Settings.

void SelectLanguage() {
  TheApp->SetLanguage(Parm("Settings.LanguageString").GetInt());
  Redisplay();
}

/// 0 when the account was added or the operator gave up, else the error to raise.
int AskForAccount(TWFaccounts::List list, int level) {
  const auto name = EfwPanelApi::AskText("Enter user name");
  if (!name || name->empty()) return 0;
  if (TheApp->AccountExists(*name)) return errorNameTaken;
  const auto password = EfwPanelApi::AskNewPassword("Enter password", "Confirm password");
  return password ? TheApp->AddAccount(list, *name, *password, *password, level) : 0;
}

void AddAccount(TWFaccounts::List list, int level) {
  // A peer program can press the button too, while the keyboard is open.
  static bool asking = false;
  if (std::exchange(asking, true)) return;
  const int error = AskForAccount(list, level);
  asking = false;
  if (error != 0) TheApp->RaiseErrorText(error, "");
}

}  // namespace

void RunPanelCommand(const TWFcommand& command) {
  using enum TWFwork;
  const CommandTable table = {
      {ID_CLOSE_REMOTE_PANEL, atOnce, Redisplay},

      {ID_LOCALMODEPAGE, atOnce, OpenLocalModePage},
      {ID_INFO, atOnce, [] { Open(FirstInfoPage(), PanelEvent::information); }},
      {ID_PRINTEDJOBS, atOnce, [] { ThePanel->ShowPage(FirstInfoPage()); }},
      {FromTo(ID_SETUP, ID_SETTINGS), atOnce, [] { Open("GeneralSettings", PanelEvent::settings); }},
      {ID_ENTER_MENU_MEDIA, atOnce, [] { Open("MediaAndAlignments", PanelEvent::media); }},
      {ID_LEAVE_MEDIA_PAGE, atOnce, [] { Open("LocalModePage", PanelEvent::mediaLeft); }},
      {ID_PARAMETERS, atOnce, [] { Open("Diagnostics", PanelEvent::maintenance); }},
      {ID_SAVEPARMS, atOnce, [] { Open("LocalModePage", PanelEvent::maintenanceLeft); }},
      {ID_CLEANING, atOnce, [] { Open("Cleaning", PanelEvent::cleaning); }},

      {ID_LANGUAGE, atOnce, SelectLanguage},
      {ID_ADDUSER, atOnce, [] { AddAccount(TWFaccounts::users, levelUser); }},
      {ID_ADDPOWERUSER, atOnce, [] { AddAccount(TWFaccounts::users, levelPowerUser); }},
      {ID_ADDADMIN, atOnce, [] { AddAccount(TWFaccounts::users, levelAdministrator); }},
      {ID_ADDTWADMIN, atOnce, [] { AddAccount(TWFaccounts::admins, levelTWAdministrator); }},

      // The buttons of the menus that do no more than open their page.
      {FromTo(1, TWFpanelApi::widgetCount - 1), atOnce, OpenPageOfMenu},
  };
  RunCommandTable(command, table);
}
