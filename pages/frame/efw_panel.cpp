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

/// Ends what the operator may have left running when the panel ends: the media feed, and the check of the
/// carriage's encoders. Waits for the end of the check, which first caps the heads, unless somebody else
/// needs the carriage.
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

/// Shows an error's box, waits until the operator has closed it, and does what his button says. Commands fail
/// as long as a box is open for an error that has stopped the machine.
void EfwPanel::OnErrorRecord(const TWFerrorEvent& error) {
  // The error box of the framework does not know the button "Recovery". So the panel adds this button to the
  // box of an error that has its flag.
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
    // The error may have been a fold, for which the heads were lifted. So the thresholds of the fold sensors
    // are adapted to the present height of the heads.
    PostChore(choreFollowHeight);
  }
  CarryOut(static_cast<unsigned>(action));
}

void EfwPanel::CarryOut(unsigned errorAction) {
  switch (errorAction) {
    case errorRecoveryButton:
      // The restart below then also tries to renew the firmware of a node that does not answer.
      TheBus.recovery = true;
      [[fallthrough]];
    // All of these buttons restart machine control.
    case errorRestartButton:
    case errorResetButton:
    case errorReinitButton:
      CTRL_Startup(startupRestart);
      break;
    case errorRestartProgramButton:
      EndModal(restartWanted);
      break;
    case errorPowerOffButton:
      PowerOffRequest = 1;  // an output follows this word on machines that can switch their own power off
      break;
    case errorMaintenanceButton:
      GiveCommand(ID_ENTER_MAINTENANCE);
      break;
    default:
      break;
  }
}
