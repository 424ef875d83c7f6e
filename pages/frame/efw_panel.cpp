#include "pages/frame/efw_panel.h"

#include "frameworklib/automation/bus/bus.h"
#include "machine/commands/apply.h"
#include "machine/commands/background/chores.h"
#include "machine/commands/events.h"
#include "machine/commands/modes.h"
#include "machine/commands/startup.h"
#include "model/codes/error_flags.h"
#include "model/words/machine_state.h"
#include "model/words/plotter_words.h"
#include "model/words/shared_variables.h"
#include "pages/frame/jog_cross.h"
#include "pages/frame/panel_commands.h"
#include "pages/frame/panel_frame.h"
#include "pages/kit/control_ids.h"

/// Stops what the operator may have left running: the media feed, and the check of the carriage's encoders,
/// which first caps the heads.
void EfwPanel::OnEnd() {
  if (MediaIsFed()) StopMediaFeed();
  CTRL_AwaitDualXCheck();
}

void EfwPanel::OnCommand(const TWFcommand& command) {
  RunPanelCommand(command);
}

void EfwPanel::OnRefreshTimer() {
  // MachineWatch looks at the machine before the pages are refreshed. Otherwise the start-up page could still
  // find the machine ready, and give way to the main page, when an emergency has just begun.
  machine_.Tick();
  FollowFeedWithJogCross();
  TWFpanel::OnRefreshTimer();
}

/// Brings the controls up to date that the panel serves on all pages: the job's fields and the jog cross.
void EfwPanel::RefreshFrame(bool /*timerTick*/) {
  RefreshJobFields();
  RefreshJogCross();
}

/// Shows an error's box, and does what the operator has chosen there. While such boxes are open for errors
/// that have stopped the machine, commands fail.
void EfwPanel::OnErrorRecord(const TWFerrorEvent& error) {
  constexpr ErrorAction ownActions[] = {{errorRecoveryButton, "Recovery"}};
  const bool hasStopped = StopsMachine(error);
  if (hasStopped) {
    ++errorBoxes_;
    ErrorBoxOpen = true;
    // ErrorEvent makes commands fail. The error has set the event already, but the end of an emergency, or of
    // the boxes before this one, may have reset it since.
    ErrorEvent().set();
  }
  const int action = ShowErrorDialog(error, ownActions);
  if (hasStopped && --errorBoxes_ == 0) {
    // During an emergency the event stays set. MachineWatch resets it when the emergency ends.
    if (!Plotter.emergencyHalt) CTRL_ResetErrorEvent();
    // A box that the program's end has closed was answered by nobody, so it still counts as open. The
    // program's end then leaves the heads where they are.
    ErrorBoxOpen = IsEnding();
    // A fold lifts the heads, and the thresholds of the fold sensors depend on the height of the heads.
    PostChore(choreFollowHeight);
  }
  CarryOut(static_cast<unsigned>(action));
}

void EfwPanel::CarryOut(unsigned errorAction) {
  switch (errorAction) {
    case errorRecoveryButton:
      TheBus.recovery = true;
      [[fallthrough]];
    case errorRestartButton:
    case errorResetButton:
    case errorReinitButton:
      CTRL_Startup(startupRestart);
      break;
    case errorRestartProgramButton:
      EndModal(restartWanted);
      break;
    case errorPowerOffButton:
      PowerOffRequest = 1;
      break;
    case errorMaintenanceButton:
      GiveCommand(ID_ENTER_MAINTENANCE);
      break;
    default:
      break;
  }
}
