#include "pages/passwords.h"

#include <algorithm>

#include "frameworklib/core/accounts.h"
#include "frameworklib/core/app.h"
#include "frameworklib/core/parm.h"
#include "model/warnings.h"
#include "pages/page_kit.h"

namespace {

constexpr const char* offeredAdmins = "D:/admins.dat";
constexpr const char* httpAuthentication = "TWF.DisableHTTPAuthentication";
/// What service staff may ignore: the unwinder that is not ready.
constexpr std::uint32_t ignorableByService = 1U << 7;
constexpr int passwordsDiffer = -3;

constexpr const char* levelNames[] = {
    "", "<Authorized user>", "<Advanced user>", "<Administrator>", "TW-Admin", "Developer",
};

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

constexpr std::uint32_t button = UI_BUTTON | UI_CENTER;
constexpr std::uint32_t timeField = UI_EDIT | UI_ALTERNATE_SKIN | UI_SMALL | UI_LEFT;

constexpr PageControl controls[] = {
    {292, "ID_USER", "", UI_LABEL | UI_LEFT | UI_FONT_BIG, {2, 0, 5, 1}},
    {290, "ID_LOGIN", "<Login>", button, {2, 1.25, 2, 0.75}},
    {289, "ID_LOGOUT", "<Logout>", button, {4, 1.25, 2, 0.75}, IsLoggedIn},
    {291, "ID_CHANGEPASSWORD", "<Change password>", button, {2.5, 2, 3.5, 0.75}, IsLoggedIn},
    {293, "ID_UPDATEPASSWORDS", "<Update passwords>", button, {2.5, 2, 3.5, 0.75}, IsLoggedOut},
    {285, "ID_ADDUSER", "<Add authorized user>", button | UI_LEVEL(1), {2.5, 2.75, 3.5, 0.75}},
    {286, "ID_ADDPOWERUSER", "<Add advanced user>", button | UI_LEVEL(2), {2.5, 3.5, 3.5, 0.75}},
    {287, "ID_ADDADMIN", "<Add administrator>", button | UI_LEVEL(3), {2.5, 4.25, 3.5, 0.75}},
    {288, "ID_ADDTWADMIN", "Add TW Administrator", button | UI_LEVEL(3), {2.5, 5, 3.5, 0.75}, IsDeveloper},
    {294,
     "ID_LOGIN_REQUIRED_TO_PRINT",
     "<Login required to| start printjobs>",
     button | UI_LEVEL(3) | lampGreen,
     {2, 5.75, 2, 0.75}},
    {228,
     "ID_AUTOMATIC_LOGOUT",
     "<Administator| auto logout>",
     button | UI_LEVEL(3) | lampRed,
     {4, 5.75, 2, 0.75}},
    {229, "ID_AUTOMATIC_LOGOUT_TIMEOUT", "<Timeout (min)>", timeField | UI_LEVEL(3), {6, 5.9, 1, 0.5}},
    {295,
     "ID_DISABLE_HTTP_AUTHENTICATION",
     "<Disable HTTP authentication>",
     button | UI_LEVEL(3) | lampRed,
     {2.5, 6.5, 3.5, 0.75}},
};

void LogIn() {
  ThePanel->Login(TWFpanel::loginAndShow);
  IgnorableWarnings = Level() >= levelTWAdministrator ? ignorableByService : 0;
}

void ChangePassword() {
  const std::string user = TheApp->login.get().userName;
  TWFparm password("", "", nullptr, 0), confirmation("", "", nullptr, 0);
  if (!ThePanel->ShowKeyboard("<Enter password>", password, true)) return;
  if (!ThePanel->ShowKeyboard("<Confirm password>", confirmation, true)) return;
  if (password.GetText() != confirmation.GetText()) {
    TheApp->RaiseErrorText(passwordsDiffer, "");
  } else {
    TheApp->ChangePassword(user, password.GetText());
  }
}

void ToggleHttpAuthentication() {
  TWFparm& disabled = TWFparm::FindByName(httpAuthentication);
  disabled.SetInt(disabled.IsZero());
  ThePanel->ShowPage("");
}

using Call = PageCall<UI_PAGE_Passwords2>;
using enum PageWork;
constexpr PageCommand<UI_PAGE_Passwords2> commands[] = {
    {289, atOnce, [](const Call&) { ThePanel->Login(TWFpanel::logoutAndShow); }},
    {290, atOnce, [](const Call&) { LogIn(); }},
    {291, atOnce, [](const Call&) { ChangePassword(); }},
    {293, atOnce, [](const Call&) { TheApp->ImportAccountsFile(offeredAdmins); }},
    {295, atOnce, [](const Call&) { ToggleHttpAuthentication(); }},
};

}  // namespace

void UI_PAGE_Passwords2::DeclareControls(TWFpage& target, bool /*embedded*/) {
  ClearControls();
  target.EmbedPage("MenuSettings", 277);
  DeclareTable(target, controls);
}

void UI_PAGE_Passwords2::OnEnter() {
  const TWFlogin login = TheApp->login.get();
  if (login.userLevel > levelNone) {
    GetWidget(292).SetText("Logged as %s (%s)", login.userName.c_str(), levelNames[login.userLevel]);
  }
  GetWidget(295).SetState(TWFparm::FindByName(httpAuthentication).GetInt());
  // Whoever came in over the web has only shown a web password. The service login has no account to change.
  ThePanel->EnableControls(!login.webLogin, {285, 286, 287, 288});
  ThePanel->EnableControls(!login.webLogin && TheApp->AccountExists(login.userName), {291});
}

void UI_PAGE_Passwords2::Refresh(bool /*timerTick*/) {
  ThePanel->ShowControls(IsLoggedOut() && TheApp->CheckAccountsFile(offeredAdmins), {293});
  ThePanel->EnableControls(Level() >= levelAdministrator, {228, 229});
}

bool UI_PAGE_Passwords2::OnCommand(int id, bool onCommandThread, int param) {
  return RunCommand(*this, commands, id, onCommandThread) || OnOtherCommand(id, onCommandThread, param);
}
