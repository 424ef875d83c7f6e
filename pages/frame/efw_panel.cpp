#include "pages/frame/efw_panel.h"

#include <algorithm>

#include "frameworklib/core/app.h"
#include "model/parameters.h"
#include "pages/frame/menu_pages.h"

/// What a control's id stands for when no page has answered to it.
struct EfwPanel::Command {
  int id;
  void (EfwPanel::*carryOut)(const Command&);
  const char* page = "";
  TWFaccounts::List list = TWFaccounts::users;
  int level = levelNone;  ///< of the new account
};

const EfwPanel::Command EfwPanel::commands[] = {
    {.id = 30, .carryOut = &EfwPanel::Redisplay},
    {.id = 210, .carryOut = &EfwPanel::ShowPageOf, .page = "GeneralSettings"},
    {.id = ParmId("Settings.LanguageString"), .carryOut = &EfwPanel::SelectLanguage},
    {.id = 285, .carryOut = &EfwPanel::AddAccount, .level = levelUser},
    {.id = 286, .carryOut = &EfwPanel::AddAccount, .level = levelPowerUser},
    {.id = 287, .carryOut = &EfwPanel::AddAccount, .level = levelAdministrator},
    {.id = 288,
     .carryOut = &EfwPanel::AddAccount,
     .list = TWFaccounts::admins,
     .level = levelTWAdministrator},
};

void EfwPanel::OnCommand(const TWFcommand& command) {
  UI_CarryOut(command, TWFwork::atOnce, [&] {
    const auto row = std::ranges::find(commands, command.id, &Command::id);
    if (row != std::end(commands)) {
      (this->*row->carryOut)(*row);
    } else if (const char* const page = MenuPage::PageOf(command.id)) {
      ShowPage(page);
    }
    return true;
  });
}

void EfwPanel::Redisplay(const Command&) {
  ShowPage("");
}

void EfwPanel::ShowPageOf(const Command& command) {
  ShowPage(command.page);
}

void EfwPanel::SelectLanguage(const Command&) {
  TheApp->SetLanguage(Parm("Settings.LanguageString").GetInt());
  ShowPage("");
}

void EfwPanel::AddAccount(const Command& command) {
  // A peer program can press the button too, while the keyboard is open.
  if (addingAccount_) return;
  addingAccount_ = true;
  const int error = AskForAccount(command);
  addingAccount_ = false;
  if (error != 0) TheApp->RaiseErrorText(error, "");
}

int EfwPanel::AskForAccount(const Command& command) {
  const auto name = AskText("Enter user name");
  if (!name || name->empty()) return 0;
  if (TheApp->AccountExists(*name)) return errorNameTaken;
  const auto password = AskNewPassword("Enter password", "Confirm password");
  return password ? TheApp->AddAccount(command.list, *name, *password, *password, command.level) : 0;
}
