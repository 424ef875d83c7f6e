
#include "frameworklib/core/app.h"
#include "frameworklib/core/log/logger.h"
#include "frameworklib/core/parameters/parm.h"
#include "frameworklib/ui/panel/logwnd.h"
#include "frameworklib/ui/panel/panel.h"
#include "platform/clock.h"
#include "platform/settings.h"

namespace {

constexpr const char* serviceName = "tAdmin";

/// Who the password belongs to; level 0: nobody.
TWFlogin Authenticate(std::string_view password) {
  TWFlogin login;
  if (TWFaccounts::FitsHash(password, plat::setting("service_login"))) {
    login.userName = serviceName;
    login.userLevel = levelAdministrator;
  } else {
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

void TWFpanel::Login(int mode, const char* password) {
  if (!UI_IsGuiThread()) {
    return UI_Post([this, mode, given = password != nullptr, text = std::string(password ? password : "")] {
      Login(mode, given ? text.c_str() : nullptr);
    });
  }
  if (mode == logoutAndShow || mode == logoutOnly) {
    TheApp->login.with([](TWFlogin& login) {
      login.userName.clear();
      login.userLevel = levelNone;
    });
  } else if (!LogIn(password)) {
    return;
  }
  if (logWindow_) logWindow_->UpdateButtons();
  if (mode == loginAndShow || mode == logoutAndShow) ShowPage("");
}

/// False when the operator closed the keyboard without a password.
bool TWFpanel::LogIn(const char* password) {
  TWFparm entry("", password ? password : "", nullptr, 0);
  if (!password && !ShowKeyboard("<Enter password>", entry, true)) return false;

  const TWFlogin login = Authenticate(entry.GetText());
  TheApp->login.set(login);
  if (login.userLevel > 0) {
    TWFlogger::Printf(0, "Logged as '%s' with access level %d", login.userName.c_str(), login.userLevel);
  } else {
    TWFlogger::Printf(0, "Access denied, authentication failed");
  }
  return true;
}
