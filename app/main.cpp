#include "app/efw_app.h"
#include "frameworklib/automation/automation.h"
#include "frameworklib/core/crash.h"
#include "frameworklib/core/upward.h"
#include "frameworklib/ui/crash_screen.h"
#include "frameworklib/ui/display.h"
#include "pages/general_settings.h"
#include "pages/menu_pages.h"
#include "pages/passwords.h"
#include "platform/process.h"
#include "web/resources.h"

int main(int argc, char** argv) {
  if (const auto exitCode = CRASH_RunScreen(argc, argv)) return *exitCode;

  plat::Event& termination = plat::termination_request();
  plat::adopt_children();
  CRASH_SetScreen(CRASH_ShowScreen);
  Upward.registerDriverErrors = TWFauto_RegisterDriverErrors;

  // All that must exist before the program starts up, in the order in which it is built. Pages are offered
  // commands, and web resources requests, in this order.
  static EfwApp application(termination);
  static UI_PAGE_GeneralSettings generalSettings;
  static UI_PAGE_Passwords2 passwords;
  static UI_PAGE_MenuSettings menuSettings;
  static UI_PAGE_MenuParms menuParms;
  static UI_PAGE_MenuInfo menuInfo;
  WEB_CreateResources();

  const TWFdisplay display;
  application.InitInstance();
}
