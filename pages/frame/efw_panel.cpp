#include "pages/frame/efw_panel.h"

#include <algorithm>

#include "frameworklib/core/app.h"
#include "model/parameters.h"
#include "pages/frame/menu_pages.h"

namespace {

/// The error by which TWFaccounts refuses a name.
constexpr int nameTaken = -1;

}  // namespace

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

void EfwPanel::OnCommand(int id, int /*param*/, bool /*onCommandThread*/) {
  const auto command = std::ranges::find(commands, id, &Command::id);
  if (command != std::end(commands)) {
    (this->*command->carryOut)(*command);
  } else if (const char* const page = MenuPage::PageOf(id)) {
    ShowPage(page);
  }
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
  const auto name = Ask("Enter user name", false);
  if (!name || name->empty()) return 0;
  if (TheApp->AccountExists(*name)) return nameTaken;
  const auto password = Ask("Enter password", true);
  if (!password || password->empty()) return 0;
  const auto confirmation = Ask("Confirm password", true);
  if (!confirmation) return 0;
  return TheApp->AddAccount(command.list, *name, *password, *confirmation, command.level);
}

std::optional<std::string> EfwPanel::Ask(std::string_view prompt, bool hidden) {
  TWFparm answer("", "", nullptr, 0);
  if (!ShowKeyboard(prompt, answer, hidden)) return std::nullopt;
  return answer.GetText();
}
