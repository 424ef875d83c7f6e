/*
 * The picture is itself one large button, so a press anywhere on it is passed on as the command
 * ID_LOCALMODEPAGE.
 */
#include "pages/frame/standby_page.h"

#include "pages/frame/efw_panel_api.h"

void UI_PAGE_Standby::Declare(PageBuilder& page) {
  page.Add(ID_STANDBY, Icon("BackGround-Standby"), UI_BUTTON,
           {Pixels(0), Pixels(0), Pixels(800), Pixels(600)});
}

bool UI_PAGE_Standby::OnCommand(const TWFcommand& command) {
  return RunCommand(command, {{ID_STANDBY, atOnce, [] { EfwPanelApi::GiveCommand(ID_LOCALMODEPAGE); }}});
}
