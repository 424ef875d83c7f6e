#include "pages/settings/passwords.h"

#include <algorithm>
#include <iterator>

#include "frameworklib/core/accounts.h"
#include "frameworklib/core/app.h"
#include "model/words/warnings.h"
#include "pages/frame/efw_panel_api.h"

namespace {

/// A newer list of the maker's accounts, on a USB stick. The page offers to import it.
constexpr const char* offeredAdmins = "D:/admins.dat";
/// The warning that somebody of the machine's maker may choose to ignore, and then print all the same.
constexpr std::uint32_t ignorableByService = warningUnwinderNotReady;

/// The name of each access level, from levelNone on.
constexpr const char* levelNames[] = {
    "", "<Authorized user>", "<Advanced user>", "<Administrator>", "TW-Admin", "Developer",
};
static_assert(std::size(levelNames) == levelDeveloper + 1);

// These functions return the place of a button whose upper edge is at `y`. A row has two buttons side by
// side, or one in the middle.
constexpr PagePlace LeftHalf(double y) {
  return {2, y, 2, 0.75};
}
constexpr PagePlace RightHalf(double y) {
  return {4, y, 2, 0.75};
}
constexpr PagePlace Middle(double y) {
  return {2.5, y, 3.5, 0.75};
}

void LogIn() {
  ThePanel->Login(TWFpanelApi::loginAndShow);
  // Which warnings can be ignored depends on who has just logged in. This holds until the next login here, or
  // until the machine starts again. A logout does not change it.
  IgnorableWarnings = UserLevel() >= levelTWAdministrator ? ignorableByService : 0;
}

void ChangePassword() {
  const LoginWatch login;
  const auto password = EfwPanelApi::AskNewPassword("<Enter password>", "<Confirm password>");
  if (!password) return;
  // While the keyboard was open, the operator may have been logged out, or a browser may have logged somebody
  // else in. Then nobody knows any more who has typed the password.
  if (login.Changed() || !TheApp->ChangePassword(login.Seen().userName, *password))
    EfwPanelApi::ShowMessage("The password was not changed!");
}

/// Switches on or off that browsers have to log in.
void ToggleHttpAuthentication() {
  TWFparm& disabled = TWFparm::FindByName(TWFapp::httpAuthDisabledName);
  disabled.SetInt(disabled.IsZero());
  Redisplay();
}

}  // namespace

void UI_PAGE_Passwords2::Declare(PageBuilder& page) {
  constexpr std::uint32_t button = UI_BUTTON | UI_CENTER;
  constexpr std::uint32_t forAdmins = UI_LEVEL(levelAdministrator);
  const int level = login_.emplace().Seen().userLevel;

  page.Embed("MenuSettings", ID_PASSWORDS);  // the menu, with this page's button selected
  page.Add(ID_USER, "", UI_LABEL | UI_LEFT | UI_FONT_BIG, {2, 0, 5, 1});
  page.Add(ID_LOGIN, "<Login>", button, LeftHalf(1.25));
  if (level > levelNone) {
    page.Add(ID_LOGOUT, "<Logout>", button, RightHalf(1.25));
    page.Add(ID_CHANGEPASSWORD, "<Change password>", button, Middle(2));
  } else {
    // While nobody is logged in, this button has the place of "Change password". It imports a newer list of
    // the maker's accounts from a USB stick, and Refresh shows it only while such a list is there.
    page.Add(ID_UPDATEPASSWORDS, "<Update passwords>", button, Middle(2));
  }

  page.Add(ID_ADDUSER, "<Add authorized user>", button | UI_LEVEL(levelUser), Middle(2.75));
  page.Add(ID_ADDPOWERUSER, "<Add advanced user>", button | UI_LEVEL(levelPowerUser), Middle(3.5));
  page.Add(ID_ADDADMIN, "<Add administrator>", button | forAdmins, Middle(4.25));
  if (level == levelDeveloper) page.Add(ID_ADDTWADMIN, "Add TW Administrator", button | forAdmins, Middle(5));

  constexpr std::uint32_t option = button | forAdmins;
  constexpr std::uint32_t field = UI_EDIT | UI_ALTERNATE_SKIN | UI_SMALL | UI_LEFT | forAdmins;
  page.Add(ID_LOGIN_REQUIRED_TO_PRINT, "<Login required to| start printjobs>", option | lampGreen,
           LeftHalf(5.75));
  page.Add(ID_AUTOMATIC_LOGOUT, "<Administator| auto logout>", option | lampRed, RightHalf(5.75));
  page.Add(ID_AUTOMATIC_LOGOUT_TIMEOUT, "<Timeout (min)>", field, {6, 5.9, 1, 0.5});
  page.Add(ID_DISABLE_HTTP_AUTHENTICATION, "<Disable HTTP authentication>", option | lampRed, Middle(6.5));
}

void UI_PAGE_Passwords2::OnEnter() {
  const TWFlogin& login = login_->Seen();
  if (login.userLevel > levelNone) {
    const char* const level = levelNames[std::min(login.userLevel, levelDeveloper)];
    GetWidget(ID_USER).SetText("Logged as %s (%s)", login.userName.c_str(), level);
  }
  GetWidget(ID_DISABLE_HTTP_AUTHENTICATION).SetState(TheApp->httpAuthDisabled);
  // A browser can log somebody in at this panel, who then has typed no password here. So he may neither add
  // accounts nor change a password. The service login has no account, and so no password to change.
  Enable(!login.webLogin, {FromTo(ID_ADDUSER, ID_ADDTWADMIN)});
  Enable(!login.webLogin && TheApp->AccountExists(login.userName), {ID_CHANGEPASSWORD});
}

void UI_PAGE_Passwords2::Refresh(bool /*timerTick*/) {
  // A browser can log somebody in or out while the page is shown. For browsers a hidden page is refreshed
  // too, and `login_` is empty until the page is first declared.
  if (IsShown() && login_->Changed()) return Redisplay();
  // Looks each time whether the operator has plugged in a USB stick with a newer list of accounts.
  Show(UserLevel() == levelNone && TheApp->CheckAccountsFile(offeredAdmins), {ID_UPDATEPASSWORDS});
  // A touch of the other options asks an operator who is no administrator to log in. These two are disabled
  // for him.
  Enable(UserLevel() >= levelAdministrator, {ID_AUTOMATIC_LOGOUT, ID_AUTOMATIC_LOGOUT_TIMEOUT});
}

bool UI_PAGE_Passwords2::OnCommand(const TWFcommand& command) {
  const CommandTable table = {
      {ID_LOGIN, atOnce, LogIn},
      {ID_LOGOUT, atOnce, [] { ThePanel->Login(TWFpanelApi::logoutAndShow); }},
      {ID_CHANGEPASSWORD, atOnce, ChangePassword},
      {ID_UPDATEPASSWORDS, atOnce, [] { TheApp->ImportAccountsFile(offeredAdmins); }},
      {ID_DISABLE_HTTP_AUTHENTICATION, atOnce, ToggleHttpAuthentication},
  };
  return RunCommand(command, table);
}
