#include "pages/diagnostics/logs_page.h"

#include <fmt/format.h>

#include <string>

#include "frameworklib/core/app.h"
#include "frameworklib/core/log/logger.h"
#include "frameworklib/core/utilities.h"
#include "frameworklib/ui/monitors/graph.h"
#include "frameworklib/ui/window/gui_thread.h"
#include "heads/heads.h"
#include "model/machine_info.h"
#include "model/words/head_state.h"
#include "pages/frame/efw_panel_api.h"
#include "pages/kit/usb_stick.h"
#include "platform/files/files.h"

namespace {

constexpr const char* backupDrive = "d:/";  ///< the USB stick that takes the copy of the logs
constexpr ControlId controllerButtons[] = {ID_CTRL1_LOG, ID_CTRL2_LOG, ID_CTRL3_LOG, ID_CTRL4_LOG};
constexpr ControlId graphButton = ID_XXX1;

/// Returns the path for the copy of the logs on the USB stick. The file's name tells the machine's order
/// number and the date on which the machine was installed.
std::string ArchivePath() {
  const MachineInfo machine = MachineIdentity.get();
  return backupDrive + UsbStick::PlainName(fmt::format("Logs-{}-{}.zip", machine.orderNumber,
                                                       TIME_Format(timeFileDate, machine.installationDate)));
}

/// Copies all logs to the USB stick, in one archive, and tells the operator when that has failed. Command
/// thread, because packing may take minutes.
void BackUpLogs() {
  const std::optional<std::string> archive = TWFlogger::Instance().ZipLogs();
  if (archive && plat::replace_file(ArchivePath(), *archive)) return;
  UI_Post([] { EfwPanelApi::ShowMessage("Backup failed!"); });
}

/// Makes every controller of the heads write its state into the log.
void QueryAllControllers() {
  for (int controller = 0; controller < headControllerLimit; ++controller) TWHC_QueryState(controller);
}

}  // namespace

void UI_PAGE_LogsPage::Declare(PageBuilder& page) {
  // Adds a button to the lowest row of the page.
  const auto add = [&page](ControlId id, PageFace face, double x, double width) {
    page.Add(id, face, UI_BUTTON | UI_CENTER, {x, 9.25, width, 0.75});
  };
  // The page also gets the menu of the maintenance pages. The id is that of the menu's button for this page,
  // which is shown as selected.
  page.Embed("MenuParms", ID_DEBUG_VIEWLOG_FROM_PARMS);
  add(ID_BACKUP_LOGS, "Backup\nlogs", 6, 1.5);
  // A developer has one button for all controllers, and the graph. Everybody else has a button for each of
  // the first four controllers.
  if (UserLevel() >= levelDeveloper) {
    add(graphButton, "Belt/Roll Graph", 1.5, 1.5);
    add(ID_CTRL_LOG, "TWHC All\nstatus", 3, 1.5);
    return;
  }
  for (int i = 0; i < std::ssize(controllerButtons); ++i) {
    add(controllerButtons[i], fmt::format("TWHC #{}\nstatus", i + 1), 1.5 + i, 1);
  }
}

void UI_PAGE_LogsPage::Draw(TWFwndApi& window) {
  // The field around the log, in pixels. The log itself lies 6 pixels further inside (see OnEnter).
  const auto drawing = window.LockDrawing();
  window.SetBackground(nullptr);  // the skin's own background
  window.Background().DrawSkinImage(155, 4, 585, 528, /*bevel=*/0, /*filled=*/true);
  // The background is copied to the layer on which the widgets are drawn. Four zeros stand for the whole
  // window.
  window.RestoreBackground(0, 0, 0, 0);
}

void UI_PAGE_LogsPage::OnEnter() {
  ThePanel->ShowLogWindow(161, 10, 573, 516);
  // Only controllers that are in use can tell their state.
  for (int i = 0; i < std::ssize(controllerButtons); ++i)
    Enable(HeadPortsUsed[i] != 0, {controllerButtons[i]});
}

void UI_PAGE_LogsPage::OnLeave() {
  // OnLeave is also called when the page was only built out of sight. The log then stays where it is.
  if (IsShown()) ThePanel->DockLogWindow();
}

void UI_PAGE_LogsPage::Refresh(bool /*timerTick*/) {
  Enable(plat::folder_exists(backupDrive), {ID_BACKUP_LOGS});
}

bool UI_PAGE_LogsPage::OnCommand(const TWFcommand& command) {
  const CommandTable table = {
      {ID_BACKUP_LOGS, takesTime, BackUpLogs},
      // The menu's button "Logs" has nothing to do while this page is shown. When another program presses the
      // button, this page is offered the command even while another page is shown. The command then goes on
      // to the main panel, which shows this page.
      {ID_DEBUG_VIEWLOG_FROM_PARMS, atOnce,
       [this] { return IsShown() ? CommandAnswer::done : CommandAnswer::goesOn; }},
      {FromTo(ID_CTRL1_LOG, ID_CTRL4_LOG), atOnce, [](CommandCall call) { TWHC_QueryState(call.which); }},
      {ID_CTRL_LOG, atOnce, QueryAllControllers},
      {graphButton, atOnce, [] { TheGraph.Open(10, 10); }},
  };
  return RunCommand(command, table);
}
