// The commands for play, pause, abort and the test prints, and those that enter and leave maintenance.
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

/// Gives the machine back to the operator, and waits until a job has ended its pass or advance.
void EnterLocalMode() {
  CTRL_EnterLocalMode({.waitsForPass = true});
}

/// Answers the button "pause" of the panel.
void Pause() {
  EnterLocalMode();
  EfwPanelApi::HideDryerPanel();
  ThePanel->ShowPage("LocalModePage");
}

/// Answers the pause key of the machine. In local mode there is no job to pause, and the key stops the media
/// feed.
void PauseByKey() {
  if (!CTRL_IsRemoteMode()) return StopFeedOnPress();
  TWFlogger::Printf(MainAppLog(), "EnterLocalMode due to Front/Rear Pause Button pressed");
  EnterLocalMode();
}

/// Pauses before the heads are taken home. Answers `goesOn`, so that the command goes on to its next row,
/// which brings the heads home.
CommandAnswer PauseBeforeParking() {
  TWFlogger::Printf(MainAppLog(), "Pause and park");
  EnterLocalMode();
  return CommandAnswer::goesOn;
}

/// Brings the heads home after PauseBeforeParking. The command may have had to wait for its turn, or may
/// still wait for a cleaning. If "play" has given the heads back to the job since, they stay with the job.
void ParkInPause() {
  const auto isJobPaused = [] { return !JobRuns() || !CTRL_IsRemoteMode(); };
  const TWFmandate::Scope scope(TWFmandate::Current().While(isJobPaused));
  BringHeadsHome();
}

/// Returns true when the operator may print. Where printing needs a login, first asks him to log in.
bool MayPrint() {
  if (!Parm("Options.LoginRequiredToPrint").IsOn()) return true;
  if (UserLevel() == levelNone) ThePanel->Login(TWFpanelApi::loginOnly);
  return UserLevel() != levelNone;
}

/// Asks the operator whether to switch the pressure roll on, if the roll is off but could be used.
void OfferPressureRoll() {
  TWFparm& roll = Parm("PressureRoll");
  if (!EfwPanelApi::IsPressureRollUsable() || roll.IsOn()) return;
  // The question closes at a stop, because the roll goes down as soon as the operator answers "Yes".
  if (EfwPanelApi::AskYesNo("<Enable pressure roll ?>", TWFatStop::closes)) roll.SetInt(1);
}

/// Answers "play": asks the operator what has to be asked, and then lets the print job move the machine. The
/// machine stays in local mode when he does not answer, or when the machine has stopped meanwhile.
void Resume() {
  if (CTRL_IsRemoteMode() || CTRL_IsCoverOpen()) return;  // the page shows that a cover is open
  StopMediaFeed();
  EfwPanelApi::HideDryerPanel();
  // The operator may take minutes to answer the questions below, the last of which RecordResume asks. His
  // "play" no longer counts when there was a stop meanwhile, or the machine's state has changed.
  const auto playStillCounts = [state = MachineState.load(), mandate = TWFmandate::Current()] {
    return MachineState == state && mandate.Holds() && !Plotter.emergencyHalt;
  };
  // HideDryerPanel may have uncovered the lower part of the page, which then has room for more controls. So
  // the page is displayed anew even when the machine stays in local mode.
  if (!MayPrint()) return Redisplay();
  OfferPressureRoll();
  if (!playStillCounts() || !RecordResume() || !playStillCounts()) return Redisplay();

  StopMediaFeed();  // a key may have begun a feed during the questions
  CTRL_EnterRemoteMode();
  ThePanel->ShowPage(CurrentJob.testDrawRunning ? "TestPrintPage" : "RemoteModePage");
  // On the VXK family the moving roll's driver counts the mode that is selected now as the job's. While a job
  // is at work, the operator can only switch the job's mode off and on again. But if no mode is selected now,
  // the first one that he selects becomes the job's.
  Plotter.introduction.previousMode = Plotter.introduction.mode.load();
}

/// Answers the button that aborts a job. A test print is aborted at once. Any other job is first paused, and
/// aborted only when the operator confirms that. Otherwise the job stays paused.
void AbortByButton() {
  if (!JobRuns()) return;
  EfwPanelApi::HideDryerPanel();
  std::optional<TWFmandate::Scope> scopeOfAnswer;
  const bool isTestPrint = TestPrintFlags != 0;
  if (!isTestPrint) {
    EnterLocalMode();
    // After HideDryerPanel the page has to be displayed anew. An abort does that by changing the job's state.
    if (!EfwPanelApi::AskYesNo("<Abort current job?>")) return Redisplay();
    // The answer is a decision of its own, so it gets a new mandate. With that the heads can go home although
    // a stop has come before the answer.
    scopeOfAnswer.emplace(TWFmandate());
  }
  if (JobRuns()) AbortJob();  // the job may have ended during the question
}

/// Starts the test print that has the button's id. Answers `goesOn` when there is no such test print.
CommandAnswer DrawTestOfButton(CommandCall call) {
  if (!OrderOfTestPrint(call.id)) return CommandAnswer::goesOn;
  DrawTest(call);
  return CommandAnswer::done;
}

void EnterMaintenance() {
  LogEvent(eventMaintenanceMode, "Entering maintenance mode");
  SetMachineState(MachineStateCode::maintenance);
  ThePanel->ShowPage("Diagnostics");
}

/// Ends maintenance by a restart of the machine's control. Nobody but a developer stays logged in.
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
  // The dryer's program is told that the button for closing its panel is on, and then takes the panel away.
  if (DryerPanelShown.exchange(false)) ThePanel->SignalWidget(ID_CLOSE_REMOTE_PANEL, true);
}

bool RunModeCommand(const TWFcommand& command) {
  using enum TWFwork;
  const CommandTable table = {
      {ID_LOCAL, atOnce, Pause},
      {keyPause, atOnce, PauseByKey},
      // The machine gives this command when the media nears its end, and a browser can give it too. The first
      // row pauses. The second row brings the heads home, and waits for that until the command thread is
      // free.
      {ID_PAUSE_AND_PARK, atOnce, PauseBeforeParking},
      {ID_PAUSE_AND_PARK, waitsForTurn, ParkInPause},
      {ID_REMOTE, atOnce, Resume},
      {ID_ABORTPRINT, atOnce, AbortByButton},
      {ID_ENTER_MAINTENANCE, atOnce, EnterMaintenance},
      {ID_EXIT_MAINTENANCE, atOnce, ExitMaintenance},

      // The buttons of the test prints work on every page. Their ids form no range of their own. So this row
      // is offered every command that no row above has answered, and its handler looks whether the id is that
      // of a test print.
      {FromTo(1, TWFpanelApi::widgetCount - 1), atOnce, DrawTestOfButton},
  };
  return RunCommandTable(command, table);
}
