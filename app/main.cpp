#include "app/efw_app.h"
#include "frameworklib/core/crash.h"
#include "frameworklib/ui/crash_screen.h"
#include "frameworklib/ui/display.h"
#include "pages/general_settings.h"
#include "pages/menu_pages.h"
#include "pages/passwords.h"
#include "platform/process.h"

int main(int argc, char** argv) {
  if (const auto exitCode = CRASH_RunScreen(argc, argv)) return *exitCode;

  plat::Event& termination = plat::termination_request();
  plat::adopt_children();
  CRASH_SetScreen(CRASH_ShowScreen);

  // All that must exist before the program starts up, in the order in which it is built: pages are offered
  // commands in this order.
  static EfwApp application(termination);
  static UI_PAGE_GeneralSettings generalSettings;
  static UI_PAGE_Passwords2 passwords;
  static UI_PAGE_MenuSettings menuSettings;
  static UI_PAGE_MenuParms menuParms;
  static UI_PAGE_MenuInfo menuInfo;

  const TWFdisplay display;
  application.InitInstance();
}
