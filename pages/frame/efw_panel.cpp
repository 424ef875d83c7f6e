#include "pages/frame/efw_panel.h"

#include "pages/frame/panel_commands.h"

void EfwPanel::OnCommand(const TWFcommand& command) {
  RunPanelCommand(command);
}
