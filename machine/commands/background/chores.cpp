#include "machine/commands/background/chores.h"

#include <tuple>
#include <utility>

#include "frameworklib/automation/automation.h"
#include "machine/commands/actions/actions.h"
#include "machine/commands/apply.h"
#include "machine/commands/drive_reset.h"
#include "machine/commands/modes.h"
#include "machine/commands/status.h"
#include "machine/commands/waits.h"
#include "machine/log_channels.h"
#include "machine/plotter.h"
#include "model/machine_model.h"
#include "model/words/shared_variables.h"

namespace {

plat::Shared<std::uint32_t> posted;  ///< the chores that are still to be done, a bit for each
plat::Event chorePosted;

/// Adapts the thresholds of the fold sensors to the height of the heads. While the heads still move, leaves
/// the chore posted, and the thread "pending" tries again a moment later.
void FollowHeight() {
  constexpr int lastReadingMs = 300;  // the heads' last position may arrive so long after they have stopped
  if (!ModelIs(models::withFoldSensors)) return;
  if (ThePlotter->ZAxis.Axis().IsBusy()) {
    posted.fetch_or(choreFollowHeight);
    return;
  }
  CTRL_Delay(lastReadingMs);
  CTRL_UpdateEncoders();
  // This also sets the thresholds, by the height that was read. With `updateUnit` a legacy motion unit gets
  // the parameters, too.
  CTRL_ApplyMotionParameters(/*updateUnit=*/true);
}

/// Lifts the heads to height 0, because an error has left the wiper in an unknown place. Below that height
/// the heads might touch the wiper. A legacy unit begins no motion while it resets its error, so it may
/// refuse the lift. The lift is then repeated until the heads are up, or are in the capping.
void LiftFromLostWiper() {
  // The wiper's error has ended all mandates to move, so the lift needs a new one.
  const TWFmandate::Scope scope{TWFmandate()};
  const bool mayBeRefused = CTRL_GetStatus(StatusCode::legacyErrorReset) != 0;
  // The heads may still be rising from an earlier try.
  if (!ThePlotter->ZAxis.Axis().IsBusy()) CTRL_Execute(CMD_Z_POSITION, 0);
  posted.fetch_or(choreFollowHeight);  // the fold sensors get their new thresholds once the heads stand
  // Heads that are neither capped nor free to leave the capping are not up yet. If the lift may have been
  // refused, the thread "pending" then tries again a moment later.
  const bool areHalfWay = CTRL_GetStatusBits({StatusCode::cappingOpen, StatusCode::cappingClosed}) == 0;
  if (mayBeRefused && areHalfWay) posted.fetch_or(choreLiftFromLostWiper);
}

/// Resets the drive of each roll whose key was pressed while the drive had a fault. Waits up to half a second
/// for each of these faults to go.
void WakeRollsOfKeys() {
  PLOTTER& plotter = *ThePlotter;
  const std::pair<RollUnit&, const DriverSlot&> rolls[] = {{plotter.unwinder, plotter.UnwinderDrv},
                                                           {plotter.winder, plotter.WinderDrv}};
  for (const auto& [roll, slot] : rolls) {
    if (roll.wakeRequest.exchange(0) != 0) std::ignore = CTRL_WakeDrive(slot.Axis());
  }
}

/// Does the chores whose bits are set in `chores`, the most urgent first.
void Do(std::uint32_t chores) {
  if ((chores & choreLiftFromLostWiper) != 0) LiftFromLostWiper();
  if ((chores & choreStopFeed) != 0) CTRL_Execute(CMD_MEDIA_FEED | commandWait, feedingStopped);
  // `updateUnit` also sends the motion parameters to a legacy motion unit.
  if ((chores & choreApplyMotionParameters) != 0) CTRL_ApplyMotionParameters(/*updateUnit=*/true);
  if ((chores & choreFollowHeight) != 0) FollowHeight();
  if ((chores & choreResetRolls) != 0) WakeRollsOfKeys();
}

}  // namespace

void PostChore(Chore chore) {
  posted.fetch_or(chore);
  chorePosted.set();
}

void DoOrPostChore(Chore chore) {
  TWFauto::OnCycleThread() ? PostChore(chore) : Do(chore);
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
