// How an operator logs in and out at the panel.
#include "frameworklib/core/app.h"
#include "frameworklib/core/log/logger.h"
#include "frameworklib/core/parameters/parm.h"
#include "frameworklib/ui/panel/logwnd.h"
#include "frameworklib/ui/panel/panel.h"
#include "platform/clock.h"
#include "platform/settings.h"

namespace {

/// Whoever logs in with the service code gets this name.
constexpr const char* serviceName = "tAdmin";

/// Returns the login for this password, with the name and the access level of the person it belongs to. The
/// level is 0 when the password belongs to nobody.
TWFlogin Authenticate(std::string_view password) {
  TWFlogin login;
  // The service code works without an account. The panel computer's host settings hold its hash.
  if (TWFaccounts::FitsHash(password, plat::setting("service_login"))) {
    login.userName = serviceName;
    login.userLevel = levelAdministrator;
  } else {
    // `false` tells CheckLogin to find the account by the password alone, and to fill in the account's name.
    login.userLevel = TheApp->CheckLogin(login.userName, password, false);
  }
  if (login.userLevel > 0) {
    login.loginTime = plat::now().seconds;
  } else {
    login.userName.clear();
  }
  return login;
}

}  // namespace

/// Logs an operator in or out, as `mode` says, which is a LoginMode. Without a password the operator is asked
/// for it. Any thread may call.
void TWFpanel::Login(int mode, const char* password) {
  if (!UI_IsGuiThread()) {
    // `given` tells an empty password from none, for which the operator is asked.
    return UI_Post([this, mode, given = password != nullptr, text = std::string(password ? password : "")] {
      Login(mode, given ? text.c_str() : nullptr);
    });
  }
  if (mode == logoutAndShow || mode == logoutOnly) {
    TheApp->login.with([](TWFlogin& login) {
      login.userName.clear();
      login.userLevel = levelNone;
    });
  } else if (!LogInByPassword(password)) {
    return;  // the operator has closed the keyboard without a password
  }
  // Some buttons of the log window are only for service engineers.
  if (logWindow_) logWindow_->UpdateButtons();
  // The empty name builds the current page again, so that its controls follow the new access level.
  if (mode == loginAndShow || mode == logoutAndShow) ShowPage("");
}

bool TWFpanel::LogInByPassword(const char* password) {
  // The keyboard can only edit a parameter. So the password gets a parameter, which is not stored anywhere.
  TWFparm entry("", password ? password : "", nullptr, 0);
  if (!password && !ShowKeyboard("<Enter password>", entry, /*password=*/true)) return false;

  // After a wrong password `login` has no name and the level 0, so nobody is logged in any longer.
  const TWFlogin login = Authenticate(entry.GetText());
  TheApp->login.set(login);
  if (login.userLevel > 0) {
    TWFlogger::Printf(0, "Logged as '%s' with access level %d", login.userName.c_str(), login.userLevel);
  } else {
    TWFlogger::Printf(0, "Access denied, authentication failed");
  }
  return true;
}
