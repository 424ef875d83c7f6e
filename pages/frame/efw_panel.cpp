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

void EfwPanel::OnEnd() {
  if (MediaIsFed()) StopMediaFeed();
  CTRL_AwaitDualXCheck();
}

void EfwPanel::OnCommand(const TWFcommand& command) {
  RunPanelCommand(command);
}

void EfwPanel::OnRefreshTimer() {
  // Before the pages: the start-up page must not leave for a machine whose emergency has just begun.
  machine_.Tick();
  FollowFeedWithJogCross();
  TWFpanel::OnRefreshTimer();
}

void EfwPanel::RefreshFrame(bool /*timerTick*/) {
  RefreshJobFields();
  RefreshJogCross();
}

void EfwPanel::OnErrorRecord(const TWFerrorEvent& error) {
  constexpr ErrorAction ownActions[] = {{errorRecoveryButton, "Recovery"}};
  const bool hasStopped = StopsMachine(error);
  if (hasStopped) {
    ErrorBoxOpen = ++errorBoxes_ > 0;
    // The end of an emergency, or of the boxes before this one, may have come between the error and its box.
    ErrorEvent().set();
  }
  const int action = ShowErrorDialog(error, ownActions);
  if (hasStopped && --errorBoxes_ == 0) {
    if (!Plotter.emergencyHalt) CTRL_ResetErrorEvent();
    ErrorBoxOpen = IsEnding();     // nobody has answered a box that the program's end closes
    PostChore(choreFollowHeight);  // a fold has lifted the heads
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
