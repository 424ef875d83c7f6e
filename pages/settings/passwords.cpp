#include "pages/settings/passwords.h"

#include <algorithm>
#include <iterator>

#include "frameworklib/core/accounts.h"
#include "frameworklib/core/app.h"
#include "frameworklib/core/parameters/parm.h"
#include "model/warnings.h"
#include "pages/frame/efw_panel_api.h"
#include "pages/kit/page_kit.h"

namespace {

constexpr const char* offeredAdmins = "D:/admins.dat";
constexpr std::uint32_t ignorableByService = warningUnwinderNotReady;

constexpr const char* levelNames[] = {
    "", "<Authorized user>", "<Advanced user>", "<Administrator>", "TW-Admin", "Developer",
};
static_assert(std::size(levelNames) == levelDeveloper + 1);

int Level() {
  return TheApp->login.get().userLevel;
}
bool IsLoggedIn() {
  return Level() > levelNone;
}
bool IsLoggedOut() {
  return !IsLoggedIn();
}
bool IsDeveloper() {
  return Level() == levelDeveloper;
}

constexpr PagePlace Left(double y) {
  return {2, y, 2, 0.75};
}
constexpr PagePlace Right(double y) {
  return {4, y, 2, 0.75};
}
constexpr PagePlace Middle(double y) {
  return {2.5, y, 3.5, 0.75};
}

constexpr std::uint32_t button = UI_BUTTON | UI_CENTER;
constexpr std::uint32_t admins = button | UI_LEVEL(levelAdministrator);
constexpr std::uint32_t adminsField =
    UI_EDIT | UI_ALTERNATE_SKIN | UI_SMALL | UI_LEFT | UI_LEVEL(levelAdministrator);

constexpr PageControl controls[] = {
    {292, "ID_USER", "", UI_LABEL | UI_LEFT | UI_FONT_BIG, {2, 0, 5, 1}},
    {290, "ID_LOGIN", "<Login>", button, Left(1.25)},
    {289, "ID_LOGOUT", "<Logout>", button, Right(1.25), IsLoggedIn},
    {291, "ID_CHANGEPASSWORD", "<Change password>", button, Middle(2), IsLoggedIn},
    {293, "ID_UPDATEPASSWORDS", "<Update passwords>", button, Middle(2), IsLoggedOut},
    {285, "ID_ADDUSER", "<Add authorized user>", button | UI_LEVEL(levelUser), Middle(2.75)},
    {286, "ID_ADDPOWERUSER", "<Add advanced user>", button | UI_LEVEL(levelPowerUser), Middle(3.5)},
    {287, "ID_ADDADMIN", "<Add administrator>", admins, Middle(4.25)},
    {288, "ID_ADDTWADMIN", "Add TW Administrator", admins, Middle(5), IsDeveloper},
    {294, "ID_LOGIN_REQUIRED_TO_PRINT", "<Login required to| start printjobs>", admins | lampGreen,
     Left(5.75)},
    {228, "ID_AUTOMATIC_LOGOUT", "<Administator| auto logout>", admins | lampRed, Right(5.75)},
    {229, "ID_AUTOMATIC_LOGOUT_TIMEOUT", "<Timeout (min)>", adminsField, {6, 5.9, 1, 0.5}},
    {295, "ID_DISABLE_HTTP_AUTHENTICATION", "<Disable HTTP authentication>", admins | lampRed, Middle(6.5)},
};

void LogIn() {
  ThePanel->Login(TWFpanelApi::loginAndShow);
  IgnorableWarnings = Level() >= levelTWAdministrator ? ignorableByService : 0;
}

void ChangePassword() {
  const auto password = EfwPanelApi::AskNewPassword("<Enter password>", "<Confirm password>");
  // Whoever was logged out while the keyboard was open changes nothing.
  if (password) TheApp->ChangePassword(TheApp->login.get().userName, *password);
}

void ToggleHttpAuthentication() {
  TWFparm& disabled = TWFparm::FindByName(TWFapp::httpAuthDisabledName);
  disabled.SetInt(disabled.IsZero());
  ThePanel->ShowPage("");
}

}  // namespace

void UI_PAGE_Passwords2::DeclareControls(TWFpage& target, bool /*embedded*/) {
  ClearControls();
  target.EmbedPage("MenuSettings", 277);
  DeclareTable(target, controls);
}

void UI_PAGE_Passwords2::OnEnter() {
  const TWFlogin login = TheApp->login.get();
  if (login.userLevel > levelNone) {
    const char* const level = levelNames[std::min(login.userLevel, levelDeveloper)];
    GetWidget(292).SetText("Logged as %s (%s)", login.userName.c_str(), level);
  }
  GetWidget(295).SetState(TheApp->httpAuthDisabled);
  // Whoever came in over the web has only shown a web password. The service login has no account to change.
  ThePanel->EnableControls(!login.webLogin, {285, 286, 287, 288});
  ThePanel->EnableControls(!login.webLogin && TheApp->AccountExists(login.userName), {291});
}

void UI_PAGE_Passwords2::Refresh(bool /*timerTick*/) {
  ThePanel->ShowControls(IsLoggedOut() && TheApp->CheckAccountsFile(offeredAdmins), {293});
  ThePanel->EnableControls(Level() >= levelAdministrator, {228, 229});
}

bool UI_PAGE_Passwords2::OnCommand(const TWFcommand& command) {
  using enum TWFwork;
  static constexpr PageCommand<UI_PAGE_Passwords2> commands[] = {
      {289, atOnce, [](const auto&) { ThePanel->Login(TWFpanelApi::logoutAndShow); }},
      {290, atOnce, [](const auto&) { LogIn(); }},
      {291, atOnce, [](const auto&) { ChangePassword(); }},
      {293, atOnce, [](const auto&) { TheApp->ImportAccountsFile(offeredAdmins); }},
      {295, atOnce, [](const auto&) { ToggleHttpAuthentication(); }},
  };
  return RunCommand(*this, commands, command) || OnOtherCommand(command);
}
