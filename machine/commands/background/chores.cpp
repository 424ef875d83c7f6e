#include "machine/commands/background/chores.h"

#include "frameworklib/automation/automation.h"
#include "machine/commands/actions/actions.h"
#include "machine/commands/apply.h"
#include "machine/commands/modes.h"
#include "machine/log_channels.h"
#include "machine/plotter.h"
#include "model/machine_model.h"
#include "model/words/shared_variables.h"

namespace {

plat::Shared<std::uint32_t> posted;
plat::Event chorePosted;

void FinishPass() {
  TWFlogger::Printf(ControlLog(), "CTRL_EnterLocalMode - Waiting.......");
  CTRL_WaitPending(CMD_X_POSITION, actions::usualSeconds);
  CTRL_WaitPending(CMD_Y_POSITION, actions::usualSeconds);
  CTRL_ReleaseRollsOfJob();
}

void FollowHeight() {
  constexpr int lastReadingMs = 300;
  if (!ModelIs(models::withFoldSensors)) return;
  // The thread's next turn looks again.
  if (ThePlotter->ZAxis.Axis().IsBusy()) {
    posted.fetch_or(choreFollowHeight);
    return;
  }
  CTRL_Delay(lastReadingMs);
  CTRL_UpdateEncoders();
  CTRL_ApplyMotionParameters(true);
}

/// The most urgent first.
void Do(std::uint32_t chores) {
  if ((chores & choreLiftFromLostWiper) != 0) {
    CTRL_Execute(CMD_Z_POSITION, 0);
    posted.fetch_or(choreFollowHeight);
  }
  if ((chores & choreStopFeed) != 0) CTRL_Execute(CMD_MEDIA_FEED | commandWait, feedingStopped);
  if ((chores & choreApplyMotionParameters) != 0) CTRL_ApplyMotionParameters(true);
  if ((chores & choreFollowHeight) != 0) FollowHeight();
  if ((chores & choreFinishPass) != 0) FinishPass();
}

}  // namespace

void PostChore(Chore chore) {
  posted.fetch_or(chore);
  chorePosted.set();
}

void DoOrPostChore(Chore chore) {
  if (TWFauto::OnCycleThread()) return PostChore(chore);
  Do(chore);
}

plat::Event& ChorePosted() {
  return chorePosted;
}

void DoPostedChores() {
  Do(posted.exchange(0));
}

void DropPostedChores() {
  posted = 0;
}
