// Play, pause, abort and the test prints; into maintenance and out of it.
#include <optional>

#include "frameworklib/core/app.h"
#include "frameworklib/core/log/logger.h"
#include "frameworklib/core/mandate.h"
#include "machine/commands/modes.h"
#include "machine/commands/startup.h"
#include "machine/commands/status.h"
#include "model/app_log.h"
#include "model/words/job_state.h"
#include "model/words/machine_state.h"
#include "model/words/plotter_words.h"
#include "model/words/warnings.h"
#include "pages/frame/efw_panel_api.h"
#include "pages/frame/jog_cross.h"
#include "pages/frame/panel_commands.h"
#include "pages/frame/panel_events.h"
#include "pages/frame/test_print_commands.h"
#include "pages/kit/operator_page.h"
#include "printing/test_orders.h"

namespace {

void EnterLocalMode() {
  CTRL_EnterLocalMode({.waitsForPass = true});
}

void Pause() {
  EnterLocalMode();
  EfwPanelApi::HideDryerPanel();
  ThePanel->ShowPage("LocalModePage");
}

void PauseByKey() {
  if (!CTRL_IsRemoteMode()) return StopMediaFeed();
  TWFlogger::Printf(MainAppLog(), "EnterLocalMode due to Front/Rear Pause Button pressed");
  EnterLocalMode();
}

CommandAnswer PauseBeforeParking() {
  TWFlogger::Printf(MainAppLog(), "Pause and park");
  EnterLocalMode();
  return CommandAnswer::notMine;
}

bool MayPrint() {
  if (!Parm("Options.LoginRequiredToPrint").IsOn()) return true;
  if (UserLevel() == levelNone) ThePanel->Login(TWFpanelApi::loginOnly);
  return UserLevel() != levelNone;
}

void OfferPressureRoll() {
  TWFparm& roll = Parm("PressureRoll");
  if (!EfwPanelApi::IsPressureRollUsable() || roll.IsOn()) return;
  if (EfwPanelApi::AskYesNo("<Enable pressure roll ?>", TWFatStop::closes)) roll.SetInt(1);
}

void Resume() {
  if (CTRL_IsRemoteMode() || CTRL_IsCoverOpen()) return;  // the page tells of the cover
  StopMediaFeed();
  EfwPanelApi::HideDryerPanel();
  // The operator may take minutes to answer.
  const auto goesOn = [state = MachineState.load(), mandate = TWFmandate::Current()] {
    return MachineState == state && mandate.Holds() && !Plotter.emergencyHalt;
  };
  if (!MayPrint()) return Redisplay();
  OfferPressureRoll();
  if (!goesOn() || !RecordResume() || !goesOn()) return Redisplay();

  StopMediaFeed();  // a key may have begun one behind the questions
  CTRL_EnterRemoteMode();
  ThePanel->ShowPage(CurrentJob.testDrawRunning ? "TestPrintPage" : "RemoteModePage");
  Plotter.introduction.previousMode = Plotter.introduction.mode.load();
}

void AbortByButton() {
  if (!JobRuns()) return;
  EfwPanelApi::HideDryerPanel();
  std::optional<TWFmandate::Scope> answer;
  if (TestPrintFlags == 0) {
    EnterLocalMode();
    if (!EfwPanelApi::AskYesNo("<Abort current job?>")) return;
    answer.emplace(TWFmandate());
  }
  if (JobRuns()) AbortJob();
}

CommandAnswer DrawTestOfButton(CommandCall call) {
  if (!OrderOfTestPrint(call.id)) return CommandAnswer::notMine;
  DrawTest(call);
  return CommandAnswer::done;
}

void EnterMaintenance() {
  LogEvent(eventMaintenanceMode, "Entering maintenance mode");
  SetMachineState(MachineStateCode::maintenance);
  ThePanel->ShowPage("Diagnostics");
}

void ExitMaintenance() {
  if (UserLevel() < levelDeveloper) ThePanel->Login(TWFpanelApi::logoutOnly);
  CTRL_Startup(startupRestart);
}

}  // namespace

bool EfwPanelApi::IsPressureRollUsable() {
  return Parm("Options.PressureRoll").IsOn() && !GlueApplicationMode &&
         !HasMachineWarning(PressureRollLockWarnings);
}

void EfwPanelApi::HideDryerPanel() {
  if (DryerPanelShown.exchange(false)) ThePanel->SignalWidget(ID_CLOSE_REMOTE_PANEL, true);
}

bool RunModeCommand(const TWFcommand& command) {
  using enum TWFwork;
  const CommandTable table = {
      {ID_LOCAL, atOnce, Pause},
      {keyPause, atOnce, PauseByKey},
      {ID_PAUSE_AND_PARK, atOnce, PauseBeforeParking},
      {ID_PAUSE_AND_PARK, takesTime, BringHeadsHome},
      {ID_REMOTE, atOnce, Resume},
      {ID_ABORTPRINT, atOnce, AbortByButton},
      {ID_ENTER_MAINTENANCE, atOnce, EnterMaintenance},
      {ID_EXIT_MAINTENANCE, atOnce, ExitMaintenance},

      // The buttons of the test prints, whatever page they stand on.
      {FromTo(1, TWFpanelApi::widgetCount - 1), atOnce, DrawTestOfButton},
  };
  return RunCommandTable(command, table);
}
